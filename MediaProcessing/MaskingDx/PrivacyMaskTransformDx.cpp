/*
 * Draws a privacy mask on a GPU surface with pixel shaders. The mask becomes a small texture with
 * one texel per grid cell, and from it every pixel of the target is marked once as first blur,
 * second blur, solid or unmasked. Each frame is then drawn in passes that touch only the pixels
 * with a given mark. Programs, mask texture and targets are created on demand and kept between
 * frames. They must be made in that order, because marking needs the programs and the mask
 * texture.
 */
#include "MediaProcessing/MaskingDx/PrivacyMaskTransformDx.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {
namespace {

using Blurry = CmPrivacyMaskGridDefinition::Blurry;
using Solid = CmPrivacyMaskGridDefinition::Solid;
using NmError::CmError;
using NmPlatform::SmMarking;
using NmPlatform::SmProgramId;

// Texels are blue, green, red and alpha. An opaque texel is a solid colour, and one of all zeros is not masked.
using Texel = NmPixels::SmColor;
// In this byte order the first slot is pure red and the second pure green. The alpha of 0 keeps
// them apart from solid colours, and the 255 keeps them apart from free cells.
constexpr Texel BlurTexels[] = {{0, 0, 255, 0}, {0, 255, 0, 0}};

enum SmMark : std::uint8_t { NoMark, FirstBlurMark, SecondBlurMark, SolidMark, UnmaskedMark };
constexpr SmMark BlurMarks[] = {FirstBlurMark, SecondBlurMark};

// The cast is unchecked, so the method must be a blurry one. The callers pass only lists fetched
// by that type.
std::uint32_t GetLevel(const CmPrivacyMaskLayout::MethodPointer& method) {
    return static_cast<const Blurry&>(*method).GetLevel();
}

// The first slot gets the strongest level, so that every method has a slot that is strong enough. The second gets the
// first other level, or 0.
std::array<std::uint32_t, 2> ChooseBlurLevels(const std::vector<CmPrivacyMaskLayout::MethodPointer>& methods) {
    std::uint32_t strongest = 0;
    for (const auto& method : methods) strongest = std::max(strongest, GetLevel(method));
    // Levels 100, 30 and 60 give 100 and 30, and the method with 60 then uses the slot with 100.
    // In the order 100, 60, 30 the slots are 100 and 60, and the method with 30 gets 60. A method
    // may be blurred more than it asks for, but not less. Without methods both levels are 0, which
    // means that no blur is drawn.
    for (const auto& method : methods)
        if (GetLevel(method) != 0 && GetLevel(method) != strongest) return {strongest, GetLevel(method)};
    return {strongest, 0};
}

// Level 100 is a quarter of the shorter side. The integer part is made odd, and a fraction is kept.
float GetKernelSize(std::uint32_t level, std::uint32_t width, std::uint32_t height) {
    // Dividing last keeps whole results exact. Otherwise 126 can become 125.99999, which is taken for odd.
    const float size = 0.25f * static_cast<float>(std::min(width, height) * level) / 100;
    // With a shorter side of 61, level 100 gives 15.25, which stays, and level 30 gives 4.575,
    // which becomes 5.575. Level 0 gives 1.
    return static_cast<std::uint32_t>(size) % 2 == 0 ? size + 1 : size;
}

}  // namespace

CmPrivacyMaskTransformDx::CmPrivacyMaskTransformDx(std::shared_ptr<CmDxTransformationHelper> helper,
                                                   CmPrivacyMaskLayout mask, bool skipRemovable)
    : CmDxTransformation(std::move(helper)), mMask(std::move(mask)), mSkipRemovable(skipRemovable) {}

// The mask and the setting are kept, so the next Execute can build everything again.
void CmPrivacyMaskTransformDx::ReleaseResources() {
    mPrograms.reset();
    mMaskTexture.reset();
    mTargets.reset();
}

void CmPrivacyMaskTransformDx::SetSkipRemovable(bool skipRemovable) {
    // Setting the same value again keeps the resources. After a real change the mask texture has
    // other texels, and the marks and kernel sizes derived from it are outdated too. The programs
    // do not depend on the mask and stay.
    if (std::exchange(mSkipRemovable, skipRemovable) == skipRemovable) return;
    mMaskTexture.reset();
    mTargets.reset();
}

