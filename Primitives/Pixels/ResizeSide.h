// The filter for one axis of a resize: the source samples and weights that make up each target sample.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Primitives/Pixels/Pixels.h"

namespace NmPixels {

// Allocates from the caller's scratch memory. Without memory, it only adds up the sizes.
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
    // Covers only `count` samples of a target of length `to`, starting at `begin`. They are indexed from 0.
    CmResizeSide(std::uint32_t from, std::uint32_t to, std::uint32_t begin, std::uint32_t count, SmFilter filter,
                 CmScratch& scratch);
    // Computes the weights. Before this call, only the sizes are known.
    void Prepare();

    // Returns the number of source samples for each target sample. They start at GetFirst and are all inside the
    // source.
    std::uint32_t GetTaps() const { return mTaps; }
    std::uint32_t GetFirst(std::uint32_t index) const { return static_cast<std::uint32_t>(mFirst[index]); }
    // The weights add up to exactly 2^GetShift().
    const std::int16_t* GetWeights(std::uint32_t index) const { return WeightsOf(index); }
    std::uint32_t GetShift() const { return mShift; }
    // If every target sample is the plain mean of n samples starting at GetFirst, returns n. Otherwise returns 0.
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
