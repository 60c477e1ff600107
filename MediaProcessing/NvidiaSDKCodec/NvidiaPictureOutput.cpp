/*
 * Turns a decoded NV12 picture in card memory into the surface that the configuration asks for.
 * CreateOutputSurface copies or scales the mapped picture to a staging surface, converts it if
 * needed and waits for the card. Deliver then takes that surface and either hands it out as a
 * shared texture or brings it through host memory into an image texture. Both steps queue their
 * work on the one stream of the object, and the surfaces come from pools that are kept between
 * pictures.
 */
#include "MediaProcessing/NvidiaSDKCodec/NvidiaPictureOutput.h"

#include <utility>

#include "MediaProcessing/HardwareInformation/DecodingDevice.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Operations/ImageCrop.h"
#include "MediaProcessing/Image/PlaneRows.h"
#include "MediaProcessing/VideoDecoderBase/ResolutionChecker.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {
namespace {

using NmTimeStamp::CmTimeSpan;

struct SmHostFormat {
    SmTextureFormat onCard;
    SmColorFormat inImage;
    const char* copyErrors[2];  // By plane.
};

// Each row needs a message for every plane of its format, since the copy loop indexes them by
// plane. NV12 has two; with BGRA and Gray the second pointer stays null.
constexpr SmHostFormat HostFormats[] = {
    {SmTextureFormat::BGRA,
     SmColorFormat::BGRA,
     {"Error copying image data (progressive BGRA plane) from device memory to host memory!"}},
    {SmTextureFormat::NV12,
     SmColorFormat::NV12,
     {"Error copying image data (y-plane) from device memory to host memory!",
      "Error copying image data (interleaved uv-plane) from device memory to host memory!"}},
    {SmTextureFormat::Gray, SmColorFormat::Gray, {""}},
};

const SmHostFormat& GetHostFormat(SmTextureFormat format) {
    for (const SmHostFormat& each : HostFormats)
        if (each.onCard == format) return each;
    NM_THROW(NmError::CmError, "Unrecognized color format.");
}

// Card memory is slow to allocate, so free surfaces are kept for long.
std::shared_ptr<CmDxSurfacePool> CreateCardPool(const DX11DeviceInfoPtr& device, SmSharing sharing) {
    auto pool = CmDxSurfacePool::Create(std::make_shared<CmNvidiaDxSurfaceFactory>(device, sharing));
    pool->SetMaximumIdleTime(CmTimeSpan::FromSeconds(600));
    pool->SetTrimInterval(CmTimeSpan::FromSeconds(10));
    pool->SetMinimumFreeCount(0);
    return pool;
}

// The cast is valid only for pools made by CreateCardPool, whose factory creates CmNvidiaDxSurface
// objects. The image pool has another factory and must not be used here.
NvidiaSurfacePtr Acquire(CmDxSurfacePool& pool, SmSurfaceSize size, SmTextureFormat format, SmSubColorFormat range) {
    DxSurfacePtr surface;
    pool.AcquireSurface(surface, size.width, size.height, format, range, SmTextureKind::ShaderResource);
    return std::static_pointer_cast<CmNvidiaDxSurface>(surface);
}

}  // namespace

// Waits for the stream also when an error is thrown, so that queued work never uses memory that has been released.
class CmNvidiaPictureOutput::CmStreamWork {
public:
    explicit CmStreamWork(SmCudaStream stream) : mStream(stream) {}
    CmStreamWork(const CmStreamWork&) = delete;
    CmStreamWork& operator=(const CmStreamWork&) = delete;
    ~CmStreamWork() {
        // A destructor must not throw during unwinding, so the status is dropped here; Finish is
        // the way to learn of an error.
        if (!mFinished) static_cast<void>(Cuda().SynchronizeStream(mStream));
    }

    void Finish(const std::string& location) {
        // Set before the wait, so that the destructor does not wait a second time if
        // RequireSuccess throws.
        mFinished = true;
        RequireSuccess(Cuda().SynchronizeStream(mStream), location,
                       "Error syncronizing the stream with latest operation cudaMemcpy2DAsync!");
    }

private:
    const SmCudaStream mStream;
    bool mFinished = false;
};

