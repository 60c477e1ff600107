/*
 * Answers moves and reads from a few neighbouring records in memory, and asks the source only for
 * what they cannot prove. Find is the centre: it looks in memory, lets FindStep replace a search
 * by a cheaper step, fetches the record, and has Remember keep it. The position of the caller,
 * mPosition, is separate from mSourcePosition, which is where the source is known to stand and is
 * empty when that is uncertain. Live calls bypass the records and go straight to the live source.
 */
#include "Toolkits/Processing/Stage/Cache.h"

#include <algorithm>
#include <utility>

#include "Primitives/TimeStamp/Recordings.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

constexpr std::size_t Capacity = 3;

// Both ends count as inside.
bool Spans(const ImData& record, std::int64_t time) {
    return record.GetBeginTimeStamp() <= time && time <= record.GetEndTimeStamp();
}

}  // namespace

void CmCache::Connect(const std::set<std::string>& requested, std::set<std::string>& provided, std::uint64_t timeout) {
    mSource.Connect(requested, provided, timeout);
    Reset();
}

void CmCache::ConnectSimple(std::uint64_t timeout) {
    mSource.ConnectSimple(timeout);
    Reset();
}

void CmCache::Disconnect() {
    mSource.Disconnect();
    Reset();
}

// An update may give an inner stage a new mask, which the records in memory do not carry.
void CmCache::UpdateConfigurationList(const ConfigurationList& settings) {
    DropRecords();
    mSource.UpdateConfigurationList(settings);
}

void CmCache::UpdateConfiguration(const std::string& key, const std::string& value) {
    DropRecords();
    mSource.UpdateConfiguration(key, value);
}

// Leaves mPosition alone, so that after an update ReadCurrent fetches the record at the same place
// again.
void CmCache::DropRecords() {
    mRecords.clear();
    mCurrent.reset();
}

void CmCache::Reset() {
    DropRecords();
    mPosition = mSourcePosition = std::nullopt;
    mFollowsSource = true;
}

// With a position, the step becomes a search for the record after it, which memory may answer.
// Without one, the source itself has to step.
std::uint32_t CmCache::MoveNext() {
    if (!mPosition) return Move({SmMove::SmKind::Next});
    const std::uint32_t status = MoveTo(*mPosition, MoveToMode::TimeAfter);
    return status == StatusSuccess ? status : PassTurn();
}

std::uint32_t CmCache::MovePrevious() {
    if (!mPosition) return Move({SmMove::SmKind::Previous});
    const std::uint32_t status = MoveTo(*mPosition, MoveToMode::TimeBefore);
    return status == StatusSuccess ? status : PassTurn();
}

// Find leaves a step in mTurn when a search stops at the end of a recording, and only an explicit
// step may then cross into the next one. The copy is needed because Find empties mTurn while it
// still uses the move.
std::uint32_t CmCache::PassTurn() { return mTurn ? Move(SmMove(*mTurn)) : StatusNone; }

std::uint32_t CmCache::Move(const SmMove& move) {
    // Such a move starts from where the source stands, and reads may have taken it elsewhere, so
    // it is first brought back to mPosition. The exchange also marks its place as unknown.
    if (move.IsSequenceMove() && mPosition && mPosition != std::exchange(mSourcePosition, std::nullopt))
        mSource.MoveTo(*mPosition, MoveToMode::TimeOrBefore);
    CmRecordPtr record;
    const std::uint32_t status = Find(move, record);
    if (status == StatusSuccess) SetPosition(std::move(record));
    return status;
}

// A null record means that the position is unknown, and the next read takes whatever the source
// stands at.
void CmCache::SetPosition(CmRecordPtr record) {
    mPosition = record ? std::optional(record->GetBeginTimeStamp()) : std::nullopt;
    mFollowsSource = !record;
    mCurrent = std::move(record);
}

// Leaves mPosition as it is, though the source may move. Gives null if nothing is found.
CmRecordPtr CmCache::Read(std::int64_t time, MoveToMode mode) {
    CmRecordPtr record;
    Find({SmMove::SmKind::To, time, mode}, record);
    return record;
}

// The record may begin before the given time, so a caller that needs an exact match must compare.
CmRecordPtr CmCache::ReadExactly(std::int64_t time) {
    CmRecordPtr record;
    Find({SmMove::SmKind::To, time, MoveToMode::TimeOrBefore}, SmSearch::Nowhere, record);
    return record;
}

CmRecordPtr CmCache::ReadCurrent() {
    if (mFollowsSource) {
        CmRecordPtr record;
        FetchFromSource(SmSearch::Nowhere, record);
        SetPosition(std::move(record));
        if (mCurrent) mRecords = {mCurrent};
    } else if (mPosition && !mCurrent) {
        CmRecordPtr record = ReadExactly(*mPosition);
        // After DropRecords another record may be found here. It is not taken for the current one
        // unless it begins exactly at the position.
        if (record && record->GetBeginTimeStamp() == *mPosition) mCurrent = std::move(record);
    }
    return mCurrent;
}

