/*
 * Draws one surface into another with a named program, using the device, target size and output
 * format held by a shared helper. Draw looks up the program, keeps the output surface if it fits
 * or has the helper make another, runs the pass and copies the input's attributes. A device must
 * be set before Draw, and a target size before a surface is created. New surfaces come from the
 * pool if there is one.
 */
#include "MediaProcessing/Transformation/DxTransformation.h"

#include <string>
#include <utility>

#include "MediaProcessing/DxSurface/DxSurfacePool.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmMediaProcessing {

using NmError::CmError;
using NmPlatform::SmGraphicsStatus;

void throw_if_fail(SmGraphicsStatus status) {
    if (!Failed(status)) return;
    const std::string message = "DirectX11 command failed. COM error = " + GetStatusText(status);
    NmThread::WriteDebugLine(message);
    NM_THROW(CmError, message);
}

const DX11DeviceInfoPtr& CmDxTransformationHelper::Dx11Device() const {
    // GetDevice dereferences both pointers, so both are checked here.
    if (!mDevice || !mDevice->Device) NM_THROW(CmError, "Dx11Device info is not set");
    return mDevice;
}

void CmDxTransformationHelper::SetDevice(const DX11DeviceInfoPtr& device) {
    if (device == mDevice) return;
    mDevice = device;
    mPool.reset();
}

bool CmDxTransformationHelper::SetDeviceFromSurface(const DxSurfacePtr& surface) {
    if (surface->GetDeviceInfo() == mDevice) return false;
    SetDevice(surface->GetDeviceInfo());
    // This must follow SetDevice, which drops the pool whenever the device changes.
    mPool = CmDxSurfacePool::Create(std::make_shared<CmDxSurfaceFactory>(mDevice));
    // While a window is resized, each picture leaves surfaces of a size that is not used again.
    mPool->SetTrimInterval({});
    return true;
}

bool CmDxTransformationHelper::NeedsNewSurface(const DxSurfacePtr& surface) const {
    // The null test comes first because the others read the surface. While the target size is
    // unset no real surface matches, so Draw goes on to CreateSurface, which throws.
    return !surface || surface->GetFormat() != mOutputFormat || surface->GetKind() != SmTextureKind::RenderTarget ||
           surface->GetTextureSize() != mTargetSize || !surface->IsOnSameAdapter(mDevice);
}

void CmDxTransformationHelper::CreateSurface(DxSurfacePtr& surface) const {
    if (mTargetSize.width == NotSet || mTargetSize.height == NotSet)
        NM_THROW(CmError, "Failed to create surface, target width and target height not set");
    if (mPool)
        mPool->AcquireSurface(surface, mTargetSize.width, mTargetSize.height, mOutputFormat,
                              SmSubColorFormat::NotApplicable, SmTextureKind::RenderTarget);
    else
        surface =
            std::make_shared<CmDxSurface>(mTargetSize.width, mTargetSize.height, mOutputFormat,
                                          SmSubColorFormat::NotApplicable, Dx11Device(), SmTextureKind::RenderTarget);
}

SmGraphicsStatus CmDxTransformation::LoadPixelShader(std::string_view name, NmPlatform::SmProgramId& program) const {
    program = NmPlatform::SmProgramId::None;
    return GetDevice().FindProgram(name, program);
}

void CmDxTransformation::Draw(std::string_view programName, const DxSurfacePtr& input, DxSurfacePtr& output) const {
    NmPlatform::SmPass pass;
    throw_if_fail(LoadPixelShader(programName, pass.program));
    DxSurfacePtr target = output;
    // A pass cannot read the texture it is writing, so an output that is also the input is
    // replaced even if it fits.
    if (target == input || mHelper->NeedsNewSurface(target)) mHelper->CreateSurface(target);
    const NmPlatform::TexturePtr inputTexture = input->GetTexture(), targetTexture = target->GetTexture();
    pass.input = inputTexture.get();
    pass.target = targetTexture.get();
    throw_if_fail(GetDevice().Draw(pass));
    target->CopyAttributes(*input);
    // This comes last because input and output may be the same variable: assigned earlier,
    // CopyAttributes would read the new surface instead of the source.
    output = std::move(target);
}

}  // namespace NmMediaProcessing
