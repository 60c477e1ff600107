// The base of all transformations that draw one surface into another with a program of the graphics device.
//
// The transformations of one chain share a helper, which holds the device, the pool of output surfaces and the size and
// format of the next output.
//
// Threads: a helper and its transformations are used by one thread at a time. Failures: NmError::CmError.
#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <string_view>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "Platform/Graphics/GraphicsDevice.h"

namespace NmMediaProcessing {

class CmDxSurfacePool;

// Throws NmError::CmError, and writes its text to the debug output, if the status is a failure.
void throw_if_fail(NmPlatform::SmGraphicsStatus status);

class CmDxTransformationHelper {
public:
    static constexpr std::uint32_t NotSet = std::numeric_limits<std::uint32_t>::max();

    virtual ~CmDxTransformationHelper() = default;

    // Throws if no device has been set.
    const DX11DeviceInfoPtr& Dx11Device() const;
    // Without a pool, each output is a new surface.
    void SetDevice(const DX11DeviceInfoPtr& device);
    // Takes the surface's device, with a pool on it. Returns whether that is a change; the owner of the chain then
    // calls ReleaseResources on its transformations.
    bool SetDeviceFromSurface(const DxSurfacePtr& surface);

    void SetTargetSize(std::uint32_t width, std::uint32_t height) { mTargetSize = {width, height}; }
    std::uint32_t GetTargetWidth() const { return mTargetSize.width; }
    std::uint32_t GetTargetHeight() const { return mTargetSize.height; }
    void SetOutputFormat(SmTextureFormat format) { mOutputFormat = format; }
    SmTextureFormat GetOutputFormat() const { return mOutputFormat; }

    // Returns false only for a render target of the target size and output format on the device's adapter.
    bool NeedsNewSurface(const DxSurfacePtr& surface) const;
    // Throws if the target size has not been set.
    void CreateSurface(DxSurfacePtr& surface) const;

private:
    DX11DeviceInfoPtr mDevice;
    std::shared_ptr<CmDxSurfacePool> mPool;
    SmSurfaceSize mTargetSize{NotSet, NotSet};
    SmTextureFormat mOutputFormat = SmTextureFormat::BGRA;
};

class ImDxTransformation {
public:
    virtual ~ImDxTransformation() = default;
    // Draws the input into the output, which is replaced by a new surface if it does not fit.
    virtual void Execute(const DxSurfacePtr& input, DxSurfacePtr& output) = 0;
    // Releases whatever belongs to the current device.
    virtual void ReleaseResources() = 0;
};

class CmDxTransformation : public ImDxTransformation {
public:
    explicit CmDxTransformation(std::shared_ptr<CmDxTransformationHelper> helper) : mHelper(std::move(helper)) {}

    // For transformations that keep nothing between calls.
    void ReleaseResources() override {}

protected:
    CmDxTransformationHelper& GetHelper() const { return *mHelper; }
    NmPlatform::ImGraphicsDevice& GetDevice() const { return *mHelper->Dx11Device()->Device; }
    // After a failure the program is None. Pass the result to throw_if_fail.
    [[nodiscard]] NmPlatform::SmGraphicsStatus LoadPixelShader(std::string_view name,
                                                               NmPlatform::SmProgramId& program) const;

    // Runs a program into an output of the helper's size and format, which then gets the input's attributes. If this
    // throws, the output is as it was. The two arguments may be the same pointer.
    void Draw(std::string_view programName, const DxSurfacePtr& input, DxSurfacePtr& output) const;

private:
    const std::shared_ptr<CmDxTransformationHelper> mHelper;
};

}  // namespace NmMediaProcessing
