// Lets a test decide which allocations fail. Including this replaces operator new in the whole test program, except
// under the sanitizers, which keep their own.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdlib>
#include <new>

namespace NmTesting {

// Asked for each allocation of any thread, unless it is null. Returns true if the allocation fails. It must not
// allocate.
inline constinit std::atomic<bool (*)()> allocationFails = nullptr;

// Returns false under the sanitizers. Resets the function above.
inline bool CanAllocationsFail() {
    static std::atomic<bool> asked = false;
    allocationFails = [] {
        asked = true;
        return false;
    };
    ::operator delete(::operator new(1));
    allocationFails = nullptr;
    return asked;
}

inline void* AllocateUnlessItFails(std::size_t size) noexcept {
    const auto fails = allocationFails.load();
    return fails != nullptr && fails() ? nullptr : std::malloc(size > 0 ? size : 1);
}

}  // namespace NmTesting

// These are weak, because the sanitizers keep their own.
[[gnu::weak, gnu::noinline]] void* operator new(std::size_t size) {
    void* const memory = NmTesting::AllocateUnlessItFails(size);
    if (memory == nullptr) throw std::bad_alloc();
    return memory;
}
[[gnu::weak, gnu::noinline]] void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    return NmTesting::AllocateUnlessItFails(size);
}
[[gnu::weak, gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::weak, gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
[[gnu::weak, gnu::noinline]] void operator delete(void* memory, const std::nothrow_t&) noexcept { std::free(memory); }
