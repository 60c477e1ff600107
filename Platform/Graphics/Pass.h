// A pass: one program run over every pixel of a target. It carries everything that the program needs.
//
// Platform/Graphics/README.md lists the programs. Threads: these are plain values.
#pragma once

#include <cstdint>
#include <vector>

#include "Platform/Graphics/Texture.h"

namespace NmPlatform {

// Comes from ImGraphicsDevice::FindProgram.
enum class SmProgramId : std::uint32_t { None = 0 };

// The constants of the privacy-mask programs that have a kernel.
struct SmMaskValues {
    static constexpr float MaximumKernelSize = 65535;

    std::uint32_t width = 0, height = 0;     // The size of the target.
    float kernelSize1 = 0, kernelSize2 = 0;  // In target pixels. The one that a program uses must be above 0.
};

// One byte for each pixel of a target, with which a pass restricts later ones. All bytes are 0 at first.
class CmMarks {
public:
    CmMarks() = default;
    CmMarks(std::uint32_t width, std::uint32_t height)
        : mWidth(width), mHeight(height), mBytes(std::size_t{width} * height) {}

    void Clear() { mBytes.assign(mBytes.size(), 0); }
    NmPixels::SmTarget GetRows() { return {mBytes.data(), mWidth, mWidth, mHeight}; }

private:
    std::uint32_t mWidth = 0, mHeight = 0;
    std::vector<std::uint8_t> mBytes;
};

enum class SmMarking {
    Ignore,      // Draw every pixel.
    Write,       // For the marking programs, which have no target: set the mark of each pixel that they keep.
    WhereEqual,  // Draw only the pixels that have the mark.
};

struct SmPass {
    SmProgramId program = SmProgramId::None;
    const ImTexture* input = nullptr;  // Its size may differ from the target's.
    ImTexture* target = nullptr;       // Gray, BGRA or RGBA.
    SmMaskValues mask{};
    CmMarks* marks = nullptr;  // As large as the target.
    std::uint8_t mark = 0;
    SmMarking use = SmMarking::Ignore;
};

}  // namespace NmPlatform
