// The recent items of a fork, which any number of readers follow, each at its own position.
//
// The writer never waits for a reader: old items are trimmed, and a reader that has fallen behind misses them. Media
// and other items have different limits, so they are kept in two lanes. Together they are also limited in bytes, since
// a hostile camera may send a thousand huge pictures in one group. Every item keeps the index that it got on arrival,
// and a reader takes the lower index of its two next items. A step therefore costs the same for any queue length.
//
// When an update changes the privacy masks, the queue keeps its items, because a recorder needs them. Read gives them
// the new mask instead, and leaves out pictures into which the old one was drawn.
//
// Pictures may depend on media that a reader has missed, and not every camera numbers its packets. So the next video
// packet gets the property FollowsLoss, unless it is a key frame. A key frame gets it if it needs parameter sets that
// the reader has missed, because some cameras send them only once.
//
// Thread-safe. The lock is never held while an item is examined, cloned or deleted.
#pragma once

#include <Ostrakit/Data.h>

#include <atomic>
#include <boost/container/deque.hpp>
#include <boost/container/small_vector.hpp>
#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <vector>

#include "Primitives/Thread/ConditionVariable.h"
#include "Toolkits/Framework/Live/HeldMasks.h"

namespace NmToolkit {

class CmForkQueue {
private:
    struct SmEntry {
        std::uint64_t index;
        std::uint64_t size;  // In bytes, of which a decoded picture counts a quarter.
        bool startsGroup, isVideo;
        bool hasParameterSets;
        std::size_t parameterSets;     // A hash of those that the item needs, or 0 if none have arrived.
        std::shared_ptr<ImData> item;  // The result of ShareData, so its Clone copies nothing.
        SmHeldMasks masks;             // Those of the queue when the item arrived.
    };
    // Unlike a std::deque, an empty one allocates nothing.
    using CmEntries = boost::container::deque<SmEntry>;

public:
    struct SmSettings {
        std::uint64_t maximumLength = 3;  // In media items.
        bool bufferCurrentGOP = false;
        // In bytes. One honest group of pictures fits, even if it lasts a minute in 4K. Decoded pictures may take four
        // times as much. The newest item always stays.
        std::uint64_t maximumSize = 256 << 20;
        // Whether a line of the debug file says that a reader has begun to miss media. A pipe may carry a recording,
        // while viewers of a live source fall behind every now and then.
        bool reportsLosses = false;
    };

    // A place between two items.
    struct SmPosition {
        std::uint64_t index = 0;  // The index of the item before it. The first item has the index 1.
        std::uint64_t media = 0;  // The number of media items before it.
        std::uint64_t other = 0;  // The number of other items before it.
    };

    // One reader's options and state. Only the queue touches the state, under its lock.
    class CmReader {
    public:
        bool includeBufferedGOP = false;
        bool skipToMostRecentGOP = false;

    private:
        friend class CmForkQueue;

        SmPosition mPosition;
        bool mIsBehind = false;          // It has missed media since it last had all there was.
        bool mAwaitsGroup = false;       // Pictures before the next key frame cannot be decoded.
        bool mHasMissedMedia = false;    // Since its last video packet.
        std::size_t mParameterSets = 0;  // The hash of those that it has got.
        std::uint64_t mPreambleEnd = 0;  // The index of the newest item when the reader joined.
        std::uint64_t mFailures = 0;     // The queue's failure count when the reader joined.
        NmThread::CmConditionVariable mWakeUp;
    };

    enum class SmJoin { AsFirstReader, BesideOthers };

    // The items that were in the queue. The caller deletes them when it holds no lock. Nothing is allocated for them,
    // so the queue can be cleared when memory has run out.
    struct SmCleared {
        CmEntries media, other;
    };

    explicit CmForkQueue(const SmSettings& settings) : mSettings(settings) {}

    void Push(std::unique_ptr<ImData> item);
    // Tells the masks of the source, which apply to all items that are queued now. See HeldMasks.h.
    void ReplaceMasks(const SmHeldMasks& masks);
    SmHeldMasks GetMasks();
    [[nodiscard]] SmCleared Clear();
    // Clears the queue and ends the stream of all readers that have joined. The first of them to read gets the error,
    // and the others get ImStreamError::Read.
    [[nodiscard]] SmCleared Fail(std::exception_ptr error);

    // Sets the reader's position to the end of the queue, or to the buffered group if it asks for that.
    void Join(CmReader& reader, SmJoin how);
    // Returns the reader's next item, or null on timeout. Throws ImBreakError if `cancel` is set.
    std::unique_ptr<ImData> Read(CmReader& reader, const NmThread::CmDeadline& deadline,
                                 const std::atomic<bool>& cancel);
    // Makes a waiting reader look at its cancel flag.
    void Wake(CmReader& reader);

private:
    using CmWakeUps = NmThread::CmConditionVariable::CmWakeUps;

    using CmTrimmed = boost::container::small_vector<std::shared_ptr<ImData>, 2>;

    struct SmLane {
        std::uint64_t GetEnd() const { return dropped + entries.size(); }
        // Moves `next` past the entries that are gone and returns its entry, or null at the end.
        const SmEntry* Find(std::uint64_t& next) const;
        CmEntries TakeAll();

        CmEntries entries;
        std::uint64_t dropped = 0;
    };

    SmPosition GetEnd() const NM_REQUIRES(mLock) {
        return {mMedia.GetEnd() + mOther.GetEnd(), mMedia.GetEnd(), mOther.GetEnd()};
    }
    void Trim(std::uint64_t limit, CmTrimmed& trimmed) NM_REQUIRES(mLock);
    void DropOldest(SmLane& lane, CmTrimmed& trimmed) NM_REQUIRES(mLock);
    SmCleared DropAll() NM_REQUIRES(mLock);
    void WakeAll(CmWakeUps& wakeUps) NM_REQUIRES(mLock);
    const SmEntry* Advance(CmReader& reader) NM_REQUIRES(mLock);
    // Returns how many media items the reader has missed, if that has just begun.
    std::uint64_t CountNewLosses(CmReader& reader) NM_REQUIRES(mLock);
    void ThrowIfFailed(const CmReader& reader) NM_REQUIRES(mLock);

    const SmSettings mSettings;
    NmThread::CmPlainLock mLock;
    SmLane mMedia NM_GUARDED_BY(mLock);
    SmLane mOther NM_GUARDED_BY(mLock);
    std::uint64_t mSize NM_GUARDED_BY(mLock) = 0;                // The sum of both lanes.
    std::optional<SmPosition> mGroupStart NM_GUARDED_BY(mLock);  // Just before the newest item that started a group.
    std::size_t mParameterSets NM_GUARDED_BY(mLock) = 0;         // The hash of the latest ones.
    SmHeldMasks mMasks NM_GUARDED_BY(mLock);
    std::vector<CmReader*> mWaiting NM_GUARDED_BY(mLock);
    std::uint64_t mFailures NM_GUARDED_BY(mLock) = 0;
    std::exception_ptr mLastFailure NM_GUARDED_BY(mLock);  // Null once a reader has taken it.
};

}  // namespace NmToolkit
