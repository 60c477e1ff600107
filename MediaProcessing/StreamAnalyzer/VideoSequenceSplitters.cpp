/*
 * Cuts a buffer into coded pictures, one for each SplitAt call. SplitAt looks from `start` for a
 * picture header and for the place where the next picture's data begins, and hands that range to
 * Report, which numbers it and checks that the sequence opens with an intra picture. False means
 * that a picture is unreadable or out of place; true with an untouched result means that there is
 * nothing to report. The picture count lives on across buffers until ResetSequence. The accept-all
 * splitter shares none of this and treats each buffer as a whole.
 */
#include "MediaProcessing/StreamAnalyzer/VideoSequenceSplitters.h"

#include <algorithm>

#include "MediaProcessing/StreamAnalyzer/PictureHeaders.h"
#include "MediaProcessing/VideoCodecH265/VideoParserH265.h"
#include "Primitives/BitStream/StartCode.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {
namespace {

using namespace NmBitStream;
using Bytes = std::span<const std::uint8_t>;

// Returns the offset of the first MPEG-4 start code whose value is accepted or cut off, or the size of `bytes`.
std::uint64_t FindMPEG4Code(Bytes bytes, std::uint64_t from, bool (*accept)(std::uint8_t)) {
    std::uint64_t at = FindStartCode(bytes, from, SmStartCode::Prefix);
    // A prefix at the very end has no code byte to test, so its offset is returned as it is.
    // Callers recognize it by `at + StartCodeLength == bytes.size()`.
    while (at + StartCodeLength < bytes.size() && !accept(bytes[at + StartCodeLength]))
        at = FindStartCode(bytes, at + StartCodeLength, SmStartCode::Prefix);
    return at;
}

bool BeginsPicture(std::uint8_t code) { return code == SmMPEG4StartCode::Picture; }

// Headers in front of a picture belong to that picture, so they end the one before. After a
// picture, a group-of-pictures header thus starts the next range. Codes not listed here stay with
// the current picture.
bool EndsPicture(std::uint8_t code) {
    using Code = SmMPEG4StartCode;
    return code <= Code::LastLayer || code == Code::Sequence || code == Code::UserData ||
           code == Code::GroupOfPictures || code == Code::VisualObject || code == Code::Picture;
}

// What the header of an H.265 NAL unit says about picture boundaries (H.265, 7.3.1.2, 7.3.6.1 and 7.4.2.4.4).
struct SmH265Unit {
    explicit SmH265Unit(Bytes unit) {
        constexpr std::size_t headerLength = 2;
        // The byte after the header is read below. A shorter unit leaves all flags false and so
        // moves no boundary.
        if (unit.size() <= headerLength) return;
        // The type is the six bits below the top one: 0x40 gives 32, a VPS.
        const std::uint8_t type = unit[0] >> 1 & 0x3F;
        // The layer number is split over both bytes, its highest bit in the first and the other
        // five in the second. Both parts must be 0 for the base layer.
        const bool isInBaseLayer = (unit[0] & 1) == 0 && unit[1] >> 3 == 0;
        const bool isSlice = type < SmH265UnitType::VPS;
        constexpr std::uint8_t firstSliceSegmentFlag = 0x80;
        beginsPicture = isSlice && isInBaseLayer && (unit[headerLength] & firstSliceSegmentFlag) != 0;
        // Covers later segments of the same picture and all slices of further layers.
        continuesPicture = isSlice && !beginsPicture;
        isKey = type >= SmH265UnitType::FirstKeySlice && type <= SmH265UnitType::LastKeySlice;
        // The others are suffix SEI messages, fillers and ends of a sequence.
        constexpr std::uint8_t accessUnitDelimiter = 35, prefixSEI = 39;
        mayPrecedePicture = type >= SmH265UnitType::VPS && (type <= accessUnitDelimiter || type == prefixSEI);
    }

    bool beginsPicture = false, continuesPicture = false, isKey = false, mayPrecedePicture = false;
};

}  // namespace

bool CmIntraFirstSequenceSplitter::Report(Bytes bytes, std::uint64_t start, std::uint64_t end, bool isIntra,
                                          SmUnitFlag flag, SmSequenceSplitResult& result) {
    // Both sides must agree: an intra picture at count 0, a non-intra picture at any other count.
    // A refused picture is not counted.
    if (isIntra != (mPictureCount == 0)) return false;
    result = {.sequenceStart = isIntra,
              .moreData = end < bytes.size(),
              .offset = start,
              .length = end - start,
              .index = mPictureCount++,
              .unitFlag = flag};
    return true;
}

bool CmVideoSequenceSplitterH263::SplitAt(Bytes bytes, std::uint64_t start, SmSequenceSplitResult& result) {
    const std::uint64_t at = FindStartCode(bytes, start, SmStartCode::H263Picture);
    // No picture in the rest of the buffer is not an error.
    if (at == bytes.size()) return true;
    const auto header = ReadH263PictureHeader(bytes.subspan(at));
    if (!header) return false;
    // Searching behind the current start code keeps it from being found again as its own end.
    const std::uint64_t end = FindStartCode(bytes, at + StartCodeLength, SmStartCode::H263Picture);
    return Report(bytes, start, end, header->isIntra, SmUnitFlag::ProgressiveFrame, result);
}

