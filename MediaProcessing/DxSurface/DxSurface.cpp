/*
 * Manages a GPU texture together with the attributes of the picture in it. Processor access goes
 * through a mapping, of which a surface has at most one at a time; SetImage and GetImage open and
 * close theirs through CmScopedMapping, while callers of Map must unmap themselves. GetTexture
 * comes before uses of the content, since it may be what creates or fills the texture. Copies
 * between devices go through a shared handle on one adapter and through mapped memory otherwise. A
 * fence tells when the submitted GPU work is done.
 */
#include "MediaProcessing/DxSurface/DxSurface.h"

#include <algorithm>
#include <limits>
#include <string>
#include <utility>

#include "MediaProcessing/DxSurface/TexturePixels.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmError;
using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmError::CmSystemError;
using NmPlatform::SmGraphicsStatus;
using NmPlatform::SmSharedHandle;
using NmPlatform::TexturePlanes;
using NmPlatform::TexturePtr;

namespace {

// A side beyond 32 bits stays too large, so that the device refuses it.
std::uint32_t ToSide(std::uint64_t side) {
    // A side of 0 becomes 1. A side of 2^32 + 5 becomes 2^32 - 1, where a plain cast would wrap it
    // to a harmless-looking 5.
    return static_cast<std::uint32_t>(std::clamp<std::uint64_t>(side, 1, std::numeric_limits<std::uint32_t>::max()));
}

void Check(SmGraphicsStatus status, const std::string& location, const char* message) {
    if (!Failed(status)) return;
    // The status is stored before the error is built, so that the code is already in place when
    // the exception is created.
    NmError::SetSystemErrorCode(static_cast<std::uint32_t>(status));
    throw CmSystemError(location, message);
}

SmColorFormat GetReadBackFormat(SmTextureFormat format) {
    switch (format) {
        case SmTextureFormat::RGBA:
            return SmColorFormat::RGB32;
        case SmTextureFormat::Gray:
            return SmColorFormat::Gray;
        case SmTextureFormat::NV12:
            return SmColorFormat::NV12;
        case SmTextureFormat::BGRA:
            return SmColorFormat::BGR32;
        default:
            // None marks a format that cannot be read back. MapTexture refuses it, so code that
            // holds a mapping does not meet it.
            return SmColorFormat::None;
    }
}

NmPlatform::SmRectangle GetWhole(SmSurfaceSize size) {
    return {0, 0, static_cast<std::int32_t>(size.width), static_cast<std::int32_t>(size.height)};
}

}  // namespace

// Maps the existing texture of a surface, and unmaps it on every path.
class CmDxSurface::CmScopedMapping {
public:
    // If MapTexture throws, the destructor does not run, so a mapping that someone else already
    // holds is not closed by mistake. While this object lives, nobody else may unmap the surface,
    // because the Unmap in the destructor would then throw.
    CmScopedMapping(CmDxSurface& surface, SmMapAccess access) : planes(surface.MapTexture(access)), mSurface(surface) {}
    ~CmScopedMapping() { mSurface.Unmap(outcome); }
    CmScopedMapping(const CmScopedMapping&) = delete;
    CmScopedMapping& operator=(const CmScopedMapping&) = delete;

    const TexturePlanes planes;
    // Writers change this only after their last write, so a write that throws is unmapped as
    // Unchanged.
    SmMapOutcome outcome = SmMapOutcome::Unchanged;

private:
    CmDxSurface& mSurface;
};

CmDxSurface::CmDxSurface() { SetKeyFrame(true); }

CmDxSurface::CmDxSurface(std::uint64_t width, std::uint64_t height) : CmDxSurface() {
    // Only the sizes are set here; there is no device or texture yet, and mapping fails until
    // there is one.
    mDescription.width = ToSide(width);
    mDescription.height = ToSide(height);
    mPicture.size = GetTextureSize();
}

CmDxSurface::CmDxSurface(std::uint64_t width, std::uint64_t height, SmTextureFormat format,
                         SmSubColorFormat subColorFormat, DX11DeviceInfoPtr device, SmTextureKind kind) {
    // This has to come first, because CreateTexture uses the device and the description that it
    // stores.
    Initialize(std::move(device), width, height, kind, subColorFormat, format);
    CreateTexture();
}

