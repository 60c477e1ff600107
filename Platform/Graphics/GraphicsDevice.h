// A graphics device: it creates textures on one adapter, maps and copies them and draws into them.
//
// A device keeps no state between calls, and textures may outlive it. Every call checks its arguments before it
// writes; a texture of another adapter is an invalid argument.
//
// Threads: different textures may be used from different threads, and any number of threads may read one texture.
// Failures: returned as a status; nothing throws.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "Platform/Graphics/GraphicsStatus.h"
#include "Platform/Graphics/Mesh.h"
#include "Platform/Graphics/Pass.h"
#include "Platform/Graphics/Texture.h"

namespace NmPlatform {

// A point in a device's stream of work.
class ImFence {
public:
    virtual ~ImFence() = default;
    // Returns whether all work issued before the fence has finished. Does not block.
    virtual bool IsReached() = 0;
    virtual void Wait() = 0;
};

using FencePtr = std::shared_ptr<ImFence>;

// The right and bottom edges are exclusive.
struct SmRectangle {
    std::int32_t left = 0, top = 0, right = 0, bottom = 0;
};

struct SmTexelColor {
    std::uint8_t red = 0, green = 0, blue = 0, alpha = 255;
};

enum class SmMapAccess {
    Read,       // The planes hold the texture's picture. The caller may also change it.
    Overwrite,  // The content of the planes is undefined, and the caller writes every pixel.
};

// Whether the caller wrote to a mapping. Mapping is in place, so changes cannot be taken back with Unchanged.
enum class SmMapOutcome { Unchanged, Written };

class ImGraphicsDevice {
public:
    virtual ~ImGraphicsDevice() = default;

    // `content` may be null; all bytes of the texture then read as 0.
    [[nodiscard]] virtual SmGraphicsStatus CreateTexture(const SmTextureDescription& description,
                                                         const TextureContent* content, TexturePtr& texture) = 0;
    // Opens the memory of a texture that another device of the same adapter created, if that texture still exists.
    [[nodiscard]] virtual SmGraphicsStatus OpenShared(SmSharedHandle handle, TexturePtr& texture) = 0;

    // The planes are valid until Unmap.
    [[nodiscard]] virtual SmGraphicsStatus Map(ImTexture& texture, SmMapAccess access, TexturePlanes& planes) = 0;
    virtual void Unmap(ImTexture& texture, SmMapOutcome outcome) = 0;

    // Copies a region to (x, y) of another texture of the same format. The region is clipped to both textures.
    [[nodiscard]] virtual SmGraphicsStatus Copy(const ImTexture& source, SmRectangle region, ImTexture& target,
                                                std::int32_t x, std::int32_t y) = 0;
    // Fills a region, clipped to the texture. A gray texture takes the red component; NV12 is refused.
    [[nodiscard]] virtual SmGraphicsStatus Clear(ImTexture& target, SmRectangle region, SmTexelColor color) = 0;

    [[nodiscard]] virtual SmGraphicsStatus FindProgram(std::string_view name, SmProgramId& program) = 0;
    // The input must not be the target. Only the two NV12 programs read NV12, and they read nothing else.
    [[nodiscard]] virtual SmGraphicsStatus Draw(const SmPass& pass) = 0;
    // Fills a BGRA or RGBA target from any input except NV12.
    [[nodiscard]] virtual SmGraphicsStatus DrawMesh(const SmMesh& mesh, const ImTexture& input, ImTexture& target) = 0;

    // Returns null if the device cannot create a fence.
    virtual FencePtr SetFence() = 0;
};

using GraphicsDevicePtr = std::shared_ptr<ImGraphicsDevice>;

}  // namespace NmPlatform
