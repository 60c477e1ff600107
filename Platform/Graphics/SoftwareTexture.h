// The textures of the software device. Private to Platform/Graphics.
//
// The memory comes from the store of pixel blocks and may hold an earlier picture. It is cleared on first use, unless
// that use writes every pixel.
//
// Threads: as ImGraphicsDevice. Failures: Create throws std::bad_alloc.
#pragma once

#include <atomic>
#include <memory>

#include "Platform/Graphics/Texture.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/PixelMemory/PixelMemory.h"

namespace NmPlatform {

// Tells the textures of one adapter from those of another.
enum class SmAdapterKey : std::uint32_t {};

class CmSoftwareTexture final : public ImTexture {
public:
    static std::shared_ptr<CmSoftwareTexture> Create(const SmTextureDescription& description, SmAdapterKey adapter);
    // Returns null if the handle's texture is gone or belongs to another adapter.
    static std::shared_ptr<CmSoftwareTexture> Open(SmSharedHandle handle, SmAdapterKey adapter);
    // Returns null unless the texture belongs to the adapter and has one of the four known formats.
    static const CmSoftwareTexture* From(const ImTexture* texture, SmAdapterKey adapter);
    ~CmSoftwareTexture() override;

    const SmTextureDescription& GetDescription() const override { return mDescription; }
    SmSharedHandle GetSharedHandle() const override { return mHandle; }

    SmTextureFormat GetFormat() const { return mDescription.format; }
    std::size_t GetPlaneCount() const { return GetFormat() == SmTextureFormat::NV12 ? 2 : 1; }
    std::uint32_t GetBytesPerPixel(std::size_t plane) const;

    // For reading, or for writing a part.
    const TexturePlanes& GetPlanes() const;
    // For writing every pixel; call SetWritten afterwards.
    const TexturePlanes& GetPlanesToOverwrite() const { return mPlanes; }
    void SetWritten() const { mHasContent.store(true, std::memory_order_release); }

private:
    CmSoftwareTexture(const SmTextureDescription& description, SmAdapterKey adapter);

    const SmTextureDescription mDescription;
    const SmAdapterKey mAdapter;
    SmSharedHandle mHandle = SmSharedHandle::None;
    NmPixels::CmPixelMemory mMemory;
    TexturePlanes mPlanes;
    mutable std::atomic<bool> mHasContent{false};
    mutable NmThread::CmCriticalSection mClearLock;  // Several readers may be the first.
};

// The same rows with their width in bytes.
template <class Byte>
NmPixels::SmRows<Byte> AsBytes(NmPixels::SmRows<Byte> rows, std::uint32_t bytesPerPixel) {
    rows.width *= bytesPerPixel;
    return rows;
}

}  // namespace NmPlatform
