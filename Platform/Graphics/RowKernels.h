// The vectorized row functions behind meshes and blurs. Private to Platform/Graphics.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Platform/Graphics/Mesh.h"

namespace NmPlatform {

// Arrays of positions and sums need room for this many elements beyond their count. Rows of bytes need none.
constexpr std::size_t KernelPadding = 16;

// Computes the source positions of the pixels in target row y.
void InterpolateMeshRow(const SmMesh& mesh, std::uint32_t y, std::uint32_t count, float* xs, float* ys);
// Writes four bytes for each position. The source is at least two pixels wide.
void SampleRow(const SmMesh& mesh, const NmPixels::SmSource& source, std::uint32_t pixelSize, const float* xs,
               const float* ys, std::uint32_t count, std::uint8_t* target);

// sums[i] += entering[i] - leaving[i]
void SlideSums(const std::uint8_t* entering, const std::uint8_t* leaving, std::size_t count, std::int32_t* sums);
// sums[i + pixelSize] = sums[i] + bytes[i], starting from zeros. `count` is in bytes.
void AccumulateRow(const std::uint8_t* bytes, std::size_t count, std::uint32_t pixelSize, std::int32_t* sums);
// target[i] = (upper[i] - lower[i] + bias[i]) * factor, rounded and limited to 255.
void ScaleSums(const std::int32_t* upper, const std::int32_t* lower, const std::int32_t* bias, float factor,
               std::size_t count, std::uint8_t* target);

}  // namespace NmPlatform
