// Brings an image of any format into another colour format, sub colour format and row alignment.
//
//     CmImageColorFormatConvert(SmColorFormat::BGR24, 4).Execute(decoded, bitmap);
//
// All formats convert into each other, but for NV12, which only becomes YCbCr420_Planar. Attributes, extension and
// display size go along. An image that is already as wanted shares its planes with the output. The chroma of interlaced
// pictures stays with its field.
//
// Threads: as ImImageTransformation. Failures: NmError::CmIntegrityError of code 0 for a conversion that there isn't,
// and for an image whose sub colour format contradicts its colour format.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/Image/BaseImageTransformation.h"

namespace NmMediaProcessing {

class CmImageColorFormatConvert : public CmBaseImageTransformation<ImImageTransformation> {
public:
    // YCbCr and gray images keep their sub colour format; what comes from RGB becomes BT601. The alignment is that of
    // the output's rows in bytes; 0 accepts any.
    CmImageColorFormatConvert(SmColorFormat format, std::uint64_t alignment);
    // The output has this sub colour format, whatever the input's is. NotApplicable asks for the behaviour above; for
    // RGB nothing else applies.
    CmImageColorFormatConvert(SmColorFormat format, SmSubColorFormat subFormat, std::uint64_t alignment);

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;

private:
    bool IsAsWanted(const CmImage& image) const;
    // All that can be done without new memory; false when that isn't enough.
    bool ConvertInPlace(CmImage& image) const;
    // Makes the output an image of the input's size, in the format wanted.
    void AllocateOutput(const CmImage& input, CmImage& output) const;

    // One family of formats into another. Each leaves a complete output.
    void PerformConversionRGB(const CmImage& input, CmImage& output) const;
    void PerformConversionRGBToYCbCr(const CmImage& input, CmImage& output) const;
    void PerformConversionYCbCrToRGB(const CmImage& input, CmImage& output) const;
    void PerformConversionYCbCr(const CmImage& input, CmImage& output) const;
    // Where the matrices behind two sub colour formats differ.
    void ConvertThroughRGB(const CmImage& input, CmImage& output) const;
    void UnpackNV12(const CmImage& input, CmImage& output) const;

    const SmColorFormat mFormat;
    const SmSubColorFormat mSubFormat;
    const std::uint64_t mAlignment;
    const bool mAdjustsSubFormat;
};

}  // namespace NmMediaProcessing
