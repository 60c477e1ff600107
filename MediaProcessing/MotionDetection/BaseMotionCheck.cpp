#include "MediaProcessing/MotionDetection/BaseMotionCheck.h"

#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

void CmBaseMotionCheck::CheckMotionLevel(double level, const ImMotionSourceInformation& source) {
    if (mOnLevel == UnsetLevel)
        NM_THROW(CmIntegrityError, "Motion-on level must be set before checking", CmIntegrityErrorCode::OutOfRange);
    const CmTimeStamp time = source.GetTimeStamp();
    const auto enter = [&](SmState state) {
        mState = state;
        mTransitionTime = time;
    };
    // A level between the off level and the on level changes nothing, and does not interrupt a delay.
    if (level >= mOnLevel) {
        if (mState == SmState::MotionEnding) enter(SmState::Motion);
        if (mState == SmState::NoMotion) enter(SmState::MotionStarting);
        if (mState == SmState::MotionStarting && mTransitionTime + mOnDelay <= time) {
            enter(SmState::Motion);
            OnMotionStarted(level, source);
        }
    } else if (level < mOffLevel) {
        if (mState == SmState::MotionStarting) enter(SmState::NoMotion);
        if (mState == SmState::Motion) enter(SmState::MotionEnding);
        if (mState == SmState::MotionEnding && mTransitionTime + mOffDelay <= time) {
            enter(SmState::NoMotion);
            OnMotionEnded(level, source);
        }
    }
}

void CmBaseMotionCheck::Reset() {
    mState = SmState::NoMotion;
    mTransitionTime = CmTimeStamp(NmTimeStamp::SmStampKind::Minimum);
}

void CmBaseMotionCheck::SetOnAndOffLevel(double on, double off) {
    const auto isFraction = [](double level) { return level >= 0.0 && level <= 1.0; };
    if (!isFraction(on))
        NM_THROW(CmIntegrityError, "Invalid motion-on level value (must be between 0.0 and 1.0)",
                 CmIntegrityErrorCode::OutOfRange);
    if (!isFraction(off))
        NM_THROW(CmIntegrityError, "Invalid motion-off level value (must be between 0.0 and 1.0)",
                 CmIntegrityErrorCode::OutOfRange);
    if (off > on)
        NM_THROW(CmIntegrityError, "Off Level must be lower than or equal to the On Level",
                 CmIntegrityErrorCode::OutOfRange);
    mOnLevel = on;
    mOffLevel = off;
}

void CmBaseMotionCheck::SetOnDelay(const CmTimeSpan& delay) {
    if (delay.GetTicks() < 0)
        NM_THROW(CmIntegrityError, "Motion-on delay cannot be negative", CmIntegrityErrorCode::OutOfRange);
    mOnDelay = delay;
}

void CmBaseMotionCheck::SetOffDelay(const CmTimeSpan& delay) {
    if (delay.GetTicks() < 0)
        NM_THROW(CmIntegrityError, "Motion-off delay cannot be negative", CmIntegrityErrorCode::OutOfRange);
    mOffDelay = delay;
}

}  // namespace NmMediaProcessing
