#include "Database/Retention/FreedSpace.h"

#include <algorithm>

namespace NmDatabase {

void CmFreedSpace::Note(const SmDiskUsage& disk) {
    FollowBanks(disk);
    if (mCount == 0) return;
    const std::uint64_t sum = disk.GetSum();
    // Half of one archive is enough, because the space of each may appear at another time.
    const std::uint64_t enough = mDeleted / mCount / 2;
    if (sum + mDeleted > mSumBefore + enough) return NoteEffect();
    mTakenByOthers = mSumBefore - std::min(mSumBefore, sum + mDeleted);
    if (mMissing == 0) return;
    if (!mIsInVain && IsSignEnough() && sum > mLowestSum + enough) {
        mHasWorked = true;
        mMissing = 0;
        return;
    }
    mLowestSum = std::min(mLowestSum, sum);
    if (mEndOfPatience.IsOver() && IsProof()) mIsInVain = true;
}

// A bank that has not answered in time is left out, and others come and go. What they use is neither lost nor gained.
void CmFreedSpace::FollowBanks(const SmDiskUsage& disk) {
    if (disk.banks != mBanks)
        for (std::uint64_t* const sum : {&mSumBefore, &mLowestSum}) *sum += disk.used - mUsed;
    mBanks = disk.banks;
    mUsed = disk.used;
}

void CmFreedSpace::NoteDeletion(const SmDiskUsage& before, std::uint64_t size, const SmDiskUsage& after) {
    FollowBanks(before);
    if (mIsInVain && mNextTry.IsOver()) {
        mCount = 0;
        mDeleted = 0;
        mMissing = 0;
        mPause = mPause * 2;
    }
    // An earlier sum would hide what this frees if other programs have written much since.
    if (mCount == 0) mSumBefore = before.GetSum();
    if (mMissing == 0) {
        mLowestSum = after.GetSum();
        mNextTry = NmThread::CmDeadline::ExactlyAfter(mPause);
    }
    mDeleted += size;
    mMissing += size;
    ++mCount;
    mEndOfPatience = NmThread::CmDeadline::ExactlyAfter(Patience);
    after.GetSum() + size > before.GetSum() + size / 2 ? NoteEffect() : Note(after);
}

// If deleting was in vain, another program may have freed the space. So the next one has to prove that it works.
void CmFreedSpace::NoteEffect() {
    mHasWorked = !mIsInVain;
    mPause = FirstPause;
    mCount = 0;
    mDeleted = 0;
    mMissing = 0;
    mIsInVain = false;
}

}  // namespace NmDatabase
