/*
 * Turns the bytes of a stored grid into a header and a list of 32-bit cell values. A query calls
 * UpdateValuesFromSerializedGridData, which expands the bytes if their magic marks them as
 * compressed, validates the header and then widens the counters. The result is kept, so later
 * queries do no more parsing. Widen does no bounds checks of its own and depends on
 * ReadAndValidateHeader having run first.
 */
#include "MediaProcessing/MotionDetection/MlgQueryDetails.h"

#include <cryptopp/zlib.h>

#include <bit>
#include <cstring>

#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {
namespace {

// The header and the counters are copied from the bytes as they are, without swapping.
static_assert(std::endian::native == std::endian::little, "Stored grids are little-endian");

// The largest size after decompression, in bytes. Real grids are far smaller. Without the limit, a small damaged grid
// could expand until the memory is full.
constexpr std::uint64_t LargestGrid = std::uint64_t{1} << 26;

std::uint32_t ReadMagic(const std::uint8_t* bytes) {
    std::uint32_t magic;
    // Copied rather than read through a cast pointer, since the bytes need not be aligned for a
    // 32-bit value.
    std::memcpy(&magic, bytes, sizeof magic);
    return magic;
}

template <class Counter>
void Widen(const std::uint8_t* cells, std::vector<std::uint32_t>& values) {
    // The caller must make sure that there are values.size() counters to read. With 2-byte
    // counters, the bytes 0x2C 0x01 become 300.
    for (std::size_t i = 0; i < values.size(); ++i) {
        Counter counter;
        std::memcpy(&counter, cells + i * sizeof counter, sizeof counter);
        values[i] = counter;
    }
}

}  // namespace

std::vector<std::uint8_t> DecompressGridData(const std::uint8_t* bytes, std::uint64_t length) {
    if (length < sizeof(std::uint32_t))
        NM_THROW(NmError::CmIntegrityError, "Motion histogram grid too short to hold magic",
                 NmError::CmIntegrityErrorCode::InvalidState);
    // An unknown magic also ends up here. It is refused later, when ReadAndValidateHeader looks at
    // the same bytes.
    if (ReadMagic(bytes) != CompressedMotionLevelGridMagic) return {};
    try {
        CryptoPP::ZlibDecompressor decompressor;
        constexpr std::uint64_t piece = 4096;
        for (std::uint64_t at = sizeof(std::uint32_t); at < length; at += piece) {
            // Feeding the data in pieces lets the size check below stop the expansion early. The
            // last piece also ends the message, which makes the decompressor report a stream that
            // is cut short.
            if (length - at > piece)
                decompressor.Put(bytes + at, piece);
            else
                decompressor.PutMessageEnd(bytes + at, length - at);
            if (decompressor.MaxRetrievable() > LargestGrid)
                throw CryptoPP::Exception(CryptoPP::Exception::INVALID_DATA_FORMAT, "grid too large");
        }
        // The stream holds everything but the magic, so the plain magic is put in front to make a
        // grid that ReadAndValidateHeader accepts. The result has at least 4 bytes, so an empty
        // vector can only mean "not compressed".
        std::vector<std::uint8_t> plain(sizeof(std::uint32_t) + decompressor.MaxRetrievable());
        std::memcpy(plain.data(), &MotionLevelGridMagic, sizeof MotionLevelGridMagic);
        decompressor.Get(plain.data() + sizeof(std::uint32_t), plain.size() - sizeof(std::uint32_t));
        return plain;
    } catch (const CryptoPP::Exception&) {
        NM_THROW(NmError::CmIntegrityError, "Could not decompress invalid motion level grid data",
                 NmError::CmIntegrityErrorCode::InvalidState);
    }
}

SmMotionLevelGridHeader ReadAndValidateHeader(const std::uint8_t* bytes, std::uint64_t length) {
    SmMotionLevelGridHeader header;
    if (length < sizeof header)
        NM_THROW(NmError::CmIntegrityError, "Cannot deserialize invalid grid data. Serialized data length too short",
                 NmError::CmIntegrityErrorCode::OutOfRange);
    std::memcpy(&header, bytes, sizeof header);
    if (header.magic != MotionLevelGridMagic)
        NM_THROW(NmError::CmIntegrityError, "Cannot deserialize invalid grid data. Bad header magic",
                 NmError::CmIntegrityErrorCode::InvalidState);
    // This value has 32 bits and wraps for huge grids: 65536 x 65536 cells of 1 byte leave only
    // the header size. The check of the cell count below refuses each case that wraps, so both
    // checks are needed.
    const std::uint32_t needed = header.gridHeight * header.gridWidth * header.encoding + sizeof header;
    if (length < needed)
        NM_THROW(NmError::CmIntegrityError, "Cannot deserialize invalid grid data. Serialized data seems truncated",
                 NmError::CmIntegrityErrorCode::InvalidState);
    if (header.encoding != 1 && header.encoding != 2 && header.encoding != 4)
        NM_THROW(NmError::CmIntegrityError, "Cannot deserialize invalid grid data. Illegal encoding",
                 NmError::CmIntegrityErrorCode::InvalidState);
    const std::uint64_t cells = std::uint64_t{header.gridWidth} * header.gridHeight;
    // Dividing avoids another overflow, and the encoding is known not to be 0 here.
    if (cells > (0xFFFFFFFF - sizeof header) / header.encoding)
        NM_THROW(NmError::CmIntegrityError, "Cannot deserialize invalid grid data. Size or length seems corrupted",
                 NmError::CmIntegrityErrorCode::InvalidState);
    return header;
}

void CmMlgQueryDetails::UpdateValuesFromSerializedGridData() {
    if (mParsed) return;
    const std::vector<std::uint8_t> decompressed = DecompressGridData(mBytes, mLength);
    // Points into the local vector or the caller's bytes. Either outlives the widening, which
    // copies the values out.
    const std::uint8_t* plain = decompressed.empty() ? mBytes : decompressed.data();
    const SmMotionLevelGridHeader header =
        ReadAndValidateHeader(plain, decompressed.empty() ? mLength : decompressed.size());
    std::vector<std::uint32_t> values(std::size_t{header.gridWidth} * header.gridHeight);
    const std::uint8_t* cells = plain + sizeof header;
    if (header.encoding == 1) Widen<std::uint8_t>(cells, values);
    if (header.encoding == 2) Widen<std::uint16_t>(cells, values);
    if (header.encoding == 4) Widen<std::uint32_t>(cells, values);
    // The members change only after everything that can throw. If parsing fails, mParsed stays
    // false and the next query tries again and throws again.
    mHeader = header;
    mCellValues = std::move(values);
    mParsed = true;
}

const SmMotionLevelGridHeader& CmMlgQueryDetails::GetHeader() {
    UpdateValuesFromSerializedGridData();
    return mHeader;
}

const std::vector<std::uint32_t>& CmMlgQueryDetails::GetCellValues() {
    UpdateValuesFromSerializedGridData();
    return mCellValues;
}

}  // namespace NmMediaProcessing
