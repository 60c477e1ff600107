#include "MediaProcessing/Transformation/DxStandardTransformations.h"

#include "MediaProcessing/Image/Operations/ChromaRows.h"

namespace NmMediaProcessing {

namespace {

constexpr std::string_view CopyProgram = "BGRAPixelShader";

// A quarter turn is counterclockwise, as for images. The numbers in the programs' names count clockwise.
std::string_view ChooseTurn(SmImageOrientation orientation) {
    // By quarter turns, vertical flip and horizontal mirror.
    constexpr std::string_view Programs[2][2][2] = {
        {{CopyProgram, "MirrorPixelShader"}, {"FlipPixelShader", "Rotation180PixelShader"}},
        {{"Rotate270PixelShader", "Rotate90AndFlipPixelShader"},
         {"Rotate90AndMirrorPixelShader", "Rotation90PixelShader"}}};
    orientation.Normalize();
    if (orientation.quarterTurns > 1) return CopyProgram;
    return Programs[orientation.quarterTurns][orientation.verticalFlip][orientation.horizontalMirror];
}

// A ratio of 0 means unknown, and stays so.
double Invert(double ratio) { return ratio != 0 ? 1 / ratio : 0; }

std::string_view ChooseDeinterlacing(const CmDxSurface& input, SmDeinterlacingMethod method) {
    using enum SmInterlacing;
    const SmInterlacing format = input.GetInterlacingFormat();
    if (!HasTwoFields(format)) return CopyProgram;
    const bool isInterleaved = format == InterleavedTopFirst || format == InterleavedBottomFirst;
    if (method == SmDeinterlacingMethod::FirstField || method == SmDeinterlacingMethod::SecondField) {
        const bool isTopFirst = format == InterleavedTopFirst || format == SeparateTopFirst;
        const bool showsTop = isTopFirst == (method == SmDeinterlacingMethod::FirstField);
        if (isInterleaved) return showsTop ? "DeinterlaceStretchEvenRows" : "DeinterlaceStretchOddRows";
        return showsTop ? "DeinterlaceStretchFirstHalf" : "DeinterlaceStretchSecondtHalf";
    }
    // Which field is first matters only in time, so both orders are woven alike.
    if (isInterleaved) return CopyProgram;
    // The top field has the extra row of an odd height. In a picture stored upside down, that field is the lower one.
    SmImageOrientation orientation = input.GetOrientation();
    orientation.Normalize();
    const bool isLargerFieldBelow =
        orientation.quarterTurns == 0 && orientation.verticalFlip && input.GetTextureSize().height % 2 != 0;
    return isLargerFieldBelow ? "DeinterlaceTwoFieldsSeparateBottomFirst" : "DeinterlaceTwoFieldsSeparateTopFirst";
}

}  // namespace

void CmDxBasicTransformation::Execute(const DxSurfacePtr& input, DxSurfacePtr& output) {
    const SmTextureFormat inputFormat = input->GetFormat();
    const bool isNV12 = inputFormat == SmTextureFormat::NV12;
    if (GetHelper().GetOutputFormat() != SmTextureFormat::Gray)
        return Draw(isNV12 ? "NV12PixelShader" : CopyProgram, input, output);

    Draw(isNV12 ? "NV12ToGrayPixelShader" : "BGRAToGrayPixelShader", input, output);
    // A gray picture must state its range: luma keeps the one it had, and gray made from colours has the full range.
    if (isNV12 && output->GetSubColorFormat() == SmSubColorFormat::NotApplicable)
        output->SetSubColorFormat(SmSubColorFormat::BT601);
    if (!isNV12 && inputFormat != SmTextureFormat::Gray) output->SetSubColorFormat(SmSubColorFormat::JFIF);
}

void CmDxRotationAndFlip::Execute(const DxSurfacePtr& input, DxSurfacePtr& output) {
    const SmImageOrientation orientation = input->GetOrientation();
    const SmSurfaceSize size = input->GetTextureSize();
    if (orientation.IsOnItsSide())
        GetHelper().SetTargetSize(size.height, size.width);
    else
        GetHelper().SetTargetSize(size.width, size.height);
    Draw(ChooseTurn(orientation), input, output);
    output->SetOrientation({});
    if (orientation.IsOnItsSide()) {
        output->SetImageSize({output->GetImageSize().height, output->GetImageSize().width});
        output->SetAspectFactor(Invert(output->GetAspectFactor()));
        output->SetPixelAspectRatio(Invert(output->GetPixelAspectRatio()));
    }
}

void CmDxDeinterlacing::Execute(const DxSurfacePtr& input, DxSurfacePtr& output) {
    const SmInterlacing format = input->GetInterlacingFormat();
    const std::uint32_t stretch = format == SmInterlacing::TopField || format == SmInterlacing::BottomField ? 2 : 1;
    GetHelper().SetTargetSize(input->GetTextureSize().width, input->GetTextureSize().height * stretch);
    const std::string_view program = ChooseDeinterlacing(*input, mMethod);
    if (mMethod == SmDeinterlacingMethod::Adaptive && HasTwoFields(format)) {
        DxSurfacePtr picture = input;
        if (program != CopyProgram) Draw(program, picture, picture);
        Draw("AdaptiveFilter", picture, picture);
        Draw("BlurVerticaliy", picture, picture);
        output = picture;
    } else {
        Draw(program, input, output);
    }
    output->SetInterlacingFormat(SmInterlacing::Progressive);
    output->SetImageSize({output->GetImageSize().width, output->GetImageSize().height * stretch});
}

}  // namespace NmMediaProcessing
