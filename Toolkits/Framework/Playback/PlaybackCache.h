// A cache in front of a source that makes playback smooth. It keeps the records around the current position, serves a
// move from them whenever they prove what its result is, and prefetches in the playing direction.
//
// A record that the source cannot deliver costs only itself: a move that reaches it continues in its own direction.
//
// If the source does not support playback, live calls are forwarded and moves find nothing. The caller keeps ownership
// of the source.
//
// Threads: one thread at a time, called the user below, makes the moves. Any thread may call Break, Clear,
// InvalidateTimeRange and the Find methods. Those calls never wait for the source, and neither does a move that is
// served from the cache. The exception is a record at either end of the recording: once it has been shown, a move
// reads it again from time to time to see whether it has gained a neighbour.
// Failures: the toolkit errors of the source and of the cache itself.
//
// Design
//
// The source has one cursor, which the user and the fill thread share. mPosition is the record that the user is on, and
// mPositioned says whether the source's cursor is there too. Each entry stores the begin times of its neighbours, which
// is how the cache knows that no record lies between two entries.
//
// There are four locks, and they are taken in this order:
//   mThreadLock  serializes starting and stopping the fill thread. That thread never takes it, so it can be joined
//                while the lock is held.
//   mGate        gives the user priority for mSourceLock. It guards no data.
//   mSourceLock  gives one thread the source's cursor. It is held during slow calls.
//   mLock        guards the entries and the position. It is never held during a call into the source.
//
// MoveNext shows how they work together:
// 1. Under mLock alone, the user looks for the next record among the entries. On a hit it updates mPosition, clears
//    mPositioned, wakes the fill thread and returns.
// 2. On a miss it takes mSourceLock (CmUsersTurn). If the fill thread has that lock, the user holds mGate while it
//    waits. The fill thread passes through mGate before each fetch, so the user waits for one fetch at most.
// 3. The user looks at the entries again, because that fetch has often brought the record.
// 4. Otherwise it moves the source's cursor back to mPosition if necessary (Reposition), notes mGeneration, steps the
//    source and reads the record (MoveSource).
// 5. It stores the record under mLock, unless Clear or InvalidateTimeRange has made it stale in the meantime.
//    mGeneration and mInvalidated detect that.
//
// The fill thread follows the neighbour times from mPosition to the first record that is missing, and fetches it as in
// steps 4 and 5 without changing mPosition. It ignores errors, since the user's own move will meet them. If it consumes
// a Break that was meant for the user, it sends that Break to the source again.
#pragma once

#include <cstdint>
#include <functional>
#include <limits>
#include <optional>
#include <set>
#include <string>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/Thread.h"
#include "Toolkits/Framework/Playback/ImPlaybackCache.h"
#include "Toolkits/Framework/Playback/PlaybackCacheEntries.h"
#include "Toolkits/Framework/Playback/RecordSearch.h"

namespace NmToolkit {

class CmPlaybackCache : public ImPlaybackCache {
public:
    explicit CmPlaybackCache(ImSourceToolkit* source);
    ~CmPlaybackCache() override;

    void Break() override { mSource->Break(); }
    void Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                 std::uint64_t timeout) override;
    void ConnectSimple(std::uint64_t timeout) override;
    void Disconnect() override;
    void UpdateConfigurationList(const ConfigurationList& settings) override;
    void UpdateConfiguration(const std::string& name, const std::string& value) override;

    void StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) override;
    void UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection> selection) override;
    void StopLiveStream() override;
    std::uint32_t GetLiveData(ImData*& data, std::int64_t timeout) override;

    std::uint32_t MoveFirst() override;
    std::uint32_t MoveLast() override;
    std::uint32_t MoveNext() override;
    std::uint32_t MovePrevious() override;
    std::uint32_t MoveNextSequence() override;
    std::uint32_t MovePreviousSequence() override;
    std::uint32_t MoveTo(std::int64_t time, MoveToMode mode) override;
    std::uint32_t GetData(ImData*& data) override;

    ImSourceToolkit* GetSourceToolkit() const override { return mSource; }
    void InvalidateTimeRange(std::int64_t a, std::int64_t b) override;
    void Clear() override;
    double GetPlaybackRate() const override;
    void SetPlaybackRate(double rate) override;
    [[nodiscard]] bool FindCachedTime(std::int64_t time, MoveToMode mode, std::uint32_t& status,
                                      std::int64_t& key) const override;

