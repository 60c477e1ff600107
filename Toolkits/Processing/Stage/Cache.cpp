#include "Toolkits/Processing/Stage/Cache.h"

#include <algorithm>
#include <utility>

#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

constexpr std::size_t Capacity = 3;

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

void CmCache::DropRecords() {
    mRecords.clear();
    mCurrent.reset();
}

void CmCache::Reset() {
    DropRecords();
    mPosition = mSourcePosition = std::nullopt;
    mFollowsSource = true;
}

std::uint32_t CmCache::MoveNext() {
    return mPosition ? MoveTo(*mPosition, MoveToMode::TimeAfter) : Move({SmMove::SmKind::Next});
}

std::uint32_t CmCache::MovePrevious() {
    return mPosition ? MoveTo(*mPosition, MoveToMode::TimeBefore) : Move({SmMove::SmKind::Previous});
}

std::uint32_t CmCache::Move(const SmMove& move) {
    if (move.IsSequenceMove() && mPosition && mPosition != std::exchange(mSourcePosition, std::nullopt))
        mSource.MoveTo(*mPosition, MoveToMode::TimeOrBefore);
    CmRecordPtr record;
    const std::uint32_t status = Find(move, record);
    if (status == StatusSuccess) SetPosition(std::move(record));
    return status;
}

void CmCache::SetPosition(CmRecordPtr record) {
    mPosition = record ? std::optional(record->GetBeginTimeStamp()) : std::nullopt;
    mFollowsSource = !record;
    mCurrent = std::move(record);
}

CmRecordPtr CmCache::Read(std::int64_t time, MoveToMode mode) {
    CmRecordPtr record;
    Find({SmMove::SmKind::To, time, mode}, record);
    return record;
}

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
        if (record && record->GetBeginTimeStamp() == *mPosition) mCurrent = std::move(record);
    }
    return mCurrent;
}

std::uint32_t CmCache::GetData(ImData*& data) {
    data = nullptr;
    const CmRecordPtr record = ReadCurrent();
    if (!record) return StatusNone;
    data = record->Clone();
    return StatusSuccess;
}

std::uint32_t CmCache::Find(const SmMove& move, CmRecordPtr& record) {
    return Find(move, mFailsOnDamage ? SmSearch::Nowhere : move.GetSearch(), record);
}

std::uint32_t CmCache::Find(const SmMove& move, SmSearch search, CmRecordPtr& record) {
    SmMove request = move;
    if (move.kind == SmMove::SmKind::To) {
        if ((record = FindInMemory(move.time, move.mode))) return StatusSuccess;
        if (mSourcePosition == move.time && move.mode == MoveToMode::TimeAfter) request = {SmMove::SmKind::Next};
        if (mSourcePosition == move.time && move.mode == MoveToMode::TimeBefore) request = {SmMove::SmKind::Previous};
    }
    mSourcePosition.reset();
    mFollowsSource = false;
    const std::uint32_t status = request.ApplyTo(mSource);
    if (status != StatusSuccess) return status;
    if (!FetchFromSource(search, record)) return StatusNone;
    if (record) Remember(record, move);
    return StatusSuccess;
}

bool CmCache::FetchFromSource(SmSearch search, CmRecordPtr& record) {
    std::unique_ptr<ImData> data;
    if (!ReadDeliverableRecord(mSource, search, data)) return false;
    record = std::move(data);
    if (record) mSourcePosition = record->GetBeginTimeStamp();
    return true;
}

// Sources disagree on TimeBefore and TimeOrAfter for a time inside a record, so those requests are left to the source.
CmRecordPtr CmCache::FindInMemory(std::int64_t time, MoveToMode mode) const {
    if (mRecords.empty() || time < mRecords.front()->GetBeginTimeStamp() - 1 ||
        time > mRecords.back()->GetEndTimeStamp() + 1)
        return nullptr;
    const auto later = std::find_if(mRecords.begin(), mRecords.end(),
                                    [&](const CmRecordPtr& record) { return record->GetBeginTimeStamp() > time; });
    const CmRecordPtr after = later != mRecords.end() ? *later : nullptr;
    if (later == mRecords.begin()) return mode == MoveToMode::TimeAfter ? after : nullptr;

    const CmRecordPtr& atOrBefore = *(later - 1);
    const bool isAtBegin = atOrBefore->GetBeginTimeStamp() == time, isInside = Spans(*atOrBefore, time);
    switch (mode) {
        case MoveToMode::TimeAfter:
            return after;
        case MoveToMode::TimeOrAfter:
            return isAtBegin ? atOrBefore : isInside ? nullptr : after;
        case MoveToMode::TimeOrBefore:
            return isInside || after ? atOrBefore : nullptr;
        case MoveToMode::TimeBefore:
            if (isAtBegin) return later - 1 != mRecords.begin() ? *(later - 2) : nullptr;
            return isInside ? nullptr : atOrBefore;
        case MoveToMode::Time:
            if (isInside) return atOrBefore;
            if (!after) return nullptr;
            return after->GetBeginTimeStamp() - time <= time - atOrBefore->GetEndTimeStamp() ? after : atOrBefore;
    }
    return nullptr;
}

void CmCache::Remember(const CmRecordPtr& record, const SmMove& move) {
    const std::int64_t begin = record->GetBeginTimeStamp();
    for (CmRecordPtr& known : mRecords) {
        if (known->GetBeginTimeStamp() != begin) continue;
        known = record;
        return;
    }
    if (!mRecords.empty() && move.kind == SmMove::SmKind::To) {
        const ImData& first = *mRecords.front();
        const ImData& last = *mRecords.back();
        if (move.mode == MoveToMode::TimeAfter && Spans(last, move.time) && begin > last.GetBeginTimeStamp()) {
            mRecords.push_back(record);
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

void CmCache::StopLiveStream() {
    if (mLive != nullptr) mLive->StopLiveStream();
}

std::uint32_t CmCache::GetLiveData(ImData*& data, std::int64_t timeout) {
    data = nullptr;
    return RequireLive("GetLiveData").GetLiveData(data, timeout);
}

}  // namespace NmToolkit
