/*
 * Provides building blocks for drawing by rows: padded scratch memory, a canvas that can restrict
 * writing to marked pixels, and linear and nearest scaling. CmNearestRows stretches input rows to
 * the width of a canvas, so what Get returns has the length that PutRow expects.
 */
#include "Platform/Graphics/Drawing.h"

#include <cstring>

#include "Platform/Graphics/SoftwareTexture.h"

namespace NmPlatform {

using NmPixels::SmPixel;
using NmPixels::SmSource;
using NmPixels::SmTarget;

namespace {

constexpr std::uint32_t Alignment = 64;

}  // namespace

CmScratchPicture::CmScratchPicture(std::uint32_t width, std::uint32_t height, SmPixel pixel) {
    // Rounds each row up to a multiple of 64 bytes: 100 pixels of 4 bytes take 448 instead of 400.
    const std::uint32_t step = (width * BytesPerPixel(pixel) + Alignment - 1) / Alignment * Alignment;
    mMemory = NmPixels::CmPixelMemory(std::uint64_t{step} * height, Alignment);
    mRows = {mMemory.GetData(), step, width, height};
}

// Members are initialized in the order of their declaration, so the class must declare pixel
// before pixelSize, and both width and pixelSize before rowLength.
CmCanvas::CmCanvas(const SmTarget& target, SmPixel targetPixel, const SmSource& marks, std::uint8_t mark)
    : width(target.width),
      height(target.height),
      pixel(targetPixel),
      pixelSize(BytesPerPixel(pixel)),
      rowLength(std::size_t{width} * pixelSize),
      mTarget(target),
      mMarks(marks),
      mMark(mark),
      mRow(HasMarks() ? rowLength : 0),
      mSelection(HasMarks() ? width : 0) {}

bool CmCanvas::IsWanted(std::uint32_t y) const { return !HasMarks() || std::memchr(mMarks.Row(y), mMark, width); }

void CmCanvas::PutRow(std::uint32_t y, const std::uint8_t* row) {
    if (!HasMarks()) {
        std::memcpy(mTarget.Row(y), row, rowLength);
        return;
    }
    // The selection is rebuilt for each row from the marks that equal mMark; the other target
    // pixels keep their content.
    const SmTarget selection{mSelection.data(), 0, width, 1};
    NmPixels::Compare({mMarks.Row(y), 0, width, 1}, SmPixel::One, {mMark}, NmPixels::SmComparison::Equal, selection);
    NmPixels::CopyWhere({row, 0, width, 1}, selection, {mTarget.Row(y), 0, width, 1}, pixel);
}

SmLinearTaps::SmLinearTaps(double coordinate, std::uint32_t size) {
    // Pixel centres lie at half positions. With 4 pixels, 0.5 gives position 1.5, so pixels 1 and
    // 2 with weight 0.5, and 1.0 is clamped to pixel 3 for both taps. The size must not be 0.
    const double position = std::clamp(coordinate * size - 0.5, 0.0, size - 1.0);
    first = static_cast<std::uint32_t>(position);
    second = std::min(first + 1, size - 1);
    weight = static_cast<float>(position - first);
}

void ScaleLinearly(const SmSource& input, const SmTarget& target, SmPixel pixel) {
    if (input.width == target.width && input.height == target.height)
        return NmPixels::Copy(AsBytes(input, BytesPerPixel(pixel)), AsBytes(target, BytesPerPixel(pixel)));
    constexpr auto Filter = NmPixels::SmFilter::Linear;
    const NmPixels::CmPixelMemory scratch(
        NmPixels::ResizeScratch({input.width, input.height}, {target.width, target.height}, pixel, Filter), Alignment);
    NmPixels::Resize(input, target, pixel, Filter, scratch.GetData());
}

CmNearestRows::CmNearestRows(const SmSource& input, const CmCanvas& canvas)
    : mInput(input), mPixelSize(canvas.pixelSize) {
    // With no columns set, Get hands out the input rows themselves.
    if (input.width == canvas.width) return;
    mRow.resize(canvas.rowLength);
    mColumns.resize(canvas.width);
    for (std::uint32_t x = 0; x < canvas.width; ++x) mColumns[x] = GetNearest(x, canvas.width, input.width);
}

const std::uint8_t* CmNearestRows::Get(std::int64_t y) {
    const std::uint8_t* const row = mInput.Row(Limit(y, mInput.height));
    if (mColumns.empty()) return row;
    // A row asked for twice in succession is stretched once, so the input must not change in
    // between. Stretching another row overwrites the earlier result.
    if (row != mStretched)
        for (std::size_t x = 0; x < mColumns.size(); ++x)
            std::copy_n(row + mColumns[x] * mPixelSize, mPixelSize, &mRow[x * mPixelSize]);
    mStretched = row;
    return mRow.data();
}

}  // namespace NmPlatform
