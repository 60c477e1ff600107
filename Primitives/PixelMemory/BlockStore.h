// A store of released memory blocks, kept for whoever next needs one of about that size.
//
// Memory fresh from the system costs a page fault for every 4 KB that is first written: for a frame more than any
// operation on it. Blocks of 2 MB and more lie on huge pages, which makes even their first use cheap. The store is
// bounded by bytes, and a block that nobody wanted while many others came and went is returned to the system.
//
// Threads: any. Failures: std::bad_alloc, after the idle blocks were given up in vain.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "Primitives/Lock/CriticalSection.h"

namespace NmPixels {

class CmBlockStore {
public:
    static constexpr std::size_t HugePage = std::size_t(2) << 20;
    // Every block starts at a multiple of it.
    static constexpr std::size_t Alignment = 64;
    // A block that has not been taken while so many were returned is given up.
    static constexpr std::uint64_t ReturnsUntilGivenUp = 1024;

    // Keeps up to that many idle bytes.
    explicit CmBlockStore(std::size_t limit) : mLimit(limit) {}
    ~CmBlockStore() { GiveUpIdleBlocks(); }
    CmBlockStore(const CmBlockStore&) = delete;
    CmBlockStore& operator=(const CmBlockStore&) = delete;

    // The size of the block that serves a request. Sizes go up in eighths of powers of two, so that about equal
    // requests share their blocks.
    static std::size_t GetBlockSize(std::size_t request);

    // Both take a result of GetBlockSize.
    void* Take(std::size_t blockSize);
    void GiveBack(void* block, std::size_t blockSize) noexcept;
    void GiveUpIdleBlocks() noexcept;
    std::size_t GetIdleBytes() const;

private:
    // Stands at the start of an idle block.
    struct SmIdleBlock {
        SmIdleBlock* newer;
        SmIdleBlock* older;
        std::uint64_t returned;  // the number of this return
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
    // Takes the blocks to give up off their shelves, as a list along `older`.
    SmIdleBlock* TakeSurplus() NM_REQUIRES(mSection);
    static void Free(SmIdleBlock* list) noexcept;

    const std::size_t mLimit;
    mutable NmThread::CmCriticalSection mSection{"BlockStore"};
    std::array<SmShelf, 64 * 8> mShelves NM_GUARDED_BY(mSection);
    std::size_t mIdleBytes NM_GUARDED_BY(mSection) = 0;
    std::uint64_t mReturns NM_GUARDED_BY(mSection) = 0;
};

// Memory on huge pages where the system has them; the size is a multiple of CmBlockStore::HugePage. Null on failure.
void* MapHugePages(std::size_t size) noexcept;
void UnmapHugePages(void* block, std::size_t size) noexcept;

}  // namespace NmPixels
