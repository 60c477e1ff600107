// A texture: one picture in the memory of a graphics adapter. Its pixels are reached through a device.
//
// Threads: the description never changes, so any thread may read it. Nothing here fails.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "Primitives/Pixels/Pixels.h"

namespace NmPlatform {

// The numbers appear in error messages. Devices refuse to map or draw any other value.
enum class SmTextureFormat : std::uint32_t {
    Unknown = 0,
    RGBA = 28,
    Gray = 61,
    BGRA = 87,
    NV12 = 103,  // A plane of luma, followed by a plane of Cb, Cr pairs of half the size, rounded up.
};

// What a texture is made for. All kinds except Upload can be shared with other devices.
enum class SmTextureKind : std::uint32_t { DecoderOutput = 0, Upload = 1, RenderTarget = 2, ShaderResource = 3 };

struct SmTextureDescription {
    static constexpr std::uint32_t MaximumSide = 32767;

    std::uint32_t width = 0, height = 0;
    SmTextureFormat format = SmTextureFormat::Unknown;
    SmTextureKind kind = SmTextureKind::ShaderResource;
};

// The planes of a texture, with widths in pixels. Only NV12 has a second plane, whose width counts pairs.
using TexturePlanes = std::array<NmPixels::SmTarget, 2>;
using TextureContent = std::array<NmPixels::SmSource, 2>;

// Identifies a texture to the other devices of its adapter. A value is never used twice.
enum class SmSharedHandle : std::uint64_t { None = 0 };

class ImTexture {
public:
    virtual ~ImTexture() = default;
    virtual const SmTextureDescription& GetDescription() const = 0;
    // Returns None if the kind of the texture cannot be shared.
    virtual SmSharedHandle GetSharedHandle() const = 0;
};

using TexturePtr = std::shared_ptr<ImTexture>;

}  // namespace NmPlatform
