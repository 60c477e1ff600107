// A read cache of three consecutive records, which the video decoder stages put in front of a playback source.
//
// Several readers inside such a stage ask for the same or neighbouring records. The cache answers from memory whenever
// it knows what the source would answer, and steps the source instead of seeking when it can. It keeps its own
// position, which survives failed moves and configuration updates. Moves pass over records that the source cannot
// deliver. Live calls are passed through.
//
// If a clock was set back, the source plays one recording to its end, and then another one that begins earlier.
// MoveNext and MovePrevious do the same. A search by time ends there, so that it never mixes the two; PassTurn then
// continues.
//
// Threads: one call at a time, except for Break. Failures: those of the source, and ImInvalidOperationError for live
// calls if the source has no live interface.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "Toolkits/Processing/Stage/Move.h"

namespace NmToolkit {

using CmRecordPtr = std::shared_ptr<const ImData>;

class CmCache final : public ImPlaybackSourceToolkit, public ImLiveSourceToolkit {
public:
    // The source is not owned.
    explicit CmCache(ImPlaybackSourceToolkit& source)
        : mSource(source), mLive(dynamic_cast<ImLiveSourceToolkit*>(&source)) {}

    // Returns the record that MoveTo would move to, or null. The position stays where it is.
    CmRecordPtr Read(std::int64_t time, MoveToMode mode);
    // Returns the last record that begins at or before the time, or null. Throws if the source cannot deliver it.
    CmRecordPtr ReadExactly(std::int64_t time);
    // Finds the record of a move in memory or else in the source. After success the record is null if the source moved
    // but did not deliver it. The position stays where it is.
    std::uint32_t Find(const SmMove& move, CmRecordPtr& record);
    // Returns the record at the position, or null.
    CmRecordPtr ReadCurrent();
    // If the last search has ended where the source continues in another recording of the same time, this moves there.
    std::uint32_t PassTurn();
    // The source may deliver other records for the same times from now on. The position stays where it is.
    void DropRecords();

    void Break() override { mSource.Break(); }
    void Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                 std::uint64_t timeout) override;
    void ConnectSimple(std::uint64_t timeout) override;
    void Disconnect() override;
    void UpdateConfigurationList(const ConfigurationList& settings) override;
    void UpdateConfiguration(const std::string& key, const std::string& value) override;

    std::uint32_t MoveFirst() override { return Move({SmMove::SmKind::First}); }
    std::uint32_t MoveLast() override { return Move({SmMove::SmKind::Last}); }
    std::uint32_t MoveNext() override;
    std::uint32_t MovePrevious() override;
    std::uint32_t MoveNextSequence() override { return Move({SmMove::SmKind::NextSequence}); }
    std::uint32_t MovePreviousSequence() override { return Move({SmMove::SmKind::PreviousSequence}); }
    std::uint32_t MoveTo(std::int64_t time, MoveToMode mode) override { return Move({SmMove::SmKind::To, time, mode}); }
    std::uint32_t GetData(ImData*& data) override;

    void StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) override;
    void UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection> selection) override;
    void StopLiveStream() override;
    std::uint32_t GetLiveData(ImData*& data, std::int64_t timeout) override;

private:
    std::uint32_t Move(const SmMove& move);
    std::uint32_t Find(const SmMove& move, SmSearch search, CmRecordPtr& record);
    // Returns the step that leads to the record of a search, or the search itself if it is no neighbour.
    SmMove FindStep(const SmMove& search);
    bool EndsAtTurn(const SmMove& step, std::int64_t start, const ImData& record);
    CmRecordPtr FindInMemory(std::int64_t time, MoveToMode mode) const;
    // Returns false if the source can deliver no record in that direction.
    bool FetchFromSource(SmSearch search, CmRecordPtr& record);
    void Remember(const CmRecordPtr& record, const SmMove& move);
    void SetPosition(CmRecordPtr record);
    void Reset();
    ImLiveSourceToolkit& RequireLive(const char* operation) const;

    ImPlaybackSourceToolkit& mSource;
    ImLiveSourceToolkit* const mLive;

    std::deque<CmRecordPtr> mRecords;  // Consecutive, the earliest first.
    // Positions are the begin times of records.
    std::optional<std::int64_t> mPosition;
    std::optional<std::int64_t> mSourcePosition;  // Absent if it is unknown.
    bool mFollowsSource = true;                   // The position is the source's, whose record has not been read.
    CmRecordPtr mCurrent;                         // The record at mPosition, unless an update has dropped it.
    std::optional<SmMove> mTurn;                  // The step with which the source leaves the recording.
};

}  // namespace NmToolkit
