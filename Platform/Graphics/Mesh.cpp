/*
 * Draws a mesh row by row: it interpolates the source position of each target pixel, then samples
 * the source there. Sources and targets the kernels cannot handle are refused before anything is
 * written.
 */
#include "Platform/Graphics/Mesh.h"

#include <cstring>
#include <limits>

#include "Platform/Graphics/RowKernels.h"

namespace NmPlatform {

using NmPixels::SmPixel;
using NmPixels::SmSource;
using NmPixels::SmTarget;

bool DrawMeshPixels(const SmMesh& mesh, const SmSource& source, const SmTarget& target, SmPixel pixel) {
    if (pixel == SmPixel::One || !mesh.Covers(target.width, target.height) || target.width == 0 ||
        NmPixels::Check(source, pixel) != NmPixels::Sound || source.step < 0 ||
        source.step * source.height > std::numeric_limits<std::int32_t>::max())
        return false;
    const std::uint32_t pixelSize = BytesPerPixel(pixel);
    if (source.width == 1) {
        // The kernel reads two neighbouring pixels.
        std::vector<std::uint8_t> doubled(std::size_t{2} * pixelSize * source.height);
        // Two entries per source row: 0 and 1 copy row 0, 2 and 3 copy row 1. The copy is two
        // pixels wide, so the call below does not recurse again.
        for (std::uint32_t i = 0; i < 2 * source.height; ++i)
            std::memcpy(&doubled[i * pixelSize], source.Row(i / 2), pixelSize);
        return DrawMeshPixels(mesh, {doubled.data(), 2 * pixelSize, 2, source.height}, target, pixel);
    }

    std::vector<float> xs(target.width + KernelPadding), ys(xs.size());
    // The kernel's output has four bytes per pixel, so a three-byte target needs this row in
    // between; for four-byte targets it stays empty and the kernel writes straight into the
    // target.
    std::vector<std::uint8_t> fourBytes(pixelSize == 4 ? 0 : std::size_t{4} * target.width);
    for (std::uint32_t y = 0; y < target.height; ++y) {
        InterpolateMeshRow(mesh, y, target.width, xs.data(), ys.data());
        std::uint8_t* const row = fourBytes.empty() ? target.Row(y) : fourBytes.data();
        SampleRow(mesh, source, pixelSize, xs.data(), ys.data(), target.width, row);
        if (!fourBytes.empty())
            NmPixels::Shuffle({row, 0, target.width, 1}, SmPixel::Four, {target.Row(y), 0, target.width, 1}, pixel,
                              false, NmPixels::SmFourth::Keep);
    }
    return true;
}

}  // namespace NmPlatform
