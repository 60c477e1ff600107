/*
 * Manages one byte buffer that is owned or borrowed, and fills it from a parser. ReceiveData
 * reuses the buffer if it is large enough and otherwise has Grow replace it in steps. mIsOwner
 * alone decides whether a buffer is freed, so each change of mData must keep it right.
 */
#include "Primitives/HTTP/HTTPBuffer.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <utility>

namespace NmHTTP {
namespace {

// A peer may announce any length, so no larger buffer is allocated before this many bytes have arrived.
constexpr std::size_t FirstCapacity = std::size_t{16} << 20;

}  // namespace

CmHTTPBuffer::CmHTTPBuffer(const CmHTTPBuffer& other)
    : mLength(other.mLength), mCapacity(other.mCapacity), mData(other.mData) {
    // mIsOwner is still false here, so Grow copies the other object's bytes without freeing them.
    // The copy's capacity is just its length.
    if (other.mIsOwner) Grow(mLength);
}

CmHTTPBuffer& CmHTTPBuffer::operator=(CmHTTPBuffer other) noexcept {
    Swap(other);
    return *this;
}

CmHTTPBuffer::~CmHTTPBuffer() {
    if (mIsOwner) delete[] mData;
}

std::uint8_t* CmHTTPBuffer::GetData(bool releaseOwnership) {
    if (releaseOwnership) mIsOwner = false;
    return mData;
}

void CmHTTPBuffer::Adopt(std::size_t length, std::size_t capacity, std::uint8_t* data, bool takeOwnership) {
    // Adopting the buffer that is already owned must neither free it nor give up ownership, even
    // if takeOwnership is false.
    const bool isOwnAlready = mIsOwner && mData == data;
    if (mIsOwner && !isOwnAlready) delete[] mData;
    mIsOwner = takeOwnership || isOwnAlready;
    mLength = length;
    mCapacity = capacity;
    mData = data;
}

void CmHTTPBuffer::ReceiveData(CmHTTPParser& parser, std::uint64_t length) {
    mLength = 0;
    // The limit guards allocation, so a length that fits the present buffer is not held against
    // it.
    if (length > mCapacity && length > parser.GetLimits().body)
        NM_THROW(CmHTTPError, "Error parsing input: data of " + std::to_string(length) + " octets is too long!",
                 CmHTTPError::Parse);
    if (length > mCapacity) Grow(std::min<std::uint64_t>(length, FirstCapacity));
    while (mLength < length) {
        // Doubling is capped at the announced length: 40 MiB takes buffers of 16, 32 and 40 MiB.
        if (mLength == mCapacity) Grow(std::min<std::uint64_t>(length, mCapacity * 2));
        const std::size_t wanted = std::min<std::uint64_t>(length, mCapacity) - mLength;
        std::size_t missing = wanted;
        try {
            parser.MatchOCTETS(missing, mData + mLength);
        } catch (...) {
            // missing now holds what did not arrive, so mLength counts only received bytes.
            mLength += wanted - missing;
            throw;
        }
        mLength += wanted;
    }
}

void CmHTTPBuffer::Swap(CmHTTPBuffer& other) noexcept {
    std::swap(mIsOwner, other.mIsOwner);
    std::swap(mLength, other.mLength);
    std::swap(mCapacity, other.mCapacity);
    std::swap(mData, other.mData);
}

void CmHTTPBuffer::Grow(std::size_t capacity) {
    // Allocating first leaves the old buffer intact if new throws.
    std::unique_ptr<std::uint8_t[]> grown(new std::uint8_t[capacity]);
    if (mLength > 0) std::memcpy(grown.get(), mData, mLength);
    if (mIsOwner) delete[] mData;
    mIsOwner = true;
    mCapacity = capacity;
    mData = grown.release();
}

}  // namespace NmHTTP
