#include "Toolkits/Renderer/Queues/DxSurfaceTransformer.h"

#include <algorithm>
#include <utility>

#include "MediaProcessing/DxSurface/ImageDxSurface.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;

// Deinterlacing doubles the height of a single field.
SmSurfaceSize GetFrameSize(const CmDxSurface& surface, SmSurfaceSize size) {
    const SmInterlacing interlacing = surface.GetInterlacingFormat();
    if (interlacing == SmInterlacing::TopField || interlacing == SmInterlacing::BottomField) size.height *= 2;
    return size;
}

// Converts between the stored and the upright size.
SmSurfaceSize Turn(const CmDxSurface& surface, SmSurfaceSize size) {
    if (surface.GetOrientation().IsOnItsSide()) std::swap(size.width, size.height);
    return size;
}

}  // namespace

void CmDxSurfaceTransformer::SetParameters(const SmImageRenderingParameters& parameters) {
    if (parameters.deinterlacingMode <= ImRendererToolkit::DeinterlacingMode::Adaptive)
        SetMethod(static_cast<SmDeinterlacingMethod>(parameters.deinterlacingMode));
    mRemovableMasksLifted = parameters.removableMasksLifted;
}

SmPixelSize CmDxSurfaceTransformer::GetUprightDisplaySize(const DxSurfacePtr& decoded) {
    const SmSurfaceSize size = Turn(*decoded, GetFrameSize(*decoded, GetDisplaySize(decoded)));
    const auto limit = [](std::uint32_t side) {
        return static_cast<std::int32_t>(std::min(side, NmPlatform::SmTextureDescription::MaximumSide));
    };
    return {limit(size.width), limit(size.height)};
}

void CmDxSurfaceTransformer::ReleaseResources() {
    CmDxNormalTransformers::ReleaseResources();
    if (mMasking) mMasking->ReleaseResources();
}

DxSurfacePtr CmDxSurfaceTransformer::Transform(const DxSurfacePtr& decoded, std::optional<SmPixelSize> size,
                                               const CmSharedMaskGrid& mask) {
    if (GetHelper()->SetDeviceFromSurface(decoded)) ReleaseResources();
    GetHelper()->SetOutputFormat(SmTextureFormat::BGRA);

    const SmSurfaceSize own = decoded->GetImageSize();
    SmSurfaceSize target = GetFrameSize(*decoded, own);
    if (size) {
        target = Turn(*decoded, {static_cast<std::uint32_t>(size->width), static_cast<std::uint32_t>(size->height)});
        // Scaling an odd size by one pixel would only blur it.
        if (target == SmSurfaceSize{own.width / 2 * 2, own.height / 2 * 2}) target = own;
    }
    SetTargetSize(target);

    DxSurfacePtr surface = dynamic_cast<CmImageDxSurface*>(decoded.get()) != nullptr ? Upload(*decoded) : decoded;
    if (IsSizeDifferent(surface) || IsFormatDifferent(surface) || NeedsRotation(surface) || IsInterlaced(surface))
        Process(surface);
    if (mask && !mask->IsEmpty(mRemovableMasksLifted)) ApplyMask(surface, mask);
    surface->SetSyncPoint();
    return surface;
}

// A picture from a software decoder is still a set of planes. Scaling those straight to the target and converting the
// result is several times cheaper than the other way round. Fields must be combined first.
DxSurfacePtr CmDxSurfaceTransformer::Upload(CmDxSurface& decoded) {
    CmImage image;
    decoded.GetImage(image, /*toPlanar420=*/false);
    const bool isProgressive = decoded.GetInterlacingFormat() == SmInterlacing::Progressive;
    const SmSurfaceSize size = isProgressive ? GetTargetSize() : decoded.GetImageSize();
    GetHelper()->SetTargetSize(size.width, size.height);
    DxSurfacePtr surface;
    GetHelper()->CreateSurface(surface);
    surface->SetImage(image);
    surface->CopyAttributes(decoded);
    return surface;
}

// Masks are compared by content. Their identifiers start again with every connection, and some sources have none.
void CmDxSurfaceTransformer::ApplyMask(DxSurfacePtr& surface, const CmSharedMaskGrid& mask) {
    if (mask != mPreparedMask && !IsSamePrivacyMaskGrid(mask, mPreparedMask))
        mMasking =
            std::make_unique<CmPrivacyMaskTransformDx>(GetHelper(), CmPrivacyMaskLayout(*mask), mRemovableMasksLifted);
    mPreparedMask = mask;
    mMasking->SetSkipRemovable(mRemovableMasksLifted);
    GetHelper()->SetTargetSize(surface->GetTextureSize().width, surface->GetTextureSize().height);
    mMasking->Execute(surface, surface);
}

}  // namespace NmToolkit