CmDxSurface::~CmDxSurface() {
    // Whoever called Map may have written to the memory, so the content is treated as changed.
    if (IsMapped()) Unmap(SmMapOutcome::Written);
}

void CmDxSurface::Initialize(DX11DeviceInfoPtr device, std::uint64_t width, std::uint64_t height, SmTextureKind kind,
                             SmSubColorFormat subColorFormat, SmTextureFormat format) {
    if (!device || !device->Device) NM_THROW(CmError, "CreateSurface failed: pDevice is null!");
    mDevice = std::move(device);
    // The description is set before the picture, whose size starts as that of the whole texture.
    // The setters come last, so that clearing the picture cannot undo them.
    mDescription = {ToSide(width), ToSide(height), format, kind};
    mPicture = {};
    mPicture.size = GetTextureSize();
    SetKeyFrame(true);
    SetSubColorFormat(subColorFormat);
}

void CmDxSurface::CreateTexture() {
    Check(mDevice->Device->CreateTexture(mDescription, nullptr, mTexture), NM_LOCATION,
          "Error creating video texture for decoder output");
}

void CmDxSurface::ResetPicture() noexcept {
    // The test keeps Unmap from throwing, which would end the program in a noexcept method. The
    // texture itself is kept for reuse.
    if (IsMapped()) Unmap(SmMapOutcome::Written);
    mPicture = {};
    mPicture.size = GetTextureSize();
}

void CmDxSurface::Map(SmMapAccess access) {
    GetTexture();  // A derived class may create and fill the texture only now.
    MapTexture(access);
}

TexturePlanes CmDxSurface::MapTexture(SmMapAccess access) {
    if (!mTexture) NM_THROW(CmIntegrityError, "Cannot map empty surface", CmIntegrityErrorCode::InvalidState);
    if (IsMapped()) NM_THROW(CmIntegrityError, "Cannot map surface twice", CmIntegrityErrorCode::InvalidState);
    if (GetReadBackFormat(GetFormat()) == SmColorFormat::None)
        NM_THROW(CmIntegrityError,
                 "Unsupported surface format (DXGI " + std::to_string(static_cast<std::uint32_t>(GetFormat())) + ")",
                 CmIntegrityErrorCode::InvalidState);
    TexturePlanes planes;
    // Memory is reserved before the device maps the texture. If adding a plane could throw
    // afterwards, the texture would stay mapped while the surface had no record of it.
    mMapping.reserve(planes.size());
    Check(mDevice->Device->Map(*mTexture, access, planes), NM_LOCATION,
          "Unable to provide image data in staging texture");
    // Planes that the format does not use have no data and are left out, so the list holds only
    // real planes.
    for (const NmPixels::SmTarget& plane : planes)
        if (plane.data != nullptr) mMapping.push_back({static_cast<std::uint64_t>(plane.step), plane.data});
    return planes;
}

void CmDxSurface::Unmap(SmMapOutcome outcome) {
    if (!IsMapped())
        NM_THROW(CmIntegrityError, "Cannot unmap surface that is not mapped", CmIntegrityErrorCode::InvalidState);
    mDevice->Device->Unmap(*mTexture, outcome);
    // The cleared list marks the surface as unmapped. Pointers taken from MappingData must not be
    // used after this.
    mMapping.clear();
}

const CmDxSurface::MappingPlanes& CmDxSurface::MappingData() const {
    if (!IsMapped())
        NM_THROW(CmIntegrityError, "Cannot get mapping data for a surface that is not mapped",
                 CmIntegrityErrorCode::InvalidState);
    return mMapping;
}

void CmDxSurface::SetImage(const CmImage& image) {
    WritePixels(image);
    // WritePixels has set the sub-colour format that the texture really holds. TakeAttributes
    // replaces it with the image's, so it is saved and put back; likewise, the picture size
    // returns from the image's to the texture's.
    const SmSubColorFormat written = GetSubColorFormat();
    TakeAttributes(image);
    SetSubColorFormat(written);
    SetImageSize(GetTextureSize());
}

