/*
 * Holds the valid bytes as a window of mSize bytes that starts mOffset bytes into mBuffer, with
 * mOffset + mSize <= mCapacity <= mReserved. Appending writes behind the window and skipping moves
 * its front, so neither shifts the bytes already there. Skipped bytes do not count as free space
 * until Compact or Clear resets the offset. Whatever needs room goes through EnsureFreeSpace and
 * Grow, which may replace the buffer and so invalidate earlier data pointers.
 */
#include "MediaProcessing/RawAudio/RawAudioData.h"

#include <algorithm>
#include <new>

#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmTimeStamp::CmTimeSpan;

CmRawAudioData::CmRawAudioData(std::uint64_t channels, std::uint64_t samplingRate, std::uint64_t bitsPerSample,
                               std::uint64_t capacity)
    : mFormat{channels, samplingRate, bitsPerSample},
      mBuffer(new std::uint8_t[capacity]),
      mReserved(capacity),
      mCapacity(capacity) {}

CmRawAudioData::CmRawAudioData(const CmRawAudioData& other)
    : CmRawAudioData(other.GetChannels(), other.GetSamplingRate(), other.GetBitsPerSample(), other.mSize) {
    Append(other.GetData(), other.mSize);
}

CmRawAudioData& CmRawAudioData::operator=(const CmRawAudioData& other) {
    if (this == &other) return *this;
    // Comes before the format changes because it is the only step that can throw. The Append below
    // then finds enough room.
    Allocate(other.mSize);
    mFormat = other.mFormat;
    Append(other.GetData(), other.mSize);
    return *this;
}

void CmRawAudioData::SetSize(std::uint64_t size) { mSize = std::min(size, mCapacity - mOffset); }

std::uint64_t CmRawAudioData::GetSampleCount() const {
    return mFormat.IsComplete() ? mSize * 8 / mFormat.bitsPerSample / mFormat.channels : 0;
}

std::uint64_t CmRawAudioData::GetByteCountForSamples(std::uint64_t count) const {
    return mFormat.IsComplete() ? mFormat.bitsPerSample * mFormat.channels * count / 8 : 0;
}

std::uint64_t CmRawAudioData::GetSampleCountForDuration(CmTimeSpan duration) const {
    if (!mFormat.IsComplete() || duration.IsNegative()) return 0;
    // Multiplies before dividing to keep the precision: 10 ms at 44100 Hz give 441000 / 1000 =
    // 441.
    return static_cast<std::uint64_t>(duration.GetMilliseconds()) * mFormat.samplingRate / 1000;
}

std::uint64_t CmRawAudioData::GetByteCountForDuration(CmTimeSpan duration) const {
    return GetByteCountForSamples(GetSampleCountForDuration(duration));
}

CmTimeSpan CmRawAudioData::GetDurationForSamples(std::uint64_t count) const {
    if (!mFormat.IsComplete()) return {};
    return CmTimeSpan::FromMilliseconds(static_cast<std::int64_t>(count * 1000 / mFormat.samplingRate));
}

void CmRawAudioData::Allocate(std::uint64_t capacity) {
    if (capacity > mReserved) {
        mBuffer.reset(new std::uint8_t[capacity]);
        mReserved = capacity;
    }
    mCapacity = capacity;
    Clear();
}

void CmRawAudioData::Grow(std::uint64_t extra, bool keep) {
    if (extra == 0) return;
    const std::uint64_t capacity = mCapacity + extra;
    // An unsigned sum that has wrapped around is smaller than either operand.
    if (capacity < extra) throw std::bad_alloc();
    if (!keep) return Allocate(capacity);
    if (capacity > mReserved) {
        // Reserves half as much again: if 1000 bytes are reserved and 1001 needed, 1500 are
        // allocated.
        const std::uint64_t reserved = std::max(capacity, mReserved + mReserved / 2);
        std::unique_ptr<std::uint8_t[]> buffer(new std::uint8_t[reserved]);
        // The offset stays the same, so growing does not win back the skipped bytes.
        std::copy_n(GetData(), mSize, buffer.get() + mOffset);
        mBuffer = std::move(buffer);
        mReserved = reserved;
    }
    // Rises only by what was asked for. The rest of the reserve stays out of GetFreeSpace and lets
    // later calls grow without copying.
    mCapacity = capacity;
}

void CmRawAudioData::EnsureFreeSpace(std::uint64_t size) {
    if (size > GetFreeSpace()) Grow(size - GetFreeSpace(), /*keep=*/true);
}

void CmRawAudioData::Compact() {
    if (mOffset == 0) return;
    // The ranges may overlap. A forward copy handles that because the target lies before the
    // source.
    std::copy(GetData(), GetData() + mSize, mBuffer.get());
    mOffset = 0;
}

void CmRawAudioData::Append(const void* bytes, std::uint64_t size) {
    EnsureFreeSpace(size);
    // The write position is taken after EnsureFreeSpace, which may have replaced the buffer.
    std::copy_n(static_cast<const std::uint8_t*>(bytes), size, GetData() + mSize);
    mSize += size;
}

void CmRawAudioData::AppendSilence(std::uint64_t count) {
    const std::uint64_t size = GetByteCountForSamples(count);
    const std::uint8_t silence = mFormat.bitsPerSample == 8 ? 0x80 : 0;
    EnsureFreeSpace(size);
    std::fill_n(GetData() + mSize, size, silence);
    mSize += size;
}

void CmRawAudioData::Concatenate(const CmRawAudioData& other) {
    if (mFormat != other.mFormat)
        NM_THROW(NmError::CmIntegrityError, "Error concatenating audio data. Audio data is not of same format!",
                 NmError::CmIntegrityErrorCode::InvalidState);
    EnsureFreeSpace(other.mSize);  // The other block may be this one, so grow before taking its pointer.
    Append(other.GetData(), other.mSize);
}

void CmRawAudioData::CopySamples(std::uint64_t count, bool consume, CmRawAudioData& out) {
    // No block has more samples than bits, and limiting the count keeps the product from overflowing.
    const std::uint64_t size = std::min(mSize, GetByteCountForSamples(std::min(count, mSize * 8)));
    // Taking the larger value keeps the capacity of a reused output block from shrinking.
    out.Allocate(std::max(size, out.mCapacity));
    out.mFormat = mFormat;
    out.Append(GetData(), size);
    if (consume) SkipBytes(size);
}

void CmRawAudioData::ExtractSamples(std::uint64_t count, CmRawAudioData& out) {
    CopySamples(count, /*consume=*/true, out);
    Compact();
}

void CmRawAudioData::SkipBytes(std::uint64_t size) {
    size = std::min(size, mSize);
    mOffset += size;
    mSize -= size;
}

}  // namespace NmMediaProcessing
