/*
 * Looks for motion in live coded video and either adds the result to each item as properties or
 * replaces the item with a tinted picture. ReadSettings builds a new detection, and the commit
 * that it returns installs it. Pull then fetches items and hands them to Annotate or MakeOverlay,
 * depending on the mode. The detection writes into mMotion through its copy of the check, and
 * AddMotionProperties reads the state from there. Only Annotate follows the lag, which decides
 * whether Examine skips packets. In the overlay, mask and properties come from the origin of the
 * picture, not from the item just pulled.
 */
#include "Toolkits/Processing/Motion/StreamMotionDetectionTransform.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <locale>
#include <sstream>
#include <string>
#include <utility>

#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Overlays/AlphaBlendOverlay.h"
#include "MediaProcessing/Image/Overlays/SemitransparentMaskOverlay.h"
#include "Primitives/Thread/DebugLine.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Data/ImageData.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;
using namespace PropertyKeys;
using NmThread::CmDeadline;

// In milliseconds.
constexpr std::int64_t LongestLag = 3000;
constexpr std::int64_t ShortestWait = 5;        // A shorter one may be the scheduler's.
constexpr std::int64_t LargestStepBack = 1000;  // After a larger one, the camera's clock was set.

// A name that is not listed goes to ReportUnknown, and if that returns, Automatic applies. The
// name auto_select_from_input gives the same result without a report.
SmDetectionResolution ReadResolution(CmStageSettings& settings) {
    const std::string name = settings.GetStringValue("detection_resolution", "");
    if (name == "res_1_1") return SmDetectionResolution::Full;
    if (name == "res_1_2") return SmDetectionResolution::Half;
    if (name == "res_1_4") return SmDetectionResolution::Quarter;
    if (name == "res_1_8") return SmDetectionResolution::Eighth;
    if (name != "auto_select_from_input") settings.ReportUnknown("detection_resolution", name);
    return SmDetectionResolution::Automatic;
}

SmDetectionScope ReadScope(CmStageSettings& settings) {
    const std::string name = settings.GetStringValue("detection_scope", "");
    if (name == "all_frames") return SmDetectionScope::AllFrames;
    if (name == "reference_frames_only") return SmDetectionScope::ReferenceFramesOnly;
    if (name == "key_frames_only") return SmDetectionScope::KeyFramesOnly;
    if (name == "low_delay") return SmDetectionScope::LowDelay;
    if (name != "auto_select_from_interval") settings.ReportUnknown("detection_scope", name);
    return SmDetectionScope::Automatic;
}

// Each masked cell of the grid becomes a region.
CmRegionMotionDetection MakeRegions(const CmPrivacyMaskGridDefinition& grid, double noiseSensitivity) {
    CmRegionMotionDetection regions;
    // GetSize gives the columns first, while IsCellMasked takes the row first.
    const auto [columns, rows] = grid.GetSize();
    for (std::uint64_t column = 0; column < columns; ++column) {
        for (std::uint64_t row = 0; row < rows; ++row) {
            if (!grid.IsCellMasked(row, column)) continue;
            CmSimpleImageRegion region;
            // The edges are fractions of the picture, so the regions fit any size. With 4 columns,
            // column 1 spans 1/4 to 2/4 and meets column 2 without a gap.
            region.SetLeft({column, columns});
            region.SetRight({column + 1, columns});
            region.SetTop({row, rows});
            region.SetBottom({row + 1, rows});
            regions.AddDetector(CmSimpleRegionDetector(region, noiseSensitivity));
        }
    }
    return regions;
}

}  // namespace

CmPropertyNames CmStreamMotionDetectionTransform::PrepareConnect(const CmPropertyNames& requested) {
    if (mMode == SmMode::Detection) return {};
    // While the stage is connected the choice stands, so a later call cannot change in midstream
    // whether masks are drawn.
    if (!IsConnected()) mAppliesMasks = !Settings().LiftsMasks("apply_privacy_mask", "false");
    if (!mAppliesMasks || requested.contains(PrivacyMask)) return {};
    return {PrivacyMask};
}

