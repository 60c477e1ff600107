// The octets of a body or a chunk, in a buffer of its own or in one that the caller lent. What owns its buffer copies
// the octets with itself, what does not copies the pointer.
//
// Threads: one at a time per object.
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
    // With releaseOwnership the buffer becomes the caller's, who frees it with delete[]; it can still be used here.
    std::uint8_t* GetData(bool releaseOwnership);

protected:
    CmHTTPBuffer() = default;
    CmHTTPBuffer(const CmHTTPBuffer& other);
    CmHTTPBuffer(CmHTTPBuffer&& other) noexcept { Swap(other); }
    CmHTTPBuffer& operator=(CmHTTPBuffer other) noexcept;
    ~CmHTTPBuffer();

    void Adopt(std::size_t length, std::size_t capacity, std::uint8_t* data, bool takeOwnership);
    bool IsOwner() const { return mIsOwner; }
    // The buffer stays.
    void Clear() { mLength = 0; }
    // Exactly that many octets. A buffer that is too small is replaced, an owned one; a lent one is left alone. After a
    // failure the length is that of the octets received.
    void ReceiveData(CmHTTPParser& parser, std::uint64_t length);

private:
    void Swap(CmHTTPBuffer& other) noexcept;
    // Replaces the buffer by an owned one that begins with the same octets.
    void Grow(std::size_t capacity);

    bool mIsOwner = false;
    std::size_t mLength = 0;
    std::size_t mCapacity = 0;
    std::uint8_t* mData = nullptr;
};

}  // namespace NmHTTP
