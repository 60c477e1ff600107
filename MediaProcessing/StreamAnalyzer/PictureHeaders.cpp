/*
 * Reads just enough of a picture header to learn the size and whether the picture is intra. The
 * H.263 and MPEG-4 short headers begin alike and share the source format reader and the table of
 * standard sizes. The JPEG and MxPEG readers step through marker segments instead. Bits are often
 * read first and checked for overrun afterwards, so values count only once that check, or an
 * earlier length check, has passed.
 */
#include "MediaProcessing/StreamAnalyzer/PictureHeaders.h"

#include <array>

#include "Primitives/BitStream/HeaderBits.h"
#include "Primitives/BitStream/JpegSegments.h"
#include "Primitives/BitStream/StartCode.h"
#include "Primitives/BitStream/VideoHeaders.h"

namespace NmMediaProcessing {
namespace {

using Bytes = std::span<const std::uint8_t>;
using NmBitStream::CmHeaderBits;
using NmBitStream::CmJpegSegments;
using NmBitStream::SmJpegMarker;

// The source formats of H.263 section 5.1.3.
enum SmSourceFormat : std::uint32_t { Forbidden = 0, SubQcif = 1, Cif16 = 5, Custom = 6, Extended = 7 };

// The table starts at format 1, so format 2 gives sizes[1], 176 x 144. Forbidden, Custom and
// Extended have no entry and give no size.
std::optional<SmVideoAnalysisResult> GetStandardSize(std::uint32_t format) {
    constexpr std::array<SmVideoAnalysisResult, 5> sizes{{{128, 96}, {176, 144}, {352, 288}, {704, 576}, {1408, 1152}}};
    if (format < SubQcif || format > Cif16) return std::nullopt;
    return sizes[format - SubQcif];
}

// Reads from the start code up to and including the source format.
std::uint32_t ReadSourceFormat(CmHeaderBits& bits) {
    bits.Skip(22 + 8);  // PSC and TR.
    // These two bits are fixed. Returning Forbidden for other values lets callers treat a bad
    // header like a format without a size.
    if (bits.Bits(2) != 0b10) return Forbidden;
    bits.Skip(3);  // Split screen, document camera and freeze picture release.
    return bits.Bits(3);
}

// PLUSPTYPE and the custom picture format (H.263 sections 5.1.4 and 5.1.5).
std::optional<SmPictureHeader> ReadExtendedPictureType(CmHeaderBits& bits) {
    enum SmCodingType : std::uint32_t { Intra = 0, EnhancedIntra = 4, FirstReserved = 6 };
    const std::uint32_t updateIndicator = bits.Bits(3);
    if (updateIndicator > 1) return std::nullopt;
    const bool hasOptionalPart = updateIndicator == 1;
    // Stays Forbidden if the optional part is absent, so the header is then returned with a zero
    // size.
    std::uint32_t format = Forbidden;
    if (hasOptionalPart) {
        format = bits.Bits(3);
        bits.Skip(11);  // The optional modes.
        // The optional part has 18 bits: 3 for the format, 11 for modes and these 4 fixed ones.
        if (format == Forbidden || format == Extended || bits.Bits(4) != 0b1000) return std::nullopt;
    }
    const std::uint32_t type = bits.Bits(3);
    bits.Skip(3);  // Resampling, reduced resolution and rounding type.
    if (bits.Bits(3) != 0b001 || type >= FirstReserved) return std::nullopt;
    // These two types must bring the optional part with them; other types may rely on the one sent
    // earlier.
    if (!hasOptionalPart && (type == Intra || type == EnhancedIntra)) return std::nullopt;

    // A custom format is not in the table, so its size is zero until the fields below are read.
    SmPictureHeader header{type == Intra, GetStandardSize(format).value_or(SmVideoAnalysisResult())};
    if (format != Custom) return header;
    if (bits.Flag()) bits.Skip(2);  // CPM and PSBI.
    bits.Skip(4);                   // The pixel aspect ratio.
    // The field holds a quarter of the width, less one: 79 gives 4 * 80 = 320.
    const std::uint32_t width = 4 * (bits.Bits(9) + 1);
    bits.Skip(1);
    // The height has no such offset: 60 gives 240.
    const std::uint32_t height = 4 * bits.Bits(9);
    // If the input ends within these fields, the size stays zero, but the picture type read before
    // them is still returned.
    if (!bits.IsOverrun()) header.size = {width, height};
    return header;
}

// SOF0 to SOF15, except three other markers in that range (T.81 table B.1).
bool IsFrameHeader(SmJpegMarker marker) {
    constexpr std::uint8_t huffmanTables = 0xC4, extension = 0xC8, arithmeticTables = 0xCC;
    const auto code = static_cast<std::uint8_t>(marker);
    // The mask admits 0xC0 to 0xCF; 0xC2 is a frame header, while 0xC4 holds Huffman tables.
    return (code & 0xF0) == 0xC0 && code != huffmanTables && code != extension && code != arithmeticTables;
}

std::optional<SmVideoAnalysisResult> ReadFrameSize(Bytes frameHeader) {
    const auto frame = NmBitStream::ReadJpegFrame(frameHeader);
    if (!frame) return std::nullopt;
    return SmVideoAnalysisResult{frame->size.width, frame->size.height};
}

// A comment that does not yield a tile mask counts as omitting nothing.
bool OmitsTiles(Bytes comment) {
    const auto tiles = NmBitStream::ReadMxPEGTiles(comment);
    return tiles && !tiles->isComplete;
}

}  // namespace

std::optional<SmPictureHeader> ReadH263PictureHeader(Bytes bytes) {
    // The plain header is read up to bit 39, which fits in 6 bytes. The extended one needs 38 + 3
    // + 18 + 9 = 68 bits to reach the end of its picture type, which fits in 9. The fields up to
    // there therefore need no overrun check.
    constexpr std::size_t smallestHeader = 6, smallestExtendedHeader = 9;
    if (bytes.size() < smallestHeader) return std::nullopt;
    CmHeaderBits bits(bytes);
    const std::uint32_t format = ReadSourceFormat(bits);
    if (format == Extended) return bytes.size() < smallestExtendedHeader ? std::nullopt : ReadExtendedPictureType(bits);
    const auto size = GetStandardSize(format);
    if (!size) return std::nullopt;
    // The bit after the source format is 0 for an intra picture.
    return SmPictureHeader{!bits.Flag(), *size};
}

// ISO/IEC 14496-2 section 6.2.5.2.
std::optional<SmPictureHeader> ReadMPEG4ShortHeader(Bytes bytes) {
    CmHeaderBits bits(bytes);
    const auto size = GetStandardSize(ReadSourceFormat(bits));
    const bool isIntra = !bits.Flag();
    const std::uint32_t reservedZeros = bits.Bits(4);
    bits.Skip(5);  // vop_quant
    const bool zeroBit = bits.Flag();
    // One check after all fields covers both wrong values and a header that is cut short.
    if (!size || reservedZeros != 0 || zeroBit || bits.IsOverrun()) return std::nullopt;
    return SmPictureHeader{isIntra, *size};
}

// ISO/IEC 14496-2 section 6.2.5.
std::optional<SmPictureHeader> ReadMPEG4PictureHeader(Bytes bytes) {
    CmHeaderBits bits(bytes);
    // The start code 00 00 01 and its code byte.
    bits.Skip(32);
    const bool isIntra = bits.Bits(2) == 0;  // vop_coding_type
    if (bits.IsOverrun()) return std::nullopt;
    return SmPictureHeader{isIntra, {}};
}

// ISO/IEC 13818-2 sections 6.2.2.1 and 6.2.2.3.
std::optional<SmVideoAnalysisResult> ReadMPEG2Size(Bytes bytes) {
    using namespace NmBitStream;
    constexpr std::uint32_t sequenceExtension = 1;
    CmHeaderBits header(bytes);
    std::uint32_t width = header.Bits(12), height = header.Bits(12);
    if (header.IsOverrun()) return std::nullopt;
    // The position of the byte that tells what the next start code begins. The bounds test below
    // also covers a start code at the very end.
    const std::uint64_t next = FindStartCode(bytes, 0, SmStartCode::Prefix) + StartCodeLength;
    if (next < bytes.size() && bytes[next] == SmMPEG2StartCode::Extension) {
        CmHeaderBits extension(bytes.subspan(next + 1));
        if (extension.Bits(4) == sequenceExtension) {
            extension.Skip(8 + 1 + 2);  // The profile and level, progressive_sequence and chroma_format.
            // The sequence header holds the low 12 bits, at most 4095, and the extension the two
            // above them. A width of 7680 is sent as 3584 and 1: 3584 + 4096. Without an extension
            // the 12 bits stand alone.
            width |= extension.Bits(2) << 12;
            height |= extension.Bits(2) << 12;
        }
    }
    return SmVideoAnalysisResult{width, height};
}

std::optional<SmVideoAnalysisResult> ReadJPEGSize(Bytes bytes) {
    CmJpegSegments segments(bytes);
    if (!segments.Next() || segments.GetMarker() != SmJpegMarker::StartOfImage) return std::nullopt;
    // The first frame header decides. A scan that comes before any frame header ends the search
    // without a result.
    while (segments.Next() && segments.GetMarker() != SmJpegMarker::StartOfScan)
        if (IsFrameHeader(segments.GetMarker())) return ReadFrameSize(segments.GetContent());
    return std::nullopt;
}

// Collects facts from the segments until an end marker or the start of another image follows a
// scan. Markers of these two kinds before the first scan do not end the frame.
std::optional<SmMxPEGFrame> FindMxPEGFrame(Bytes bytes) {
    std::optional<SmVideoAnalysisResult> size;
    bool hasScan = false, omitsTiles = false;
    for (CmJpegSegments segments(bytes); segments.Next();) {
        const SmJpegMarker marker = segments.GetMarker();
        if (hasScan && (marker == SmJpegMarker::EndOfImage || marker == SmJpegMarker::StartOfImage)) {
            // A frame that has only a scan, with no frame header, has no size and so is not intra.
            const SmPictureHeader header{size && !omitsTiles, size.value_or(SmVideoAnalysisResult())};
            // An end marker belongs to this frame and is counted in the length; a start marker
            // belongs to the next frame and is not.
            return SmMxPEGFrame{header, marker == SmJpegMarker::EndOfImage ? segments.GetEnd() : segments.GetStart()};
        }
        if (marker == SmJpegMarker::StartOfScan) hasScan = true;
        if (marker == SmJpegMarker::BaselineFrame) size = ReadFrameSize(segments.GetContent());
        if (marker == SmJpegMarker::Comment && OmitsTiles(segments.GetContent())) omitsTiles = true;
    }
    // The bytes ran out before the end of a frame was seen.
    return std::nullopt;
}

}  // namespace NmMediaProcessing
