// A surface: one picture in a texture, with the attributes that travel with a decoded picture.
//
// The texture size may differ from the picture size. A writer fills the texture and sets a sync point; a reader on
// another device or thread waits for that point. Other devices of the same adapter and presenters open the texture
// without a copy.
//
// Threads: one at a time for each surface. Failures: NmError::CmIntegrityError for calls in the wrong state,
// NmError::CmSystemError with the platform's status as its code, or a plain NmError::CmError, if the platform fails.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "MediaProcessing/GenericByteData/PacketNotes.h"
#include "MediaProcessing/HardwareInformation/DX11Information.h"
#include "MediaProcessing/Image/Image.h"
#include "MediaProcessing/Image/StaticImageAllocator.h"
#include "Platform/Graphics/Graphics.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMediaProcessing {

using NmHardwareInformation::DX11DeviceInfoPtr;
using NmPlatform::SmMapAccess;
using NmPlatform::SmMapOutcome;
using NmPlatform::SmTextureFormat;
using NmPlatform::SmTextureKind;

struct SmSurfaceSize {
    std::uint32_t width = 0, height = 0;

    bool operator==(const SmSurfaceSize&) const = default;
};

class CmDxSurface;
using DxSurfacePtr = std::shared_ptr<CmDxSurface>;

class CmDxSurface {
public:
    using MappingPlanes = std::vector<CmStaticImageAllocator::SmPlaneMemory>;

    // A surface that has only a size: no device and no texture. Sides of 0 become 1, here and below.
    CmDxSurface(std::uint64_t width, std::uint64_t height);
    CmDxSurface(std::uint64_t width, std::uint64_t height, SmTextureFormat format, SmSubColorFormat subColorFormat,
                DX11DeviceInfoPtr device, SmTextureKind kind);
    CmDxSurface(const CmDxSurface&) = delete;
    CmDxSurface& operator=(const CmDxSurface&) = delete;
    virtual ~CmDxSurface();

    // --- Pixels ---

    // Scales the image to the texture size, converts it to the texture format and takes its attributes. The picture
    // size becomes the texture size.
    virtual void SetImage(const CmImage& image);
    // Reads the whole texture back as Gray, RGB32, BGR32 or NV12, with the picture size as the display size. With
    // `toPlanar420`, all but Gray is converted to YCbCr420_Planar.
    virtual void GetImage(CmImage& image, bool toPlanar420);

    // Map and Unmap come in pairs; MappingData is valid between them. NV12 has two planes, all other formats one.
    void Map(SmMapAccess access);
    void Unmap(SmMapOutcome outcome);
    const MappingPlanes& MappingData() const;
    bool IsMapped() const { return !mMapping.empty(); }

    // Copies the top left corner of a texture of the same format and adapter.
    void CopyFromTexture(const NmPlatform::ImTexture& source);
    // Copies a BGRA picture and its attributes to a surface of another device, which must be at least as large.
    void CopyDevice2Device(const DxSurfacePtr& target);

    // --- The texture ---

    // Returns null for a surface that has only a size.
    virtual NmPlatform::TexturePtr GetTexture() { return mTexture; }
    // Opens the texture on another device of the same adapter.
    NmPlatform::TexturePtr GetTextureForDevice(NmPlatform::ImGraphicsDevice& device);
    // Opens a BGRA texture for a host. The result of the first call is kept, and lives as long as this surface.
    NmToolkit::ImPresentSurface* D3D9Surface(NmPlatform::ImPresenter& presenter);

    virtual void SetSyncPoint();
    // Both return at once if no sync point is pending.
    virtual bool IsSyncPointReached();
    virtual void WaitForSyncPoint();

    SmTextureFormat GetFormat() const { return mDescription.format; }
    SmTextureKind GetKind() const { return mDescription.kind; }
    SmSurfaceSize GetTextureSize() const { return {mDescription.width, mDescription.height}; }
    // The bytes of the texture's pixels, without row padding.
    std::uint64_t GetTextureDataSize() const;

    const DX11DeviceInfoPtr& GetDeviceInfo() const { return mDevice; }
    bool IsOnSameAdapter(const DX11DeviceInfoPtr& device) const;
    bool IsOnSameAdapter(const CmDxSurface& other) const { return IsOnSameAdapter(other.mDevice); }
    bool IsOnSameDevice(const CmDxSurface& other) const;

    // --- For the pool ---

    // Whether the surface may be destroyed on a worker thread.
    virtual bool CanReleaseAsynchronously() const { return true; }
    // Forgets everything that belongs to the last picture. The key-frame flag becomes false.
    virtual void ResetPicture() noexcept;

    // --- Attributes ---

    // Copies all attributes below.
    void CopyAttributes(const CmDxSurface& source) { mPicture = source.mPicture; }

