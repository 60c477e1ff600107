#include "Database/Retention/FreedSpace.h"

#include <algorithm>

namespace NmDatabase {

void CmFreedSpace::Note(const SmDiskUsage& disk) {
    if (mCount == 0) return;
    if (disk.banks != mBanks) {
        // A bank that has not answered in time is left out. Without it, the numbers cannot be compared. If it stays
        // away, or if there is another one now, the next deletion has to prove that deleting works. Banks that come and
        // go would allow one after the other.
        if (mIsInVain || !mEndOfPatience.IsOver()) return;
        mIsInVain = ++mUnproven == Few;
        if (mIsInVain) return;
        mCount = 0;
        mMissing = 0;
        mMost = 1;
        return;
    }
    const std::uint64_t enough = mMissing / 2;  // Other programs use the disk, too.
    // If they have used up more than that, space that appears later tells. The banks alone change only one of the two:
    // a recorder that stops gives back what it has preallocated, and a repaired table counts as used again.
    const bool hasAppeared = disk.available >= mLeastAvailable + enough && disk.GetSum() >= mLeastSum + enough;
    if (hasAppeared || disk.GetSum() >= mSumInVain + enough) return NoteEffect();
    mLeastAvailable = std::min(mLeastAvailable, disk.available);
    mLeastSum = std::min(mLeastSum, disk.GetSum());
    mTakenByOthers = mSumBefore - std::min(mSumBefore, mMissing + disk.GetSum());
    if (mEndOfPatience.IsOver() && IsProof()) mIsInVain = true;
}

void CmFreedSpace::NoteDeletion(const SmDiskUsage& before, std::uint64_t size, const SmDiskUsage& after) {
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
    mBanks = after.banks;
    mEndOfPatience = NmThread::CmDeadline::ExactlyAfter(Patience);
    // A snapshot may hold only older archives than this one.
    after.GetSum() >= mSumInVain + size / 2 ? NoteEffect() : Note(after);
}

// Where space appears late, the next deletions need not wait for one another as much.
void CmFreedSpace::NoteEffect() {
    mMost = std::clamp(2 * mCount, Few, Many);
    mCount = 0;
    mMissing = 0;
    mUnproven = 0;
    mPause = FirstPause;
    mIsInVain = false;
}

}  // namespace NmDatabase