void CmPrivacyMaskTransformDx::Execute(const DxSurfacePtr& input, DxSurfacePtr& output) {
    // The grid is laid over the surface as it is stored, so on a turned picture the wrong places
    // would be covered.
    if (input->GetOrientation() != SmImageOrientation())
        NM_THROW(CmError, "Can not apply privacy masking on an image that has a different orientation.");
    if (!mPrograms) mPrograms = InitializeShaders();
    if (!mMaskTexture) mMaskTexture = CreateMaskTexture();
    // The work goes to a local pointer, and output is replaced only at the end. If a step throws,
    // the caller still has the surface it passed in.
    DxSurfacePtr target = output;
    // Input and output may be the same surface. A new one is needed then, because the passes read
    // the input while they write the target.
    if (target == input || GetHelper().NeedsNewSurface(target)) GetHelper().CreateSurface(target);
    // This comes after the mask texture, whose blur levels decide the kernel sizes and whether an
    // intermediate surface is needed.
    if (!AreTargetsCurrent()) mTargets = CreateTextures();

    NmPlatform::TexturePtr inputTexture, targetTexture;
    try {
        inputTexture = input->GetTexture();
        targetTexture = target->GetTexture();
        if (!inputTexture || !targetTexture) NM_THROW(CmError, "The surface has no texture");
    } catch (const CmError& error) {
        NM_THROW(CmError, "Failed to create views", error);
    }
    DrawPasses(*inputTexture, *targetTexture);
    target->CopyAttributes(*input);
    output = std::move(target);
}

CmPrivacyMaskTransformDx::SmPrograms CmPrivacyMaskTransformDx::InitializeShaders() const {
    // The first shader that fails to load ends the whole initialization. The member is then not
    // assigned, and the next Execute tries again.
    const auto load = [this](std::string_view name) {
        SmProgramId program;
        throw_if_fail(LoadPixelShader(name, program));
        return program;
    };
    try {
        return {.markBlur = {load("CreateBlurMask1"), load("CreateBlurMask2")},
                .blurRows = {load("ApplyHorizontalBlurMask1"), load("ApplyHorizontalBlurMask2")},
                .blurColumns = {load("ApplyVerticalBlurMask1"), load("ApplyVerticalBlurMask2")},
                .markSolid = load("CreateSolidMask"),
                .markUnmasked = load("CreateNonMask"),
                .drawSolid = load("ApplySolidMask"),
                .drawUnmasked = load("ApplyNonMask")};
    } catch (const CmError& error) {
        NM_THROW(CmError, "Failed to create shader", error);
    }
}

CmPrivacyMaskTransformDx::SmMaskTexture CmPrivacyMaskTransformDx::CreateMaskTexture() const {
    SmMaskTexture result;
    // Entries start as all zeros, which means not masked. Selector 0, lifted methods and blurs of
    // level 0 are not filled in and so leave their cells visible.
    std::array<Texel, 256> texelBySelector{};
    for (const auto& method : mMask.GetMethods(Solid::Type, mSkipRemovable)) {
        const auto& solid = static_cast<const Solid&>(*method);
        // The alpha of 255 makes even solid black differ from a free cell.
        texelBySelector[solid.GetSelector()] = {solid.GetBlue(), solid.GetGreen(), solid.GetRed(), 255};
        result.hasSolids = true;
    }
    const auto blurs = mMask.GetMethods(Blurry::Type, mSkipRemovable);
    result.blurLevels = ChooseBlurLevels(blurs);
    // The second slot is taken whenever it is strong enough. With levels 100 and 30, a method with
    // 30 goes there and one with 60 goes to the first. If the second level is 0, no method that
    // gets here fits it, and the first slot serves them all.
    for (const auto& method : blurs)
        if (GetLevel(method) != 0)
            texelBySelector[method->GetSelector()] = BlurTexels[GetLevel(method) <= result.blurLevels[1] ? 1 : 0];

    // A grid without cells becomes one texel that is not masked.
    const auto [columns, rows] = mMask.GetSize();
    const auto width = static_cast<std::uint32_t>(std::max<std::uint64_t>(columns, 1));
    const auto height = static_cast<std::uint32_t>(std::max<std::uint64_t>(rows, 1));
    // The texels start as zeros. If the grid has no cells, the loops below do nothing and the
    // single texel stays unmasked.
    std::vector<Texel> texels(std::size_t{width} * height);
    for (std::uint64_t row = 0; row < rows; ++row)
        for (std::uint64_t column = 0; column < columns; ++column)
            texels[row * columns + column] = texelBySelector[mMask.GetGrid().GetCell(row, column)];
    const NmPlatform::TextureContent content{NmPixels::SmSource{reinterpret_cast<const std::uint8_t*>(texels.data()),
                                                                static_cast<std::ptrdiff_t>(width * sizeof(Texel)),
                                                                width, height}};
    throw_if_fail(GetDevice().CreateTexture({width, height, SmTextureFormat::BGRA, SmTextureKind::ShaderResource},
                                            &content, result.texture));
    return result;
}

