// Make progressive images of interlaced ones; progressive images pass unchanged.
//
// 4:2:0 of two fields comes out as 4:2:2, since each field has chroma of its own.
//
// Threads: as ImImageTransformation. Failures: NmError::CmIntegrityError of code 1, "Unknown interlacing format".
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "MediaProcessing/Image/BaseImageTransformation.h"

namespace NmMediaProcessing {

// Two fields are woven into one picture, line by line.
class CmImageDeinterlace : public CmBaseImageTransformation<ImImageTransformation> {
public:
    // What becomes of a single field: its pixels count half as wide as before, or it is stretched to twice its height.
    explicit CmImageDeinterlace(bool halvePixelAspectRatio) : mHalvePixelAspectRatio(halvePixelAspectRatio) {}

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;

private:
    // Whether only the description of the image changes. Refuses unknown interlacing in the name of the location.
    bool KeepsPixels(const CmImage& image, const std::string& location) const;

    const bool mHalvePixelAspectRatio;
};

// Weaves, then replaces every second line wherever the lines differ like the teeth of a comb by more than the
// threshold: in motion, but also in stripes of one line, which a single frame can't tell from it. All formats but gray
// and 4:4:4 come out as 4:2:2.
class CmImageDeinterlaceCAVT : public CmBaseImageTransformation<ImImageTransformation> {
public:
    CmImageDeinterlaceCAVT(bool halvePixelAspectRatio, std::uint32_t threshold)
        : mHalvePixelAspectRatio(halvePixelAspectRatio), mThreshold(threshold) {}

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;

private:
    const bool mHalvePixelAspectRatio;
    const std::uint32_t mThreshold;
};

}  // namespace NmMediaProcessing