bool CmVideoSequenceSplitterMPEG4::SplitAt(Bytes bytes, std::uint64_t start, SmSequenceSplitResult& result) {
    // The kind of header is settled at the start of a buffer and kept in the member for the later
    // calls on the same buffer.
    if (start == 0) {
        const std::uint64_t first = FindStartCode(bytes, 0, SmStartCode::Either);
        if (first == bytes.size()) return true;
        mHasShortHeaders = bytes[first + 2] != 1;
    }
    const auto find = [&](std::uint64_t from, bool (*accept)(std::uint8_t)) {
        return mHasShortHeaders ? FindStartCode(bytes, from, SmStartCode::H263Picture)
                                : FindMPEG4Code(bytes, from, accept);
    };
    const std::uint64_t at = find(start, BeginsPicture);
    // A buffer without any picture is accepted, for instance one with headers alone. Once a
    // picture was split off, a rest without another one is refused.
    if (at == bytes.size()) return start == 0;
    // The prefix is there but its code byte is cut off, so there is no header to read.
    if (!mHasShortHeaders && at + StartCodeLength == bytes.size()) return true;
    const auto header =
        mHasShortHeaders ? ReadMPEG4ShortHeader(bytes.subspan(at)) : ReadMPEG4PictureHeader(bytes.subspan(at));
    if (!header) return false;
    const SmUnitFlag flag = mHasShortHeaders ? SmUnitFlag::ProgressiveFrame : SmUnitFlag::Unspecified;
    // The end is sought with the wider EndsPicture, so that headers of the next picture are not
    // swallowed. With short headers `find` ignores the predicate and stops at the next picture.
    return Report(bytes, start, find(at + StartCodeLength, EndsPicture), header->isIntra, flag, result);
}

bool CmVideoSequenceSplitterH265::SplitAt(Bytes bytes, std::uint64_t start, SmSequenceSplitResult& result) {
    bool hasPicture = false, isKey = false;
    std::uint64_t end = bytes.size();  // Where the units that may precede the next picture begin.
    for (std::uint64_t code = start; (code = FindStartCode(bytes, code, SmStartCode::Prefix)) < bytes.size();) {
        // A zero before the prefix is part of a four-byte start code and goes with the unit that
        // follows. The test against `start` keeps the range from reaching back into the previous
        // picture.
        const std::uint64_t begin = code > start && bytes[code - 1] == 0 ? code - 1 : code;
        code += StartCodeLength;
        const SmH265Unit unit(bytes.subspan(code));
        // The second first slice closes the picture. With a slice at 0, an SPS at 500 and the next
        // picture at 540, `end` is 500 and the SPS goes to the next picture.
        if (unit.beginsPicture && hasPicture)
            return Report(bytes, start, std::min(end, begin), isKey, SmUnitFlag::Unspecified, result);
        if (unit.beginsPicture) {
            hasPicture = true;
            isKey = unit.isKey;
        }
        // The picture goes on after all, so a boundary noted before this slice was premature.
        if (unit.continuesPicture) end = bytes.size();
        if (unit.mayPrecedePicture && hasPicture) end = std::min(end, begin);
    }
    // The last picture reaches to the end of the buffer, whatever `end` says: trailing parameter
    // sets stay with it, as no picture follows to take them.
    return !hasPicture || Report(bytes, start, bytes.size(), isKey, SmUnitFlag::Unspecified, result);
}

bool CmVideoSequenceSplitterMxPEG::SplitAt(Bytes bytes, std::uint64_t start, SmSequenceSplitResult& result) {
    const auto frame = FindMxPEGFrame(bytes.subspan(start));
    if (!frame) return true;
    // The search ran on a subspan, so the length counts from `start`.
    const std::uint64_t end = start + frame->length;
    if (!Report(bytes, start, end, frame->header.isIntra, SmUnitFlag::ProgressiveFrame, result)) return false;
    constexpr std::uint64_t smallestFrame = 11;  // A shorter tail is padding.
    // Replaces the value from Report, which is true for even one byte left over. With 10 bytes
    // left the buffer is done, with 11 there is another frame to look for.
    result.moreData = bytes.size() - end >= smallestFrame;
    return true;
}

bool CmBasicAcceptAllVideoSequenceSplitter::Split(const std::uint8_t* data, std::uint64_t size,
                                                  SmSequenceSplitResult& result) {
    constexpr std::uint64_t smallestPicture = 4;
    result = {};
    if (data == nullptr || size == 0)
        NM_THROW(NmError::CmIntegrityError, "Invalid source data for splitting (NULL or zero-length)!",
                 NmError::CmIntegrityErrorCode::OutOfRange);
    // One to three bytes are refused without an exception, with an empty result.
    if (size < smallestPicture) return false;
    result = {.sequenceStart = true, .length = size};
    return true;
}

}  // namespace NmMediaProcessing