SmStreamMotionDetectionParameters CmStreamMotionDetectionTransform::ReadParameters() {
    SmStreamMotionDetectionParameters parameters;
    parameters.forceLowDelayDecoding = Settings().IsExactlyTrue("force_low_delay_decoding", true);
    parameters.detectionResolution = ReadResolution(Settings());
    parameters.detectionScope = ReadScope(Settings());
    parameters.minimumInterval =
        NmTimeStamp::CmTimeSpan::FromMilliseconds(Settings().GetMilliseconds("span_minimum_interval", 250));
    parameters.automaticRegionSensitivity = Settings().GetBoolValue("automatic_sensitivity", false);
    if (mMode == SmMode::Overlay) {
        parameters.provideFullColorImage = Settings().IsExactlyTrue("provide_full_color_image", true);
    } else {
        const std::string grid = Settings().GetStringValue("motion_level_grid", "");
        std::istringstream size(grid);
        // The classic locale keeps the parsing independent of the global one, which might group
        // digits. Any single character separates the sides, so 16x12 gives a width of 16 and a
        // height of 12.
        size.imbue(std::locale::classic());
        char separator;
        if (!(size >> parameters.levelGridWidth >> separator >> parameters.levelGridHeight))
            Settings().ReportUnknown("motion_level_grid", grid);
        // A grid is allocated for every comparison. A negative number is read as a huge one.
        constexpr std::uint64_t largestGridSide = 4096;
        if (parameters.levelGridWidth > largestGridSide || parameters.levelGridHeight > largestGridSide)
            NM_THROW(NmError::CmIntegrityError, "The motion level grid is too large",
                     NmError::CmIntegrityErrorCode::OutOfRange);
    }
    return parameters;
}

void CmStreamMotionDetectionTransform::ChooseProperties(const CmPropertyNames& kept) {
    // MakeOverlay copies only these from the item that a picture came from.
    mKeptProperties = kept;
    // The stage sets these itself, or they do not hold for the pictures that it examines.
    for (const char* name : {NextBeginTime, NextEndTime, PreviousBeginTime, PreviousEndTime, HasMotion, MotionLevel,
                             Transcoded, DecoderImplementation})
        mKeptProperties.erase(name);
    // A mask that has been drawn must not be drawn again, perhaps after a crop.
    if (mAppliesMasks) mKeptProperties.erase(PrivacyMask);
}

