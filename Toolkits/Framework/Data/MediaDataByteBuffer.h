// Received bytes on their way into a media data object, handed on without a copy.
//
// Threads: one at a time. Failures: CmIntegrityError with code 3 for bytes without length or a length without bytes.
#pragma once

#include <cstdint>
#include <memory>

#include "Primitives/CountedPtr/CountedPtr.h"

namespace NmToolkit {

class CmMediaDataByteBuffer {
public:
    using Bytes = std::unique_ptr<std::uint8_t[]>;

    // Takes the bytes over; none with length 0 make an empty buffer.
    CmMediaDataByteBuffer(Bytes bytes, std::uint64_t length);
    // Copies them.
    CmMediaDataByteBuffer(const std::uint8_t* bytes, std::uint64_t length);
    virtual ~CmMediaDataByteBuffer() = default;
    CmMediaDataByteBuffer(const CmMediaDataByteBuffer&) = delete;
    CmMediaDataByteBuffer& operator=(const CmMediaDataByteBuffer&) = delete;

    virtual std::uint64_t GetSize() const { return mLength; }
    virtual std::uint8_t* GetData() { return mBytes.get(); }
    virtual const std::uint8_t* GetData() const { return mBytes.get(); }
    // Hands the bytes out and leaves the buffer empty; ask for the size first.
    virtual Bytes Release();
    virtual bool IsEmpty() const { return mBytes == nullptr; }

private:
    Bytes mBytes;
    std::uint64_t mLength;
};

using CmSharedByteBuffer = NmCountedPtr::CmCountedPtrTSFast<CmMediaDataByteBuffer>;

class CmMediaDataByteBufferFactory {
public:
    // Null for no bytes.
    static CmSharedByteBuffer CreateMediaDataByteBuffer(CmMediaDataByteBuffer::Bytes bytes, std::uint64_t length);
    static CmSharedByteBuffer CreateMediaDataByteBuffer(const std::uint8_t* bytes, std::uint64_t length);
    // Uninitialised, to be filled; null for size 0.
    static CmSharedByteBuffer CreateMediaDataByteBuffer(std::uint64_t size);
};

}  // namespace NmToolkit
