#include "Platform/Video/PictureLosses.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <utility>

#include "Primitives/Pixels/Pixels.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

namespace NmPlatform {
namespace {

// A part of a picture, in pixels.
struct SmArea {
    int left, top, right, bottom;
};

SmArea GetWhole(const AVFrame& frame) { return {0, 0, frame.width, frame.height}; }

// Returns that part of a plane. Its width is in bytes.
NmPixels::SmTarget Cut(const AVFrame& frame, int plane, const SmArea& area) {
    int across = 0, down = 0;
    if (plane != 0) av_pix_fmt_get_chroma_sub_sample(static_cast<AVPixelFormat>(frame.format), &across, &down);
    const int left = area.left >> across, right = (area.right + (1 << across) - 1) >> across;
    const int top = area.top >> down, bottom = (area.bottom + (1 << down) - 1) >> down;
    const int sampleSize = HasTenBits(frame.format) ? 2 : 1;
    return {frame.data[plane] + std::ptrdiff_t{top} * frame.linesize[plane] + std::ptrdiff_t{left} * sampleSize,
            frame.linesize[plane], static_cast<std::uint32_t>((right - left) * sampleSize),
            static_cast<std::uint32_t>(bottom - top)};
}

void PaintBlack(const AVFrame& frame, const SmArea& area) {
    constexpr std::uint8_t middleOfEightBits = 0x80, highByteOfTenBits = 0x02;
    const std::uint8_t noColour = HasTenBits(frame.format) ? highByteOfTenBits : middleOfEightBits;
    for (int plane = 0; plane < 3 && frame.data[plane] != nullptr; ++plane)
        NmPixels::Fill(Cut(frame, plane, area), plane == 0 ? 0 : noColour);
}

// Continues the samples to the left and to the right of that part, if there are any, up to its middle.
template <class Sample>
void ContinueRows(const AVFrame& frame, const SmArea& area) {
    for (int plane = 0; plane < 3 && frame.data[plane] != nullptr; ++plane) {
        const NmPixels::SmTarget part = Cut(frame, plane, area);
        for (std::uint32_t y = 0; y < part.height; ++y) {
            auto* const row = reinterpret_cast<Sample*>(part.Row(y));
            const std::size_t width = part.width / sizeof(Sample);
            const bool hasLeft = area.left > 0, hasRight = area.right + 1 < frame.width;
            const std::size_t middle = !hasRight ? width : hasLeft ? width / 2 : 0;
            if (hasLeft) std::fill_n(row, middle, row[-1]);
            if (hasRight) std::fill_n(row + middle, width - middle, row[width]);
        }
    }
}

bool HasSameFormat(const AVFrame& a, const AVFrame& b) {
    return a.format == b.format && a.width == b.width && a.height == b.height;
}

// Takes that part of the other picture. It becomes black if there is none of the same format.
void Replace(const AVFrame& frame, const SmArea& area, const AVFrame* source) {
    if (source == nullptr || !HasSameFormat(frame, *source)) return PaintBlack(frame, area);
    for (int plane = 0; plane < 3 && frame.data[plane] != nullptr; ++plane)
        NmPixels::Copy(Cut(*source, plane, area), Cut(frame, plane, area));
}

// Returns what is hidden, and as much around it as filters and the rounding of the mask can touch. The mask lies over
// the cropped picture. See AddFrame.
std::vector<SmArea> FindHidden(const AVFrame& frame, const SmHiddenCells& hidden) {
    constexpr int margin = 16;
    std::vector<SmArea> areas;
    const int columns = hidden.columns, rows = static_cast<int>(hidden.cells.size()) / columns;
    const int cropX = static_cast<int>(frame.crop_right), width = frame.width - cropX;
    const int cropY = static_cast<int>(frame.crop_bottom), height = frame.height - cropY;
    for (int row = 0; row < rows; ++row) {
        const auto begin = hidden.cells.begin() + std::ptrdiff_t{row} * columns, end = begin + columns;
        for (auto first = std::find(begin, end, true); first != end;) {
            const auto last = std::find(first, end, false);
            areas.push_back({std::max(static_cast<int>(first - begin) * width / columns - margin, 0),
                             std::max(row * height / rows - margin, 0),
                             std::min(static_cast<int>(last - begin) * width / columns + cropX + margin, frame.width),
                             std::min((row + 1) * height / rows + cropY + margin, frame.height)});
            first = std::find(last, end, true);
        }
    }
    return areas;
}

// Paints over what is hidden. The encoder does not know of it, so what it predicts from there comes out wrong. That
// shows least if these parts look like what is beside them.
void Erase(const AVFrame& frame, const SmHiddenCells& hidden) {
    const std::vector<SmArea> areas = FindHidden(frame, hidden);
    for (const SmArea& area : areas) PaintBlack(frame, area);  // Afterwards, nothing hidden is beside any of them.
    for (const SmArea& area : areas)
        HasTenBits(frame.format) ? ContinueRows<std::uint16_t>(frame, area) : ContinueRows<std::uint8_t>(frame, area);
}

// Every codec decodes at least whole blocks of this size.
constexpr int BlockSize = 16;
// Each block has this mark twice until it is decoded. It is too long to occur in a picture.
constexpr std::uint64_t MissingMark = 0x9B3A'D10F'E672'4C85;

// Passes each block to the function with the places of its marks. They are in rows of different fields, and so far from
// the blocks above, below and to the right that filters for those do not change them.
template <class Function>
void VisitBlocks(const AVFrame& frame, const SmArea& area, Function function) {
    const int blockBytes = HasTenBits(frame.format) ? 2 * BlockSize : BlockSize;
    for (int top = area.top; top < area.bottom; top += BlockSize) {
        const int bottom = std::min(top + BlockSize, frame.height), middle = (top + bottom) / 2;
        std::uint8_t* lower = Cut(frame, 0, {area.left, middle, area.right, bottom}).data;
        const std::ptrdiff_t toUpper = middle > top ? -frame.linesize[0] : 0;
        for (int left = area.left; left < area.right; left += BlockSize, lower += blockBytes)
            function(SmArea{left, top, std::min(left + BlockSize, frame.width), bottom}, lower + toUpper, lower);
    }
}

void MarkAsMissing(const AVFrame& frame) {
    VisitBlocks(frame, GetWhole(frame), [](const SmArea&, std::uint8_t* upper, std::uint8_t* lower) {
        std::memcpy(upper, &MissingMark, sizeof MissingMark);
        std::memcpy(lower, &MissingMark, sizeof MissingMark);
    });
}

// Returns the blocks that still have a mark.
std::vector<SmArea> FindMissing(const AVFrame& frame, const SmArea& searched) {
    std::vector<SmArea> missing;
    std::size_t blocks = 0, upperRows = 0, lowerRows = 0;
    VisitBlocks(frame, searched, [&](const SmArea& block, const std::uint8_t* upper, const std::uint8_t* lower) {
        const bool lacksUpper = std::memcmp(upper, &MissingMark, sizeof MissingMark) == 0;
        const bool lacksLower = std::memcmp(lower, &MissingMark, sizeof MissingMark) == 0;
        ++blocks;
        upperRows += lacksUpper;
        lowerRows += lacksLower;
        if (lacksUpper || lacksLower) missing.push_back(block);
    });
    // A frame can have only one field, of which libavcodec makes the other.
    if (upperRows + lowerRows == blocks && (upperRows == 0 || lowerRows == 0)) missing.clear();
    return missing;
}

}  // namespace

void PaintBlack(const AVFrame& frame) { PaintBlack(frame, GetWhole(frame)); }

CmPictureLosses::CmPictureLosses(SmCodec codec, const SmEngineOptions& options) : mCodec(codec), mOptions(options) {
    constexpr std::size_t mostFrames = 64;  // H.264 and H.265 hold up to 36.
    mHeld.reserve(mostFrames);
}

void CmPictureLosses::BeginPacket(CmSharedHiddenCells hidden, bool staysInPlace) {
    mDecoding = nullptr;
    mStaysInPlace = staysInPlace;
    mHidden = std::move(hidden);
    mHasHidden = mHasHidden || mHidden;
    std::erase_if(mHeld, [](const SmHeld& held) { return av_buffer_get_ref_count(held.frame->buf[0]) == 1; });
}

// No exception may pass through libavcodec, so the list may not grow beyond its capacity.
bool CmPictureLosses::AddFrame(const AVFrame& frame, const AVCodecContext& context) {
    Owned<AVFrame> held(mHeld.size() < mHeld.capacity() ? av_frame_clone(&frame) : nullptr);
    if (!held) return false;
    // libavcodec does not tell yet on which sides it will crop the frame.
    held->crop_right = static_cast<std::size_t>(std::max(frame.width - context.width, 0));
    held->crop_bottom = static_cast<std::size_t>(std::max(frame.height - context.height, 0));
    // A picture also gets a frame for each reference that is missing. In H.265 they come after its own, and in H.264
    // before it.
    const bool isMissing = mDecoding != nullptr && mCodec == SmCodec::H265;
    if (mDecoding != nullptr && mCodec == SmCodec::H264) {
        NoteLoss();
        Replace(*mDecoding, GetWhole(*mDecoding), mLatest.get());
    }
    if (!isMissing) {
        MarkAsMissing(frame);
        mDecoding = held.get();
    }
    mHeld.push_back({std::move(held), mHidden, isMissing});
    return true;
}

void CmPictureLosses::BeginSlice() {
    for (SmHeld& held : mHeld) {
        if (!std::exchange(held.isMissing, false)) continue;
        // Reference pictures also name those that were left out on purpose, without referring to them.
        if (mOptions.selection != SmPictureSelection::Reference) NoteLoss();
        Replace(*held.frame, GetWhole(*held.frame), mLatest.get());
    }
    // If the picture already has its last block, an earlier slice had no end.
    if (mDecoding == nullptr) return;
    const SmArea lastBlock{(mDecoding->width - 1) / BlockSize * BlockSize,
                           (mDecoding->height - 1) / BlockSize * BlockSize, mDecoding->width, mDecoding->height};
    mHasInvalidSlice = mHasInvalidSlice || FindMissing(*mDecoding, lastBlock).empty();
}

void CmPictureLosses::EndSlice(std::span<const int> results) {
    mHasInvalidSlice = mHasInvalidSlice || std::ranges::any_of(results, [](int result) { return result < 0; });
}

bool CmPictureLosses::IsCompleteAndNotLatestOf(const CmPictureLosses& other) const {
    if (mDecoding == nullptr || mHasInvalidSlice || !other.mLatest || !HasSameFormat(*mDecoding, *other.mLatest))
        return false;
    const SmArea whole = GetWhole(*mDecoding);
    if (!FindMissing(*mDecoding, whole).empty()) return false;
    const NmPixels::SmTarget luma = Cut(*mDecoding, 0, whole), otherLuma = Cut(*other.mLatest, 0, whole);
    for (std::uint32_t y = 0; y < luma.height; ++y)
        if (std::memcmp(luma.Row(y), otherLuma.Row(y), luma.width) != 0) return true;
    return false;
}

void CmPictureLosses::Complete(Id packet, bool isKey, bool isInvalid) {
    const AVFrame* const picture = std::exchange(mDecoding, nullptr);
    const bool isH265Key = isKey && mCodec == SmCodec::H265;
    if (picture == nullptr && !isH265Key) return;
    if (picture != nullptr && mLatest && !HasSameFormat(*picture, *mLatest)) DropLatest();
    std::vector<SmArea> missing;
    if (picture != nullptr) missing = FindMissing(*picture, GetWhole(*picture));
    // Ahead of the first complete key picture, none can take the place of an incomplete one, so it keeps its beginning.
    // The last blocks of that can be made up from others, which may be hidden. They seldom reach over more than
    // madeUpRows.
    int firstLostRow = 0;
    const bool showsBeginning = mHasHidden ? mStaysInPlace : isH265Key || mCodec == SmCodec::H264;
    if (isKey && !HasCompleteKey() && !isInvalid && !missing.empty() && showsBeginning) {
        constexpr int madeUpRows = 64;
        firstLostRow = std::max(missing.front().top - (mHasHidden ? madeUpRows : 0), 0);
    }
    isInvalid = std::exchange(mHasInvalidSlice, false) || isInvalid;
    if (picture == nullptr || isInvalid || !missing.empty()) {
        NoteLoss();
        if ((isH265Key || (isKey && !HasCompleteKey())) && !IsInIncompleteGroup(packet)) mIncompleteKey = packet;
        if (picture == nullptr) return;
        // Even without an error, some of what has arrived may be in the wrong place.
        if (isInvalid || mHasHidden || mOptions.replacesIncomplete)
            missing = {{0, firstLostRow, picture->width, picture->height}};
    } else if (isKey) {
        mErases = false;
        if (mCompleteKey <= mIncompleteKey) mCompleteKey = packet;
    }
    for (const SmArea& area : missing) Replace(*picture, area, mLatest.get());
    if (mErases && mHidden) Erase(*picture, *mHidden);
    mLatest = Own(av_frame_clone(picture));
}

void CmPictureLosses::NoteLoss() {
    if (std::exchange(mErases, true)) return;
    // Complete erases the picture that is being decoded, and needs its marks until then.
    for (const SmHeld& held : mHeld)
        if (held.hidden && held.frame.get() != mDecoding) Erase(*held.frame, *held.hidden);
}

}  // namespace NmPlatform
