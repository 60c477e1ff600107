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

CmDataPtr CmImgCrop::Process(CmDataPtr item) {
    SmRange columns{ToCount(mArea.x), ToCount(mArea.width)}, rows{ToCount(mArea.y), ToCount(mArea.height)};
    if (mArea.relative) {
        const auto* image = dynamic_cast<const ImImage*>(item.get());
        if (image == nullptr) RefuseItem(NeedsPictures);
        columns = ScaleRange(mArea.x, mArea.width, image->GetWidth());
        rows = ScaleRange(mArea.y, mArea.height, image->GetHeight());
    }
    mCrop.emplace(columns.offset, rows.offset, columns.length, rows.length);
    return CmImageTransform::Process(std::move(item));
}

}  // namespace NmToolkit
