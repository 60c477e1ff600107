// The loop over the inner source that an export and an estimate share: it connects, passes on pending settings, fetches
// the items of a stretch of time, and says where a table cannot store them in that order. A recording with times that
// repeat is read run by run. The runs of a remote source are not known, so its items may go back in time.
//
// Use it on one thread. Failures: those of the source, and ImStreamError::Read for a missing item or one with parts out
// of order. Once the run is cancelled, a failure of the source only ends the reading, because it is the result of the
// Break.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "Database/Record/Record.h"
#include "Toolkits/Export/Source/ExportSource.h"
#include "Toolkits/Storage/Source/RecordingRuns.h"

namespace NmToolkit {

// Everything that a source can hold.
inline const NmTimeStamp::CmTimeSlice AnyTime{NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Minimum),
                                              NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Maximum)};

struct SmExportItem {
    std::unique_ptr<ImData> data;
    // The bytes to store, which the data owns: one entry for each element of a vector, or one for the whole item.
    std::vector<NmDatabase::SmRecordData> parts;
    bool hasSubRecords = false;
    bool isTranscoded = false;
    bool goesBack = false;                    // It begins before the previous one has ended.
    bool followsLoss = false;                 // There may be records before it that cannot be read.
    NmTimeStamp::CmTimeStamp recordingPlace;  // That of its recording, or Minimum.

    // Use one record for all items. Memory for a new one costs more time than the copy.
    void CopyTo(NmDatabase::CmRecord& record) const;
    // Returns null if the item has no such property.
    const std::vector<std::uint8_t>* GetBytes(const std::string& property) const;
};

// What the toolkit tells a run, and what the run reports back. All are called on the run's thread.
struct SmRunControl {
    std::function<bool()> isCancelled;
    std::function<void(std::int64_t percent)> setProgress;
};

class CmExportReader {
public:
    // Throws ImConfigurationError if the description is not that of a playback source. `duplicateMessage` begins the
    // details of the error for two items with the same time.
    CmExportReader(CmExportSourceFactory& factory, std::string source, std::vector<SmRecordingRun> runs,
                   const SmRunControl& control, std::string duplicateMessage);

    // Returns what cannot be read or decoded, and is left out.
    const CmPassedRecords& GetPassedRecords() const { return mFactory.GetPassedRecords(); }

    // These return false if the run was cancelled. MoveTo also does if the source has nothing from that time on.
    [[nodiscard]] bool Connect(const std::set<std::string>& properties);
    // Also returns false if there is no further run.
    [[nodiscard]] bool ConnectToNextRun();
    [[nodiscard]] bool MoveTo(std::int64_t time, std::int64_t end);
    // Returns the item that MoveTo found, and then those after it. Returns nothing at the end of the source, for an
    // item that begins after `lastTime`, and if the run was cancelled.
    std::optional<SmExportItem> Read(std::int64_t lastTime);
    // Returns the time of the latest item, also if that began too late.
    std::int64_t GetLatestTime() const { return mLatestTime; }

private:
    template <class Call>
    bool CallSource(const Call& call);
    std::unique_ptr<ImData> Fetch();
    void CheckOrder(SmExportItem& item);

    void OpenSource();

    CmExportSourceFactory& mFactory;
    const std::string mDescription;
    const std::vector<SmRecordingRun> mRuns;
    std::size_t mRun = 0;
    std::set<std::string> mProperties;
    std::optional<CmExportSource> mSource;
    const SmRunControl& mControl;
    const std::string mDuplicateMessage;
    bool mHasFetched = false;  // Since the last MoveTo.
    std::int64_t mLatestTime = 0;
    NmTimeStamp::CmTimeSlice mPreviousItem;
    std::size_t mNotedLosses = 0;  // The number of losses before the latest item.
};

}  // namespace NmToolkit
