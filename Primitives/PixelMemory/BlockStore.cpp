/*
 * Keeps returned blocks of pages on shelves by size, so that a later request of that size need not
 * map new ones. A caller rounds its request with GetBlockSize and passes the result to Take and
 * later to GiveBack. Idle blocks are linked through their own memory, in the order of their
 * return. Blocks to be given up are detached under the lock and unmapped after it.
 */
#include "Primitives/PixelMemory/BlockStore.h"

#include <bit>
#include <new>

#include "Primitives/Clock/Clock.h"

namespace NmPixels {

std::size_t CmBlockStore::GetBlockSize(std::size_t request) {
    constexpr std::size_t smallest = 4096;
    if (request <= smallest) return smallest;
    const auto roundUp = [](std::size_t size, std::size_t step) { return (size + step - 1) / step * step; };
    // Steps are an eighth of the power of two in the request: 5000 has steps of 512 and becomes
    // 5120.
    const std::size_t size = roundUp(request, std::bit_floor(request) / 8);
    return size < HugePage ? size : roundUp(size, HugePage);
}

// Eight shelves for each power of two, chosen by the three bits below the highest: 5120 is on 12 *
// 8 + 2 = 98. Take does not compare sizes, so they must come from GetBlockSize.
std::size_t CmBlockStore::GetShelf(std::size_t blockSize) {
    const int power = std::bit_width(blockSize) - 1;
    return static_cast<std::size_t>(power) * 8 + (blockSize >> (power - 3)) % 8;
}

void* CmBlockStore::Take(std::size_t blockSize) {
    {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        if (mBlocksInUse++ == 0) mInUseSince = NmThread::CmClock::GetMonotonicTime();
        if (SmIdleBlock* const block = mShelves[GetShelf(blockSize)].newest) {
            Remove(block);
            return block;
        }
    }
    if (void* const block = MapPages(blockSize)) return block;
    // Idle blocks of other sizes may hold the memory that is lacking. The lock is free here, as
    // GiveUpIdleBlocks takes it itself.
    GiveUpIdleBlocks();
    if (void* const block = MapPages(blockSize)) return block;
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    // Undoes the count from above, or the store would never see all blocks returned.
    --mBlocksInUse;
    throw std::bad_alloc();
}

void CmBlockStore::GiveBack(void* memory, std::size_t blockSize) noexcept {
    const bool fits = blockSize <= mLimit;
    SmIdleBlock* surplus;
    {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        if (fits) {
            SmShelf& shelf = mShelves[GetShelf(blockSize)];
            // The node overwrites the start of the returned memory.
            auto* const block = new (memory) SmIdleBlock{nullptr, shelf.newest, ++mReturns, blockSize};
            (shelf.newest != nullptr ? shelf.newest->newer : shelf.oldest) = block;
            shelf.newest = block;
            mIdleBytes += blockSize;
        }
        const bool streamsHaveEnded =
            --mBlocksInUse == 0 && NmThread::CmClock::GetMonotonicTime() - mInUseSince >= ShortestStream.count();
        surplus = streamsHaveEnded ? TakeAll() : TakeSurplus();
    }
    Free(surplus);
    if (!fits) UnmapPages(memory, blockSize);
}

void CmBlockStore::GiveUpIdleBlocks() noexcept {
    SmIdleBlock* all;
    {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        all = TakeAll();
    }
    Free(all);
}

std::size_t CmBlockStore::GetIdleBytes() const {
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    return mIdleBytes;
}

CmBlockStore::SmIdleBlock* CmBlockStore::FindOldest() const {
    SmIdleBlock* oldest = nullptr;
    for (const SmShelf& shelf : mShelves)
        if (shelf.oldest != nullptr && (oldest == nullptr || shelf.oldest->returned < oldest->returned))
            oldest = shelf.oldest;
    return oldest;
}

void CmBlockStore::Remove(SmIdleBlock* block) {
    SmShelf& shelf = mShelves[GetShelf(block->size)];
    (block->newer != nullptr ? block->newer->older : shelf.newest) = block->older;
    (block->older != nullptr ? block->older->newer : shelf.oldest) = block->newer;
    mIdleBytes -= block->size;
}

CmBlockStore::SmIdleBlock* CmBlockStore::TakeSurplus() {
    // Looking for old blocks means looking at all shelves, so it is not done at every return.
    const bool lookForOld = mReturns % 64 == 0;
    SmIdleBlock* surplus = nullptr;
    while (mIdleBytes > mLimit || lookForOld) {
        SmIdleBlock* const oldest = FindOldest();
        // Above the limit the oldest block goes whatever its age. Below it, one goes after enough
        // later returns.
        if (oldest == nullptr || (mIdleBytes <= mLimit && mReturns - oldest->returned < ReturnsUntilGivenUp)) break;
        // Must come before the next line, which reuses a link that Remove reads.
        Remove(oldest);
        oldest->older = surplus;
        surplus = oldest;
    }
    return surplus;
}

CmBlockStore::SmIdleBlock* CmBlockStore::TakeAll() {
    SmIdleBlock* all = nullptr;
    for (const SmShelf& shelf : mShelves)
        while (SmIdleBlock* const block = shelf.oldest) {
            // Moves the shelf's oldest block on, which ends the loop.
            Remove(block);
            block->older = all;
            all = block;
        }
    return all;
}

void CmBlockStore::Free(SmIdleBlock* list) noexcept {
    while (list != nullptr) {
        SmIdleBlock* const block = list;
        // The link lies in the pages that are about to be unmapped, so it is read first.
        list = block->older;
        UnmapPages(block, block->size);
    }
}

}  // namespace NmPixels
