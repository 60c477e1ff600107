// Finds out whether deleting archives frees space on a disk.
//
// A snapshot, a recycle bin or another program can hold what is deleted. Whoever deletes until there is enough space
// would then delete everything. So this class compares what deletions should have freed with what the disk has gained.
// The free space alone misleads, because cameras and copies use it up at once. But its sum with the space that the
// banks use there stays the same if a deletion works, and falls if it does not.
//
// Some file systems free the space only after a minute. Until then it counts as expected, so that nothing more is
// deleted for the same need. After a few deletions without effect, or one after a start, no more are allowed until
// space appears. Only one is tried now and then, after pauses that double each time, in case other programs have used
// up the space so fast that it was not seen. Small archives prove nothing while other programs write as much, so some
// more of them may go then.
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
    // Archives of fewer bytes are small.
    explicit CmFreedSpace(std::uint64_t smallSize = 0) : mSmallSize(smallSize) {}

    // Call this now and then, and before MayDelete.
    void Note(const SmDiskUsage& disk);
    // Call this after an archive of that size was deleted.
    void NoteDeletion(const SmDiskUsage& before, std::uint64_t size, const SmDiskUsage& after);
    bool MayDelete() const { return !IsProof() || (mIsInVain ? mNextTry.IsOver() : mCount < mMost); }
    // Returns true if the space should have appeared by now.
    bool IsInVain() const { return mIsInVain; }
    // Returns the bytes that will probably become free soon.
    std::uint64_t GetExpected() const { return mIsInVain || mEndOfPatience.IsOver() ? 0 : mMissing; }

private:
    static constexpr std::size_t Few = 4, Many = 20;
    static constexpr NmTimeStamp::CmTimeSpan Patience = NmTimeStamp::CmTimeSpan::FromMinutes(2),
                                             FirstPause = NmTimeStamp::CmTimeSpan::FromMinutes(60);

    void FollowBanks(const SmDiskUsage& disk);
    void NoteEffect();
    bool IsProof() const { return mMissing >= mSmallSize || mTakenByOthers < mMissing / 2 || mCount >= Many; }

    const std::uint64_t mSmallSize;
    std::size_t mBanks = 0;  // Both are from the last call.
    std::uint64_t mUsed = 0;
    // The deletions that have had no effect yet, and what they should have freed. Each later try counts anew.
    std::size_t mCount = 0;
    std::uint64_t mMissing = 0;
    std::size_t mMost = 1;  // The first one has to prove that deleting works, because some servers restart often.
    std::uint64_t mSumBefore = 0, mSumInVain = 0;      // Before the first one, and if the last one frees nothing.
    std::uint64_t mTakenByOthers = 0;                  // Since the first one, if none has freed anything.
    std::uint64_t mLeastAvailable = 0, mLeastSum = 0;  // Since the first one.
    NmThread::CmDeadline mEndOfPatience = NmThread::CmDeadline::Never(), mNextTry = mEndOfPatience;
    NmTimeStamp::CmTimeSpan mPause = FirstPause;  // Before the next try.
    bool mIsInVain = false;
};

}  // namespace NmDatabase
