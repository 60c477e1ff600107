/*
 * Maps program names to entries of a fixed table and runs those entries on textures in memory. A
 * lookup gives the entry's position plus one, and a pass brings that number back to select the
 * entry. The pass is validated before anything is drawn; then the type held in the entry's variant
 * decides the path. Mask kinds write marks and need no target, while the others go through a
 * painter that draws on a canvas, restricted by marks if the pass asks for it. Inputs are
 * converted to the layout that the drawing function expects, and a mesh is drawn without any table
 * entry.
 */
#include "Platform/Graphics/Programs.h"

#include <iterator>
#include <variant>

#include "Platform/Graphics/ProgramFunctions.h"

namespace NmPlatform {

using NmPixels::SmPixel;
using NmPixels::SmSource;
using NmPixels::SmTarget;

namespace {

// The kinds of programs.
struct SmVertexStage {};  // It has a name, but is implied by Draw and DrawMesh and cannot be drawn with.
// Gray by the weighted sum of the three colours, unlike CmConverted, which takes the red
// component.
struct SmLuminance {};
// These kinds accept NV12 input and nothing else, and the other kinds refuse it; see IsValid. Luma
// shows the first plane as it is, without stretching its range.
enum class SmFromNV12 { Color, Luma };
using PictureFunction = void (*)(const SmSource&, CmCanvas&);
using KernelFunction = void (*)(const SmSource&, float, CmCanvas&);

// The type of kind selects the overload of SmPainter, so a new kind of program needs a new type
// here and an overload there.
struct SmProgram {
    std::string_view name;
    std::variant<SmVertexStage, SmLuminance, SmFromNV12, PictureFunction, SmTurn, RowChoice, KernelFunction,
                 SmMaskTexel>
        kind;
    // Points to the mask value that holds the kernel size. Null means that the program has no
    // kernel, and then the mask values of the pass are not checked.
    float SmMaskValues::*kernelSize = nullptr;
};

using Row = std::int64_t;
// Shows the nearest pixels in their own order, whereas DrawScaled blends linearly.
constexpr RowChoice SameRow = [](Row y, Row) { return y; };
constexpr auto Kernel1 = &SmMaskValues::kernelSize1, Kernel2 = &SmMaskValues::kernelSize2;

// The position of an entry determines its id, so moving entries changes ids. Names are compared
// exactly. The + makes a lambda a plain function pointer that the variant can hold as a RowChoice.
// Two examples for five rows: DeinterlaceTwoFieldsSeparateTopFirst shows row 3 / 2 + 3 = 4 in row
// 3, and InterlaceToTwoFieldsSeparateTopFirst shows row 2 * (3 - 3) + 1 = 1 there.
constexpr SmProgram Programs[] = {
    {"VSQuad", SmVertexStage()},
    {"VSDewarp", SmVertexStage()},

    {"BGRAPixelShader", DrawScaled},
    {"BGRAToGrayPixelShader", SmLuminance()},
    {"NV12PixelShader", SmFromNV12::Color},
    {"NV12ToGrayPixelShader", SmFromNV12::Luma},

    {"Rotation90PixelShader", SmTurn{true, false, true}},
    {"Rotation180PixelShader", SmTurn{false, true, true}},
    {"Rotate270PixelShader", SmTurn{true, true, false}},
    {"FlipPixelShader", SmTurn{false, false, true}},
    {"MirrorPixelShader", SmTurn{false, true, false}},
    {"Rotate90AndFlipPixelShader", SmTurn{true, true, true}},
    {"Rotate90AndMirrorPixelShader", SmTurn{true, false, false}},

    {"DeinterlaceTwoFieldsSeparateTopFirst", +[](Row y, Row h) { return y / 2 + (y % 2 != 0 ? (h + 1) / 2 : 0); }},
    {"DeinterlaceTwoFieldsSeparateBottomFirst", +[](Row y, Row h) { return y / 2 + (y % 2 == 0 ? h / 2 : 0); }},
    {"DeinterlaceTwoFieldsInterleavedBottomFirst", +[](Row y, Row) { return y ^ 1; }},
    {"DeinterlaceStretchFirstHalf", +[](Row y, Row) { return y / 2; }},
    {"DeinterlaceStretchSecondtHalf", +[](Row y, Row h) { return y / 2 + h / 2; }},
    {"DeinterlaceStretchEvenRows", +[](Row y, Row) { return y & ~1; }},
    {"DeinterlaceStretchOddRows", +[](Row y, Row) { return y | 1; }},
    {"SameOutputUsingIntRange", SameRow},
    {"InterlaceToTwoFieldsSeparateTopFirst",
     +[](Row y, Row h) { return 2 * y < h ? 2 * y : 2 * (y - (h + 1) / 2) + 1; }},
    {"AdaptiveFilter", DrawAdaptiveFilter},
    {"BlurVerticaliy", DrawThreeRowBlur},

    {"CreateBlurMask1", SmMaskTexel::Blur1},
    {"CreateBlurMask2", SmMaskTexel::Blur2},
    {"CreateExtendedBlurMask1", SmMaskTexel::Blur1, Kernel1},
    {"CreateExtendedBlurMask2", SmMaskTexel::Blur2, Kernel2},
    {"CreateSolidMask", SmMaskTexel::Solid},
    {"CreateNonMask", SmMaskTexel::Unmasked},
    {"ApplyHorizontalBlurMask1", DrawHorizontalBlur, Kernel1},
    {"ApplyHorizontalBlurMask2", DrawHorizontalBlur, Kernel2},
    {"ApplyVerticalBlurMask1", DrawVerticalBlur, Kernel1},
    {"ApplyVerticalBlurMask2", DrawVerticalBlur, Kernel2},
    {"ApplyPixelationMask1", DrawPixelation, Kernel1},
    {"ApplyPixelationMask2", DrawPixelation, Kernel2},
    {"ApplySolidMask", SameRow},
    {"ApplyNonMask", DrawScaled},
};

SmPixel GetPixel(SmTextureFormat format) { return format == SmTextureFormat::Gray ? SmPixel::One : SmPixel::Four; }

// Pixels in a wanted format. They are the original ones if no conversion is needed.
class CmConverted {
public:
    // Gray goes into all three colours, and colour becomes gray by its red component.
    CmConverted(const SmSource& input, SmTextureFormat from, SmTextureFormat to) : rows(input) {
        // The rows stay those of the input, and no scratch picture is made.
        if (from == to) return;
        mPicture = CmScratchPicture(input.width, input.height, GetPixel(to));
        const SmTarget& target = mPicture.GetRows();
        rows = target;
        if (from == SmTextureFormat::Gray) {
            // The gray plane serves as luma without chroma. JFIF luma spans 0 to 255, so the
            // values need no stretching.
            NmPixels::ToPacked({input, {}, {}}, NmPixels::SmMatrix::JFIF, target, SmPixel::Four, false);
        } else if (to != SmTextureFormat::Gray) {
            // BGRA and RGBA differ by a swap of red and blue, so one shuffle serves both
            // directions.
            NmPixels::Shuffle(input, SmPixel::Four, target, SmPixel::Four, true, NmPixels::SmFourth::Copy);
        } else {
            const std::size_t red = from == SmTextureFormat::BGRA ? 2 : 0;
            for (std::uint32_t y = 0; y < input.height; ++y)
                for (std::size_t x = 0; x < input.width; ++x) target.Row(y)[x] = input.Row(y)[4 * x + red];
        }
    }

