// Memory between two guard pages, so that a test crashes if the code reads or writes one byte too far.
#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <cstddef>
#include <cstdint>
#include <new>

namespace NmTesting {

class CmGuardedMemory {
public:
    explicit CmGuardedMemory(std::size_t size) : mPage(static_cast<std::size_t>(sysconf(_SC_PAGESIZE))) {
        mSize = (size + mPage - 1) / mPage * mPage;
        void* const all = mmap(nullptr, mSize + 2 * mPage, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (all == MAP_FAILED) throw std::bad_alloc();
        mBegin = static_cast<std::uint8_t*>(all) + mPage;
        if (mprotect(mBegin, mSize, PROT_READ | PROT_WRITE) != 0) throw std::bad_alloc();
    }
    ~CmGuardedMemory() { munmap(mBegin - mPage, mSize + 2 * mPage); }
    CmGuardedMemory(const CmGuardedMemory&) = delete;
    CmGuardedMemory& operator=(const CmGuardedMemory&) = delete;

    // The begin is directly after the first guard page, and the end is directly before the second.
    std::uint8_t* GetBegin() const { return mBegin; }
    std::uint8_t* GetEnd() const { return mBegin + mSize; }

private:
    std::size_t mPage, mSize;
    std::uint8_t* mBegin;
};

}  // namespace NmTesting
