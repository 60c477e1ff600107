/*
 * Makes a picture in card memory and moves it into a Direct3D 11 texture by one of two paths. The
 * constructor allocates the memory and, with sharing, creates the texture and tries to register it
 * with CUDA. Whether mResource is set decides the path from then on: FlushToDx copies from card to
 * texture if it is, and through the mapped texture in host memory if not. Adapters on which a
 * registration failed are remembered for the whole process, across surfaces.
 */
#include "MediaProcessing/NvidiaSDKCodec/NvidiaDxSurface.h"

#include <set>
#include <string>

#include "Primitives/Error/Error.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmMediaProcessing {
namespace {

using NmError::CmError;
using NmError::CmSystemError;

struct SmInterop {
    NmThread::CmCriticalSection lock{"NVIDIA interop"};
    std::set<std::int32_t> failedAdapters NM_GUARDED_BY(lock);
};

SmInterop& GetInterop() {
    // Allocated once and not deleted, so the lock and the set outlive static objects that still
    // use surfaces during process exit.
    static auto* const interop = new SmInterop;
    return *interop;
}

void CheckCudaResult(SmCudaStatus status, const char* operation) {
    if (status != SmCudaStatus::Success)
        NM_THROW(CmError, "'" + DescribeCudaStatus(status) + "' while attempting " + operation);
}

std::string DescribeFailedRegistration(const NmHardwareInformation::SmDX11DeviceInfo& adapter, SmCudaStatus status) {
    const std::string index = std::to_string(adapter.Index);
    if (status != SmCudaStatus::InvalidDevice && status != SmCudaStatus::Unknown)
        return "Failed to register CUDA resource on GPU, cuda error:" + ToText(status) + " Adapter Index:" + index;
    const std::string rule = std::string(73, '-') + "\n";
    return rule + "Failed to register CUDA resource on GPU \"" + adapter.Description.description + "(" + index +
           ")\" (Error code = " + ToText(status) +
           ").\n"
           "This error is caused by a known issue with NVidia's API\n"
           "(see the vendor's developer forum on registration with several cards).\n"
           "A workaround will automatically activate. That will ensure that\n"
           "hardware accelerated decoding will still be enabled on all supported\n"
           "devices, but performance will suffer on each affected device.\n"
           "We are currently working with Nvidia to resolve the issue. In the mean\n"
           "time we apologize for the inconvenience.\n"
           "Adapter Index:" +
           index + "\n" + rule;
}

}  // namespace

CmNvidiaDxSurface::CmNvidiaDxSurface(std::uint64_t width, std::uint64_t height, SmTextureFormat format,
                                     SmSubColorFormat subColorFormat, DX11DeviceInfoPtr device, SmTextureKind kind,
                                     SmSharing sharing) {
    // Sets the size, format and device that the steps below read. If a later step throws, the
    // members already built release the card memory.
    Initialize(std::move(device), width, height, kind, subColorFormat, format);
    AllocateCardMemory();
    if (sharing == SmSharing::Off) return;
    CreateTexture();
    RegisterTexture();
}

void CmNvidiaDxSurface::AllocateCardMemory() {
    const SmTextureFormat format = GetFormat();
    if (format != SmTextureFormat::BGRA && format != SmTextureFormat::NV12 && format != SmTextureFormat::Gray)
        NM_THROW(CmError, "Unrecognized color format.");
    const SmSurfaceSize size = GetTextureSize();
    // NV12 has one byte of luma for a pixel and half as many rows of chroma pairs: 1920 by 1080
    // takes 1080 + 540 = 1620 rows of 1920 bytes. BGRA takes 1080 rows of 7680 bytes.
    const std::uint32_t rowBytes = size.width * (format == SmTextureFormat::BGRA ? 4 : 1);
    const std::uint32_t rows = size.height + (format == SmTextureFormat::NV12 ? size.height / 2 : 0);
    const SmCudaStatus status =
        RetryWhileOutOfMemory("cudaMemAllocPitch", [&] { return Cuda().AllocatePitched(rowBytes, rows, mMemory); });
    if (status != SmCudaStatus::Success) {
        WriteThreadLine("Failed to cudaMemAllocPitch error:" + ToText(status));
        NM_THROW(CmSystemError, "Could not allocate cuda memory");
    }
    mAllocation.Reset(mMemory.address);
}

