#include "Primitives/PixelMemory/PixelMemory.h"

#include <new>

#include "Primitives/PixelMemory/BlockStore.h"

namespace NmPixels {

namespace {

// Enough for the frames in flight of many streams.
constexpr std::size_t IdleLimit = std::size_t(256) << 20;
// Smaller blocks stay with the heap, which recycles them by itself.
constexpr std::size_t SmallestRecycled = CmPixelMemory::RecyclesBlocks ? std::size_t(32) << 10 : SIZE_MAX;
// Behind the pixels, for code that works in whole words or rows. The address sanitizer is not to miss such an access.
constexpr std::size_t SpareBytes = 128;
constexpr std::size_t AllocatedSpareBytes = CmPixelMemory::RecyclesBlocks ? SpareBytes : 0;

// Never destroyed, since static images may outlive any static store; only its blocks are freed at the end.
CmBlockStore& GetStore() {
    static CmBlockStore& store = *new CmBlockStore(IdleLimit);
    static const struct SmEnd {
        ~SmEnd() { store.GiveUpIdleBlocks(); }
    } end;
    return store;
}

}  // namespace

CmPixelMemory::CmPixelMemory(std::uint64_t size, std::uint64_t alignment) {
    constexpr std::uint64_t limit = 0x7FFFFFFF;
    if (size >= limit || size + SpareBytes + alignment >= limit) throw std::bad_alloc();
    const std::uint64_t padding = CmBlockStore::Alignment % alignment == 0 ? 0 : alignment;
    const std::size_t needed = size + padding + AllocatedSpareBytes;
    if (needed < SmallestRecycled) {
        mBlock = ::operator new(needed, std::align_val_t(CmBlockStore::Alignment));
    } else {
        mBlockSize = CmBlockStore::GetBlockSize(needed);
        mBlock = GetStore().Take(mBlockSize);
    }
    const std::uint64_t beyond = reinterpret_cast<std::uintptr_t>(mBlock) % alignment;
    mData = static_cast<std::uint8_t*>(mBlock) + (beyond == 0 ? 0 : alignment - beyond);
    mSize = size;
}

CmPixelMemory::~CmPixelMemory() {
    if (mBlockSize != 0)
        GetStore().GiveBack(mBlock, mBlockSize);
    else
        ::operator delete(mBlock, std::align_val_t(CmBlockStore::Alignment));
}

}  // namespace NmPixels
