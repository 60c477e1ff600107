#include <sys/mman.h>

#include <cstdint>

#include "Primitives/PixelMemory/BlockStore.h"

namespace NmPixels {
namespace {

void* Map(std::size_t size, int flags) noexcept {
    void* const mapped = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | flags, -1, 0);
    return mapped != MAP_FAILED ? mapped : nullptr;
}

}  // namespace

void* MapPages(std::size_t size) noexcept {
    constexpr std::size_t page = CmBlockStore::HugePage;
    if (size < page) return Map(size, MAP_POPULATE);
    // One page more than needed leaves room to cut the ends off at multiples of the page size.
    auto* const start = static_cast<std::uint8_t*>(Map(size + page, MAP_NORESERVE));
    if (start == nullptr) return nullptr;
    const std::size_t before = (page - reinterpret_cast<std::uintptr_t>(start) % page) % page;
    if (before > 0) munmap(start, before);
    if (before < page) munmap(start + before + size, page - before);
    // Without huge pages the block is as good, only slower at its first use.
    madvise(start + before, size, MADV_HUGEPAGE);
    return start + before;
}

void UnmapPages(void* block, std::size_t size) noexcept { munmap(block, size); }

}  // namespace NmPixels
