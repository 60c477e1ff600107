// A mesh warps a round picture: a square grid over the target whose corners name the source positions they show.
//
// Positions between the corners are interpolated, and the source is sampled bilinearly with its edges repeated. No
// position, not even one that is no number, reads outside the source.
//
// Threads: any number may draw through one mesh. Failures: std::bad_alloc.
#pragma once

#include <cstdint>
#include <vector>

#include "Primitives/Pixels/Pixels.h"

namespace NmPlatform {

// In pixels from the top left corner of the source, whose first pixel has its centre at (0.5, 0.5).
struct SmVertex {
    float x = 0, y = 0;
};

struct SmMesh {
    // Returns whether there are vertices for a target of this size.
    bool Covers(std::uint32_t width, std::uint32_t height) const {
        return vertices.size() == (columns + std::uint64_t{1}) * (rows + std::uint64_t{1}) &&
               std::uint64_t{columns} * cellSize >= width && std::uint64_t{rows} * cellSize >= height;
    }

    std::uint32_t cellSize = 0;           // In target pixels.
    std::uint32_t columns = 0, rows = 0;  // In cells.
    std::vector<SmVertex> vertices;       // Row by row, columns + 1 in each.
    // Positions outside this circle are opaque black.
    SmVertex centre;
    float radius = 0;
};

// Draws pixels of three or four bytes. Returns false if the mesh does not cover the target, or if the source is empty,
// stored bottom up or spans 2 GB or more.
[[nodiscard]] bool DrawMeshPixels(const SmMesh& mesh, const NmPixels::SmSource& source,
                                  const NmPixels::SmTarget& target, NmPixels::SmPixel pixel);

}  // namespace NmPlatform
