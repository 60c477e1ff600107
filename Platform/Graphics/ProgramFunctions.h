// The functions behind the table of programs. Private to Platform/Graphics.
//
// Unless stated otherwise, the input has the canvas's pixel layout and any size.
#pragma once

#include "Platform/Graphics/Drawing.h"
#include "Platform/Graphics/Pass.h"

namespace NmPlatform {

// --- PicturePrograms.cpp ---

void DrawScaled(const NmPixels::SmSource& input, CmCanvas& canvas);
// The input is NV12. A gray canvas gets the red component.
void DrawNV12(const TexturePlanes& input, bool blueFirst, CmCanvas& canvas);

// A target pixel at (u, v) shows the input at (u, v), or at (v, u) if transposed. The flips apply to the input.
struct SmTurn {
    bool transposes, flipsColumns, flipsRows;
};
void DrawTurned(const NmPixels::SmSource& input, SmTurn turn, CmCanvas& canvas);

// Returns the row to show in place of row y of an input of that height.
using RowChoice = std::int64_t (*)(std::int64_t y, std::int64_t height);
void DrawChosenRows(const NmPixels::SmSource& input, RowChoice choose, CmCanvas& canvas);

void DrawAdaptiveFilter(const NmPixels::SmSource& input, CmCanvas& canvas);
void DrawThreeRowBlur(const NmPixels::SmSource& input, CmCanvas& canvas);

// --- MaskPrograms.cpp ---

void DrawHorizontalBlur(const NmPixels::SmSource& input, float kernelSize, CmCanvas& canvas);
void DrawVerticalBlur(const NmPixels::SmSource& input, float kernelSize, CmCanvas& canvas);
void DrawPixelation(const NmPixels::SmSource& input, float kernelSize, CmCanvas& canvas);

enum class SmMaskTexel { Blur1, Blur2, Solid, Unmasked };
// Marks the pixels whose texel is of the kind, or the texel half a kernel above or below. The input is BGRA.
void MarkTexels(const NmPixels::SmSource& input, SmMaskTexel kind, float kernelSize, const NmPixels::SmTarget& marks,
                std::uint8_t mark);

}  // namespace NmPlatform
