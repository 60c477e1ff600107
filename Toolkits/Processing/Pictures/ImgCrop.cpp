/*
 * Cuts a rectangle out of each picture, given in pixels or as fractions of its size, by working
 * out the ranges before the base class processes the item, and translates masks meant for the
 * result back to the input.
 */
#include "Toolkits/Processing/Pictures/ImgCrop.h"

#include <algorithm>
#include <utility>

namespace NmToolkit {
namespace {

struct SmRange {
    std::uint64_t offset, length;
};

// The range is at least one pixel long and is shifted to lie inside the picture.
SmRange ScaleRange(double offset, double length, std::uint64_t pictureLength) {
    // For 640 pixels, an offset of 0.75 and a length of 0.5 give 320 pixels starting at 320, not
    // at 480. A length of 0 still gives one pixel, and an empty picture counts as one pixel long.
    const double whole = std::max(static_cast<double>(pictureLength), 1.0);
    const std::uint64_t pixels = ToCount(std::min(whole, std::max(whole * length, 1.0)));
    return {ToCount(std::min(whole - static_cast<double>(pixels), std::max(whole * offset, 0.0))), pixels};
}

}  // namespace

CmCommit CmImgCrop::ReadSettings() {
    const SmArea area{Settings().IsExactlyTrue("relative", true), Settings().GetDoubleValue("offset_x", 0.0),
                      Settings().GetDoubleValue("offset_y", 0.0), Settings().GetDoubleValue("width", 1.0),
                      Settings().GetDoubleValue("height", 1.0)};
    return [this, base = CmImageTransform::ReadSettings(), area]() mutable {
        base();
        mArea = area;
    };
}

CmSharedMaskGrid CmImgCrop::MoveMaskToInput(const CmSharedMaskGrid& mask) const {
    // Pixels cannot be turned into fractions without the size of the picture, so the base's
    // answer, the whole picture, is used.
    if (!mArea.relative) return CmImageTransform::MoveMaskToInput(mask);
    constexpr std::uint64_t pictureLength = 1 << 20;
    const auto makeMove = [](const SmRange& range) {
        // Captures the range by value, as the function outlives the parameter. With an offset of
        // 0.25 and a length of 0.5, place 0.5 maps to 0.5, and 0.125 to -0.25, which is outside
        // the result.
        return [range](double place) {
            return (place * pictureLength - static_cast<double>(range.offset)) / static_cast<double>(range.length);
        };
    };
    const auto moveX = makeMove(ScaleRange(mArea.x, mArea.width, pictureLength));
    const auto moveY = makeMove(ScaleRange(mArea.y, mArea.height, pictureLength));
    return NmMediaProcessing::MakeMaskOfParts([&](const NmMediaProcessing::SmPicturePart& part) {
        const double left = moveX(part.left), right = moveX(part.right);
        // If the picture is stored with its bottom row first, the stage counts from there, but the mask does not.
        return mask->HidesAnyOf({left, moveY(part.top), right, moveY(part.bottom)}) ||
               mask->HidesAnyOf({left, 1 - moveY(1 - part.top), right, 1 - moveY(1 - part.bottom)});
    });
}

CmDataPtr CmImgCrop::Process(CmDataPtr item) {
    SmRange columns{ToCount(mArea.x), ToCount(mArea.width)}, rows{ToCount(mArea.y), ToCount(mArea.height)};
    if (mArea.relative) {
        const auto* image = dynamic_cast<const ImImage*>(item.get());
        // RefuseItem has to throw here, as the image is dereferenced next.
        if (image == nullptr) RefuseItem(NeedsPictures);
        columns = ScaleRange(mArea.x, mArea.width, image->GetWidth());
        rows = ScaleRange(mArea.y, mArea.height, image->GetHeight());
    }
    // Made anew for each item, since relative ranges follow the size of its picture.
    mCrop.emplace(columns.offset, rows.offset, columns.length, rows.length);
    return CmImageTransform::Process(std::move(item));
}

}  // namespace NmToolkit