// Settings are read into locals, and only the returned commit changes the stage. If one of them
// throws, the running detection and the levels in mCheck stay as they were.
CmCommit CmStreamMotionDetectionTransform::ReadSettings() {
    const bool enabled =
        mMode == SmMode::Overlay ? Settings().IsOn("enable", true) : Settings().IsExactlyTrue("enable", true);
    const bool blendsAlpha = Settings().GetBoolValue("alpha_blend_overlay", false);
    const bool forcesColor = Settings().GetBoolValue("force_color_overlay", true);
    // The copy refers to the same mMotion but has its own levels, so trying new ones does not
    // touch mCheck.
    CmMotionChecker check(mCheck);
    try {
        const double onLevel = Settings().GetDoubleValue("on_level", 0.1);
        // The off level is held at or below the on level: 0.3 and 0.5 become 0.3 and 0.3.
        check.SetOnAndOffLevel(onLevel, std::min(onLevel, Settings().GetDoubleValue("off_level", 0.1)));
    } catch (const NmError::CmError&) {  // The check keeps the levels that it has, if any.
        // Tests the values as configured, before the limit above. The negated condition also
        // catches a value that is not a number, since that fails both comparisons.
        for (const char* name : {"on_level", "off_level"})
            if (const double level = Settings().GetDoubleValue(name, 0.1); !(level >= 0 && level <= 1))
                Settings().ReportUnknown(name, Settings().GetStringValue(name, ""));
    }
    CmRegionMotionDetection regions =
        MakeRegions(PrivacyMaskFromString(Settings().GetStringValue("region_grid", "1x1;1")),
                    Settings().GetDoubleValue("noise_sensitivity", 0.9));
    regions.AddMotionCheck(check);

    // A detection resets its checks when it is destroyed. They are added last, so that a refused setting does not.
    auto detection = std::make_unique<CmStreamMotionDetection>();
    detection->SetParameters(ReadParameters());
    // The callback holds a bare pointer to the stage, so the detection must not outlive it.
    detection->SetInterruption([this] { return IsBreakPending(); });
    return [=, this, detection = std::move(detection)]() mutable {
        // Saved before the old detection is destroyed, because that resets its checks and with
        // them mMotion. The state carries over only if the stage is connected and was enabled
        // before the update as well as after it. Otherwise it starts without motion.
        const SmMotionState motion = IsConnected() && mEnabled && enabled ? mMotion : SmMotionState();
        mEnabled = enabled;
        mBlendsAlpha = blendsAlpha;
        mForcesColor = forcesColor;
        // mCheck remembers the accepted levels for the next update, which falls back on them if
        // its own are refused.
        if (check.GetOnLevel() != check.UnsetLevel) mCheck.SetOnAndOffLevel(check.GetOnLevel(), check.GetOffLevel());
        detection->AddRegionDetection(regions);
        mDetection = std::move(detection);
        mMotion = motion;  // An update must not look like the end of the motion.
        // The new detection has no earlier picture to compare with. An empty origin makes
        // MayShowChanges refuse changes as long as masks are applied.
        mExamined = {};
    };
}

std::optional<std::string> CmStreamMotionDetectionTransform::FindMaskingValue(const std::string& setting,
                                                                              const std::string& value) {
    const bool isSwitch = setting == "enable" || setting == "apply_privacy_mask";
    // For the two switches of the overlay, anything but "false" gives "true", so "yes" becomes
    // "true". The value "false", other settings and the detection mode give nothing.
    if (mMode == SmMode::Overlay && isSwitch && value != "false") return "true";
    return std::nullopt;
}

std::uint32_t CmStreamMotionDetectionTransform::Pull(CmDataPtr& item, CmLiveTimeout& timeout) {
    // A disabled stage hands items on unexamined, so neither the lag nor the motion is followed.
    if (!mEnabled) return PullFromSource(item, timeout.ForNextRequest());
    return Repeat(timeout, [&]() -> std::optional<std::uint32_t> {
        // An overloaded machine interrupts any call for long, so a stage that is behind first asks for what is there. A
        // stage inside that skips pictures needs a timeout for that.
        std::uint32_t status = mIsBehind ? PullFromSource(item, timeout.IsZero() ? 0 : 1) : StatusNone;
        // Reached at once if the stage is not behind, or else after the short request found
        // nothing. The duration of the next request shows whether an item was already there: an
        // answer after 2 ms counts as waiting data, one after 5 ms as a sign that the stage is
        // level with its source.
        if (status == StatusNone) {
            const CmDeadline asked = CmDeadline::After({});
            status = PullFromSource(item, timeout.ForNextRequest());
            if (status == StatusNone || mIsBehind || (CmDeadline::After({}) - asked).GetMilliseconds() >= ShortestWait)
                ResetLive();  // Nothing was waiting, so the stage has caught up.
        }
        if (status != StatusSuccess) return status;
        const SmItemKind kind = GetKind(*item);
        if (kind == SmItemKind::OutOfBand) return StatusSuccess;
        if (kind == SmItemKind::Other) return StatusNone;
        item = mMode == SmMode::Detection ? Annotate(std::move(item)) : MakeOverlay(std::move(item));
        // MakeOverlay returns null if the item gave no picture to show. The empty optional then
        // lets Repeat go on with the next item instead of ending the call.
        return item ? std::optional(StatusSuccess) : std::nullopt;
    });
}

