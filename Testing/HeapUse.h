// Measures the heap, for tests that check that memory stays level.
#pragma once

#include <malloc.h>

#include <cstddef>
#include <cstdint>

// The sanitizers replace the allocator and define this function. In other builds its address is null.
extern "C" [[gnu::weak]] std::size_t __sanitizer_get_current_allocated_bytes();

namespace NmTesting {

// Returns the number of bytes that the process has allocated and not yet freed.
inline std::int64_t GetHeapUse() {
    if (__sanitizer_get_current_allocated_bytes != nullptr)
        return static_cast<std::int64_t>(__sanitizer_get_current_allocated_bytes());
    const struct mallinfo2 info = mallinfo2();
    return static_cast<std::int64_t>(info.uordblks + info.hblkhd);
}

}  // namespace NmTesting
