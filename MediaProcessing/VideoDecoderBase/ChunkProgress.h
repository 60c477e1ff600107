// Remembers how much of a chunk with several pictures a decoder has taken, while the caller feeds it again and again.
//
// It keeps a count and never a pointer, so the caller may free the chunk at any time.
#pragma once

#include <cstdint>
#include <span>
#include <utility>

#include "MediaProcessing/VideoCodecCommon/VideoDecoder.h"

namespace NmMediaProcessing {

class CmChunkProgress {
public:
    // Returns the part of the chunk that has not been taken. Unless Finish is called, the next call starts at the
    // beginning of its chunk.
    std::span<const std::uint8_t> Begin(const std::uint8_t* data, std::uint64_t size) {
        const std::uint64_t left = std::exchange(mLeft, 0);
        mOffered = left != 0 && size == mSize ? left : size;
        mSize = size;
        return {data + (size - mOffered), mOffered};
    }
    // Notes how many bytes are left, and sets the status's input flags.
    void Finish(std::uint64_t left, SmVideoDecodingResult& status) {
        mLeft = left;
        status.inputPending = left != 0;
        status.inputUntouched = left != 0 && left == mOffered;
    }
    bool IsPending() const { return mLeft != 0; }
    void Reset() { mLeft = 0; }

private:
    std::uint64_t mSize = 0, mOffered = 0, mLeft = 0;
};

}  // namespace NmMediaProcessing
