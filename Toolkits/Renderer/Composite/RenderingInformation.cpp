/*
 * Answers the host's questions about one drawn picture from values that the constructor copies or
 * derives. It keeps the image details without the decoded surface, shares ownership of the back
 * buffer, and works out once how much of the picture the window can show. The getters only read
 * these members, so they can be called in any order.
 */
#include "Toolkits/Renderer/Composite/RenderingInformation.h"

#include <algorithm>
#include <utility>

#include "MediaProcessing/GenericByteData/PacketFormat.h"

namespace NmToolkit {

CmD3D9SurfaceRenderingInformation::CmD3D9SurfaceRenderingInformation(CmImageDetails image,
                                                                     std::shared_ptr<const ImPresentSurface> backBuffer,
                                                                     const SmBackBufferArea& area, SmPixelSize window)
    : mImage(std::move(image)), mBackBuffer(std::move(backBuffer)), mArea(area), mVisibleSize(area.size) {
    // The host may keep this object for long, and must not hold on to the decoded picture through
    // it.
    mImage.surface.reset();
    // Pictures have even sides, so they exceed a window with an odd side by one pixel.
    const std::int64_t excess =
        std::max(std::int64_t{area.size.width} - window.width, std::int64_t{area.size.height} - window.height);
    // A picture of 642 x 480 in a window of 641 x 480 has an excess of 1, so 641 x 480 is visible.
    // With any other excess, or an empty window, the visible size stays that of the area.
    if (excess == 1 && window.width > 0 && window.height > 0)
        mVisibleSize = {std::min(area.size.width, window.width), std::min(area.size.height, window.height)};
}

void CmD3D9SurfaceRenderingInformation::GetImageSize(std::int64_t& width, std::int64_t& height) const {
    width = mImage.imageSize.width;
    height = mImage.imageSize.height;
}

std::string CmD3D9SurfaceRenderingInformation::GetCodecName() const {
    using Codec = NmMediaProcessing::SmVideoCodec;
    static constexpr std::pair<std::uint32_t, const char*> names[] = {
        {Codec::JPEG, "JPEG"},
        {Codec::MPEG1, "MPEG-1"},
        {Codec::MPEG2, "MPEG-2"},
        {Codec::MPEG4, "MPEG-4"},
        {Codec::MPEG4ShortHeader, "MPEG-4 Short-Header mode"},
        {Codec::MPEG4ASP, "MPEG-4 Advanced Simple Profile (ASP)"},
        {Codec::H263, "H.263"},
        {Codec::JPEG2000, "JPEG2000"},
        {Codec::H263PlusPlus, "H.263++"},
        {Codec::H264, "H.264"},
        {Codec::MPEG4SP, "MPEG-4 Simple Profile (SP)"},
        {Codec::VC1, "MS VC-1"},
        {Codec::H261, "H.261"},
        {Codec::H265, "H.265"},
        {Codec::MxPEG, "Mobotix MxPEG"},
    };
    // A codec that is not in the table falls through to "Unknown", so the host gets a text in
    // either case.
    for (const auto& [codec, name] : names)
        if (codec == mImage.codec) return name;
    return "Unknown";
}

void CmD3D9SurfaceRenderingInformation::GetVisibleRectangle(std::int64_t& left, std::int64_t& top, std::int64_t& right,
                                                            std::int64_t& bottom) const {
    // Right and bottom lie just past the last pixel. For the 642 pixel picture above, placed at
    // left 100, right is 741 here and 742 in GetImageRectangle.
    left = mArea.left;
    top = mArea.top;
    right = left + mVisibleSize.width;
    bottom = top + mVisibleSize.height;
}

void CmD3D9SurfaceRenderingInformation::GetImageRectangle(std::int64_t& left, std::int64_t& top, std::int64_t& right,
                                                          std::int64_t& bottom) const {
    left = mArea.left;
    top = mArea.top;
    right = left + mArea.size.width;
    bottom = top + mArea.size.height;
}

}  // namespace NmToolkit