// The lag is what the clock has gained on the items since mCaughtUp. If the stage was level at
// item time 10000 and the item of 12000 comes 5500 ms later, the lag is 5500 - 2000 = 3500, which
// exceeds LongestLag. Once behind, the stage stays so until the lag is down to 0, so that it does
// not switch to and fro around the limit.
void CmStreamMotionDetectionTransform::FollowLag(std::int64_t time) {
    const CmDeadline now = CmDeadline::After({});
    // Remains -1 without a reference or after a large step back, so that this item becomes the new
    // reference. Items that advance faster than the clock have the same effect.
    std::int64_t lag = -1;
    if (mCaughtUp && time >= mCaughtUp->time - LargestStepBack)
        lag = (now - mCaughtUp->clock).GetMilliseconds() - (time - mCaughtUp->time);
    if (lag < 0) mCaughtUp = {now, time};
    SetBehind(lag >= LongestLag || (mIsBehind && lag > 0));
}

void CmStreamMotionDetectionTransform::SetBehind(bool isBehind) {
    // Pull resets the state often, so a line is written only when it changes.
    if (std::exchange(mIsBehind, isBehind) == isBehind) return;
    NmThread::WriteDebugLine(isBehind ? "Motion detection: the machine is too slow, so only key frames are examined"
                                      : "Motion detection: all pictures are examined again");
}

void CmStreamMotionDetectionTransform::Examine(const ImData& packet) {
    CmGenericByteData bytes = ViewPacket(packet);
    const CmRawVideoByteDataAccess video(bytes, /*lenient=*/false, nullptr);
    // Data that is not valid video does not count as dependent, so it reaches the detection even
    // while the stage is behind.
    const bool dependsOnOthers = video.IsValid() && !video.IsKeyFrame();
    if (dependsOnOthers && mIsBehind) {
        mHasSkipped = true;
        return;
    }
    // Not every camera sends another key frame, so the detection goes on as after a loss.
    if (dependsOnOthers && mHasSkipped) {
        const auto notes = std::make_shared<SmPacketNotes>();
        notes->followsLoss = true;
        bytes.SetNotes(notes);
    }
    // Cleared before the check, which may throw, so that only the first dependent packet after a
    // gap is marked as following a loss.
    if (video.IsValid()) mHasSkipped = false;
    mDetection->CheckMotionLevel(bytes);
}

void CmStreamMotionDetectionTransform::AddMotionProperties(CmPropertySet& properties) const {
    // A recorder that waits for motion must not take video that cannot be decoded for still.
    if (mDetection->IsBlind() && !mMotion.hasMotion) return;
    if (Delivers(HasMotion)) properties.SetProperty(HasMotion, new CmBooleanProperty(mMotion.hasMotion));
    if (Delivers(MotionLevel)) properties.SetProperty(MotionLevel, new CmDoubleProperty(mMotion.level));
}

CmDataPtr CmStreamMotionDetectionTransform::Annotate(CmDataPtr item) {
    // Has to come before Examine, which skips packets according to mIsBehind.
    FollowLag(item->GetBeginTimeStamp());
    try {
        // A packet that fails ends the loop, so the later packets of the item are not examined.
        for (const ImData* packet : GetPackets(*item)) Examine(*packet);
    } catch (const NmError::CmError&) {  // The item is delivered with the last known state.
    }
    std::unique_ptr<CmMotionLevelGrid> grid;
    mDetection->PopMotionLevelGrid(grid);
    return AddProperties(std::move(item), [&](CmPropertySet& properties) {
        AddMotionProperties(properties);
        try {
            if (grid)
                properties.SetProperty(MotionLevelGrid, new CmByteArrayProperty(grid->Serialize(/*compress=*/false)));
        } catch (const NmError::CmError& error) {
            throw CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>(error.GetMessage());
        }
    });
}

