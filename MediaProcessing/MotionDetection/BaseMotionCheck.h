// Turns a series of motion levels into the events "motion started" and "motion ended", with hysteresis.
//
// Motion starts once the level has reached the on level and has not fallen below the off level for the on delay. It
// ends once the level has fallen below the off level and has not reached the on level for the off delay. Delays are
// measured by the time stamps of the pictures.
//
// Not thread-safe. Failures: NmError::CmIntegrityError (OutOfRange). A refused call changes nothing.
#pragma once

#include <memory>

#include "MediaProcessing/MotionDetection/MotionSourceInformation.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMediaProcessing {

class ImMotionCheck {
public:
    virtual ~ImMotionCheck() = default;
    // The level is the fraction of pixels that changed, from 0 to 1.
    virtual void CheckMotionLevel(double level, const ImMotionSourceInformation& source) = 0;
    virtual void Reset() = 0;
    // The clone has the same settings and state.
    virtual std::unique_ptr<ImMotionCheck> Clone() const = 0;
};

class CmBaseMotionCheck : public ImMotionCheck {
public:
    static constexpr double UnsetLevel = -1.0;

    // Throws unless the levels have been set.
    void CheckMotionLevel(double level, const ImMotionSourceInformation& source) override;
    // Returns to "no motion" without an event.
    void Reset() override;

    // Requires 0 <= off <= on <= 1.
    void SetOnAndOffLevel(double on, double off);
    double GetOnLevel() const { return mOnLevel; }
    double GetOffLevel() const { return mOffLevel; }
    // The delays must not be negative, and are 0 by default.
    void SetOnDelay(const NmTimeStamp::CmTimeSpan& delay);
    void SetOffDelay(const NmTimeStamp::CmTimeSpan& delay);

protected:
    virtual void OnMotionStarted(double level, const ImMotionSourceInformation& source) = 0;
    virtual void OnMotionEnded(double level, const ImMotionSourceInformation& source) = 0;

private:
    enum class SmState { NoMotion, MotionStarting, Motion, MotionEnding };

    double mOnLevel = UnsetLevel, mOffLevel = UnsetLevel;
    NmTimeStamp::CmTimeSpan mOnDelay, mOffDelay;
    NmTimeStamp::CmTimeStamp mTransitionTime{NmTimeStamp::SmStampKind::Minimum};
    SmState mState = SmState::NoMotion;
};

}  // namespace NmMediaProcessing