CmNvidiaPictureOutput::CmNvidiaPictureOutput(const SmVideoDecoderConfiguration& configuration,
                                             std::int32_t adapterIndex, SmSubColorFormat range)
    : mConfiguration(configuration),
      mRange(range),
      mSharing(configuration.surfaceOutput && adapterIndex != NmHardwareInformation::NoAdapter ? SmSharing::On
                                                                                               : SmSharing::Off) {
    SmCudaStream stream{};
    RequireSuccess(Cuda().CreateStream(stream), NM_LOCATION, "CUDA - Error creating stream!");
    // Owned from here on, so the stream is not lost if a later step of the constructor throws.
    mStream.Reset(stream);
    auto& graphics = NmHardwareInformation::CmDX11Information::GetInstance();
    // A shared texture has to be on the adapter of the decoding card. Without sharing the picture
    // goes through host memory, and the default device will do.
    const DX11DeviceInfoPtr device =
        mSharing == SmSharing::On ? graphics.CreateDeviceByDX11Index(adapterIndex) : graphics.GetSharedDefaultDevice();
    // Staging surfaces are never handed out as textures, so they need no sharing even when the
    // output surfaces do.
    mStagingPool = CreateCardPool(device, SmSharing::Off);
    mOutputPool = CreateCardPool(device, mSharing);
    mImagePool = CmDxSurfacePool::Create(std::make_shared<CmImageDxSurfaceFactory>(device));
}

// The order of the tests decides: luminanceOnly wins over a selection of BGRA. Automatic gives
// BGRA with surface output and NV12 without it.
SmTextureFormat CmNvidiaPictureOutput::GetOutputFormat() const {
    using enum SmOutputColorSelection;
    if (mConfiguration.luminanceOnly || GetSelection() == Gray) return SmTextureFormat::Gray;
    if (GetSelection() == BGRA || (GetSelection() == Automatic && mConfiguration.surfaceOutput))
        return SmTextureFormat::BGRA;
    return SmTextureFormat::NV12;
}

// The output size has even sides.
bool CmNvidiaPictureOutput::IsDownscaling(SmSurfaceSize size, SmSurfaceSize& outputSize) const {
    const SmResolution wanted = CmResolutionChecker::ComputeOutputResolution(
        mConfiguration, static_cast<std::int32_t>(size.width), static_cast<std::int32_t>(size.height));
    outputSize = {static_cast<std::uint32_t>(wanted.width), static_cast<std::uint32_t>(wanted.height)};
    // Only a smaller area counts as downscaling: 1920x1080 to 1280x720 goes from 2073600 to 921600
    // samples and returns true. The product is taken in 64 bits, because 65536x65536 would already
    // overflow 32.
    if (std::uint64_t{size.width} * size.height > std::uint64_t{outputSize.width} * outputSize.height) return true;
    // Without downscaling the wanted size is dropped and the source's own is rounded up, so
    // 1279x719 becomes 1280x720.
    outputSize = {size.width + size.width % 2, size.height + size.height % 2};
    return false;
}

NvidiaSurfacePtr CmNvidiaPictureOutput::CreateOutputSurface(const SmCardRows& mapped, SmSurfaceSize size) {
    CmStreamWork work(mStream.Get());
    const NvidiaSurfacePtr staging = CopyToStagingSurface(mapped, size);
    const SmTextureFormat format = GetOutputFormat();
    // For NV12 the staging surface is already the result, and no second surface is needed.
    NvidiaSurfacePtr surface = format == SmTextureFormat::NV12 ? staging : Convert(*staging, format);
    // This is the size of the decoded picture, not of the texture, even after scaling. The
    // conversion to an image relies on it for cropping and for the display size.
    surface->SetImageSize(size);
    // After this wait the card no longer reads the mapped picture, and the staging surface can go
    // back to its pool.
    work.Finish(NM_LOCATION);
    return surface;
}

NvidiaSurfacePtr CmNvidiaPictureOutput::CopyToStagingSurface(const SmCardRows& mapped, SmSurfaceSize size) {
    SmSurfaceSize stagingSize;
    // The call also fills in stagingSize, so it has to come before the size is compared and used.
    const auto fill = IsDownscaling(size, stagingSize) ? ScaleNV12Surface : CopyNV12Surface;
    // While a window is resized, each picture has another size, and the pools would keep them all.
    if (std::exchange(mSurfaceSize, stagingSize) != stagingSize) {
        mStagingPool->ReleaseFreeSurfaces();
        mOutputPool->ReleaseFreeSurfaces();
    }
    NvidiaSurfacePtr staging = Acquire(*mStagingPool, stagingSize, SmTextureFormat::NV12, mRange);
    RequireSuccess(fill(mStream.Get(), {mapped, size}, *staging), NM_LOCATION, "Error copying the decoded picture!");
    return staging;
}

