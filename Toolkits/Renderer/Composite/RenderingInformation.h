// What the host learns about one picture of one frame. Immutable, and therefore thread-safe.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "Toolkits/Renderer/Common/ImageDetails.h"
#include "Toolkits/Renderer/Composite/BackBufferLayout.h"

namespace NmToolkit {

class CmD3D9SurfaceRenderingInformation final : public ImRendererToolkit::ImD3D9SurfaceRenderingInformation {
public:
    // The back buffer is null, and the area empty, for a picture that could not be drawn.
    CmD3D9SurfaceRenderingInformation(CmImageDetails image, std::shared_ptr<const ImPresentSurface> backBuffer,
                                      const SmBackBufferArea& area, SmPixelSize window);

    std::uint32_t GetImageSynchronizationTag() const override { return mImage.synchronizationTag; }
    std::uint32_t GetDecodingHardwareKind() const override { return mImage.decodingHardwareKind; }
    bool IsLive() const override { return mImage.isLive; }
    // The image queues turn every picture upright.
    bool IsMirrored() const override { return false; }
    bool IsFlipped() const override { return false; }
    std::int64_t GetImageTime() const override { return mImage.time; }
    std::int64_t GetNextFrameTime() const override { return mImage.nextFrameTime; }
    std::int64_t GetPreviousFrameTime() const override { return mImage.previousFrameTime; }
    void GetImageSize(std::int64_t& width, std::int64_t& height) const override;
    std::uint32_t GetImageStatus() const override { return mImage.status; }
    std::string GetCodecName() const override;

    const ImPresentSurface* GetD3D9Surface() const override { return mBackBuffer.get(); }
    void GetVisibleRectangle(std::int64_t& left, std::int64_t& top, std::int64_t& right,
                             std::int64_t& bottom) const override;
    void GetImageRectangle(std::int64_t& left, std::int64_t& top, std::int64_t& right,
                           std::int64_t& bottom) const override;

private:
    CmImageDetails mImage;  // Without its surface.
    std::shared_ptr<const ImPresentSurface> mBackBuffer;
    SmBackBufferArea mArea;
    SmPixelSize mVisibleSize;
};

}  // namespace NmToolkit