bool CmStreamMotionDetectionTransform::DrawMotion(const std::shared_ptr<const ImData>& item, const ImData& packet,
                                                  CmImage& picture) {
    constexpr std::uint8_t red = 100, green = 255, blue = 100, opacity = 191;
    CmGenericByteData bytes = ViewPacket(packet);
    // The picture that the detection returns may stem from an earlier packet. MakeOverlay gets
    // these notes back with the picture's origin and takes the properties from them.
    bytes.SetNotes(std::make_shared<SmItemNotes>(item, packet));
    CmImage changes;
    try {
        mDetection->CheckMotionLevelWithOverlay(changes, bytes, mBlendsAlpha ? ColorMotionMask | AlphaMotionMask : 0);
    } catch (const NmError::CmError&) {  // The packet counts as one without a picture.
    }
    // Called for failed packets too, because it also moves mExamined on.
    if (!MayShowChanges(changes.IsValid())) return false;
    try {
        if (!mDetection->GetLastImage(picture).IsValid()) return false;
        // A gray picture has no color planes that could take the tint.
        if (mForcesColor && picture.GetColorFormat() == SmColorFormat::Gray)
            CmImageColorFormatConvert(SmColorFormat::YCbCr444_Planar, 0).Execute(picture);
        if (mBlendsAlpha)
            CmAlphaBlendOverlay(changes, SmOverlayPlacement(ScaleWithImage | IgnorePixelAspectRatio)).Execute(picture);
        else
            CmSemitransparentMaskOverlay(changes, red, green, blue, opacity).Execute(picture);
    } catch (const NmError::CmError&) {
        return false;
    }
    return true;
}

// Changes are the difference between two pictures, so they can outline what only the earlier mask
// hid. If that mask hid the left half and the current one hides the left quarter, changes in the
// second quarter would stay visible, and the result is false. An earlier mask that is empty or
// covered by the current one does no harm, since the current one is drawn over the tint
// afterwards.
bool CmStreamMotionDetectionTransform::MayShowChanges(bool wereCompared) {
    const SmPictureOrigin previous = std::exchange(mExamined, mDetection->GetExaminedPicture());
    if (!wereCompared || !mAppliesMasks) return wereCompared;
    const CmSharedMaskGrid& mask = mExamined.mask;
    return previous.notes && (!previous.mask || previous.mask->IsEmpty(/*excludeRemovable=*/false) ||
                              (mask && mask->Covers(*previous.mask)));
}

CmDataPtr CmStreamMotionDetectionTransform::MakeOverlay(CmDataPtr data) {
    const std::shared_ptr<const ImData> item = std::move(data);
    CmImage picture;
    SmPictureOrigin origin;
    // If several packets give a picture, the last one wins. Picture and origin are set together,
    // so that the mask and the properties below belong to that picture.
    for (const ImData* packet : GetPackets(*item)) {
        CmImage drawn;
        if (!DrawMotion(item, *packet, drawn)) continue;
        picture = drawn;
        origin = mDetection->GetOriginOfLastImage();
    }
    // If nothing was drawn, the origin is still empty and the cast gives null.
    const auto* const notes = dynamic_cast<const SmItemNotes*>(origin.notes.get());
    if (notes == nullptr) return nullptr;
    // Drawn after the tint, so that the mask covers that as well.
    if (mAppliesMasks) {
        mApplier.SetMask(origin.mask);
        mApplier.Apply(picture);
    }

    CmPropertySet properties;
    CloneProperties(*notes, mKeptProperties, properties);
    // ChooseProperties has removed these from the copied ones, so the values set here describe the
    // new picture.
    if (Delivers(Transcoded)) properties.SetProperty(Transcoded, new CmBooleanProperty(true));
    if (Delivers(DecoderImplementation))
        properties.SetProperty(DecoderImplementation,
                               new CmStringProperty(GetDecoderImplementationName(mDetection->GetUsedImplementation())));
    AddMotionProperties(properties);
    return std::make_unique<CmImageData>(picture, std::move(properties));
}

}  // namespace NmToolkit
