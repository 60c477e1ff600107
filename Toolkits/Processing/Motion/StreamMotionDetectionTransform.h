// The stages "stream_motion_detection" and "stream_motion_overlay", which look for motion in live coded video.
//
// The first delivers each item with the state of the motion as properties. The second delivers each examined picture,
// with the changed pixels tinted green and its own privacy mask drawn. Only the second asks its source for masks: a
// server may withhold or mask what it would otherwise send in the clear together with a mask. Every update of their
// settings restarts the detection, but keeps the state of the motion until the first comparison. In playback neither
// changes the items.
//
// The first often runs on the thread that feeds a recorder. On a machine that is too slow, the source would drop what
// waits for too long. So a stage that has fallen behind its source examines only key frames until it has caught up.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "MediaProcessing/StreamMotionDetection/StreamMotionDetection.h"
#include "Primitives/Thread/Deadline.h"
#include "Toolkits/Framework/Properties/ItemNotes.h"
#include "Toolkits/Processing/Stage/StandAloneAPM.h"
#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

namespace NmToolkit {

struct SmMotionState {
    bool hasMotion = false;
    double level = 0.0;
};

// Keeps an SmMotionState up to date. Clones write to the same one. The delays must be 0.
class CmMotionChecker : public NmMediaProcessing::CmBaseMotionCheck {
public:
    using ImSource = NmMediaProcessing::ImMotionSourceInformation;

    explicit CmMotionChecker(SmMotionState& state) : mMotion(state) {}

    void CheckMotionLevel(double level, const ImSource& source) override {
        mMotion.level = level;
        CmBaseMotionCheck::CheckMotionLevel(level, source);
        // The motion may have been found by an earlier check, so this one would not report its end.
        if (level < GetOffLevel()) mMotion.hasMotion = false;
    }
    void Reset() override {
        CmBaseMotionCheck::Reset();
        mMotion = {};
    }
    std::unique_ptr<ImMotionCheck> Clone() const override { return std::make_unique<CmMotionChecker>(*this); }

private:
    void OnMotionStarted(double, const ImSource&) override { mMotion.hasMotion = true; }
    void OnMotionEnded(double, const ImSource&) override {}

    SmMotionState& mMotion;
};

class CmStreamMotionDetectionTransform : public CmZKRSourceToolkit {
public:
    enum class SmMode { Detection, Overlay };

    CmStreamMotionDetectionTransform(const SmStageDefinition& definition, SmMode mode)
        : CmZKRSourceToolkit(definition), mMode(mode) {}

private:
    CmPropertyNames PrepareConnect(const CmPropertyNames& requested) override;
    CmCommit ReadSettings() override;
    std::optional<std::string> FindMaskingValue(const std::string& setting, const std::string& value) override;
    void ChooseProperties(const CmPropertyNames& kept) override;
    void ReplaceHeldMasks(const ImProperty& mask) override {
        // An update may come while only the stages inside are connected.
        if (mDetection) mDetection->ReplaceMasks(GetDrawableMask(AsPrivacyMaskProperty(&mask)));
    }
    void SetMaskDrawnLater(const CmSharedMaskGrid& mask) override {
        if (mDetection && mMode == SmMode::Overlay) mDetection->SetMaskDrawnLater(mask);
        CmZKRSourceToolkit::SetMaskDrawnLater(mask);
    }
    bool DrawsMasks() const override { return mAppliesMasks; }
    void ResetLive() override {
        mCaughtUp.reset();
        SetBehind(false);
    }
    std::uint32_t Pull(CmDataPtr& item, CmLiveTimeout& timeout) override;

    // Compares how much the clock and the times of the items have advanced since the source last made the stage wait.
    void FollowLag(std::int64_t time);
    void SetBehind(bool isBehind);
    void Examine(const ImData& packet);
    NmMediaProcessing::SmStreamMotionDetectionParameters ReadParameters();
    void AddMotionProperties(CmPropertySet& properties) const;
    CmDataPtr Annotate(CmDataPtr item);
    // Returns null if the item led to no comparison of pictures.
    CmDataPtr MakeOverlay(CmDataPtr item);
    // Draws the result of a comparison. Returns false if there was none, or if the picture must not be shown.
    bool DrawMotion(const std::shared_ptr<const ImData>& item, const ImData& packet,
                    NmMediaProcessing::CmImage& picture);
    // Returns false if the changes would show the outlines of what an earlier mask has hidden.
    bool MayShowChanges(bool wereCompared);

    const SmMode mMode;
    bool mEnabled = true;
    bool mBlendsAlpha = false;
    bool mForcesColor = true;
    bool mAppliesMasks = false;       // Only the overlay does.
    CmPropertyNames mKeptProperties;  // Those that travel from the input to the output.

    SmMotionState mMotion;
    CmMotionChecker mCheck{mMotion};  // Holds the levels. Only the detection's copy of it is fed.
    std::unique_ptr<NmMediaProcessing::CmStreamMotionDetection> mDetection;
    NmMediaProcessing::SmPictureOrigin mExamined;
    CmStandAloneAPM mApplier;

    struct SmMoment {
        NmThread::CmDeadline clock;
        std::int64_t time;
    };
    std::optional<SmMoment> mCaughtUp;  // When the stage was last level with its source, and the time of that item.
    bool mIsBehind = false;
    bool mHasSkipped = false;  // Pictures since the last one that was examined.
};

}  // namespace NmToolkit