void CmDxSurface::WritePixels(const CmImage& image) {
    // This maps the existing texture without calling GetTexture, as the old content is about to be
    // replaced. A surface without a texture fails here.
    CmScopedMapping mapping(*this, SmMapAccess::Overwrite);
    SetSubColorFormat(WriteTexturePixels(image, GetFormat(), mapping.planes));
    mapping.outcome = SmMapOutcome::Written;
}

void CmDxSurface::TakeAttributes(const CmImage& image) {
    mPicture.image = image.GetAttributes();
    // The time stamp is read after the new attributes are in place, so the end time belongs to
    // this picture and not to the previous one.
    mPicture.endTime = GetTimeStamp();
    mPicture.size = {static_cast<std::uint32_t>(image.GetWidth()), static_cast<std::uint32_t>(image.GetHeight())};
}

void CmDxSurface::GiveAttributes(CmImage& image, SmSubColorFormat subColorFormat) const {
    image.SetAttributes(mPicture.image);
    // The stored value describes the texture, while the image may hold converted pixels, so the
    // caller's value replaces it.
    image.GetAttributes().subColorFormat = subColorFormat;
}

void CmDxSurface::GetImage(CmImage& image, bool toPlanar420) {
    // The scoped mapping takes the texture as it is, so a derived class must get its chance to
    // fill it first.
    GetTexture();
    const CmScopedMapping mapping(*this, SmMapAccess::Read);
    const SmColorFormat format = GetReadBackFormat(GetFormat());
    CmImageColorFormatConvert toPlanar(SmColorFormat::YCbCr420_Planar, SmSubColorFormat::BT601, 0);
    if (toPlanar420 && IsRGB(format)) {
        // The view refers to the mapped memory and saves a copy, so it must not outlive the
        // mapping. Its attributes are set before the conversion, which takes it as the source.
        CmImage view = ViewTexturePixels(format, mapping.planes[0]);
        GiveAttributes(view, SmSubColorFormat::NotApplicable);
        toPlanar.Execute(view, image);
    } else {
        ReadTexturePixels(mapping.planes, format, image);
        GiveAttributes(image, format == SmColorFormat::Gray   ? GetSubColorFormat()
                              : format == SmColorFormat::NV12 ? SmSubColorFormat::BT601
                                                              : SmSubColorFormat::NotApplicable);
        // NV12 is first copied out and then converted in place. Gray stays gray even if planar
        // output is asked for.
        if (toPlanar420 && format == SmColorFormat::NV12) toPlanar.Execute(image);
    }
    image.SetDisplayWidth(mPicture.size.width);
    image.SetDisplayHeight(mPicture.size.height);
}

void CmDxSurface::CopyFromTexture(const NmPlatform::ImTexture& source) {
    const TexturePtr texture = GetTexture();
    // A missing texture is reported as an invalid argument, so it ends in the same system error as
    // a failed copy.
    Check(texture ? mDevice->Device->Copy(source, GetWhole(GetTextureSize()), *texture, 0, 0)
                  : SmGraphicsStatus::InvalidArgument,
          NM_LOCATION, "Error copying texture");
}

