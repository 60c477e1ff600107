// Owns received bytes until they are moved into a media data object, so they need not be copied.
//
// Threads: not thread-safe. Failures: CmIntegrityError (InvalidInput) if only one of the pointer and the length is
// zero.
#pragma once

#include <cstdint>
#include <memory>

#include "Primitives/CountedPtr/CountedPtr.h"

namespace NmToolkit {

class CmMediaDataByteBuffer {
public:
    using Bytes = std::unique_ptr<std::uint8_t[]>;

    // Takes ownership of the bytes. Null with length 0 gives an empty buffer.
    CmMediaDataByteBuffer(Bytes bytes, std::uint64_t length);
    // Copies the bytes.
    CmMediaDataByteBuffer(const std::uint8_t* bytes, std::uint64_t length);
    virtual ~CmMediaDataByteBuffer() = default;
    CmMediaDataByteBuffer(const CmMediaDataByteBuffer&) = delete;
    CmMediaDataByteBuffer& operator=(const CmMediaDataByteBuffer&) = delete;

    virtual std::uint64_t GetSize() const { return mLength; }
    virtual std::uint8_t* GetData() { return mBytes.get(); }
    virtual const std::uint8_t* GetData() const { return mBytes.get(); }
    // Returns the bytes and leaves the buffer empty, so get the size first.
    virtual Bytes Release();
    virtual bool IsEmpty() const { return mBytes == nullptr; }

private:
    Bytes mBytes;
    std::uint64_t mLength;
};

using CmSharedByteBuffer = NmCountedPtr::CmCountedPtrTSFast<CmMediaDataByteBuffer>;

class CmMediaDataByteBufferFactory {
public:
    // Returns null if there are no bytes.
    static CmSharedByteBuffer CreateMediaDataByteBuffer(CmMediaDataByteBuffer::Bytes bytes, std::uint64_t length);
    static CmSharedByteBuffer CreateMediaDataByteBuffer(const std::uint8_t* bytes, std::uint64_t length);
    // The buffer is not initialized. Returns null if the size is 0.
    static CmSharedByteBuffer CreateMediaDataByteBuffer(std::uint64_t size);
};

}  // namespace NmToolkit
