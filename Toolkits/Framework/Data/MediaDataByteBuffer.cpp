/*
 * Creates byte buffers that own their storage, by taking over an array or by copying one. Each way
 * to create a buffer checks that pointer and length agree, and the factory returns a null handle
 * instead of an empty buffer.
 */
#include "Toolkits/Framework/Data/MediaDataByteBuffer.h"

#include <cstring>
#include <utility>

#include "Primitives/Error/Error.h"

namespace NmToolkit {
namespace {

void CheckPair(const void* bytes, std::uint64_t length) {
    // Null with 0 and bytes with a length pass, while null with 5 throws.
    if ((bytes == nullptr) != (length == 0))
        NM_THROW(NmError::CmIntegrityError, "Invalid external byte pointer and length given",
                 NmError::CmIntegrityErrorCode::InvalidInput);
}

CmMediaDataByteBuffer::Bytes Copy(const std::uint8_t* bytes, std::uint64_t length) {
    CheckPair(bytes, length);
    if (length == 0) return nullptr;
    CmMediaDataByteBuffer::Bytes copy(new std::uint8_t[length]);
    std::memcpy(copy.get(), bytes, length);
    return copy;
}

}  // namespace

CmMediaDataByteBuffer::CmMediaDataByteBuffer(Bytes bytes, std::uint64_t length)
    : mBytes(std::move(bytes)), mLength(length) {
    // Checks the member, because the parameter was emptied when it was moved from.
    CheckPair(mBytes.get(), mLength);
}

CmMediaDataByteBuffer::CmMediaDataByteBuffer(const std::uint8_t* bytes, std::uint64_t length)
    : mBytes(Copy(bytes, length)), mLength(length) {}

CmMediaDataByteBuffer::Bytes CmMediaDataByteBuffer::Release() {
    // Moving the pointer out nulls only the pointer, so the length is reset by hand to keep the
    // pair consistent.
    mLength = 0;
    return std::move(mBytes);
}

CmSharedByteBuffer CmMediaDataByteBufferFactory::CreateMediaDataByteBuffer(CmMediaDataByteBuffer::Bytes bytes,
                                                                           std::uint64_t length) {
    CheckPair(bytes.get(), length);
    return length != 0 ? CmSharedByteBuffer::Make(std::move(bytes), length) : CmSharedByteBuffer();
}

CmSharedByteBuffer CmMediaDataByteBufferFactory::CreateMediaDataByteBuffer(const std::uint8_t* bytes,
                                                                           std::uint64_t length) {
    return CreateMediaDataByteBuffer(Copy(bytes, length), length);
}

CmSharedByteBuffer CmMediaDataByteBufferFactory::CreateMediaDataByteBuffer(std::uint64_t size) {
    return CreateMediaDataByteBuffer(CmMediaDataByteBuffer::Bytes(size != 0 ? new std::uint8_t[size] : nullptr), size);
}

}  // namespace NmToolkit
