/*
 * Splits the first coded picture off a run of bytes without decoding it. Each codec has its own
 * walk over start codes or JPEG segments: what precedes the first picture data counts as headers,
 * and the walk stops where the next picture must begin. The result starts out as "all bytes are
 * headers" and is narrowed as units turn up. For H.264 and H.265, parameter sets are remembered
 * across calls, because a slice names its format indirectly, through a picture set that names a
 * sequence set. One cutter must therefore see the bytes of one stream in order.
 */
#include "Platform/Video/PictureCutter.h"

#include <algorithm>
#include <utility>

#include "Platform/Video/H265ParameterSets.h"
#include "Primitives/BitStream/HeaderBits.h"
#include "Primitives/BitStream/JpegSegments.h"
#include "Primitives/BitStream/StartCode.h"
#include "Primitives/BitStream/VideoHeaders.h"

namespace NmPlatform {
namespace {

using Bytes = std::span<const std::uint8_t>;
using NmBitStream::CmHeaderBits;
using NmBitStream::CmJpegSegments;
using NmBitStream::FindStartCode;
using NmBitStream::SmJpegMarker;
using NmBitStream::SmStartCode;
using NmBitStream::StartCodeLength;

// Walks over the units that begin with 00 00 01.
class CmUnits {
public:
    // Bytes before the first start code belong to no unit. Of a four-byte start code, the last
    // three bytes are matched: in 00 00 00 01 67 the unit starts at 1, and the extra zero counts
    // as the tail of the unit before it.
    explicit CmUnits(Bytes bytes) : mBytes(bytes), mEnd(FindStartCode(bytes, 0, SmStartCode::Prefix)) {}

