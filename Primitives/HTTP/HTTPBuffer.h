// The bytes of a body or a chunk, in a buffer that is either owned or borrowed from the caller. Copying the object
// copies an owned buffer, but only the pointer to a borrowed one.
//
// Not thread-safe.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Primitives/HTTP/HTTPParser.h"

namespace NmHTTP {

class CmHTTPBuffer {
public:
    std::size_t GetLength() const { return mLength; }
    std::size_t GetCapacity() const { return mCapacity; }
    const std::uint8_t* GetData() const { return mData; }
    // If releaseOwnership is true, the caller must free the buffer with delete[]. This object can still use it until
    // then.
    std::uint8_t* GetData(bool releaseOwnership);

protected:
    CmHTTPBuffer() = default;
    CmHTTPBuffer(const CmHTTPBuffer& other);
    CmHTTPBuffer(CmHTTPBuffer&& other) noexcept { Swap(other); }
    CmHTTPBuffer& operator=(CmHTTPBuffer other) noexcept;
    ~CmHTTPBuffer();

    void Adopt(std::size_t length, std::size_t capacity, std::uint8_t* data, bool takeOwnership);
    bool IsOwner() const { return mIsOwner; }
    // Keeps the buffer for reuse.
    void Clear() { mLength = 0; }
    // Receives exactly length bytes. A buffer that is too small is replaced by an owned one; a borrowed buffer is never
    // freed. After a failure, the length is the number of bytes received.
    void ReceiveData(CmHTTPParser& parser, std::uint64_t length);

private:
    void Swap(CmHTTPBuffer& other) noexcept;
    // Replaces the buffer with an owned one that starts with the same bytes.
    void Grow(std::size_t capacity);

    bool mIsOwner = false;
    std::size_t mLength = 0;
    std::size_t mCapacity = 0;
    std::uint8_t* mData = nullptr;
};

}  // namespace NmHTTP
