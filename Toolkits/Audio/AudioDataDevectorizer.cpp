/*
 * Steps through a record's packages with an index and loads the next record when it runs out.
 * mLastBegin decides how a package is chosen: while it is empty, by mTarget, and once a package
 * has been returned, by that package's begin. This lets Resume continue right behind it.
 */
#include "Toolkits/Audio/AudioDataDevectorizer.h"

#include "Toolkits/Audio/AudioPackageInfo.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {

using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

bool CmAudioDataDevectorizer::MoveTo(CmTimeStamp time) {
    mTarget = time;
    mLastBegin.reset();
    const bool mayBeAtHand = !mElements.empty() && mElements.front()->GetBeginTimeStamp() <= time.GetAsMilliseconds();
    if (mayBeAtHand && (SeekInCurrent() || (FetchVector() && SeekInCurrent()))) return true;
    return MoveOnSource(time);
}

bool CmAudioDataDevectorizer::Resume() {
    // If the last package began at 1000, the source is asked for 1001, and SeekInCurrent passes
    // over packages that begin at 1000 or earlier.
    return MoveOnSource(mLastBegin ? *mLastBegin + CmTimeSpan::FromMilliseconds(1) : mTarget);
}

std::shared_ptr<ImData> CmAudioDataDevectorizer::FetchNext() {
    // Loops because a record may be empty. At the end mVector becomes null, so further calls
    // return null without asking the source until the next move.
    while (mIndex == mElements.size())
        if (!mVector || !FetchVector()) return nullptr;
    ImData* const element = mElements[mIndex++];
    mLastBegin = CmTimeStamp(element->GetBeginTimeStamp());
    return {mVector, element};
}

bool CmAudioDataDevectorizer::MoveOnSource(CmTimeStamp time) {
    // Cleared first, so that FetchNext returns null after a failed move instead of packages from
    // the old position.
    mElements.clear();
    mVector.reset();
    mIndex = 0;
    mFailure.clear();
    try {
        if (mSource.MoveTo(time.GetAsMilliseconds(), MoveToMode::TimeOrAfter) != StatusSuccess) return true;
    } catch (const ImStreamError& error) {
        if (error.GetErrorCode() != ImStreamError::Read && error.GetErrorCode() != ImStreamError::Position) throw;
        mFailure = error.GetDescription();
        return false;
    } catch (const ImNotConnectedError& error) {
        mFailure = error.GetDescription();
        return false;
    }
    if (!FetchVector()) return false;
    while (!SeekInCurrent())
        if (!FetchVector()) break;
    return true;
}

bool CmAudioDataDevectorizer::FetchVector() {
    mElements.clear();
    mIndex = 0;
    mVector = mSource.FetchData();
    if (!mVector) return false;
    const auto* const vector = dynamic_cast<const ImMediaDataVector*>(mVector.get());
    if (vector == nullptr)
        throw CmNotSupportedError<ImNotSupportedError::Method>(NM_LOCATION, "Data format not supported");
    mElements = vector->GetMediaDataVector();
    return true;
}

bool CmAudioDataDevectorizer::SeekInCurrent() {
    for (mIndex = 0; mIndex < mElements.size(); ++mIndex) {
        const SmPackageTimes times(*mElements[mIndex]);
        // For the target 1000, a package from 960 to 1000 is skipped and one from 980 to 1020 is
        // taken. The test of begin also accepts a package that begins and ends at 1000.
        if (mLastBegin ? times.begin > *mLastBegin : (times.begin >= mTarget || times.end > mTarget)) return true;
    }
    return false;
}

}  // namespace NmToolkit
