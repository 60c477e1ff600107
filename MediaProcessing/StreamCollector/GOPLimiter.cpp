/*
 * Judges frames and whole blocks against three limits. Both checks reduce their input to three
 * yes-or-no answers and leave it to Judge to set or clear the last error, which also supplies the
 * return value. The counters describe the open group and grow with accepted frames alone, so
 * ResetCounts must be called before the next group.
 */
#include "MediaProcessing/StreamCollector/GOPLimiter.h"

namespace NmMediaProcessing {
namespace {

using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

// Compares unsigned ticks, because the distance between two stamps does not always fit in a CmTimeSpan.
bool IsLongerThan(const CmTimeStamp& begin, const CmTimeStamp& end, CmTimeSpan span) {
    // The first comparison keeps the unsigned difference from wrapping when `end` is earlier. The
    // cast needs a span that is not negative, which the constructor of the limits ensures.
    return end > begin && end.GetTicks() - begin.GetTicks() > static_cast<std::uint64_t>(span.GetTicks());
}

}  // namespace

CmDynamicVideoGOPLimits::CmDynamicVideoGOPLimits(std::uint64_t maximumFrames, std::uint64_t maximumBytes,
                                                 CmTimeSpan maximumSpan)
    : mMaximumFrames(maximumFrames), mMaximumBytes(maximumBytes), mMaximumSpan(maximumSpan) {
    if (maximumSpan.IsNegative())
        NM_THROW(NmError::CmIntegrityError, "Negative GOP time span given as a dynamic limit",
                 NmError::CmIntegrityErrorCode::OutOfRange);
}

bool CmVideoGOPLimiter::UpdateAndCheckLimits(std::uint64_t frameBytes, const CmTimeStamp& frameTime) {
    // While nothing is counted, each attempt sets the start anew, so a refused first frame leaves
    // no trace.
    if (mFrameCount == 0) mFirstTime = frameTime;
    // The frame is not counted yet, hence `>=`. The byte limit is compared by subtraction, which
    // cannot wrap because accepted bytes never exceed it: with 4000 of 4096 used, 96 more fit and
    // 97 do not.
    if (!Judge(mFrameCount >= mLimits.GetMaximumFrames(), frameBytes > mLimits.GetMaximumBytes() - mByteCount,
               IsLongerThan(mFirstTime, frameTime, mLimits.GetMaximumSpan())))
        return false;
    ++mFrameCount;
    mByteCount += frameBytes;
    return true;
}

bool CmVideoGOPLimiter::CheckBlockLimits(const CmGenericVideoByteDataBlock& header, std::uint64_t payloadLength) {
    return Judge(header.GetNumberOfImages() > mLimits.GetMaximumFrames(), payloadLength > mLimits.GetMaximumBytes(),
                 IsLongerThan(header.GetBeginTimeStamp(), header.GetEndTimeStamp(), mLimits.GetMaximumSpan()));
}

void CmVideoGOPLimiter::ResetCounts() {
    mFrameCount = mByteCount = 0;
    ResetLastError();
}

// The order decides which error is set if several limits are exceeded: frames, then bytes, then
// time. Success clears an older error, so a null error means acceptance.
bool CmVideoGOPLimiter::Judge(bool tooManyFrames, bool tooManyBytes, bool tooLong) {
    using Code = SmVideoStreamCollectorErrorCode;
    if (tooManyFrames)
        SetLastError({NM_LOCATION, "Maximum GOP frame count exceeded", Code::FrameLimit});
    else if (tooManyBytes)
        SetLastError({NM_LOCATION, "Maximum GOP byte size exceeded", Code::ByteLimit});
    else if (tooLong)
        SetLastError({NM_LOCATION, "Maximum GOP time span exceeded", Code::TimeSpanLimit});
    else
        ResetLastError();
    return GetLastError() == nullptr;
}

}  // namespace NmMediaProcessing
