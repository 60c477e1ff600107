/*
 * Reads the record at the position of a playback source and, where it is damaged, moves on in the
 * permitted direction to one that can be read. A failed position is tried twice before the search
 * leaves it, and the searches that had to move are counted per thread. The remaining functions
 * tell from the first item of a record whether it holds video and whether it begins with a key
 * frame.
 */
#include "Toolkits/Framework/Playback/RecordSearch.h"

#include <exception>
#include <string>
#include <vector>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/Thread/DebugLine.h"
#include "Toolkits/Framework/Errors/FaultLine.h"
#include "Toolkits/Framework/Playback/PassedRecords.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;

// Kept per thread, so a caller can compare the count before and after its own reads without seeing
// searches of other threads.
thread_local std::uint64_t interruptions = 0;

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

void Report(const std::exception_ptr& error) {
    try {
        std::rethrow_exception(error);
    } catch (...) {
        NmThread::WriteDebugLine("A record cannot be read and is passed over: " + DescribeCurrentException());
    }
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

// True with empty data means that the source has nothing here and reported no error. After an
// error only real data counts as success. False means that no readable record was found in the
// given direction; the source then stays where the search ended.
bool ReadDeliverableRecord(ImPlaybackSourceToolkit& source, SmSearch search, std::unique_ptr<ImData>& data) {
    // An export has to get past a damage of any length.
    const auto end =
        CmPassedRecords::IsInCall() ? NmThread::CmDeadline::Never() : NmThread::CmDeadline::After(LongestSearch);
    std::exception_ptr error;
    const auto tryToRead = [&] {
        try {
            ImData* raw = nullptr;
            const std::uint32_t status = source.GetData(raw);
            // Takes ownership before the status is looked at, so an object that comes with a
            // failure status is freed as well.
            data.reset(raw);
            if (status != StatusSuccess) data.reset();
            return data || !error;  // Some sources fail only once, and then have nothing at this position.
        } catch (const ImStreamError& failure) {
            if (failure.GetErrorCode() != ImStreamError::Read || search == SmSearch::Nowhere || end.IsOver() ||
                !CmPassedRecords::MayPass(failure))
                throw;
            // The first failure is only kept, not noted, because the second try at the same
            // position may succeed. If that fails too it is noted here, so a damaged record counts
            // once.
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
    ++interruptions;
    if (search != SmSearch::Backward && searchOn(&ImPlaybackSourceToolkit::MoveNext)) return true;
    if (search != SmSearch::Forward && searchOn(&ImPlaybackSourceToolkit::MovePrevious)) return true;
    // Only a search in both directions ends with the first error; a search in one direction ends
    // with false.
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

std::uint64_t CountInterruptedSearches() { return interruptions; }

// Blocks and bare JPEG images always begin with a key frame.
bool IsKeyFrame(const ImData& picture) {
    const SmStreamPacketHeader header(picture.GetDataPointer(), picture.GetDataSize());
    return header.IsValid() ? header.keyFrame : IsVideoRecord(picture);
}

// The order of the two tests matters: a video record has at least one item, so front() is valid.
bool ContinuesGroup(const ImData& record) { return IsVideoRecord(record) && !IsKeyFrame(*GetItems(record).front()); }

}  // namespace NmToolkit