NvidiaSurfacePtr CmNvidiaPictureOutput::Convert(const CmNvidiaDxSurface& staging, SmTextureFormat format) {
    const bool isGray = format == SmTextureFormat::Gray;
    // The output takes the staging texture's size because the BGRA conversion refuses different
    // sizes. Gray keeps the range of the luma samples it is copied from.
    NvidiaSurfacePtr surface =
        Acquire(*mOutputPool, staging.GetTextureSize(), format, isGray ? mRange : SmSubColorFormat::NotApplicable);
    if (isGray)
        CmNvidiaImageTransformer::ConvertNV12SurfaceToGrayscale(mStream.Get(), staging, *surface);
    else
        RequireSuccess(CmNvidiaImageTransformer::ConvertNV12SurfaceToBGRA(mStream.Get(), staging, *surface),
                       NM_LOCATION, "Error converting the decoded picture!");
    surface->MapForCuda();
    return surface;
}

DxSurfacePtr CmNvidiaPictureOutput::Deliver(const NvidiaSurfacePtr& surface) {
    // NV12 always takes the way through host memory, even when sharing is on.
    if (mSharing == SmSharing::On && mConfiguration.surfaceOutput && surface->GetFormat() != SmTextureFormat::NV12) {
        // The flush comes first, while the surface is still mapped for CUDA.
        surface->FlushToDx();
        surface->UnmapForCuda();
        return surface;
    }
    CmImage image;
    ConvertNvidiaSurfaceToCmImage(image, *surface);
    DxSurfacePtr result;
    mImagePool->AcquireSurface(
        result, image.GetWidth(), image.GetHeight(),
        surface->GetFormat() == SmTextureFormat::Gray ? SmTextureFormat::Gray : SmTextureFormat::BGRA,
        surface->GetSubColorFormat(), SmTextureKind::ShaderResource);
    result->SetImage(image);
    // Kept and put back around CopyAttributes, so that the result has the size of its own image.
    // The card surface may name another one, such as 1920x1080 for a picture scaled to 1280x720.
    const SmSurfaceSize imageSize = result->GetImageSize();
    result->CopyAttributes(*surface);
    result->SetImageSize(imageSize);
    return result;
}

void CmNvidiaPictureOutput::ConvertNvidiaSurfaceToCmImage(CmImage& image, const CmNvidiaDxSurface& surface) {
    const SmHostFormat& format = GetHostFormat(surface.GetFormat());
    // The two sizes differ in two cases. A picture of 1919x1079 is stored as 1920x1080 and cropped
    // back below, while one of 1920x1080 scaled to 1280x720 is stored smaller than its image size
    // and is not cropped.
    const SmSurfaceSize stored = surface.GetTextureSize(), size = surface.GetImageSize();
    image.Allocate(stored.width, stored.height, format.inImage);
    image.GetAttributes().subColorFormat = surface.GetSubColorFormat();
    CmStreamWork work(mStream.Get());
    // The copies are only queued here, so the image's memory must stay in place until Finish
    // returns.
    for (std::size_t plane = 0; plane < image.Allocator().GetPlaneCount(); ++plane)
        RequireSuccess(Cuda().CopyToHost(surface.GetCardPlane(plane),
                                         ToByteRows(image.Allocator().GetWriteablePlane(plane)), mStream.Get()),
                       NM_LOCATION, format.copyErrors[plane]);
    // The steps below read the samples on the host, so they must not start before this wait is
    // over.
    work.Finish(NM_LOCATION);

    // The comparison relies on the order of the enumerators: reordering SmOutputColorSelection
    // changes which selections get planar data.
    if (format.inImage == SmColorFormat::NV12 && GetSelection() <= SmOutputColorSelection::Planar)
        CmImageColorFormatConvert(SmColorFormat::YCbCr420_Planar, 0).Execute(image);
    // The row and the column that only made the sides even are not part of the picture.
    if (stored != size && stored.width >= size.width && stored.height >= size.height)
        CmImageCrop(0, 0, size.width, size.height).Execute(image);
    // A downscaled picture keeps its decoded size for display: 1280x720 samples are marked to be
    // shown as 1920x1080.
    image.SetDisplayWidth(size.width);
    image.SetDisplayHeight(size.height);
}

}  // namespace NmMediaProcessing
