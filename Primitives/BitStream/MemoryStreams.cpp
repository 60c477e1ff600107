/*
 * Moves bytes between a caller's buffer and memory: writes extend the target vector at its end,
 * and reads copy from an array and advance a position, so each read continues where the last one
 * stopped.
 */
#include "Primitives/BitStream/MemoryStreams.h"

#include <algorithm>
#include <cstring>

namespace NmBitStream {

std::size_t CmWriteBuffer::Write(const void* data, std::size_t count, std::uint32_t mode) {
    if (mTarget == nullptr) NM_THROW(CmBitStreamError, "No output buffer has been set", CmBitStreamError::NoData);
    if (mode >= NonBlocking)
        NM_THROW(CmBitStreamError, "Only blocking mode is supported by CmWriteBuffer",
                 CmBitStreamError::UnsupportedMode);
    const auto* const bytes = static_cast<const std::uint8_t*>(data);
    mTarget->insert(mTarget->end(), bytes, bytes + count);
    return count;
}

std::size_t CmReadBuffer::Read(void* buffer, std::size_t count, std::uint32_t mode) {
    if (mode == NonBlocking)
        NM_THROW(CmBitStreamError, "Only blocking mode is supported by CmReadBuffer",
                 CmBitStreamError::UnsupportedMode);
    if (mData == nullptr) NM_THROW(CmBitStreamError, "No data has been set", CmBitStreamError::NoData);
    // The position never passes the size, so the subtraction cannot wrap. With 8 of 10 bytes read,
    // a request for 5 yields 2 and the next yields 0.
    const std::size_t read = std::min(count, mSize - mPosition);
    if (read > 0) std::memcpy(buffer, mData + mPosition, read);
    mPosition += read;
    return read;
}

}  // namespace NmBitStream
