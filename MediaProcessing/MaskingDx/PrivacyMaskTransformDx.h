// Draws an upright surface with a privacy mask over it into an output of the helper's size and format.
//
// The mask becomes a texture with one texel for each cell. From it, every output pixel is marked once for the one pass
// that writes it: a blur, the solid colours or a plain copy. Everything on the device is made by the first Execute that
// needs it.
//
// Threads: as CmDxTransformation. Failures: NmError::CmError. After a failure the output must not be shown, and the
// next Execute builds whatever is missing.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "MediaProcessing/Masking/PrivacyMaskLayout.h"
#include "MediaProcessing/Transformation/DxTransformation.h"

namespace NmMediaProcessing {

class CmPrivacyMaskTransformDx : public CmDxTransformation {
public:
    CmPrivacyMaskTransformDx(std::shared_ptr<CmDxTransformationHelper> helper, CmPrivacyMaskLayout mask,
                             bool skipRemovable);

    // The two arguments may be the same pointer.
    void Execute(const DxSurfacePtr& input, DxSurfacePtr& output) override;
    void ReleaseResources() override;

    // Returns whether any cell is masked, even if its method is skipped.
    bool HasMask() const { return mMask.HasAreas(); }
    // While this is set, the cells of removable methods stay visible.
    void SetSkipRemovable(bool skipRemovable);

private:
    static constexpr std::size_t BlurSlots = 2;

    struct SmPrograms {
        std::array<NmPlatform::SmProgramId, BlurSlots> markBlur, blurRows, blurColumns;
        NmPlatform::SmProgramId markSolid, markUnmasked, drawSolid, drawUnmasked;
    };
    // What depends on the skip flag.
    struct SmMaskTexture {
        NmPlatform::TexturePtr texture;
        std::array<std::uint32_t, BlurSlots> blurLevels{};  // 0 for a slot that is not in use.
        bool hasSolids = false;
    };
    // What also depends on the target size.
    struct SmTargets {
        NmPlatform::SmMaskValues values;
        NmPlatform::CmMarks marks;
        DxSurfacePtr intermediate;  // Holds the picture between the two passes of a blur.
    };

    SmPrograms InitializeShaders() const;
    SmMaskTexture CreateMaskTexture() const;
    SmTargets CreateTextures() const;
    bool AreTargetsCurrent() const;
    void DrawPasses(const NmPlatform::ImTexture& input, NmPlatform::ImTexture& output);

    const CmPrivacyMaskLayout mMask;
    bool mSkipRemovable;
    // Each of these is either complete or absent.
    std::optional<SmPrograms> mPrograms;
    std::optional<SmMaskTexture> mMaskTexture;
    std::optional<SmTargets> mTargets;
};

}  // namespace NmMediaProcessing
