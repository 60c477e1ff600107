#include "Toolkits/Framework/Playback/RecordSearch.h"

#include <algorithm>
#include <exception>
#include <limits>
#include <string>
#include <vector>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/Thread/DebugLine.h"
#include "Toolkits/Framework/Errors/FaultLine.h"
#include "Toolkits/Framework/Playback/PassedRecords.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;

constexpr auto LongestSearch = NmTimeStamp::CmTimeSpan::FromMilliseconds(10'000);

// Returns the items of a vector, or else the record itself.
std::vector<const ImData*> GetItems(const ImData& record) {
    const auto* const vector = dynamic_cast<const ImMediaDataVector*>(&record);
    if (vector == nullptr) return {&record};
    const auto items = vector->GetMediaDataVector();
    return {items.begin(), items.end()};
}

CmGenericByteData ViewBytes(const ImData& item) {
    return {item.GetDataPointer(), item.GetDataSize(), SmAttach::OneThread};
}

// Returns the time of the key frame that a packet names, if that can be another record's.
std::optional<std::int64_t> GetNamedKeyTime(const ImData& record) {
    const ImData& first = *GetItems(record).front();
    const std::int64_t time =
        CmGenericVideoStreamDataPacket(first.GetDataPointer(), first.GetDataSize(), SmAttach::OneThread)
            .GetBeginTimeStamp()
            .GetAsMilliseconds();
    return time != 0 && time < record.GetBeginTimeStamp() ? std::optional(time) : std::nullopt;
}

void Report(const std::exception_ptr& error) {
    try {
        std::rethrow_exception(error);
    } catch (...) {
        NmThread::WriteDebugLine("A record cannot be read and is passed over: " + DescribeCurrentException());
    }
}

// Returns the time of the last key frame at or before a time in this record, or nothing if it has none.
std::optional<std::int64_t> FindKeyFrameInRecord(const ImData& record, std::int64_t time) {
    const auto items = GetItems(record);
    const auto found = std::find_if(items.rbegin(), items.rend(), [&](const ImData* item) {
        return item->GetBeginTimeStamp() <= time && IsKeyFrame(*item);
    });
    return found != items.rend() ? std::optional((*found)->GetBeginTimeStamp()) : std::nullopt;
}

}  // namespace

SmSearch GetSearch(MoveToMode mode) {
    switch (mode) {
        case MoveToMode::TimeBefore:
        case MoveToMode::TimeOrBefore:
            return SmSearch::Backward;
        case MoveToMode::TimeAfter:
        case MoveToMode::TimeOrAfter:
            return SmSearch::Forward;
        default:
            return SmSearch::Anywhere;
    }
}

bool ReadDeliverableRecord(ImPlaybackSourceToolkit& source, SmSearch search, std::unique_ptr<ImData>& data) {
    // An export has to get past a damage of any length.
    const auto end =
        CmPassedRecords::Find() != nullptr ? NmThread::CmDeadline::Never() : NmThread::CmDeadline::After(LongestSearch);
    std::exception_ptr error;
    const auto tryToRead = [&] {
        try {
            ImData* raw = nullptr;
            const std::uint32_t status = source.GetData(raw);
            data.reset(raw);
            if (status != StatusSuccess) data.reset();
            return data || !error;  // Some sources fail only once, and then have nothing at this position.
        } catch (const ImStreamError& failure) {
            if (failure.GetErrorCode() != ImStreamError::Read || search == SmSearch::Nowhere || end.IsOver() ||
                !CmPassedRecords::MayPass(failure))
                throw;
            if (error) CmPassedRecords::Note(failure);
            if (!error) error = std::current_exception();
            return false;
        }
    };
    const auto searchOn = [&](std::uint32_t (ImPlaybackSourceToolkit::*step)()) {
        while ((source.*step)() == StatusSuccess)
            if (tryToRead()) return true;
        return false;
    };
    // The storage source fails once if its table has just been moved.
    if (tryToRead() || tryToRead()) return true;
    Report(error);
    if (search != SmSearch::Backward && searchOn(&ImPlaybackSourceToolkit::MoveNext)) return true;
    if (search != SmSearch::Forward && searchOn(&ImPlaybackSourceToolkit::MovePrevious)) return true;
    if (search == SmSearch::Anywhere) std::rethrow_exception(error);
    return false;
}

bool IsVideoRecord(const ImData& record) {
    if (dynamic_cast<const ImMediaData*>(&record) == nullptr) return false;
    const auto items = GetItems(record);
    if (items.empty()) return false;
    const SmStreamPacketHeader header(items.front()->GetDataPointer(), items.front()->GetDataSize());
    if (header.IsValid()) return header.IsVideo();
    const NmTimeStamp::CmTimeStamp anyTime;
    return CmRawVideoByteDataAccess(ViewBytes(*items.front()), /*lenient=*/true, &anyTime).IsValid();
}

// Blocks and bare JPEG images always begin with a key frame.
bool IsKeyFrame(const ImData& picture) {
    const SmStreamPacketHeader header(picture.GetDataPointer(), picture.GetDataSize());
    return header.IsValid() ? header.keyFrame : IsVideoRecord(picture);
}

bool ContinuesGroup(const ImData& record) { return IsVideoRecord(record) && !IsKeyFrame(*GetItems(record).front()); }

std::shared_ptr<const ImData> FindContinuedRecord(const ImData& record, const CmReadRecord& read) {
    if (!ContinuesGroup(record)) return nullptr;
    const std::optional<std::int64_t> namedTime = GetNamedKeyTime(record);
    for (std::int64_t time = record.GetBeginTimeStamp() - 1;;) {
        auto earlier = read(time);
        if (!earlier || earlier->GetBeginTimeStamp() > time) return nullptr;
        time = earlier->GetBeginTimeStamp() - 1;
        if (!IsVideoRecord(*earlier)) continue;
        // A key frame that would lie between the two records is lost.
        if (namedTime && *namedTime > earlier->GetEndTimeStamp()) return nullptr;
        return earlier;
    }
}

std::optional<std::int64_t> CmKeyFrameSearch::Find(const ImData& record, std::int64_t time, const CmReadRecord& read) {
    if (const auto keyTime = FindKeyFrameInRecord(record, time)) return keyTime;
    const std::int64_t begin = record.GetBeginTimeStamp();
    const std::optional<std::int64_t> namedTime = GetNamedKeyTime(record);
    if (!mLast || (begin != mLast->recordBegin && (!namedTime || namedTime != mLast->namedTime)))
        mLast = SmResult{begin, namedTime, FindInEarlierRecords(record, read)};
    mLast->recordBegin = begin;
    return mLast->keyTime;
}

std::optional<std::int64_t> CmKeyFrameSearch::FindInEarlierRecords(const ImData& record,
                                                                   const CmReadRecord& read) const {
    if (const auto namedTime = GetNamedKeyTime(record)) {
        const auto named = read(*namedTime);
        if (named && FindKeyFrameInRecord(*named, *namedTime) == namedTime) return namedTime;
    }
    for (auto earlier = FindContinuedRecord(record, read); earlier; earlier = FindContinuedRecord(*earlier, read)) {
        if (const auto keyTime = FindKeyFrameInRecord(*earlier, std::numeric_limits<std::int64_t>::max()))
            return keyTime;
        if (mLast && mLast->recordBegin == earlier->GetBeginTimeStamp()) return mLast->keyTime;
    }
    return std::nullopt;
}

}  // namespace NmToolkit