private:
    using SourceMove = std::uint32_t (ImPlaybackSourceToolkit::*)();
    enum class SmFetchFor { User, Cache };  // Only a fetch for the user changes the position.
    // The default range is empty.
    struct SmTimeRange {
        std::int64_t begin = std::numeric_limits<std::int64_t>::max();
        std::int64_t end = std::numeric_limits<std::int64_t>::min();
        // Returns whether the range overlaps the span between two neighbour times. A `next` of 0 means unknown.
        bool Touches(std::int64_t previous, std::int64_t next) const {
            return previous <= end && (next == 0 || next >= begin);
        }
    };

    // Holds mSourceLock for the user, who waits at most for the fetch that is in progress.
    class NM_SCOPED_LOCK CmUsersTurn {
    public:
        explicit CmUsersTurn(CmPlaybackCache& cache) NM_ACQUIRE(cache.mSourceLock) : mSection(cache.mSourceLock) {
            if (cache.mSourceLock.TryEnter()) return;
            const NmThread::CmScopedCriticalSectionLock gate(cache.mGate);
            cache.mSourceLock.Enter();
        }
        ~CmUsersTurn() NM_RELEASE() { mSection.Leave(); }
        CmUsersTurn(const CmUsersTurn&) = delete;
        CmUsersTurn& operator=(const CmUsersTurn&) = delete;

    private:
        NmThread::CmCriticalSection& mSection;
    };

    ImLiveSourceToolkit& Live() const;
    // Performs a move on the source and caches the record that it reaches, or the next one that the source can deliver.
    // storedKey receives that record's key, or 0.
    std::uint32_t MoveSource(SmFetchFor fetchFor, SmSearch search, const std::function<std::uint32_t()>& move,
                             std::int64_t* storedKey = nullptr) NM_REQUIRES(mSourceLock);
    std::int64_t Store(std::unique_ptr<ImData> data, SmFetchFor fetchFor, std::uint64_t generation)
        NM_REQUIRES(mSourceLock);
    // Moves the source's cursor back to the current record, in preparation for a step in the given direction. Returns
    // true if that record has been deleted and the cursor is already on the next one.
    bool Reposition(SmSearch direction) NM_REQUIRES(mSourceLock);
    std::uint32_t MoveToEnd(SourceMove move);
    std::uint32_t MoveSequence(SmSearch direction, SourceMove move);
    std::uint32_t Step(SmSearch direction, SourceMove move);
    bool StepInCache(SmSearch direction);
    bool MoveToInCache(std::int64_t time, MoveToMode mode, std::uint32_t& status);
    void SetCachedPosition(std::int64_t key) NM_REQUIRES(mLock);
    void ClearEntries() NM_REQUIRES(mLock);
    void Forget();  // Clears both the records and the position.

    void Trim();
    void TrimToSize() NM_REQUIRES(mLock);
    void Refresh(std::int64_t key);
    void PostponeRefresh(std::int64_t key);

    static bool FillThreadFunction(void* cache);
    void Fill();
    std::optional<SmMoveTarget> ChooseTarget() const;

    ImSourceToolkit* const mSource;
    ImLiveSourceToolkit* const mLive;          // Null if the source has no live interface.
    ImPlaybackSourceToolkit* const mPlayback;  // Null if the source has no playback interface.
    std::set<std::string> mProvided;           // The properties that Connect provided; kept until Disconnect.

    // Held during every call into the source except Break, Connect, Disconnect and UpdateLiveStreamSelection.
    NmThread::CmCriticalSection mSourceLock{"CmPlaybackCache source"};
    // Locks are not fair, so without this gate the fill thread could retake mSourceLock before the user wakes up.
    NmThread::CmCriticalSection mGate{"CmPlaybackCache gate"};

    // Held only briefly, and never during a call into the source.
    mutable NmThread::CmCriticalSection mLock{"CmPlaybackCache"};
    CmPlaybackCacheEntries mEntries NM_GUARDED_BY(mLock);
    std::int64_t mPosition NM_GUARDED_BY(mLock) = 0;  // The begin time of the current record, or 0.
    bool mPositioned NM_GUARDED_BY(mLock) = false;    // The source's cursor is on the current record.
    double mRate NM_GUARDED_BY(mLock) = 0;
    std::uint64_t mGeneration NM_GUARDED_BY(mLock) = 0;  // Clear increments it, which voids earlier fetches.
    SmTimeRange mInvalidated NM_GUARDED_BY(mLock);       // Since the latest move of the source began.

    NmThread::CmCriticalSection mThreadLock{"CmPlaybackCache thread"};  // Taken before the other locks.
    bool mRunning NM_GUARDED_BY(mThreadLock) = false;
    NmThread::CmCondition mStop{false, false};
    NmThread::CmCondition mWake{false, false};
    NmThread::CmThread mThread{FillThreadFunction};
};

}  // namespace NmToolkit