    // May point into mPicture, so it must not be used after this object is gone. A temporary
    // CmConverted lasts until the end of the full expression, which covers the calls that are
    // passed its rows.
    SmSource rows;

private:
    CmScratchPicture mPicture;
};

// Runs a program of any kind that draws colours.
struct SmPainter {
    void operator()(SmLuminance) const {
        if (inputFormat == SmTextureFormat::Gray) return DrawGray(input[0]);
        // The weighting has to come before DrawGray, whose conversion would otherwise see one
        // component. Pure red becomes about 0.299 * 255 = 76 here, not 255.
        const CmScratchPicture gray(input[0].width, input[0].height, SmPixel::One);
        NmPixels::ToPlanar(input[0], SmPixel::Four, inputFormat == SmTextureFormat::BGRA, NmPixels::SmMatrix::JFIF,
                           {gray.GetRows(), {}, {}});
        DrawGray(gray.GetRows());
    }
    void operator()(SmFromNV12 part) const {
        if (part == SmFromNV12::Luma) return DrawGray(input[0]);
        // DrawNV12 writes the target's colour order itself, so the input does not pass through
        // Convert.
        DrawNV12(input, targetFormat == SmTextureFormat::BGRA, canvas);
    }
    void operator()(PictureFunction draw) const { draw(Convert().rows, canvas); }
    void operator()(SmTurn turn) const { DrawTurned(Convert().rows, turn, canvas); }
    void operator()(RowChoice choose) const { DrawChosenRows(Convert().rows, choose, canvas); }
    void operator()(KernelFunction draw) const { draw(Convert().rows, kernelSize, canvas); }
    // RunPass does not get here with these.
    void operator()(SmVertexStage) const {}
    void operator()(SmMaskTexel) const {}

    CmConverted Convert() const { return {input[0], inputFormat, targetFormat}; }
    void DrawGray(const SmSource& gray) const {
        DrawScaled(CmConverted(gray, SmTextureFormat::Gray, targetFormat).rows, canvas);
    }

