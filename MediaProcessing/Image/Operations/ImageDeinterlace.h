// Operations that deinterlace images. Progressive images pass through unchanged.
//
// A 4:2:0 or NV12 image with two fields becomes 4:2:2, because each field has its own chroma.
//
// Threads: as ImImageTransformation. Failures: NmError::CmIntegrityError (InvalidState) for unknown interlacing.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "MediaProcessing/Image/BaseImageTransformation.h"

namespace NmMediaProcessing {

// Weaves two fields into one picture, line by line.
class CmImageDeinterlace : public CmBaseImageTransformation<ImImageTransformation> {
public:
    // The argument selects how a single field is handled: its pixel aspect ratio is halved, or its height is doubled.
    explicit CmImageDeinterlace(bool halvePixelAspectRatio) : mHalvePixelAspectRatio(halvePixelAspectRatio) {}

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;

private:
    // Returns true if only the image's attributes change. For unknown interlacing, throws an error with that location.
    bool KeepsPixels(const CmImage& image, const std::string& location) const;

    const bool mHalvePixelAspectRatio;
};

// Weaves the fields, and then interpolates every second line where the comb pattern exceeds the threshold. That affects
// motion, but also one-line stripes, which look the same in a single frame. All formats except gray and 4:4:4 become
// 4:2:2.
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
