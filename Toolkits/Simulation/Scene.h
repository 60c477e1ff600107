// Pictures that say what they are: 8 x 6 cells of gray, whose levels tell the scene and the number of the picture. What
// a privacy mask should hide has a level of its own, so that it is recognised wherever it appears. Only the middle of
// each cell is looked at, so pictures can be compared after any decoder, encoder and scaling.
#pragma once

#include <Ostrakit/Data.h>

#include <array>
#include <functional>
#include <string>

#include "Testing/Clips.h"
#include "Toolkits/Renderer/Common/PicturesForTests.h"

namespace NmTesting {

enum class SmHalf { None, Top, Bottom };

// In the pictures from number `change` on, the secret moves to the other half.
struct SmScene {
    int id = 0;
    SmHalf secret = SmHalf::None;
    int change = 1'000'000;

    SmHalf GetSecret(int number) const;
};

// The luma of each cell, row by row, from 16 (black) to 235.
using CmCells = std::array<int, 8 * 6>;

// Lets a clip show the scene, which begins after that many other pictures.
void Film(const SmScene& scene, SmVideoClipOptions& options, int skipped = 0);
// Returns what a picture of the scene shows.
CmCells Imagine(const SmScene& scene, int number);
void Cover(CmCells& cells, SmHalf mask);
void CoverRightQuarter(CmCells& cells);

// Reads a picture. `sample` returns the luma at a point, which is given in fractions of the sides.
CmCells Look(const std::function<double(double x, double y)>& sample);
CmCells Look(const NmToolkit::ImImage& image);
CmCells Look(const SmTestPicture& picture);

bool IsSame(const CmCells& a, const CmCells& b);
// Returns the cells of each row.
std::string Describe(const CmCells& cells);
bool ShowsSecret(const CmCells& cells);
// Returns true if much of the picture is from the other scene.
bool ShowsScene(const CmCells& cells, const SmScene& other);

}  // namespace NmTesting