    const TexturePlanes& input;
    SmTextureFormat inputFormat, targetFormat;
    float kernelSize;
    CmCanvas& canvas;
};

bool IsValid(const SmProgram& program, const SmPass& pass, const CmSoftwareTexture& input,
             const CmSoftwareTexture* target) {
    // Marking, having no target and the use Write must come together, as a marking program writes
    // the marks instead of a picture.
    const bool isMarking = std::holds_alternative<SmMaskTexel>(program.kind);
    if (std::holds_alternative<SmVertexStage>(program.kind) ||
        std::holds_alternative<SmFromNV12>(program.kind) != (input.GetFormat() == SmTextureFormat::NV12) ||
        isMarking != (target == nullptr) || isMarking != (pass.use == SmMarking::Write) ||
        (target != nullptr && target->GetFormat() == SmTextureFormat::NV12) ||
        (pass.use != SmMarking::Ignore && pass.marks == nullptr))
        return false;
    // Relies on the checks above: a marking pass has marks by now, and any other has a target.
    // Moving this line up could dereference null.
    const SmTarget size = isMarking ? pass.marks->GetRows() : target->GetPlanesToOverwrite()[0];
    if (pass.use == SmMarking::WhereEqual &&
        (pass.marks->GetRows().width != size.width || pass.marks->GetRows().height != size.height))
        return false;
    if (program.kernelSize == nullptr) return true;
    const float kernelSize = pass.mask.*program.kernelSize;
    // Written so that NaN fails, since each comparison with it is false. The mask has to describe
    // exactly the size that is drawn.
    return kernelSize > 0 && kernelSize <= SmMaskValues::MaximumKernelSize && pass.mask.width == size.width &&
           pass.mask.height == size.height;
}

}  // namespace

// Adding 1 keeps 0 free, which RunPass refuses as an id.
SmProgramId FindSoftwareProgram(std::string_view name) {
    for (std::uint32_t i = 0; i < std::size(Programs); ++i)
        if (Programs[i].name == name) return SmProgramId{i + 1};
    return SmProgramId::None;
}

SmGraphicsStatus RunPass(const SmPass& pass, const CmSoftwareTexture& input, const CmSoftwareTexture* target) {
    const auto number = static_cast<std::uint32_t>(pass.program);
    if (number == 0 || number > std::size(Programs)) return SmGraphicsStatus::InvalidArgument;
    const SmProgram& program = Programs[number - 1];
    if (!IsValid(program, pass, input, target)) return SmGraphicsStatus::InvalidArgument;
    // A size of 0 makes MarkTexels look at the pixel's own texel alone. This is what sets
    // CreateBlurMask1 apart from CreateExtendedBlurMask1.
    const float kernelSize = program.kernelSize != nullptr ? pass.mask.*program.kernelSize : 0;

    if (const auto* texel = std::get_if<SmMaskTexel>(&program.kind)) {
        MarkTexels(CmConverted(input.GetPlanes()[0], input.GetFormat(), SmTextureFormat::BGRA).rows, *texel, kernelSize,
                   pass.marks->GetRows(), pass.mark);
        return SmGraphicsStatus::Ok;
    }
    // With marks in use, the unmarked pixels have to keep their content, so the canvas gets the
    // current planes and not the planes to overwrite.
    const bool drawsAll = pass.use == SmMarking::Ignore;
    CmCanvas canvas((drawsAll ? target->GetPlanesToOverwrite() : target->GetPlanes())[0], GetPixel(target->GetFormat()),
                    drawsAll ? SmTarget() : pass.marks->GetRows(), pass.mark);
    std::visit(SmPainter{input.GetPlanes(), input.GetFormat(), target->GetFormat(), kernelSize, canvas}, program.kind);
    target->SetWritten();
    return SmGraphicsStatus::Ok;
}

// The mesh is drawn in four-byte pixels, hence the check of the target. DrawMeshPixels can refuse
// the mesh itself, and the target is then not set as written.
SmGraphicsStatus RunMesh(const SmMesh& mesh, const CmSoftwareTexture& input, const CmSoftwareTexture& target) {
    if (input.GetFormat() == SmTextureFormat::NV12 || target.GetBytesPerPixel(0) != 4 ||
        !DrawMeshPixels(mesh, CmConverted(input.GetPlanes()[0], input.GetFormat(), target.GetFormat()).rows,
                        target.GetPlanesToOverwrite()[0], SmPixel::Four))
        return SmGraphicsStatus::InvalidArgument;
    target.SetWritten();
    return SmGraphicsStatus::Ok;
}

}  // namespace NmPlatform