void CmNvidiaDxSurface::RegisterTexture() {
    const NmHardwareInformation::SmDX11DeviceInfo& adapter = *GetDeviceInfo();
    SmInterop& interop = GetInterop();
    // Held during the registration and its retries, so a second surface of the same adapter waits
    // and then finds a failure recorded instead of running into it too.
    const NmThread::CmScopedCriticalSectionLock lock(interop.lock);
    if (interop.failedAdapters.contains(adapter.Index)) return;
    NmPlatform::SmCudaResource resource{};
    const SmCudaStatus status = RetryWhileOutOfMemory("cudaGraphicsD3D11RegisterResource", [&] {
        return Cuda().RegisterTexture(adapter.Device, GetTexture(), resource);
    });
    if (status == SmCudaStatus::Success) return mResource.Reset(resource);
    // Recorded before the throw, so the next surface on this adapter is built without a
    // registration. Any failure counts, also OutOfMemory after the last retry.
    interop.failedAdapters.insert(adapter.Index);
    NmThread::WriteDebugLine(DescribeFailedRegistration(adapter, status));
    NM_THROW(CmSystemError, "Could not register CUDA resource");
}

SmCardRows CmNvidiaDxSurface::GetCardPlane(std::size_t plane) const {
    const std::uint32_t height = GetTextureSize().height;
    // Chroma starts right below the luma and is as wide in bytes, because a Cb and Cr pair serves
    // two pixels. With a height of 1080 it is rows 1080 to 1619.
    return plane == 0 ? mMemory.GetPart(0, 0, mMemory.width, height)
                      : mMemory.GetPart(0, height, mMemory.width, height / 2);
}

void CmNvidiaDxSurface::MapForCuda() {
    if (!mResource || mMappedForCuda) return;
    CheckCudaResult(Cuda().MapResource(mResource.Get()), "CmNvidiaDxSurface::cudaGraphicsSubResourceGetMappedArray");
    // Set after the check, so that a mapping that failed is not unmapped later.
    mMappedForCuda = true;
}

void CmNvidiaDxSurface::UnmapForCuda() noexcept {
    // The flag is cleared as it is read, so repeated calls unmap once. The destructor calls this
    // before mResource is destroyed, so unmapping comes before unregistering.
    if (std::exchange(mMappedForCuda, false)) Cuda().UnmapResource(mResource.Get());
}

void CmNvidiaDxSurface::FlushToDx() {
    if (mResource)
        CheckCudaResult(Cuda().CopyToTexture(mMemory, mResource.Get()), "FlushToDx::cudaMemcpy2DToArray");
    else
        CheckCudaResult(FlushThroughHost(), "FlushToDx::cudaMemcpy2D");
}

SmCudaStatus CmNvidiaDxSurface::FlushThroughHost() {
    Map(SmMapAccess::Overwrite);
    SmCudaStatus status = SmCudaStatus::Success;
    // The mapped planes have their own pitches, so they are copied one at a time. The loop stops
    // at the first failure, and Unmap still follows, as the texture would otherwise stay mapped.
    for (std::size_t plane = 0; plane < MappingData().size() && status == SmCudaStatus::Success; ++plane) {
        const auto& [pitch, data] = MappingData()[plane];
        const SmCardRows rows = GetCardPlane(plane);
        status = Cuda().CopyToHost(rows, {data, static_cast<std::ptrdiff_t>(pitch), rows.width, rows.height},
                                   SmCudaStream::Default);
    }
    Unmap(status == SmCudaStatus::Success ? SmMapOutcome::Written : SmMapOutcome::Unchanged);
    return status;
}

void CmNvidiaDxSurface::ResetPicture() noexcept {
    UnmapForCuda();
    CmDxSurface::ResetPicture();
}

}  // namespace NmMediaProcessing