    // Moves to the next unit that has a header of this size and at least one more byte. Returns false at the end of the
    // bytes, and after too many units.
    bool Next(std::size_t headerSize) {
        // libavcodec keeps some 4 KB for each unit of a picture, also for empty ones. Even with one slice for each
        // macroblock row, a picture has far fewer.
        constexpr std::size_t mostUnits = 10000;
        do {
            // Units that are too short to be returned count as well, so a long run of bare start
            // codes also reaches the limit.
            if (mEnd == mBytes.size() || mCount == mostUnits) return false;
            ++mCount;
            mStart = mEnd;
            // The search resumes behind the current start code, or it would find the same one
            // again. If there is no further one, the result is the size of the bytes, so the last
            // unit reaches to the end.
            mEnd = FindStartCode(mBytes, mStart + StartCodeLength, SmStartCode::Prefix);
        } while (GetContent().size() <= headerSize);
        return true;
    }
    bool WereTooMany() const { return mEnd != mBytes.size(); }  // After Next has returned false.
    Bytes GetBytes() const { return mBytes; }
    std::size_t GetStart() const { return mStart; }
    std::size_t GetEnd() const { return mEnd; }
    Bytes GetContent() const { return mBytes.subspan(mStart + StartCodeLength, mEnd - mStart - StartCodeLength); }

private:
    Bytes mBytes;
    std::size_t mStart = 0, mEnd, mCount = 0;
};

// The cutters begin with this result and lower the sizes later. If no picture turns up, all bytes
// count as headers and are consumed together.
SmCodedPicture WithoutPicture(Bytes bytes) {
    SmCodedPicture picture;
    picture.size = picture.headerSize = bytes.size();
    return picture;
}

// The size stays at the full length until a later unit shows where the picture ends.
void BeginPicture(SmCodedPicture& picture, std::size_t position) {
    picture.hasPicture = true;
    picture.headerSize = position;
}

// Returns whether the search for the picture's end was given up.
bool EndsBeforeAllUnits(const SmCodedPicture& picture, const CmUnits& units) {
    // A picture whose end was found is shorter than the bytes, even if more units follow. The full
    // length together with units left over means that the limit stopped the walk.
    return picture.size == units.GetBytes().size() && units.WereTooMany();
}

// A header that cannot be read marks the picture as damaged and leaves the format as it was. An
// unsupported format sticks: after 40000 x 1080, a later 1920 x 1080 does not replace it, so the
// caller still gets to see it.
void NoteFormat(SmCodedPicture& picture, const std::optional<SmStreamFormat>& format) {
    picture.hasParameters = true;
    if (!format)
        picture.damaged = true;
    else if (!picture.format || picture.format->IsSupported())
        picture.format = format;
}

// Zeros at the end may follow any unit.
bool HasThreeZeros(Bytes unit) {
    while (!unit.empty() && unit.back() == 0) unit = unit.first(unit.size() - 1);
    // With the trailing zeros gone, 80 00 00 00 reports nothing, while 41 00 00 00 41 does.
    return FindStartCode(unit, 0, SmStartCode::ThreeZeros) != unit.size();
}

// --- H.264 ---

// H.264 table 7-1.
enum SmH264Unit { Slice = 1, IdrSlice = 5, Sei = 6, SequenceSet = 7, PictureSet = 8, Delimiter = 9, Prefix = 14 };

bool HasChromaFields(std::uint32_t profile) {
    // Must stay in ascending order for the binary search.
    constexpr std::uint32_t profiles[] = {44, 83, 86, 100, 110, 118, 122, 128, 134, 135, 138, 139, 144, 244};
    return std::ranges::binary_search(profiles, profile);
}

// H.264 7.3.2.1.1.1. Returns false for a value out of range, which libavcodec would report on standard error.
bool SkipScalingLists(CmHeaderBits& bits, int count) {
    for (int list = 0; list < count; ++list) {
        if (!bits.Flag()) continue;
        std::int64_t scale = 8;
        // The first six lists have 16 values, the others 64. A scale of 0 ends the list early,
        // because no more deltas are coded then: a first delta of -8 turns the initial 8 into 0,
        // and the list takes up one value.
        for (int left = list < 6 ? 16 : 64; left > 0 && scale != 0; --left) {
            const std::int64_t delta = bits.Signed();
            if (delta < -128 || delta > 127 || bits.IsOverrun()) return false;
            // The scale wraps within 8 bits: 8 with a delta of -10 becomes 254.
            scale = (scale + delta) & 0xFF;
        }
    }
    return true;
}

// Type 0 has one field, type 1 has the list below, and other types have none. All must be
// consumed, or the picture size behind them is misread.
void SkipPictureOrderFields(CmHeaderBits& bits) {
    const std::uint32_t type = bits.Unsigned();
    if (type == 0) bits.Unsigned();  // log2_max_pic_order_cnt_lsb_minus4
    if (type != 1) return;
    bits.Flag();    // delta_pic_order_always_zero_flag
    bits.Signed();  // offset_for_non_ref_pic
    bits.Signed();  // offset_for_top_to_bottom_field
    // The count comes from the stream and can be huge, so the overrun check ends the loop once the
    // bytes run out.
    for (std::uint32_t left = bits.Unsigned(); left > 0 && !bits.IsOverrun(); --left) bits.Signed();
}

// --- H.265 ---

// H.265 table 7-1.
enum SmH265Unit {
    FirstSkippedLeading = 8,
    LastSkippedLeading = 9,
    FirstRandomAccess = 16,
    LastRandomAccess = 21,
    VideoParameters = 32,
    SequenceParameters = 33,
    PictureParameters = 34,
    AccessUnitDelimiter = 35,
    PrefixSei = 39
};

// --- H.263 and MPEG-4 ---

// H.263 5.1.3 to 5.1.7. Returns whether it is an intra picture, or nothing for a damaged header.
std::optional<bool> ReadH263PictureType(Bytes header) {
    constexpr std::uint32_t customFormat = 6, extendedType = 7, extendedAspect = 15;
    CmHeaderBits bits(header);
    bits.Skip(22 + 8 + 5);  // The start code, the temporal reference and the first bits of PTYPE.
    const std::uint32_t type = bits.Bits(3);
    if (type == customFormat) return std::nullopt;  // It exists only in the extended type.
    // In the plain type a single clear bit means intra. The extended type has a 3-bit number
    // instead, with 0 for intra.
    if (type != extendedType) return !bits.Flag() && !bits.IsOverrun();
    if (bits.Bits(3) != 1) return false;  // An intra picture has the optional part.
    const bool customSize = bits.Bits(3) == customFormat, customClock = bits.Flag();
    bits.Skip(14);  // The optional modes.
    const bool intra = bits.Bits(3) == 0;
    bits.Skip(6 + 1);  // The rest of the mandatory part, and CPM.
    // A custom size adds 4 + 9 + 1 + 9 = 23 bits, and 16 more if the aspect code is 15. They must
    // be skipped exactly, since the clock fields come next.
    if (customSize) {
        const bool hasAspect = bits.Bits(4) == extendedAspect;
        bits.Skip(9 + 1 + 9 + (hasAspect ? 8 + 8 : 0));
    }
    // The mask drops the first of the 8 bits and leaves the 7-bit divisor. A divisor of 0 makes
    // the header count as damaged.
    const bool zeroClockDivisor = customClock && (bits.Bits(1 + 7) & 0x7F) == 0;
    if (zeroClockDivisor || bits.IsOverrun()) return std::nullopt;
    return intra;
}

// The picture runs from its start code to the next one, or to the end of the bytes. No format is
// read here, so it stays unset.
SmCodedPicture CutH263(Bytes bytes) {
    SmCodedPicture picture = WithoutPicture(bytes);
    const std::size_t start = FindStartCode(bytes, 0, SmStartCode::H263Picture);
    if (start == bytes.size()) return picture;
    BeginPicture(picture, start);
    picture.shortHeader = true;
    picture.size = FindStartCode(bytes, start + StartCodeLength, SmStartCode::H263Picture);
    const std::optional<bool> intra = ReadH263PictureType(bytes.subspan(start, picture.size - start));
    picture.key = intra.value_or(false);
    picture.damaged = !intra;
    return picture;
}

// ISO/IEC 14496-2, tables 6-3 and 6-20.
enum SmMpeg4Code { FirstLayer = 0x20, LastLayer = 0x2F, Sequence = 0xB0, Group = 0xB3, Object = 0xB5, Plane = 0xB6 };
enum SmMpeg4PlaneType { IntraPlane = 0, BidirectionalPlane = 2 };

std::optional<SmStreamFormat> ReadMpeg4Format(Bytes layer) {
    const auto size = NmBitStream::ReadMPEG4Layer(layer);
    if (!size) return std::nullopt;
    return SmStreamFormat{size->width, size->height};
}

// MPEG-4 6.2.2. Returns whether a sequence or object header lacks some of its fields.
bool IsMpeg4HeaderCutShort(Bytes content) {
    // The content begins with the last byte of the start code, so the first 8 bits are the code
    // itself. A sequence header needs 16 bits, an object header 14, or 21 if its flag announces
    // version and priority. Other codes cannot overrun here, because the content holds at least
    // one byte.
    CmHeaderBits bits(content);
    const std::uint32_t code = bits.Bits(8);
    if (code == Sequence) bits.Skip(8);  // profile_and_level_indication
    if (code == Object) {
        if (bits.Flag()) bits.Skip(4 + 3);  // The object's version and priority.
        bits.Skip(4 + 1);                   // visual_object_type and video_signal_type
    }
    return bits.IsOverrun();
}

SmCodedPicture CutMpeg4(Bytes bytes) {
    const std::size_t first = FindStartCode(bytes, 0, SmStartCode::Either);
    // The third byte of 00 00 01 is 1, whereas the H.263 start code has 80 to 83 there.
    if (first != bytes.size() && bytes[first + 2] != 1) return CutH263(bytes);  // A short header.

    SmCodedPicture picture = WithoutPicture(bytes);
    bool cutShort = false;
    CmUnits units(bytes);
    while (units.Next(0)) {
        const Bytes content = units.GetContent();
        // Stores the verdict on this unit and returns the one on the unit before, so it must run
        // for each unit, ahead of the branches that leave the loop body.
        const bool followsCutHeader = std::exchange(cutShort, IsMpeg4HeaderCutShort(content));
        const std::uint8_t code = content[0];
        if (picture.hasPicture) {
            // Codes that cannot open the next picture's headers stay with this one, such as user
            // data (B2). Layer codes and those below them end it.
            if (code > LastLayer && code != Sequence && code != Group && code != Object && code != Plane) continue;
            picture.size = units.GetStart();
            break;
        }
        if (code == Plane && content.size() > 1) {
            BeginPicture(picture, units.GetStart());
            picture.dataEnd = units.GetEnd();
            // The type is in the top two bits: 00 to 3F is an intra plane, 80 to BF a
            // bidirectional one. The check for a second byte above makes this read valid.
            picture.key = content[1] >> 6 == IntraPlane;
            picture.leading = content[1] >> 6 == BidirectionalPlane;
        } else if (code >= FirstLayer && code <= LastLayer) {
            // After a header or start code that is cut short, libavcodec reads on and misses the layer.
            const std::size_t before = units.GetStart() - std::min(units.GetStart(), StartCodeLength);
            // Looking back three bytes finds a start code with nothing behind it: in 00 00 01 00
            // 00 01 20 the layer starts at 3, but the search from 0 stops at 0. The walk has
            // passed over that empty unit, so followsCutHeader cannot tell. A hidden layer is
            // noted as unreadable, which marks the picture as damaged.
            const bool hidden =
                followsCutHeader || FindStartCode(bytes, before, SmStartCode::Prefix) != units.GetStart();
            NoteFormat(picture, hidden ? std::nullopt : ReadMpeg4Format(content.subspan(1)));
        }
    }
    picture.damaged = picture.damaged || EndsBeforeAllUnits(picture, units);
    return picture;
}

// --- MxPEG ---

// The decoder reports the sampling itself.
std::optional<SmStreamFormat> ReadJpegFormat(Bytes frameHeader) {
    const auto frame = NmBitStream::ReadJpegFrame(frameHeader);
    if (!frame) return std::nullopt;
    constexpr std::uint8_t baselineBits = 8;
    // A depth other than 8 bits becomes 0, which IsSupported refuses.
    return SmStreamFormat{frame->size.width, frame->size.height, SmChroma::Planar420,
                          frame->bitsPerSample == baselineBits ? baselineBits : 0u};
}

// Returns whether libavcodec skips this segment and continues after it. It searches the content of all others for
// markers.
bool IsSkippedWhole(SmJpegMarker marker, Bytes content) {
    constexpr std::size_t tableSize = 1 + 64;  // With 8-bit values, as in baseline JPEG.
    if (marker != SmJpegMarker::QuantizationTables)
        return marker == SmJpegMarker::Comment || marker == SmJpegMarker::HuffmanTables ||
               (marker >= SmJpegMarker::Jfif && marker <= SmJpegMarker::LastApplication);
    // The upper half of each table's first byte is its precision, with 0 for 8-bit values. For
    // example, 130 bytes hold two tables, with their first bytes at 0 and 65, while 131 leave a
    // remainder and do not count as skipped.
    for (std::size_t table = 0; table < content.size(); table += tableSize)
        if (content[table] >> 4 != 0) return false;
    return content.size() % tableSize == 0;
}

// Looks for frame headers wherever libavcodec would find one, because it reports an invalid size on standard error.
bool HasBadFrameHeader(Bytes frame) {
    constexpr std::size_t markerSize = 2;
    // Each round looks at the first segment of what is left, with a new reader. A skipped segment
    // is jumped over; behind others the search resumes right after the marker, so that it also
    // sees markers inside their content. Every round drops at least the marker, so the loop ends.
    for (;;) {
        CmJpegSegments segments(frame);
        const bool whole = segments.Next();
        // Next also fails for a segment that is cut short. That one is still examined, since it
        // may be a frame header.
        if (!whole && !segments.IsCutShort()) return false;
        if (segments.GetMarker() == SmJpegMarker::BaselineFrame) {
            const std::optional<SmStreamFormat> format = ReadJpegFormat(segments.GetContent());
            if (!format || !format->IsSupported()) return true;
        }
        const bool skipped = whole && IsSkippedWhole(segments.GetMarker(), segments.GetContent());
        frame = frame.subspan(skipped ? segments.GetEnd() : segments.GetStart() + markerSize);
    }
}

SmCodedPicture CutMxPEG(Bytes bytes) {
    SmCodedPicture picture = WithoutPicture(bytes);
    bool allTiles = true;
    for (CmJpegSegments segments(bytes); segments.Next();) {
        const SmJpegMarker marker = segments.GetMarker();
        const Bytes content = segments.GetContent();
        if (picture.hasPicture) {
            if (marker != SmJpegMarker::EndOfImage && marker != SmJpegMarker::StartOfImage) continue;
            // The end marker belongs to this frame and is included. A start marker belongs to the
            // next frame, when this one has no end marker, and is left out.
            picture.size = marker == SmJpegMarker::EndOfImage ? segments.GetEnd() : segments.GetStart();
            break;
        }
        if (marker == SmJpegMarker::StartOfScan) BeginPicture(picture, segments.GetStart());
        if (marker == SmJpegMarker::BaselineFrame) NoteFormat(picture, ReadJpegFormat(content));
        if (marker != SmJpegMarker::Comment) continue;
        if (const auto tiles = NmBitStream::ReadMxPEGTiles(content)) {
            // This is a view, not a copy, so the bytes behind it must outlive the result. Of
            // several tile comments before the scan, the last one counts.
            picture.tileMask = tiles->mask;
            allTiles = tiles->isComplete;
        }
    }
    // This second pass also finds frame headers that the walk above passes over. It is not needed
    // if the format alone already shows the picture to be unsupported.
    if (picture.hasPicture && (!picture.format || picture.format->IsSupported()))
        picture.damaged = picture.damaged || HasBadFrameHeader(bytes.first(picture.size));
    // A frame without a frame header is no key frame, even if it has all tiles. Without a tile
    // comment allTiles stays true, so a plain JPEG image is a key frame.
    picture.key = picture.format.has_value() && allTiles;
    picture.hasParameters = false;  // A key frame brings everything that it needs.
    return picture;
}

}  // namespace

bool IsNoise(Bytes bytes) { return FindStartCode(bytes, 0, SmStartCode::Either) == bytes.size(); }

SmCodedPicture CmPictureCutter::Cut(Bytes bytes) {
    // These flags hold for one call, while the parameter sets carry over. Without the reset, a set
    // that was once unsupported could never get another format.
    mUnsupportedSets.reset();
    switch (mCodec) {
        case SmCodec::H263:
            return CutH263(bytes);
        case SmCodec::H264:
            return CutH264(bytes);
        case SmCodec::H265:
            return CutH265(bytes);
        case SmCodec::MPEG4:
            return CutMpeg4(bytes);
        case SmCodec::MxPEG:
            return CutMxPEG(bytes);
    }
    return WithoutPicture(bytes);
}

SmCodedPicture CmPictureCutter::CutH264(Bytes bytes) {
    SmCodedPicture picture = WithoutPicture(bytes);
    std::size_t nextHeaders = 0;  // Where units begin that belong to the next picture, if one follows.
    std::optional<SmField> unpairedField;
    bool isSecondField = false;
    CmUnits units(bytes);
    while (units.Next(1)) {
        const Bytes payload = units.GetContent().subspan(1);
        const int type = units.GetContent()[0] & 0x1F;
        const bool slice = type == Slice || type == IdrSlice;
        // Picture sets are read even after the picture has begun, because a damaged one ends it.
        // If the set belongs to the next picture, the next call reads it again as a header.
        const bool damagedSet = type == PictureSet && !ReadH264PictureSet(payload);
        if (picture.hasPicture) {
            const bool header = (type >= Sei && type <= Delimiter) || type == Prefix;
            // Marks the first header or slice since the last slice known to be this picture's.
            // Suppose that type 6 follows at 500 and a slice at 520: if the slice opens a new
            // picture, the cut is at 500; if not, the mark is cleared and both units stay. 0 can
            // mean "none", because the picture's own first slice comes earlier.
            if (nextHeaders == 0 && (slice || header)) nextHeaders = units.GetStart();
            // The number 0 is coded as a single 1 bit, so the top bit is enough.
            bool newPicture = slice && (payload[0] & 0x80) != 0;  // first_mb_in_slice is 0.
            if (newPicture && unpairedField) {
                const std::optional<SmField> field = ReadH264Field(payload);
                // A second field has the same frame number and the opposite parity. The first
                // field is then forgotten, so that a third one starts a new picture.
                newPicture = !field || field->frameNumber != unpairedField->frameNumber ||
                             field->bottom == unpairedField->bottom;
                isSecondField = !newPicture;
                unpairedField.reset();
            }
            // Neither kind of set has to wait for a slice to end the picture. Both are header
            // types, so nextHeaders has been set by now.
            if (newPicture || type == SequenceSet || damagedSet) {
                picture.size = nextHeaders;
                break;
            }
            if (slice) nextHeaders = 0;
        } else if (slice) {
            BeginPicture(picture, units.GetStart());
            picture.key = type == IdrSlice;
            unpairedField = ReadH264Field(payload);
            CmHeaderBits bits(payload, CmHeaderBits::SmEscapes::Remove);
            bits.Unsigned();  // first_mb_in_slice
            bits.Unsigned();  // slice_type
            const std::uint32_t pictureSet = bits.Unsigned();
            NoteFormatOfPicture(picture, pictureSet);
            picture.usesCabac = pictureSet < mCabacSets.size() && mCabacSets[pictureSet];
        } else if (type == SequenceSet) {
            NoteFormat(picture, ReadH264SequenceSet(payload));
        } else if (type == PictureSet) {
            picture.damaged = picture.damaged || damagedSet;
            picture.hasParameters = true;
        }
        if (!slice) continue;
        picture.hasZeros = picture.hasZeros || HasThreeZeros(payload);
        // Once the second field has begun this no longer moves, and it keeps marking the end of
        // the first field.
        if (!isSecondField) picture.dataEnd = units.GetEnd();
    }
    picture.damaged = picture.damaged || EndsBeforeAllUnits(picture, units);
    return picture;
}

// H.264 7.3.2.1.1.
std::optional<SmStreamFormat> CmPictureCutter::ReadH264SequenceSet(Bytes payload) {
    constexpr std::uint64_t macroblockSize = 16;
    CmHeaderBits bits(payload, CmHeaderBits::SmEscapes::Remove);
    const std::uint32_t profile = bits.Bits(8);
    const bool constrained = bits.Bits(3) != 0;
    bits.Skip(5 + 8);  // The other constraint flags and the level.
    const std::uint32_t id = bits.Unsigned();
    SmStreamFormat format;
    SmSequenceSet layout;
    // Only for these does libavcodec ignore what follows the basic fields of a picture parameter set.
    constexpr std::uint32_t baselineProfile = 66, mainProfile = 77, extendedProfile = 88;
    const bool basic =
        constrained && (profile == baselineProfile || profile == mainProfile || profile == extendedProfile);
    // With 0, ReadH264PictureSet stops after the basic fields. 2 is the number of 8 x 8 lists
    // unless the chroma is 4:4:4, which has 6.
    layout.largeScalingLists = basic ? 0 : 2;
    if (HasChromaFields(profile)) {
        const std::uint32_t chroma = bits.Unsigned();
        if (chroma > 3) return std::nullopt;
        format.chroma = static_cast<SmChroma>(chroma);
        layout.separateColourPlanes = format.chroma == SmChroma::Planar444 && bits.Flag();
        const std::uint32_t extraLumaBits = bits.Unsigned();
        // Luma comes first, then chroma: 2 and 2 extra bits give 10, while 2 and 0 give 0, which
        // is unsupported.
        format.bitsPerSample = bits.Unsigned() == extraLumaBits ? 8 + extraLumaBits : 0;
        bits.Flag();  // qpprime_y_zero_transform_bypass_flag
        if (format.chroma == SmChroma::Planar444) layout.largeScalingLists = 6;
        if (bits.Flag() && !SkipScalingLists(bits, 6 + layout.largeScalingLists)) return std::nullopt;
    }
    const std::uint32_t extraFrameNumberBits = bits.Unsigned();
    SkipPictureOrderFields(bits);
    format.references = bits.Unsigned();
    bits.Flag();  // gaps_in_frame_num_value_allowed_flag
    // The stream holds the count of macroblocks less one: 119 gives 16 * 119 + 16 = 1920. If there
    // may be fields, the height is that of one field: 33 gives 544, doubled below to 1088. The
    // 64-bit constant keeps large counts from overflowing.
    format.width = macroblockSize * bits.Unsigned() + macroblockSize;
    format.height = macroblockSize * bits.Unsigned() + macroblockSize;
    layout.mayHaveFields = !bits.Flag();
    if (layout.mayHaveFields) format.height *= 2;
    // By now the size is complete, so a set that is cut short further on is still accepted. The
    // number must be checked before it is used as an index, and the limit of 12 keeps frame
    // numbers within 16 bits.
    if (bits.IsOverrun() || id >= mSequenceSets.size() || extraFrameNumberBits > 12) return std::nullopt;
    if (layout.mayHaveFields) bits.Flag();  // mb_adaptive_frame_field_flag
    bits.Flag();                            // direct_8x8_inference_flag
    // The four cropping offsets are read just to get past them; the size remains the uncropped
    // one.
    for (int side = bits.Flag() ? 4 : 0; side > 0; --side) bits.Unsigned();
    if (bits.Flag()) ReadVideoSignalType(bits, format);
    layout.frameNumberBits = 4 + extraFrameNumberBits;
    // Keeps the old format while the layout is replaced, since StoreFormat may decide to retain
    // it. An empty format here would lose an unsupported one noted earlier in the same call.
    layout.format = mSequenceSets[id].format;
    mSequenceSets[id] = layout;
    StoreFormat(id, format);
    return format;
}

// H.264 7.3.2.2.
bool CmPictureCutter::ReadH264PictureSet(Bytes payload) {
    CmHeaderBits bits(payload, CmHeaderBits::SmEscapes::Remove);
    const std::uint32_t id = bits.Unsigned();
    const std::uint32_t sequenceSet = bits.Unsigned();
    if (bits.IsOverrun() || id >= mSequenceSetOfPictureSet.size() || sequenceSet >= mSequenceSets.size()) return false;
    mSequenceSetOfPictureSet[id] = static_cast<std::uint8_t>(sequenceSet);

    // Depends on the sequence set having been read before. For an unknown one this is 0, and the
    // lists are not examined. The same holds for sets with slice groups, whose extra fields are
    // not parsed here.
    const int largeLists = mSequenceSets[sequenceSet].largeScalingLists;
    mCabacSets[id] = bits.Flag();
    bits.Skip(1);  // The field order flag.
    const bool hasSliceGroups = bits.Unsigned() != 0;
    if (largeLists == 0 || hasSliceGroups) return true;
    for (int list = 0; list < 2; ++list) bits.Unsigned();   // The default numbers of references.
    bits.Skip(1 + 2);                                       // Weighted prediction.
    for (int value = 0; value < 3; ++value) bits.Signed();  // The initial quantisers and the chroma offset.
    bits.Skip(3);
    // If the set ends here, its stop bit and padding read as "no lists".
    const bool largeTransform = bits.Flag();
    // With the large transform there are 6 + 2 = 8 lists, or 6 + 6 = 12 for 4:4:4; without it
    // there are 6.
    return !bits.Flag() || SkipScalingLists(bits, 6 + (largeTransform ? largeLists : 0));
}

// H.264 7.3.3.
std::optional<CmPictureCutter::SmField> CmPictureCutter::ReadH264Field(Bytes payload) const {
    CmHeaderBits bits(payload, CmHeaderBits::SmEscapes::Remove);
    bits.Unsigned();  // first_mb_in_slice
    bits.Unsigned();  // slice_type
    const std::uint32_t pictureSet = bits.Unsigned();
    if (pictureSet >= mSequenceSetOfPictureSet.size()) return std::nullopt;
    const SmSequenceSet& layout = mSequenceSets[mSequenceSetOfPictureSet[pictureSet]];
    // The field flag is coded only if the sequence set allows fields. A slice whose sequence set
    // is unknown is treated as one of a frame.
    if (!layout.mayHaveFields) return std::nullopt;
    if (layout.separateColourPlanes) bits.Skip(2);
    // The width comes from the sequence set; with another width, the two flags behind the number
    // would be read from the wrong place.
    const std::uint32_t frameNumber = bits.Bits(layout.frameNumberBits);
    if (!bits.Flag()) return std::nullopt;
    return SmField{frameNumber, bits.Flag()};
}

SmCodedPicture CmPictureCutter::CutH265(Bytes bytes) {
    constexpr std::size_t unitHeaderSize = 2;
    SmCodedPicture picture = WithoutPicture(bytes);
    std::size_t nextHeaders = 0;  // Where units begin that belong to the next picture, if one follows.
    CmUnits units(bytes);
    while (units.Next(unitHeaderSize)) {
        const Bytes content = units.GetContent(), payload = content.subspan(unitHeaderSize);
        // The type is in the middle six bits of the first byte, and the layer spans both bytes: 26
        // 01 gives type 19 and layer 0.
        const int type = content[0] >> 1 & 0x3F, layer = (content[0] & 1) << 5 | content[1] >> 3;
        // Units of higher layers neither end the picture nor move its data end.
        if (layer != 0) continue;
        const bool slice = type <= LastSkippedLeading || (type >= FirstRandomAccess && type <= LastRandomAccess);
        const bool header = (type >= VideoParameters && type <= AccessUnitDelimiter) || type == PrefixSei;
        const bool damagedSet = type == VideoParameters && !IsSoundH265VideoSet(payload);
        if (type == PictureParameters) ReadH265PictureSet(payload);
        if (picture.hasPicture) {
            if (nextHeaders == 0 && (slice || header)) nextHeaders = units.GetStart();
            const bool firstSlice = slice && (payload[0] & 0x80) != 0;
            // There is no pairing of fields as in CutH264, so a first slice ends the picture at
            // once. The cut is again at the first header that precedes it.
            if (firstSlice || type == SequenceParameters || damagedSet) {
                picture.size = nextHeaders;
                break;
            }
            if (slice) nextHeaders = 0;
        } else if (slice) {
            BeginPicture(picture, units.GetStart());
            picture.key = type >= FirstRandomAccess;
            picture.usesCabac = true;
            picture.leading = type == FirstSkippedLeading || type == LastSkippedLeading;
            // Among the slice types below 16, the odd ones are reference pictures.
            picture.isReference = picture.key || type % 2 != 0;  // Table 7-1
            CmHeaderBits bits(payload, CmHeaderBits::SmEscapes::Remove);
            bits.Skip(picture.key ? 2 : 1);  // first_slice_segment_in_pic_flag and no_output_of_prior_pics_flag
            NoteFormatOfPicture(picture, bits.Unsigned());
        } else if (type == SequenceParameters) {
            const std::optional<SmH265SequenceSet> set = ReadH265SequenceSet(payload);
            // Stored under its number for slices to look up, now or in later calls, and noted in
            // the result in case the slice's own set is unknown.
            if (set) StoreFormat(set->id, set->format);
            NoteFormat(picture, set ? std::optional(set->format) : std::nullopt);
        } else if (type == VideoParameters || type == PictureParameters) {
            picture.damaged = picture.damaged || damagedSet;
            picture.hasParameters = true;
        }
        if (!slice) continue;
        picture.hasZeros = picture.hasZeros || HasThreeZeros(payload);
        picture.dataEnd = units.GetEnd();
    }
    picture.damaged = picture.damaged || EndsBeforeAllUnits(picture, units);
    return picture;
}

// H.265 7.3.2.3.1.
void CmPictureCutter::ReadH265PictureSet(Bytes payload) {
    CmHeaderBits bits(payload, CmHeaderBits::SmEscapes::Remove);
    const std::uint32_t id = bits.Unsigned(), sequenceSet = bits.Unsigned();
    // A set with invalid numbers is ignored, and the earlier assignment stays in force.
    if (bits.IsOverrun() || id >= mSequenceSetOfPictureSet.size() || sequenceSet >= mSequenceSets.size()) return;
    mSequenceSetOfPictureSet[id] = static_cast<std::uint8_t>(sequenceSet);
}

void CmPictureCutter::StoreFormat(std::uint32_t sequenceSet, const SmStreamFormat& format) {
    // The test comes before the flag is set, so the first unsupported format is stored and then
    // locked until the next call to Cut. If set 0 says 40000 x 1080 and then 1920 x 1080 in one
    // call, the first stays. The number must be below 32, as it is used as an index unchecked.
    if (!mUnsupportedSets[sequenceSet]) mSequenceSets[sequenceSet].format = format;
    if (!format.IsSupported()) mUnsupportedSets.set(sequenceSet);
}

void CmPictureCutter::NoteFormatOfPicture(SmCodedPicture& picture, std::uint32_t pictureSet) const {
    // If the picture set's number is out of range or its sequence set has no format yet, the
    // format from the headers before the picture is kept.
    if (pictureSet >= mSequenceSetOfPictureSet.size()) return;
    const SmSequenceSet& set = mSequenceSets[mSequenceSetOfPictureSet[pictureSet]];
    if (set.format) picture.format = set.format;
}

}  // namespace NmPlatform
