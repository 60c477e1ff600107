// A block of uninitialized pixel memory. Its destructor returns it to a process-wide store.
//
// Writing to fresh memory costs more than any pixel operation, so released blocks are reused for later frames (see
// BlockStore.h). Under the address sanitizer each block is allocated and freed individually, so that a use after free
// is detected.
//
// Threads: an object is not thread-safe, but the store is. Failures: std::bad_alloc.
#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

#if defined(__SANITIZE_ADDRESS__)
#define NM_ADDRESS_SANITIZER
#elif defined(__has_feature)
#if __has_feature(address_sanitizer)
#define NM_ADDRESS_SANITIZER
#endif
#endif

namespace NmPixels {

class CmPixelMemory {
public:
#ifdef NM_ADDRESS_SANITIZER
    static constexpr bool RecyclesBlocks = false;
#else
    static constexpr bool RecyclesBlocks = true;
#endif

    CmPixelMemory() = default;
    // The alignment need not be a power of two. A request for 2 GB or more fails.
    CmPixelMemory(std::uint64_t size, std::uint64_t alignment);
    CmPixelMemory(CmPixelMemory&& other) noexcept { Swap(other); }
    CmPixelMemory& operator=(CmPixelMemory&& other) noexcept {
        CmPixelMemory(std::move(other)).Swap(*this);
        return *this;
    }
    ~CmPixelMemory();

    std::uint8_t* GetData() const { return mData; }
    std::uint64_t GetSize() const { return mSize; }

private:
    void Swap(CmPixelMemory& other) noexcept {
        std::swap(mBlock, other.mBlock);
        std::swap(mBlockSize, other.mBlockSize);
        std::swap(mData, other.mData);
        std::swap(mSize, other.mSize);
    }

    void* mBlock = nullptr;
    std::size_t mBlockSize = 0;
    std::uint8_t* mData = nullptr;
    std::uint64_t mSize = 0;
};

}  // namespace NmPixels
