// Make progressive images of interlaced ones; progressive images pass unchanged.
//
// 4:2:0 of two fields comes out as 4:2:2, since each field has chroma of its own.
//
// Threads: as ImImageTransformation. Failures: NmError::CmIntegrityError of code 1, "Unknown interlacing format".
#pragma once

#include <cstdint>
#include <memory>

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
    // Whether only the description of the image changes.
    bool KeepsPixels(const CmImage& image) const;

    const bool mHalvePixelAspectRatio;
};

// Weaves, then replaces the second field's lines wherever they differ from their neighbours by more than the threshold,
// that is, in motion. All formats but gray and 4:4:4 come out as 4:2:2.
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
