// Finds out whether deleting archives frees space on a disk.
//
// A snapshot, a recycle bin or another program can hold what is deleted. Whoever deletes until there is enough space
// would then delete everything. So this class compares what deletions should have freed with what the disk has gained.
// The free space alone misleads, because cameras and copies use it up at once. But its sum with the space that the
// banks use there stays the same if a deletion works, and falls if it does not.
//
// Other programs use the disk, too. What they write hides the space that appears, and what they remove looks like it.
// But if deleting is in vain, their files that come and go do not raise the sum above what it was before the deletions,
// less what was deleted. So that is the proof. If space appears below that, this is only a sign, which counts for some
// more archives.
//
// Some file systems free the space only after a minute. Until then it counts as expected, so that nothing more is
// deleted for the same need. If it does not appear, no more archives may be deleted until it does. Only one is tried
// now and then, after pauses that double each time, because the verdict can be wrong. Small archives prove nothing
// while other programs write as much, so some more of them may go then.
//
// One object serves one disk. Not thread-safe.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Primitives/Thread/Deadline.h"

namespace NmDatabase {

struct SmDiskUsage {
    std::uint64_t GetSum() const { return available + used; }

    std::uint64_t available = 0;  // bytes
    std::uint64_t used = 0;       // What the banks use.
    std::size_t banks = 0;
};

class CmFreedSpace {
public:
    // Archives are deleted if fewer bytes than the limit are free.
    explicit CmFreedSpace(std::uint64_t limit) : mLimit(limit) {}

    // Call this now and then, and before MayDelete.
    void Note(const SmDiskUsage& disk);
    // Call this after an archive of that size was deleted.
    void NoteDeletion(const SmDiskUsage& before, std::uint64_t size, const SmDiskUsage& after);
    bool MayDelete() const {
        return !IsProof() || (mIsInVain ? mNextTry.IsOver() : mCount == 0 || (mHasWorked && IsSignEnough()));
    }
    // Returns true if the space should have appeared by now.
    bool IsInVain() const { return mIsInVain; }
    // Returns the bytes that will probably become free soon.
    std::uint64_t GetExpected() const { return mIsInVain || mEndOfPatience.IsOver() ? 0 : mMissing; }

private:
    static constexpr std::size_t Many = 20;
    static constexpr NmTimeStamp::CmTimeSpan Patience = NmTimeStamp::CmTimeSpan::FromMinutes(2),
                                             FirstPause = NmTimeStamp::CmTimeSpan::FromMinutes(10);

    void FollowBanks(const SmDiskUsage& disk);
    void NoteEffect();
    // Other programs can hide as much as the limit, because cameras and they have used up the free space.
    bool IsSignEnough() const { return mCount < Many || mDeleted < mLimit; }
    bool IsProof() const {
        constexpr std::uint64_t part = 16;  // What other programs write in a minute is normally less.
        return mDeleted >= mLimit / part || mTakenByOthers < mDeleted / 2 || mCount >= Many;
    }

    const std::uint64_t mLimit;
    std::size_t mBanks = 0;  // Both are from the last call.
    std::uint64_t mUsed = 0;
    // The deletions since the last one that is known to have freed space. Each later try counts anew.
    std::size_t mCount = 0;
    std::uint64_t mDeleted = 0;
    std::uint64_t mSumBefore = 0;
    std::uint64_t mTakenByOthers = 0;  // Since then, if none has freed anything.
    // What should have appeared since the last sign, and the lowest sum since then.
    std::uint64_t mMissing = 0, mLowestSum = 0;
    bool mHasWorked = false;  // The first one has to prove that deleting works, because some servers restart often.
    NmThread::CmDeadline mEndOfPatience = NmThread::CmDeadline::Never(), mNextTry = mEndOfPatience;
    NmTimeStamp::CmTimeSpan mPause = FirstPause;  // Before the next try.
    bool mIsInVain = false;
};

}  // namespace NmDatabase
