#include "Database/Retention/FreedSpace.h"

#include <algorithm>

namespace NmDatabase {

void CmFreedSpace::Note(const SmDiskUsage& disk) {
    FollowBanks(disk);
    if (mCount == 0) return;
    // Half of it is enough, because other programs use the disk, too. At first, half of one archive is, because the
    // space of each may appear at another time.
    const std::uint64_t enough = (mIsInVain ? mMissing : mMissing / mCount) / 2;
    // If they have used up more than that, space that appears later tells. The banks alone change only one of the two:
    // a recorder that stops gives back what it has preallocated, and a repaired table counts as used again.
    const bool hasAppeared = disk.available >= mLeastAvailable + enough && disk.GetSum() >= mLeastSum + enough;
    if (hasAppeared || disk.GetSum() >= mSumInVain + enough) return NoteEffect();
    mLeastAvailable = std::min(mLeastAvailable, disk.available);
    mLeastSum = std::min(mLeastSum, disk.GetSum());
    mTakenByOthers = mSumBefore - std::min(mSumBefore, mMissing + disk.GetSum());
    if (mEndOfPatience.IsOver() && IsProof()) mIsInVain = true;
}

// A bank that has not answered in time is left out, and others come and go. What they use is neither lost nor gained.
void CmFreedSpace::FollowBanks(const SmDiskUsage& disk) {
    if (disk.banks != mBanks)
        for (std::uint64_t* const sum : {&mSumBefore, &mSumInVain, &mLeastSum}) *sum += disk.used - mUsed;
    mBanks = disk.banks;
    mUsed = disk.used;
}

void CmFreedSpace::NoteDeletion(const SmDiskUsage& before, std::uint64_t size, const SmDiskUsage& after) {
    FollowBanks(before);
    if (mIsInVain && mNextTry.IsOver()) {
        mCount = 0;
        mMissing = 0;
        mPause = mPause * 2;
    }
    if (mCount == 0) {
        mSumBefore = before.GetSum();
        mNextTry = NmThread::CmDeadline::ExactlyAfter(mPause);
    }
    mSumInVain = before.GetSum() - std::min(size, before.used);
    mLeastAvailable = mCount == 0 ? before.available : std::min(mLeastAvailable, before.available);
    mLeastSum = mCount == 0 ? mSumInVain : std::min(mLeastSum, mSumInVain);
    mMissing += size;
    ++mCount;
    mEndOfPatience = NmThread::CmDeadline::ExactlyAfter(Patience);
    // A snapshot may hold only older archives than this one.
    after.GetSum() >= mSumInVain + size / 2 ? NoteEffect() : Note(after);
}

// Where space appears late, the next deletions need not wait for one another as much. But if deleting was in vain,
// another program may have freed the space, so the next one has to prove that it works.
void CmFreedSpace::NoteEffect() {
    mMost = mIsInVain ? 1 : std::clamp(2 * mCount, Few, Many);
    mCount = 0;
    mMissing = 0;
    mPause = FirstPause;
    mIsInVain = false;
}

}  // namespace NmDatabase
