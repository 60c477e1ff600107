// Factories fix the device and the class of the surfaces that a pool creates.
//
// Threads: a factory is immutable. Failures: those of the surfaces' constructors.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "MediaProcessing/DxSurface/ImageDxSurface.h"

namespace NmMediaProcessing {

// A pool shares ownership of its factory. It calls CreateSurface when no free surface fits, and
// compares the adapter of GetDevice with a source's to decide whether CopyToDevice needs a copy.
class ImDxSurfaceFactory {
public:
    virtual ~ImDxSurfaceFactory() = default;
    // The caller owns the result. The pool makes this call without holding its lock, so requests
    // on several threads can run it at the same time.
    virtual std::unique_ptr<CmDxSurface> CreateSurface(std::uint64_t width, std::uint64_t height,
                                                       SmTextureFormat format, SmSubColorFormat subColorFormat,
                                                       SmTextureKind kind) const = 0;
    virtual DX11DeviceInfoPtr GetDevice() const = 0;
};

class CmDxSurfaceFactory : public ImDxSurfaceFactory {
public:
    explicit CmDxSurfaceFactory(DX11DeviceInfoPtr device) : mDevice(std::move(device)) {}

    std::unique_ptr<CmDxSurface> CreateSurface(std::uint64_t width, std::uint64_t height, SmTextureFormat format,
                                               SmSubColorFormat subColorFormat, SmTextureKind kind) const override {
        return std::make_unique<CmDxSurface>(width, height, format, subColorFormat, mDevice, kind);
    }
    DX11DeviceInfoPtr GetDevice() const override { return mDevice; }

private:
    const DX11DeviceInfoPtr mDevice;
};

// Its surfaces keep the image they are given and create their texture at the first GetTexture, so
// a picture that is never drawn costs no upload.
class CmImageDxSurfaceFactory : public CmDxSurfaceFactory {
public:
    using CmDxSurfaceFactory::CmDxSurfaceFactory;

    std::unique_ptr<CmDxSurface> CreateSurface(std::uint64_t width, std::uint64_t height, SmTextureFormat format,
                                               SmSubColorFormat subColorFormat, SmTextureKind kind) const override {
        // The base keeps its device private, hence the call to GetDevice.
        return std::make_unique<CmImageDxSurface>(width, height, format, subColorFormat, GetDevice(), kind);
    }
};

}  // namespace NmMediaProcessing
