// A block of interleaved, little-endian PCM samples together with its format.
//
// 8-bit samples are unsigned, and wider samples are signed. A sample count is always per channel. Consumers drop bytes
// from the front and producers append at the end, both without moving the rest. A producer may also write up to
// GetFreeSpace bytes at GetData() + GetSize() and then call SetSize.
//
// Not thread-safe. Failures: std::bad_alloc, and CmIntegrityError from Concatenate. The block is then unchanged.
#pragma once

#include <cstdint>
#include <memory>

#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmMediaProcessing {

// More than minutes of sound. One packet of a camera never decodes to that much.
inline constexpr std::uint64_t MostBytesOfOnePacket = 64 << 20;

struct SmRawAudioFormat {
    std::uint64_t channels = 0;
    std::uint64_t samplingRate = 0;
    std::uint64_t bitsPerSample = 0;

    bool IsComplete() const { return channels != 0 && samplingRate != 0 && bitsPerSample != 0; }
    bool operator==(const SmRawAudioFormat&) const = default;
};

class CmRawAudioData {
public:
    CmRawAudioData() = default;
    explicit CmRawAudioData(const SmRawAudioFormat& format) : mFormat(format) {}
    CmRawAudioData(std::uint64_t channels, std::uint64_t samplingRate, std::uint64_t bitsPerSample)
        : mFormat{channels, samplingRate, bitsPerSample} {}
    CmRawAudioData(std::uint64_t channels, std::uint64_t samplingRate, std::uint64_t bitsPerSample,
                   std::uint64_t capacity);
    // A copy holds only the valid bytes, and its capacity equals its size.
    CmRawAudioData(const CmRawAudioData& other);
    CmRawAudioData& operator=(const CmRawAudioData& other);
    virtual ~CmRawAudioData() = default;

    const SmRawAudioFormat& GetFormat() const { return mFormat; }
    std::uint64_t GetChannels() const { return mFormat.channels; }
    std::uint64_t GetSamplingRate() const { return mFormat.samplingRate; }
    std::uint64_t GetBitsPerSample() const { return mFormat.bitsPerSample; }
    void SetFormat(const SmRawAudioFormat& format) { mFormat = format; }
    void SetChannels(std::uint64_t channels) { mFormat.channels = channels; }
    void SetSamplingRate(std::uint64_t samplingRate) { mFormat.samplingRate = samplingRate; }
    void SetBitsPerSample(std::uint64_t bitsPerSample) { mFormat.bitsPerSample = bitsPerSample; }

    std::uint8_t* GetData() { return mBuffer.get() + mOffset; }
    const std::uint8_t* GetData() const { return mBuffer.get() + mOffset; }
    const std::uint8_t* GetBuffer() const { return mBuffer.get(); }
    std::uint64_t GetSize() const { return mSize; }
    std::uint64_t GetCapacity() const { return mCapacity; }
    std::uint64_t GetFreeSpace() const { return mCapacity - mOffset - mSize; }
    bool IsEmpty() const { return mSize == 0; }
    // The size is limited to the room after the data pointer.
    void SetSize(std::uint64_t size);

    // These truncate, count in whole milliseconds, and return 0 if any value of the format is 0.
    std::uint64_t GetSampleCount() const;
    std::uint64_t GetByteCountForSamples(std::uint64_t count) const;
    std::uint64_t GetSampleCountForDuration(NmTimeStamp::CmTimeSpan duration) const;
    std::uint64_t GetByteCountForDuration(NmTimeStamp::CmTimeSpan duration) const;
    NmTimeStamp::CmTimeSpan GetDurationForSamples(std::uint64_t count) const;
    NmTimeStamp::CmTimeSpan GetDuration() const { return GetDurationForSamples(GetSampleCount()); }

    // Empties the block and keeps its buffer.
    void Clear() { mOffset = mSize = 0; }
    // Empties the block and sets its capacity. The buffer is reused if it is large enough.
    void Allocate(std::uint64_t capacity);
    // Adds to the capacity. The block is emptied unless `keep` is true or `extra` is 0.
    void Grow(std::uint64_t extra, bool keep);
    // Grows the block, if necessary, until it has that much free space.
    void EnsureFreeSpace(std::uint64_t size);
    // Moves the valid bytes to the start of the buffer, so that the dropped bytes become free space again.
    void Compact();

    // The bytes must not be inside this block.
    void Append(const void* bytes, std::uint64_t size);
    void AppendSilence(std::uint64_t count);
    // Throws CmIntegrityError (InvalidState) if the formats differ.
    void Concatenate(const CmRawAudioData& other);
    // Replaces the format and content of `out`, which must be another block, with up to `count` leading samples.
    void CopySamples(std::uint64_t count, bool consume, CmRawAudioData& out);
    // Like CopySamples with `consume`, followed by Compact.
    void ExtractSamples(std::uint64_t count, CmRawAudioData& out);
    void SkipBytes(std::uint64_t size);
    void SkipDuration(NmTimeStamp::CmTimeSpan duration) { SkipBytes(GetByteCountForDuration(duration)); }

private:
    SmRawAudioFormat mFormat;
    std::unique_ptr<std::uint8_t[]> mBuffer;
    std::uint64_t mReserved = 0;  // The real size of the buffer. It grows geometrically, so appending stays linear.
    std::uint64_t mCapacity = 0;
    std::uint64_t mOffset = 0;
    std::uint64_t mSize = 0;
};

}  // namespace NmMediaProcessing
