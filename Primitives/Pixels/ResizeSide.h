// One side of a resize: which source samples make each target sample, and with what weights.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Primitives/Pixels/Pixels.h"

namespace NmPixels {

// Hands out parts of the caller's scratch memory or, without memory, only counts.
class CmScratch {
public:
    explicit CmScratch(std::uint8_t* memory) : mMemory(memory) {}

    template <class T>
    T* Take(std::size_t count) {
        constexpr std::size_t alignment = 64;
        mSize += alignment - 1;
        std::uint8_t* taken = nullptr;
        if (mMemory != nullptr) {
            taken = mMemory + mSize;
            taken -= reinterpret_cast<std::uintptr_t>(taken) % alignment;
        }
        mSize += count * sizeof(T);
        return reinterpret_cast<T*>(taken);
    }
    std::size_t GetSize() const { return mSize; }

private:
    std::uint8_t* mMemory;
    std::size_t mSize = 0;
};

class CmResizeSide {
public:
    // Of a target of length `to`, only `count` samples from `begin` on are made: they have the indices from 0 on.
    CmResizeSide(std::uint32_t from, std::uint32_t to, std::uint32_t begin, std::uint32_t count, SmFilter filter,
                 CmScratch& scratch);
    // Computes the weights. Until then only the sizes are known.
    void Prepare();

    // The samples that count are those from GetFirst on, always inside of the source.
    std::uint32_t GetTaps() const { return mTaps; }
    std::uint32_t GetFirst(std::uint32_t index) const { return static_cast<std::uint32_t>(mFirst[index]); }
    // Their sum is exactly 2^GetShift().
    const std::int16_t* GetWeights(std::uint32_t index) const { return WeightsOf(index); }
    std::uint32_t GetShift() const { return mShift; }
    // How many samples, from GetFirst on, make every target sample as their plain mean; 0 where weights differ.
    std::uint32_t GetEqualTaps() const;

private:
    std::int16_t* WeightsOf(std::uint32_t index) const { return mWeights + std::size_t{index} * mStride; }
    void Compute(std::uint32_t index);
    template <class RunningSum>
    void SetWeights(std::int16_t* weights, RunningSum sumUpTo) const;
    void KeepInside(std::uint32_t index);

    SmFilter mFilter;
    std::uint32_t mFrom, mTo, mBegin, mCount;
    std::uint32_t mStride, mTaps;
    std::uint32_t mShift = 14;
    std::int32_t* mFirst;
    std::int16_t* mWeights;
};

}  // namespace NmPixels