std::uint32_t CmCache::GetData(ImData*& data) {
    data = nullptr;
    const CmRecordPtr record = ReadCurrent();
    if (!record) return StatusNone;
    // The caller gets its own copy, as the record stays in memory for later reads.
    data = record->Clone();
    return StatusSuccess;
}

std::uint32_t CmCache::Find(const SmMove& move, CmRecordPtr& record) { return Find(move, move.GetSearch(), record); }

std::uint32_t CmCache::Find(const SmMove& move, SmSearch search, CmRecordPtr& record) {
    mTurn.reset();
    const bool isSearch = move.kind == SmMove::SmKind::To;
    if (isSearch && (record = FindInMemory(move.time, move.mode))) return StatusSuccess;
    const SmMove request = isSearch ? FindStep(move) : move;
    // The place is forgotten until FetchFromSource has read a record, so a failure in between
    // cannot leave a wrong one behind.
    const std::optional<std::int64_t> start = std::exchange(mSourcePosition, std::nullopt);
    mFollowsSource = false;
    const std::uint32_t status = request.ApplyTo(mSource);
    if (status != StatusSuccess) return status;
    if (!FetchFromSource(search, record)) return StatusNone;
    if (!record) return StatusSuccess;
    // The kinds differ only if FindStep has chosen a step, and it sets mSourcePosition before
    // that, so start has a value here.
    if (isSearch && request.kind != move.kind && EndsAtTurn(request, *start, *record)) {
        record.reset();
        return StatusNone;
    }
    Remember(record, move);
    return StatusSuccess;
}

SmMove CmCache::FindStep(const SmMove& search) {
    if (search.mode == MoveToMode::Time || search.mode == MoveToMode::TimeOrAfter) return search;
    const bool isForward = search.mode == MoveToMode::TimeAfter;
    std::int64_t start = search.time;  // The start of the record from which the step leads.
    // At or before 999 is the same as before 1000, so a record that begins at 1000 can lead there
    // by one step back.
    if (search.mode == MoveToMode::TimeOrBefore) ++start;
    const auto isKnown = [&] {
        if (mRecords.empty()) return false;
        // A time inside the last record counts as its beginning: with a record from 1000 to 1040,
        // the search after 1020 becomes a step from 1000.
        if (isForward && Spans(*mRecords.back(), start)) start = mRecords.back()->GetBeginTimeStamp();
        return (isForward ? mRecords.back() : mRecords.front())->GetBeginTimeStamp() == start;
    };
    if (!isKnown() && start != mPosition) {
        CmRecordPtr record;
        // Only the record at that time tells what is next to it.
        if (search.mode == MoveToMode::TimeOrBefore ||
            mSource.MoveTo(start, MoveToMode::TimeOrBefore) != StatusSuccess ||
            !FetchFromSource(SmSearch::Backward, record) || !record)
            return search;
        mRecords = {record};
        if (!Spans(*record, start))
            return isForward ? search : SmMove{SmMove::SmKind::To, start, MoveToMode::TimeOrBefore};
        start = record->GetBeginTimeStamp();
    }
    if (mSourcePosition != start && mSource.MoveTo(start, MoveToMode::TimeOrBefore) != StatusSuccess) return search;
    mSourcePosition = start;
    return {isForward ? SmMove::SmKind::Next : SmMove::SmKind::Previous};
}

// Returns whether the step from `start` has led into another recording, and then goes back. Some sources deliver sound
// that begins within the record of video before it.
bool CmCache::EndsAtTurn(const SmMove& step, std::int64_t start, const ImData& record) {
    const bool isForward = step.kind == SmMove::SmKind::Next;
    const auto known = std::find_if(mRecords.begin(), mRecords.end(),
                                    [&](const CmRecordPtr& each) { return each->GetBeginTimeStamp() == start; });
    const std::int64_t begin = record.GetBeginTimeStamp(), end = record.GetEndTimeStamp();
    // A step that runs against its own direction in time has entered another recording.
    bool isTurn = isForward ? begin < start : begin > start;
    if (!isTurn && known != mRecords.end() && IsVideoRecord(**known) && IsVideoRecord(record)) {
        const std::int64_t earlierEnd = isForward ? (*known)->GetEndTimeStamp() : end;
        // Neighbours in one recording may overlap a little. If the earlier video record ends at
        // 1040 and the later begins at 1010, it is a turn if the permitted overlap is at most 30
        // ms.
        isTurn = begin == start ||
                 std::max(begin, start) + NmTimeStamp::LongestRecordOverlap.GetMilliseconds() <= earlierEnd;
    }
    if (!isTurn) return false;
    mSourcePosition.reset();
    if ((isForward ? mSource.MovePrevious() : mSource.MoveNext()) != StatusSuccess) return true;
    CmRecordPtr back;  // The step may have passed over damaged records.
    if (!FetchFromSource(isForward ? SmSearch::Backward : SmSearch::Forward, back)) return true;
    // Set only once the source is back on a readable record. Otherwise PassTurn has nothing to
    // repeat and reports no record.
    mTurn = step;
    return true;
}

