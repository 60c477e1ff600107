// Converts an image to another colour format, sub colour format and row alignment.
//
//     CmImageColorFormatConvert(SmColorFormat::BGR24, 4).Execute(decoded, bitmap);
//
// Every format converts to every other, except that NV12 converts only to YCbCr420_Planar. The attributes, extension
// and display size are preserved. If the input already matches, the output shares its planes. In interlaced pictures,
// chroma is never mixed between fields.
//
// Threads: as ImImageTransformation. Failures: NmError::CmIntegrityError (Unexpected) for an unsupported conversion, or
// if an image's sub colour format contradicts its colour format.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/Image/BaseImageTransformation.h"

namespace NmMediaProcessing {

class CmImageColorFormatConvert : public CmBaseImageTransformation<ImImageTransformation> {
public:
    // YCbCr and gray images keep their sub colour format, and conversions from RGB produce BT601. The alignment applies
    // to the output's rows and is in bytes; 0 accepts any.
    CmImageColorFormatConvert(SmColorFormat format, std::uint64_t alignment);
    // The output gets this sub colour format, regardless of the input's. NotApplicable selects the behaviour of the
    // other constructor, and is the only valid value for RGB.
    CmImageColorFormatConvert(SmColorFormat format, SmSubColorFormat subFormat, std::uint64_t alignment);

    void Execute(CmImage& image) override;
    void Execute(const CmImage& input, CmImage& output) override;
    std::unique_ptr<ImImageTransformation> Clone() const override;

private:
    bool IsAsWanted(const CmImage& image) const;
    // Converts without new memory if possible. Returns false if that is not enough.
    bool ConvertInPlace(CmImage& image) const;
    // Allocates the output with the input's size and the target format.
    void AllocateOutput(const CmImage& input, CmImage& output) const;

    // Each of these converts between two families of formats and produces a complete output.
    void PerformConversionRGB(const CmImage& input, CmImage& output) const;
    void PerformConversionRGBToYCbCr(const CmImage& input, CmImage& output) const;
    void PerformConversionYCbCrToRGB(const CmImage& input, CmImage& output) const;
    void PerformConversionYCbCr(const CmImage& input, CmImage& output) const;
    // Used if the two sub colour formats have different matrices.
    void ConvertThroughRGB(const CmImage& input, CmImage& output) const;
    void UnpackNV12(const CmImage& input, CmImage& output) const;

    const SmColorFormat mFormat;
    const SmSubColorFormat mSubFormat;
    const std::uint64_t mAlignment;
    const bool mAdjustsSubFormat;
};

}  // namespace NmMediaProcessing
