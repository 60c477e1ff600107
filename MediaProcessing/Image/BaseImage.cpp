/*
 * Keeps an image's allocator and its dimensions in step. The pixels are left to the allocator; the
 * code here copies, swaps or empties it and updates width and height to suit. Where the other
 * fields must be cleared but the planes kept, the allocator is taken out first, the virtual Reset
 * is called, and an allocator is put back.
 */
#include "MediaProcessing/Image/BaseImage.h"

#include <utility>

#include "MediaProcessing/Image/ReferenceCountingImageAllocator.h"
#include "MediaProcessing/Image/StaticImageAllocator.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

CmBaseImage::CmBaseImage() : CmBaseImage(nullptr) {}

// The delegated constructor installs an empty reference-counting allocator first, because the
// assignment copies into an existing one.
CmBaseImage::CmBaseImage(const CmBaseImage& other) : CmBaseImage(nullptr) { CmBaseImage::operator=(other); }

CmBaseImage::CmBaseImage(std::unique_ptr<ImImageMemoryAllocation> allocator) { InstallAllocator(std::move(allocator)); }

CmBaseImage& CmBaseImage::operator=(const CmBaseImage& other) {
    if (other.IsValid())
        mAllocator->Copy(*other.mAllocator);
    else
        mAllocator->Release();
    mWidth = other.mWidth;
    mHeight = other.mHeight;
    CopyDisplaySize(other);
    return *this;
}

CmBaseImage::~CmBaseImage() = default;

void CmBaseImage::Reset() {
    mWidth = mHeight = mDisplayWidth = mDisplayHeight = 0;
    // The pointer is null when ResetAroundAllocator calls this, which is how the planes survive.
    if (mAllocator != nullptr) mAllocator->Release();
}

ImImageMemoryAllocation& CmBaseImage::Allocator() {
    if (!IsValid()) NM_THROW(CmIntegrityError, "No valid image data", CmIntegrityErrorCode::InvalidState);
    return *mAllocator;
}

const ImImageMemoryAllocation& CmBaseImage::Allocator() const {
    if (!IsValid()) NM_THROW(CmIntegrityError, "No valid image data", CmIntegrityErrorCode::InvalidState);
    return *mAllocator;
}

void CmBaseImage::Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format) {
    Allocate(width, height, format, 0);
}

void CmBaseImage::Allocate(std::uint64_t width, std::uint64_t height, SmColorFormat format, std::uint64_t alignment) {
    // The planes are allocated before anything is reset, so an exception here leaves the stored
    // dimensions as they were. Width and height are set last because the reset clears them.
    mAllocator->Allocate(width, height, format, alignment);
    mAllocator = ResetAroundAllocator();
    mWidth = width;
    mHeight = height;
}

void CmBaseImage::SetAllocator(std::unique_ptr<ImImageMemoryAllocation> allocator) {
    Reset();
    InstallAllocator(std::move(allocator));
}

std::unique_ptr<ImImageMemoryAllocation> CmBaseImage::DetachAllocator() {
    // Created before the old allocator is taken out: if this throws, the image is unchanged.
    auto fresh = std::make_unique<CmReferenceCountingImageAllocator>();
    std::unique_ptr<ImImageMemoryAllocation> detached = ResetAroundAllocator();
    mAllocator = std::move(fresh);
    return detached;
}

// One shared plane is enough; an empty image has no planes and counts as unshared.
bool CmBaseImage::IsShared() const {
    for (std::uint64_t i = 0; i < mAllocator->GetPlaneCount(); ++i)
        if (mAllocator->IsSharedPlane(i)) return true;
    return false;
}

void CmBaseImage::ResetIfShared() {
    if (IsShared()) Reset();
}

SmColorFormat CmBaseImage::GetColorFormat() const {
    if (!IsValid()) NM_THROW(CmIntegrityError, "No valid image data", CmIntegrityErrorCode::InvalidState);
    return mAllocator->GetColorFormat();
}

std::uint64_t CmBaseImage::GetAlignment() const {
    return IsValid() ? mAllocator->GetAlignment() : mAllocator->GetDefaultAlignment();
}

std::uint64_t CmBaseImage::GetAlignmentToKeep() const {
    return dynamic_cast<const CmStaticImageAllocator*>(mAllocator.get()) != nullptr ? 0 : GetAlignment();
}

// Until the caller puts an allocator back, mAllocator is null and IsValid would dereference it, so
// an override of Reset must not use the allocator unchecked.
std::unique_ptr<ImImageMemoryAllocation> CmBaseImage::ResetAroundAllocator() {
    std::unique_ptr<ImImageMemoryAllocation> kept = std::move(mAllocator);
    Reset();
    return kept;
}

void CmBaseImage::InstallAllocator(std::unique_ptr<ImImageMemoryAllocation> allocator) {
    mAllocator = allocator != nullptr ? std::move(allocator) : std::make_unique<CmReferenceCountingImageAllocator>();
    // Without planes the dimensions stay 0, as the constructor and SetAllocator left them.
    if (!IsValid()) return;
    const ImImageMemoryAllocation::CmPlane& first = mAllocator->GetPlane(0);
    mWidth = first.width;
    mHeight = first.height;
}

}  // namespace NmMediaProcessing
