#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>

#include "Primitives/PixelMemory/BlockStore.h"

namespace NmPixels {

void* MapHugePages(std::size_t size) noexcept {
    constexpr std::size_t page = CmBlockStore::HugePage;
    // One page more than needed leaves room to cut the ends off at multiples of the page size.
    void* const mapped =
        mmap(nullptr, size + page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (mapped == MAP_FAILED) return nullptr;
    auto* const start = static_cast<std::uint8_t*>(mapped);
    const std::size_t before = (page - reinterpret_cast<std::uintptr_t>(start) % page) % page;
    if (before > 0) munmap(start, before);
    if (before < page) munmap(start + before + size, page - before);
    // Without huge pages the block is as good, only slower at its first use.
    madvise(start + before, size, MADV_HUGEPAGE);
    return start + before;
}

void PopulatePages(void* block, std::size_t size) noexcept {
    const std::size_t before = reinterpret_cast<std::uintptr_t>(block) % static_cast<std::size_t>(getpagesize());
    madvise(static_cast<std::uint8_t*>(block) - before, before + size, MADV_POPULATE_WRITE);
}

void UnmapHugePages(void* block, std::size_t size) noexcept { munmap(block, size); }

}  // namespace NmPixels