bool CmPrivacyMaskTransformDx::AreTargetsCurrent() const {
    const CmDxTransformationHelper& helper = GetHelper();
    // The marks are as large as the target, so a new size makes them useless. The intermediate
    // surface exists only if something is blurred, hence the check before asking about it.
    return mTargets && mTargets->values.width == helper.GetTargetWidth() &&
           mTargets->values.height == helper.GetTargetHeight() &&
           !(mTargets->intermediate && helper.NeedsNewSurface(mTargets->intermediate));
}

CmPrivacyMaskTransformDx::SmTargets CmPrivacyMaskTransformDx::CreateTextures() const {
    const std::uint32_t width = GetHelper().GetTargetWidth(), height = GetHelper().GetTargetHeight();
    const auto& levels = mMaskTexture->blurLevels;
    // Both kernel sizes are computed even for an unused slot. Its size of 1 has no effect, since
    // its passes are skipped.
    SmTargets targets{{width, height, GetKernelSize(levels[0], width, height), GetKernelSize(levels[1], width, height)},
                      NmPlatform::CmMarks(width, height),
                      nullptr};
    try {
        // The first slot holds the strongest level, so a 0 there means that neither slot is used.
        if (levels[0] != 0) GetHelper().CreateSurface(targets.intermediate);
    } catch (const CmError& error) {
        NM_THROW(CmError, "Failed to create DxSurface", error);
    }

    // Every texel is of exactly one kind, so the passes can share one set of marks.
    const auto mark = [&](SmProgramId program, SmMark value) {
        // The draw has no output texture. It writes only the given mark, at the pixels the program
        // selects from the mask texture.
        throw_if_fail(GetDevice().Draw(
            {program, mMaskTexture->texture.get(), nullptr, targets.values, &targets.marks, value, SmMarking::Write}));
    };
    for (std::size_t slot = 0; slot < BlurSlots; ++slot)
        if (levels[slot] != 0) mark(mPrograms->markBlur[slot], BlurMarks[slot]);
    if (mMaskTexture->hasSolids) mark(mPrograms->markSolid, SolidMark);
    // Free pixels get a mark of their own, so that the last pass can copy just them.
    mark(mPrograms->markUnmasked, UnmaskedMark);
    return targets;
}

void CmPrivacyMaskTransformDx::DrawPasses(const NmPlatform::ImTexture& input, NmPlatform::ImTexture& output) {
    // Draws only where the stored mark equals the given one, and leaves the marks as they are.
    // That is why they can serve many frames.
    const auto drawMarked = [&](SmProgramId program, const NmPlatform::ImTexture& source, SmMark value) {
        throw_if_fail(GetDevice().Draw(
            {program, &source, &output, mTargets->values, &mTargets->marks, value, SmMarking::WhereEqual}));
    };
    // Both slots share one intermediate surface. The second pass of a slot must therefore be drawn
    // before the next slot overwrites the surface.
    for (std::size_t slot = 0; slot < BlurSlots; ++slot) {
        if (mMaskTexture->blurLevels[slot] == 0) continue;
        // The first pass covers everything, because the second reads above and below the cells.
        const NmPlatform::TexturePtr intermediate = mTargets->intermediate->GetTexture();
        // The source is the input and not the output, so a blur does not pick up colours of cells
        // that are already masked.
        throw_if_fail(GetDevice().Draw({mPrograms->blurRows[slot], &input, intermediate.get(), mTargets->values}));
        drawMarked(mPrograms->blurColumns[slot], *intermediate, BlurMarks[slot]);
    }
    // The colours come from the mask texture itself, so the picture is not read for solid cells.
    if (mMaskTexture->hasSolids) drawMarked(mPrograms->drawSolid, *mMaskTexture->texture, SolidMark);
    // The target may be a new surface or hold an older picture, so the visible part has to be
    // copied as well. With this pass the marked kinds together cover the whole target.
    drawMarked(mPrograms->drawUnmasked, input, UnmaskedMark);
}

}  // namespace NmMediaProcessing
