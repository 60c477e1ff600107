/*
 * Extracts picture sizes and tile masks from the headers of three formats. Each function reads its
 * fields strictly in stream order, because the position of a field depends on the optional ones
 * before it or on their widths. The MPEG-4 reader checks for an overrun once, after the last
 * field, instead of after each one.
 */
#include "Primitives/BitStream/VideoHeaders.h"

#include <algorithm>
#include <bit>
#include <string_view>

#include "Primitives/BitStream/ByteReader.h"
#include "Primitives/BitStream/HeaderBits.h"

namespace NmBitStream {

std::optional<SmPictureSize> ReadMPEG4Layer(std::span<const std::uint8_t> bytes) {
    constexpr std::uint32_t extendedAspectRatio = 15, rectangularShape = 0, bufferParameterBits = 79;
    CmHeaderBits bits(bytes);
    bits.Skip(1 + 8);                   // random_accessible_vol and video_object_type_indication
    if (bits.Flag()) bits.Skip(4 + 3);  // The layer's version and priority.
    if (bits.Bits(4) == extendedAspectRatio) bits.Skip(8 + 8);
    if (bits.Flag()) {     // vol_control_parameters
        bits.Skip(2 + 1);  // chroma_format and low_delay
        if (bits.Flag()) bits.Skip(bufferParameterBits);
    }
    if (bits.Bits(2) != rectangularShape) return std::nullopt;
    // A marker bit precedes and follows the time resolution and each side.
    bits.Skip(1);
    const std::uint32_t timeResolution = bits.Bits(16);
    // Zero has to be refused before the subtraction below, which would wrap.
    if (timeResolution == 0) return std::nullopt;
    bits.Skip(1);
    // The increment takes as many bits as the resolution minus one needs, but at least one: 5 bits
    // for 30, 1 bit for 1.
    if (bits.Flag())  // fixed_vop_rate
        bits.Skip(std::max<std::uint32_t>(std::bit_width(timeResolution - 1), 1));
    bits.Skip(1);
    SmPictureSize size;
    size.width = bits.Bits(13);
    bits.Skip(1);
    size.height = bits.Bits(13);
    if (bits.IsOverrun()) return std::nullopt;
    return size;
}

std::optional<SmJpegFrame> ReadJpegFrame(std::span<const std::uint8_t> content) {
    std::uint8_t precision;
    std::uint16_t height, width;
    // The height comes before the width in the segment, the reverse of SmPictureSize.
    if (!CmBigEndianReader(content).Read(precision, height, width)) return std::nullopt;
    return SmJpegFrame{{width, height}, precision};
}

std::optional<SmMxPEGTiles> ReadMxPEGTiles(std::span<const std::uint8_t> comment) {
    CmLittleEndianReader reader(comment);
    std::string_view name;
    // The name has four characters, but only the first three are compared.
    if (!reader.ReadString(4, name) || !name.starts_with("MXM")) return std::nullopt;
    SmMxPEGTiles tiles;
    std::uint16_t columns, rows;
    std::uint32_t reserved;
    if (!reader.Read(columns, rows, reserved)) return tiles;
    // Widened first, because the product of two 16-bit values can overflow an int.
    const std::size_t count = std::size_t{columns} * rows;
    // Rounds up to whole bytes: 60 tiles take 8.
    if (!reader.ReadBytes((count + 7) / 8, tiles.mask)) return tiles;
    CmHeaderBits carried(tiles.mask);
    std::size_t left = count;
    while (left > 0 && carried.Flag()) --left;
    tiles.isComplete = left == 0;
    return tiles;
}

}  // namespace NmBitStream
