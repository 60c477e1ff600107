// The inner playback sources of an exporter: creating, connecting, reading and interrupting them.
//
//     CmExportSource source(sources, description);
//     if (!source.IsOpen() || !source.Connect({PropertyKeys::ExportDisallowed}, [&] { return stopped.load(); })) ...
//     for (bool more = source.MoveTo(begin, end); more; more = source.MoveNext())
//         if (const auto item = source.GetData()) ...
//
// Threads: use a source from one thread at a time. Any thread may call BreakAll and Update of the factory.
// Failures: those of the inner toolkits, unchanged.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/Framework/Configuration/WaitingUpdates.h"
#include "Toolkits/Framework/Factory/ToolkitFactory.h"
#include "Toolkits/Framework/Playback/PassedRecords.h"
#include "Toolkits/Storage/Source/RecordingRuns.h"

namespace NmToolkit {

// Knows all sources of one exporter, so that another thread can interrupt them. It must outlive them.
class CmExportSourceFactory {
public:
    CmExportSourceFactory() = default;
    // For films and pictures, which leave out the sound or whatever else a source does not deliver. This is how long
    // sound may go on after the last picture of a table.
    explicit CmExportSourceFactory(NmTimeStamp::CmTimeSpan longestSound)
        : mLongestSound(longestSound), mPassed(CmPassedRecords::SmOthers::Pass) {}

    // Sends one Break to each source. That is not enough for a Connect, which CmExportSource interrupts by itself.
    void BreakAll();
    // Each source gets the update before its next call, and each later one before it connects. A source that refuses it
    // goes on as before: it may be meant for another track, and the host's call has long returned.
    void Update(const ConfigurationList& settings);
    // What the sources have passed over since it was cleared.
    CmPassedRecords& GetPassedRecords() { return mPassed; }
    // Call this at the end of an export, with what was found at its start. If a table was deleted before the sources
    // had read it to its end, or its disk is or was away, its time is noted as a passed record. Adds the banks that are
    // missing now, if that has been asked.
    void FindLosses(const std::vector<std::string>& sources, const NmTimeStamp::CmTimeSlice& span,
                    const std::function<bool()>& isCancelled, SmFoundRuns& found);

private:
    friend class CmExportSource;

    // Returns null if the toolkit is not a playback source.
    ImPlaybackSourceToolkit* Create(const std::string& description);
    void Delete(ImPlaybackSourceToolkit* source);

    const std::optional<NmTimeStamp::CmTimeSpan> mLongestSound;
    CmToolkitFactory mFactory;
    CmPassedRecords mPassed;
    NmThread::CmCriticalSection mSection{"CmExportSourceFactory"};
    std::vector<ImPlaybackSourceToolkit*> mSources NM_GUARDED_BY(mSection);
    CmWaitingUpdates mUpdates NM_GUARDED_BY(mSection);  // All so far.
    std::atomic<std::uint64_t> mUpdateCount = 0;        // Written under the lock.
    // By recording place, the tables whose last record no source has delivered, although one has gone on from there.
    std::map<NmTimeStamp::CmTimeStamp, NmTimeStamp::CmTimeSlice> mUnfinished NM_GUARDED_BY(mSection);
};

class CmExportSource {
public:
    // Plays only this run. `number` is that of the source among those for which the run was found. The source is not
    // open if the description makes a toolkit that is not a playback source.
    CmExportSource(CmExportSourceFactory& factory, const std::string& description, const SmRecordingRun& run = {},
                   std::size_t number = 0);
    ~CmExportSource();
    CmExportSource(const CmExportSource&) = delete;
    CmExportSource& operator=(const CmExportSource&) = delete;

    // The methods below require an open source.
    bool IsOpen() const { return mSource != nullptr; }
    // Whoever calls the toolkit itself has to create the CmPassedRecords::CmCall.
    ImPlaybackSourceToolkit& GetToolkit() { return *mSource; }
    CmPassedRecords& GetPassedRecords() { return mFactory.mPassed; }

    // Connects without a time limit, while the calling thread polls isCancelled. Once that returns true, the attempt
    // is interrupted and Connect returns false. The source is then good for nothing but to be destroyed.
    [[nodiscard]] bool Connect(const std::set<std::string>& requested, const std::function<bool()>& isCancelled);

    // These return false if there is no more data. MoveTo goes to the first item with data at or after the time. If the
    // next picture up to `end` continues a group, it goes back to the item with the group's key frame.
    [[nodiscard]] bool MoveTo(std::int64_t time, std::int64_t end);
    // Never goes back, for sound and for a search among items that cannot be used.
    [[nodiscard]] bool SkipTo(std::int64_t time);
    [[nodiscard]] bool MoveNext();
    // Returns null if there is no item at this position, for example because a stage could not encode it.
    std::unique_ptr<ImData> GetData();
    // Like GetData, but moves on to the next item that the source can deliver. Only a source that has never delivered
    // an item fails, and one that leads in circles, which would be read forever.
    std::unique_ptr<ImData> GetNextData();

private:
    std::uint32_t Search(std::int64_t time, MoveToMode mode);
    void ApplyUpdates();
    // These tell the factory which tables have been read to their end. The first returns its argument.
    bool NoteEnd(bool hasMore);
    void NoteTablesUntil(NmTimeStamp::CmTimeStamp end, NmTimeStamp::CmTimeStamp record);
    std::optional<std::int64_t> FindKeyFrame(std::int64_t time, std::int64_t end);

    CmExportSourceFactory& mFactory;
    ImPlaybackSourceToolkit* const mSource;
    std::uint64_t mAppliedUpdates = 0;  // The factory's count when the source got its updates.
    bool mHasDelivered = false;
    std::int64_t mLastTime = 0;
    std::map<std::int64_t, int> mReturns;  // How often MoveNext went back to these times since the last search.
    std::map<NmTimeStamp::CmTimeStamp, NmDatabase::SmRecordedTable> mTables;  // Those ahead, by their last record.
};

// Throws ImAuthorizationError::ExportNotAllowed if the item or any of its elements has "Export_Disallowed" set.
void RequireExportAllowed(const ImData& item);

// Returns the SmVideoCodec value of a packet, or None.
std::uint32_t GetVideoCodec(const ImData& packet);

// Call this if a span has video of this codec (an SmVideoCodec value), but none of its pictures could be exported.
// Throws ImNotSupportedError::Codec if the library has no decoder for the codec, or else ImStreamError::Read.
[[noreturn]] void ThrowUndecodable(std::uint32_t codec);

}  // namespace NmToolkit
