// The CUDA calls that decoding needs: contexts, streams, card memory, kernels and textures that a card writes into.
//
// Each thread has a stack of contexts. Calls that create something or do work act on the card of the topmost context,
// and refuse the handles of other cards. Calls that release something need no context, so any thread may make them.
// Work on a stream runs in order, and is only certain to have finished when SynchronizeStream has returned. Work on the
// default stream has finished when its call returns.
//
// Thread-safe. Failures are returned as a status.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "Platform/Graphics/Graphics.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmPlatform {

enum class SmCudaStatus : std::int32_t {
    Success = 0,
    InvalidValue = 1,
    OutOfMemory = 2,
    NotInitialized = 3,
    InvalidDevice = 101,
    InvalidContext = 201,
    AlreadyMapped = 208,
    NotMapped = 211,
    InvalidHandle = 400,
    LaunchFailure = 719,
    NotSupported = 801,
    Unknown = 999
};

enum class SmCudaStream : std::uint64_t { Default = 0 };
enum class SmCudaResource : std::uint64_t { None = 0 };

// A rectangle of bytes in card memory.
struct SmCardRows {
    std::uint64_t address = 0, pitch = 0;
    std::uint32_t width = 0, height = 0;

    SmCardRows GetPart(std::uint32_t x, std::uint32_t y, std::uint32_t partWidth, std::uint32_t partHeight) const {
        return {address + y * pitch + x, pitch, partWidth, partHeight};
    }
};

struct SmCardProperties {
    SmAdapterLuid luid;
    std::int32_t clockRate = 0;
    std::int32_t major = 0, minor = 0;  // The compute capability.
};

class ImCudaDriver {
public:
    using Context = void*;
    // The widths of a kernel's rectangles are in bytes.
    using Kernel = void (*)(const NmPixels::SmSource& source, const NmPixels::SmTarget& target);

    virtual ~ImCudaDriver() = default;

    [[nodiscard]] virtual SmCudaStatus InitializeCuda() = 0;
    [[nodiscard]] virtual SmCudaStatus GetDeviceByBusId(const std::string& busId, std::int32_t& device) = 0;
    [[nodiscard]] virtual SmCudaStatus GetProperties(std::int32_t device, SmCardProperties& properties) = 0;

    // The new context is pushed on the calling thread.
    [[nodiscard]] virtual SmCudaStatus CreateContext(std::int32_t device, Context& context) = 0;
    virtual SmCudaStatus DestroyContext(Context context) = 0;
    [[nodiscard]] virtual SmCudaStatus PushContext(Context context) = 0;
    virtual SmCudaStatus PopContext() = 0;
    // Gives null if the thread has none.
    [[nodiscard]] virtual SmCudaStatus GetCurrentContext(Context& context) = 0;

    [[nodiscard]] virtual SmCudaStatus CreateStream(SmCudaStream& stream) = 0;
    virtual SmCudaStatus DestroyStream(SmCudaStream stream) = 0;
    [[nodiscard]] virtual SmCudaStatus SynchronizeStream(SmCudaStream stream) = 0;

    // The driver chooses the pitch.
    [[nodiscard]] virtual SmCudaStatus AllocatePitched(std::uint32_t rowBytes, std::uint32_t rows,
                                                       SmCardRows& memory) = 0;
    virtual SmCudaStatus Free(std::uint64_t address) = 0;
    // Both rectangles of a copy have the same size.
    [[nodiscard]] virtual SmCudaStatus CopyOnCard(SmCardRows source, SmCardRows target, SmCudaStream stream) = 0;
    [[nodiscard]] virtual SmCudaStatus CopyToHost(SmCardRows source, NmPixels::SmTarget target,
                                                  SmCudaStream stream) = 0;
    [[nodiscard]] virtual SmCudaStatus Launch(Kernel kernel, SmCardRows source, SmCardRows target,
                                              SmCudaStream stream) = 0;

    [[nodiscard]] virtual SmCudaStatus RegisterTexture(GraphicsDevicePtr device, TexturePtr texture,
                                                       SmCudaResource& resource) = 0;
    virtual SmCudaStatus UnregisterTexture(SmCudaResource resource) = 0;
    [[nodiscard]] virtual SmCudaStatus MapResource(SmCudaResource resource) = 0;
    virtual SmCudaStatus UnmapResource(SmCudaResource resource) = 0;
    // Fills a mapped texture, on the default stream. The source holds the texture's planes one below the other.
    [[nodiscard]] virtual SmCudaStatus CopyToTexture(SmCardRows source, SmCudaResource resource) = 0;

    // Returns nothing for a status that the driver does not know.
    virtual std::optional<std::string> GetErrorText(SmCudaStatus status) = 0;
};

}  // namespace NmPlatform