void CmDxSurface::CopyDevice2Device(const DxSurfacePtr& target) {
    const auto refuse = [&location = NM_LOCATION](const char* message) {
        Check(SmGraphicsStatus::InvalidArgument, location, message);
    };
    if (IsOnSameDevice(*target)) refuse("CmDxSurface::CopyDevice2Device No need to copy between devices");
    if (GetFormat() != SmTextureFormat::BGRA || target->GetFormat() != SmTextureFormat::BGRA)
        refuse("CmDxSurface::CopyDevice2Device only handles BGRA");
    const SmSurfaceSize size = GetTextureSize(), targetSize = target->GetTextureSize();
    if (targetSize.width < size.width || targetSize.height < size.height)
        refuse("CmDxSurface::CopyDevice2Device The target is smaller than the source");

    // On one adapter the target's device can open this texture by its shared handle, and the
    // pixels stay on the GPU. The handle is tested first to give a clearer error than a failed
    // opening would.
    if (IsOnSameAdapter(*target)) {
        if (GetSharedHandle() == SmSharedHandle::None) NM_THROW(CmError, "Error getting shared handle of texture!");
        target->CopyFromTexture(*GetTextureForDevice(*target->mDevice->Device));
    } else {
        GetTexture();
        target->GetTexture();
        const CmScopedMapping from(*this, SmMapAccess::Read);
        // With equal sizes every pixel is replaced and the old ones do not matter. In a larger
        // target, the pixels outside the copied area have to survive.
        CmScopedMapping to(*target, targetSize == size ? SmMapAccess::Overwrite : SmMapAccess::Read);
        // BGRA has 4 bytes per pixel, so 1920 pixels are 7680 bytes. The steps may be larger and
        // may differ between the two textures, so they are passed separately from the row length.
        const std::uint32_t rowLength = 4 * size.width;
        NmPixels::Copy({from.planes[0].data, from.planes[0].step, rowLength, size.height},
                       {to.planes[0].data, to.planes[0].step, rowLength, size.height});
        to.outcome = SmMapOutcome::Written;
    }
    // CopyAttributes would replace the target's sub-colour format, so it is saved and restored.
    // The fence comes last, so that waiting for it covers the copy.
    const SmSubColorFormat subColorFormat = target->GetSubColorFormat();
    target->CopyAttributes(*this);
    target->SetSubColorFormat(subColorFormat);
    target->SetSyncPoint();
}

SmSharedHandle CmDxSurface::GetSharedHandle() {
    const TexturePtr texture = GetTexture();
    return texture ? texture->GetSharedHandle() : SmSharedHandle::None;
}

TexturePtr CmDxSurface::GetTextureForDevice(NmPlatform::ImGraphicsDevice& device) {
    TexturePtr texture;
    if (Failed(device.OpenShared(GetSharedHandle(), texture)))
        NM_THROW(CmError, "Error sharing surface with other device!");
    return texture;
}

NmToolkit::ImPresentSurface* CmDxSurface::D3D9Surface(NmPlatform::ImPresenter& presenter) {
    // The handle is fetched even if the present surface is already open, because this runs
    // GetTexture, which may have to fill the texture. The returned pointer stays owned by this
    // surface.
    const SmSharedHandle handle = GetSharedHandle();
    if (!mPresentSurface && Failed(presenter.OpenSurface(handle, mPresentSurface)))
        NM_THROW(CmError, "Error creating D3D9 texture!");
    return mPresentSurface.get();
}

void CmDxSurface::SetSyncPoint() {
    // A new fence replaces the old one. It is set later on the same device, so it also stands for
    // the earlier work.
    if (GetTexture()) mSyncPoint = mDevice->Device->SetFence();
}

bool CmDxSurface::IsSyncPointReached() {
    // A reached fence is dropped, so later calls return at once. No fence counts as reached.
    if (mSyncPoint && mSyncPoint->IsReached()) mSyncPoint.reset();
    return !mSyncPoint;
}

void CmDxSurface::WaitForSyncPoint() {
    // The member is cleared before the wait, so a second call does not wait for the same fence
    // again.
    if (mSyncPoint) std::exchange(mSyncPoint, nullptr)->Wait();
}

std::uint64_t CmDxSurface::GetTextureDataSize() const {
    // The product is computed in 64 bits, as 65536 * 65536 would wrap to 0 in 32. For 1920 x 1080,
    // this gives 2073600 bytes for gray, 3110400 for NV12 and 8294400 for the 4-byte formats,
    // without any row padding.
    const std::uint64_t pixels = std::uint64_t{mDescription.width} * mDescription.height;
    if (GetFormat() == SmTextureFormat::Gray) return pixels;
    return GetFormat() == SmTextureFormat::NV12 ? pixels * 3 / 2 : pixels * 4;
}

bool CmDxSurface::IsOnSameAdapter(const DX11DeviceInfoPtr& device) const {
    return mDevice && device && mDevice->Adapter == device->Adapter;
}

bool CmDxSurface::IsOnSameDevice(const CmDxSurface& other) const {
    // A surface without a device is on no device, so two such surfaces do not count as being on
    // the same one.
    return mDevice && other.mDevice && mDevice->Device == other.mDevice->Device;
}

}  // namespace NmMediaProcessing
