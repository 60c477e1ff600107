// A cache of released memory blocks, which are reused for later requests of a similar size.
//
// Fresh memory from the system costs a page fault for every 4 KB on first write, which for a frame is more than any
// operation on it costs. Blocks of 2 MB or more use huge pages, so even their first use is cheap. The pages of smaller
// ones are populated by a single call, which takes about half as long. No block is from the heap, because the heap
// would keep most of the memory of a freed one. The cache has a size limit, and a block that stays unused for long is
// returned to the system. So are all idle blocks when the last block in use comes back after a long time, because then
// the streams have ended.
//
// Thread-safe. Throws std::bad_alloc if an allocation fails even after all idle blocks have been freed.
#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>

#include "Primitives/Lock/CriticalSection.h"

namespace NmPixels {

class CmBlockStore {
public:
    static constexpr std::size_t HugePage = std::size_t(2) << 20;
    // The alignment of every block.
    static constexpr std::size_t Alignment = 64;
    // An idle block is freed after this many other blocks have been returned.
    static constexpr std::uint64_t ReturnsUntilGivenUp = 1024;
    // Blocks that are in use for less than this without a pause belong to single pictures, and more will follow.
    static constexpr std::chrono::nanoseconds ShortestStream = std::chrono::seconds(10);

    // The store keeps at most `limit` idle bytes.
    explicit CmBlockStore(std::size_t limit) : mLimit(limit) {}
    ~CmBlockStore() { GiveUpIdleBlocks(); }
    CmBlockStore(const CmBlockStore&) = delete;
    CmBlockStore& operator=(const CmBlockStore&) = delete;

    // Returns the block size for a request. Sizes rise in eighths of a power of two, so similar requests share blocks.
    static std::size_t GetBlockSize(std::size_t request);

    // Both take a size that GetBlockSize returned.
    void* Take(std::size_t blockSize);
    void GiveBack(void* block, std::size_t blockSize) noexcept;
    void GiveUpIdleBlocks() noexcept;
    std::size_t GetIdleBytes() const;

private:
    // The header at the start of an idle block.
    struct SmIdleBlock {
        SmIdleBlock* newer;
        SmIdleBlock* older;
        std::uint64_t returned;  // The value of the return counter when it was returned.
        std::size_t size;
    };
    // The idle blocks of one size.
    struct SmShelf {
        SmIdleBlock* newest = nullptr;
        SmIdleBlock* oldest = nullptr;
    };

    static std::size_t GetShelf(std::size_t blockSize);
    SmIdleBlock* FindOldest() const NM_REQUIRES(mSection);
    void Remove(SmIdleBlock* block) NM_REQUIRES(mSection);
    // Removes the blocks that should be freed from their shelves, and returns them as a list linked by `older`.
    SmIdleBlock* TakeSurplus() NM_REQUIRES(mSection);
    SmIdleBlock* TakeAll() NM_REQUIRES(mSection);
    static void Free(SmIdleBlock* list) noexcept;

    const std::size_t mLimit;
    mutable NmThread::CmCriticalSection mSection{"BlockStore"};
    std::array<SmShelf, 64 * 8> mShelves NM_GUARDED_BY(mSection);
    std::size_t mIdleBytes NM_GUARDED_BY(mSection) = 0;
    std::uint64_t mReturns NM_GUARDED_BY(mSection) = 0;
    std::uint64_t mBlocksInUse NM_GUARDED_BY(mSection) = 0;
    std::int64_t mInUseSince NM_GUARDED_BY(mSection) = 0;  // On the monotonic clock.
};

// These take sizes that GetBlockSize returned. MapPages returns null on failure.
void* MapPages(std::size_t size) noexcept;
void UnmapPages(void* block, std::size_t size) noexcept;

}  // namespace NmPixels
