/*
 * Holds a picture in aligned memory and lets devices of the same adapter find it by handle. Create
 * registers textures of shareable kinds in a process-wide table, Open looks them up there, and the
 * destructor removes them. Memory is left as allocated until it is needed: GetPlanes zeroes it if
 * nothing has been written, so writers have to call SetWritten.
 */
#include "Platform/Graphics/SoftwareTexture.h"

#include <cstring>
#include <unordered_map>

namespace NmPlatform {

using NmThread::CmScopedCriticalSectionLock;

namespace {

constexpr std::uint64_t RowAlignment = 64;

struct SmSharedTextures {
    NmThread::CmCriticalSection lock{"Shared textures"};
    // Weak references, so the table does not keep a texture alive.
    std::unordered_map<SmSharedHandle, std::weak_ptr<CmSoftwareTexture>> byHandle NM_GUARDED_BY(lock);
    std::uint64_t lastHandle NM_GUARDED_BY(lock) = 0;
};

// Never destroyed, because static objects may release their textures at exit.
SmSharedTextures& GetSharedTextures() {
    static auto* const textures = new SmSharedTextures;
    return *textures;
}

bool CanBeShared(SmTextureKind kind) {
    return kind == SmTextureKind::DecoderOutput || kind == SmTextureKind::RenderTarget ||
           kind == SmTextureKind::ShaderResource;
}

}  // namespace

CmSoftwareTexture::CmSoftwareTexture(const SmTextureDescription& description, SmAdapterKey adapter)
    : mDescription(description), mAdapter(adapter) {
    const std::uint32_t width = description.width, height = description.height;
    // An odd height rounds up: 3 rows of luma have 2 of chroma.
    const std::uint32_t chromaHeight = GetPlaneCount() == 2 ? (height + 1) / 2 : 0;
    // The alignment is even, so a row also has room for the last chroma pair of an odd width.
    const std::uint64_t pitch = (width * GetBytesPerPixel(0) + RowAlignment - 1) / RowAlignment * RowAlignment;
    mMemory = NmPixels::CmPixelMemory(pitch * (height + chromaHeight), RowAlignment);
    const auto step = static_cast<std::ptrdiff_t>(pitch);
    mPlanes[0] = {mMemory.GetData(), step, width, height};
    if (chromaHeight != 0) mPlanes[1] = {mPlanes[0].Row(height), step, (width + 1) / 2, chromaHeight};
}

// Between the last release and this erase, Open can still find the entry, but its weak reference
// has expired and yields null.
CmSoftwareTexture::~CmSoftwareTexture() {
    if (mHandle == SmSharedHandle::None) return;
    SmSharedTextures& shared = GetSharedTextures();
    const CmScopedCriticalSectionLock lock(shared.lock);
    shared.byHandle.erase(mHandle);
}

std::shared_ptr<CmSoftwareTexture> CmSoftwareTexture::Create(const SmTextureDescription& description,
                                                             SmAdapterKey adapter) {
    std::shared_ptr<CmSoftwareTexture> texture(new CmSoftwareTexture(description, adapter));
    if (CanBeShared(description.kind)) {
        SmSharedTextures& shared = GetSharedTextures();
        const CmScopedCriticalSectionLock lock(shared.lock);
        // Counts up from 1 without reusing numbers, so an old handle does not open a newer
        // texture.
        texture->mHandle = SmSharedHandle{++shared.lastHandle};
        shared.byHandle.emplace(texture->mHandle, texture);
    }
    return texture;
}

std::shared_ptr<CmSoftwareTexture> CmSoftwareTexture::Open(SmSharedHandle handle, SmAdapterKey adapter) {
    // Declared outside the locked block: if this becomes the last reference, the destructor takes
    // the same lock and must run after it is freed.
    std::shared_ptr<CmSoftwareTexture> texture;
    {
        SmSharedTextures& shared = GetSharedTextures();
        const CmScopedCriticalSectionLock lock(shared.lock);
        if (const auto found = shared.byHandle.find(handle); found != shared.byHandle.end())
            texture = found->second.lock();
    }
    return texture && texture->mAdapter == adapter ? texture : nullptr;
}

const CmSoftwareTexture* CmSoftwareTexture::From(const ImTexture* texture, SmAdapterKey adapter) {
    const auto* own = dynamic_cast<const CmSoftwareTexture*>(texture);
    if (own == nullptr || own->mAdapter != adapter) return nullptr;
    switch (own->GetFormat()) {
        case SmTextureFormat::RGBA:
        case SmTextureFormat::Gray:
        case SmTextureFormat::BGRA:
        case SmTextureFormat::NV12:
            return own;
        default:
            return nullptr;
    }
}

std::uint32_t CmSoftwareTexture::GetBytesPerPixel(std::size_t plane) const {
    // A pixel of the second plane is a pair of chroma bytes.
    if (GetFormat() == SmTextureFormat::NV12) return plane == 0 ? 1 : 2;
    return GetFormat() == SmTextureFormat::Gray ? 1 : 4;
}

const TexturePlanes& CmSoftwareTexture::GetPlanes() const {
    if (!mHasContent.load(std::memory_order_acquire)) {
        const CmScopedCriticalSectionLock lock(mClearLock);
        // Another thread may have cleared the memory while this one waited for the lock, and a
        // second memset could wipe newer content.
        if (!mHasContent.load(std::memory_order_relaxed)) {
            std::memset(mMemory.GetData(), 0, mMemory.GetSize());
            SetWritten();
        }
    }
    return mPlanes;
}

}  // namespace NmPlatform
