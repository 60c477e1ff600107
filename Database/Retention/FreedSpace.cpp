#include "Database/Retention/FreedSpace.h"

#include <algorithm>

namespace NmDatabase {

void CmFreedSpace::Note(const SmDiskUsage& disk) {
    FollowBanks(disk);
    const std::uint64_t sum = disk.GetSum();
    if (mCount == 0) {
        // What other programs have written since the start would hide for ever what the first deletions free.
        mHighestSum = mHasWorked ? std::max(mHighestSum, sum) : sum;
        return;
    }
    // Half of one archive is enough, because the space of each may appear at another time.
    const std::uint64_t enough = mDeleted / mCount / 2;
    if (sum + mDeleted > mHighestSum + enough) return NoteEffect(disk);
    mTakenByOthers = mHighestSum - std::min(mHighestSum, sum + mDeleted);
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
        for (std::uint64_t* const sum : {&mHighestSum, &mLowestSum}) *sum += disk.used - mUsed;
    mBanks = disk.banks;
    mUsed = disk.used;
}

void CmFreedSpace::NoteDeletion(const SmDiskUsage& before, std::uint64_t size, const SmDiskUsage& after) {
    FollowBanks(before);
    if (mIsInVain && mNextTry.IsOver()) {
        mCount = 0;
        mDeleted = 0;
        mMissing = 0;
        mHighestSum = 0;
        mPause = mPause * 2;
    }
    if (mCount == 0) mHighestSum = std::max(mHighestSum, before.GetSum());
    if (mMissing == 0) {
        mLowestSum = after.GetSum();
        mNextTry = NmThread::CmDeadline::ExactlyAfter(mPause);
    }
    mDeleted += size;
    mMissing += size;
    ++mCount;
    mEndOfPatience = NmThread::CmDeadline::ExactlyAfter(Patience);
    after.GetSum() + size > before.GetSum() + size / 2 ? NoteEffect(after) : Note(after);
}

// If deleting was in vain, another program may have freed the space. So the next one has to prove that it works.
void CmFreedSpace::NoteEffect(const SmDiskUsage& disk) {
    mHasWorked = !mIsInVain;
    mPause = FirstPause;
    mHighestSum = disk.GetSum();
    mCount = 0;
    mDeleted = 0;
    mMissing = 0;
    mIsInVain = false;
}

}  // namespace NmDatabase