// True with a null record is possible. The place of the source then stays unknown.
bool CmCache::FetchFromSource(SmSearch search, CmRecordPtr& record) {
    std::unique_ptr<ImData> data;
    if (!ReadDeliverableRecord(mSource, search, data)) return false;
    record = std::move(data);
    if (record) mSourcePosition = record->GetBeginTimeStamp();
    return true;
}

// Sources disagree on TimeBefore and TimeOrAfter for a time inside a record, so those requests are left to the source.
CmRecordPtr CmCache::FindInMemory(std::int64_t time, MoveToMode mode) const {
    // One millisecond beyond either end can still be answered, since no whole millisecond lies
    // between: with a first record at 1000, the one after 999 is known.
    if (mRecords.empty() || time < mRecords.front()->GetBeginTimeStamp() - 1 ||
        time > mRecords.back()->GetEndTimeStamp() + 1)
        return nullptr;
    const auto later = std::find_if(mRecords.begin(), mRecords.end(),
                                    [&](const CmRecordPtr& record) { return record->GetBeginTimeStamp() > time; });
    const CmRecordPtr after = later != mRecords.end() ? *later : nullptr;
    if (later == mRecords.begin()) return mode == MoveToMode::TimeAfter ? after : nullptr;

    const CmRecordPtr& atOrBefore = *(later - 1);
    const bool isAtBegin = atOrBefore->GetBeginTimeStamp() == time, isInside = Spans(*atOrBefore, time);
    // In a long gap between two held records the source is asked, except in the last millisecond
    // before the later one.
    if (!isInside && after && time + 1 < after->GetBeginTimeStamp() &&
        after->GetBeginTimeStamp() - atOrBefore->GetEndTimeStamp() > LongestProvenInterval)
        return nullptr;
    switch (mode) {
        case MoveToMode::TimeAfter:
            return after;
        case MoveToMode::TimeOrAfter:
            return isAtBegin ? atOrBefore : isInside ? nullptr : after;
        case MoveToMode::TimeOrBefore:
            // Just past the last record the answer is left to the source, as a record that is not
            // held may begin there.
            return isInside || after ? atOrBefore : nullptr;
        case MoveToMode::TimeBefore:
            if (isAtBegin) return later - 1 != mRecords.begin() ? *(later - 2) : nullptr;
            return isInside ? nullptr : atOrBefore;
        case MoveToMode::Time:
            if (isInside) return atOrBefore;
            if (!after) return nullptr;
            // The nearer record wins, and a tie goes to the later. Between an end at 1040 and a
            // beginning at 1080, 1060 gives the later record and 1059 the earlier.
            return after->GetBeginTimeStamp() - time <= time - atOrBefore->GetEndTimeStamp() ? after : atOrBefore;
    }
    return nullptr;
}

// Keeps mRecords an unbroken run in ascending order, on which FindInMemory depends. A record joins
// at an end only if the search proves it to be the direct neighbour. Otherwise it replaces the
// run.
void CmCache::Remember(const CmRecordPtr& record, const SmMove& move) {
    const std::int64_t begin = record->GetBeginTimeStamp();
    // Any other move can lead to another recording of the same time.
    if (move.kind != SmMove::SmKind::To) mRecords.clear();
    if (!mRecords.empty()) {
        const ImData& first = *mRecords.front();
        const ImData& last = *mRecords.back();
        if (move.mode == MoveToMode::TimeAfter && Spans(last, move.time) && begin > last.GetBeginTimeStamp()) {
            mRecords.push_back(record);
            // The record farthest from the direction of travel is given up.
            if (mRecords.size() > Capacity) mRecords.pop_front();
            return;
        }
        const bool askedForPrevious =
            (move.mode == MoveToMode::TimeBefore && Spans(first, move.time)) ||
            (move.mode == MoveToMode::TimeOrBefore && move.time == first.GetBeginTimeStamp() - 1);
        if (askedForPrevious && begin < first.GetBeginTimeStamp()) {
            mRecords.push_front(record);
            if (mRecords.size() > Capacity) mRecords.pop_back();
            return;
        }
    }
    mRecords = {record};
}

ImLiveSourceToolkit& CmCache::RequireLive(const char* operation) const {
    if (mLive == nullptr) throw CmInvalidOperationError<ImInvalidOperationError::WrongState>(operation);
    return *mLive;
}

void CmCache::StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) {
    RequireLive("StartLiveStream").StartLiveStream(std::move(selection));
    Reset();
}

void CmCache::UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection> selection) {
    RequireLive("UpdateLiveStreamSelection").UpdateLiveStreamSelection(std::move(selection));
}

// Without a live source this does nothing, whereas the other live calls throw.
void CmCache::StopLiveStream() {
    if (mLive != nullptr) mLive->StopLiveStream();
}

std::uint32_t CmCache::GetLiveData(ImData*& data, std::int64_t timeout) {
    data = nullptr;
    return RequireLive("GetLiveData").GetLiveData(data, timeout);
}

}  // namespace NmToolkit