    SmSurfaceSize GetImageSize() const { return mPicture.size; }
    void SetImageSize(SmSurfaceSize size) { mPicture.size = size; }
    NmTimeStamp::CmTimeStamp GetTimeStamp() const { return mPicture.image.timeStamp; }
    void SetTimeStamp(NmTimeStamp::CmTimeStamp time) { mPicture.image.timeStamp = time; }
    NmTimeStamp::CmTimeStamp GetEndTime() const { return mPicture.endTime; }
    void SetEndTime(NmTimeStamp::CmTimeStamp time) { mPicture.endTime = time; }
    // The time of the packet that carried the picture. With B pictures it differs from the time stamp.
    NmTimeStamp::CmTimeStamp GetPacketTime() const { return mPicture.packetTime; }
    void SetPacketTime(NmTimeStamp::CmTimeStamp time) { mPicture.packetTime = time; }
    // Those of the packet that carried the picture.
    const CmSharedNotes& GetNotes() const { return mPicture.notes; }
    void SetNotes(CmSharedNotes notes) { mPicture.notes = std::move(notes); }
    // The privacy mask that covers the picture, which is null if nothing is hidden. See CmPictureMasks.
    const CmSharedMaskGrid& GetMask() const { return mPicture.mask; }
    void SetMask(CmSharedMaskGrid mask) { mPicture.mask = std::move(mask); }
    SmInterlacing GetInterlacingFormat() const { return mPicture.image.interlacing; }
    void SetInterlacingFormat(SmInterlacing interlacing) { mPicture.image.interlacing = interlacing; }
    SmImageOrientation GetOrientation() const { return mPicture.image.orientation; }
    void SetOrientation(SmImageOrientation orientation) { mPicture.image.orientation = orientation; }
    // An image's secondScaleFactor.
    double GetAspectFactor() const { return mPicture.image.secondScaleFactor; }
    void SetAspectFactor(double factor) { mPicture.image.secondScaleFactor = factor; }
    double GetPixelAspectRatio() const { return mPicture.image.pixelAspectRatio; }
    void SetPixelAspectRatio(double ratio) { mPicture.image.pixelAspectRatio = ratio; }
    bool IsKeyFrame() const { return mPicture.image.isKeyFrame; }
    void SetKeyFrame(bool isKeyFrame) { mPicture.image.isKeyFrame = isKeyFrame; }
    // See CmStandardImageAttributes.
    bool ErasesHidden() const { return mPicture.image.erasesHidden; }
    // An image's skip flag.
    bool GetMarkerFlag() const { return mPicture.image.skip; }
    void SetMarkerFlag(bool marker) { mPicture.image.skip = marker; }
    // A value that a decoder attaches to the picture.
    std::uint64_t GetFrameTag() const { return mPicture.frameTag; }
    void SetFrameTag(std::uint64_t tag) { mPicture.frameTag = tag; }
    SmSubColorFormat GetSubColorFormat() const { return mPicture.image.subColorFormat; }
    void SetSubColorFormat(SmSubColorFormat format) { mPicture.image.subColorFormat = format; }

protected:
    // A derived class calls Initialize, and CreateTexture when it needs the texture.
    CmDxSurface();
    void Initialize(DX11DeviceInfoPtr device, std::uint64_t width, std::uint64_t height, SmTextureKind kind,
                    SmSubColorFormat subColorFormat, SmTextureFormat format);
    void CreateTexture();
    bool HasTexture() const { return mTexture != nullptr; }

    // Writes the pixels of an image into the existing texture. Only the sub colour format can change, if a gray or NV12
    // texture holds the picture in another range than the image did.
    void WritePixels(const CmImage& image);
    void TakeAttributes(const CmImage& image);
    // Sets the image's attributes to the surface's, with the given sub colour format.
    void GiveAttributes(CmImage& image, SmSubColorFormat subColorFormat) const;

private:
    class CmScopedMapping;

    struct SmPicture {
        SmSurfaceSize size;
        CmStandardImageAttributes image;
        NmTimeStamp::CmTimeStamp endTime, packetTime;
        std::uint64_t frameTag = 0;
        CmSharedNotes notes;
        CmSharedMaskGrid mask;
    };

    NmPlatform::TexturePlanes MapTexture(SmMapAccess access);
    NmPlatform::SmSharedHandle GetSharedHandle();

    NmPlatform::SmTextureDescription mDescription;
    DX11DeviceInfoPtr mDevice;
    NmPlatform::TexturePtr mTexture;
    std::shared_ptr<NmToolkit::ImPresentSurface> mPresentSurface;
    NmPlatform::FencePtr mSyncPoint;
    MappingPlanes mMapping;  // Empty while the surface is not mapped.
    SmPicture mPicture;
};

}  // namespace NmMediaProcessing
