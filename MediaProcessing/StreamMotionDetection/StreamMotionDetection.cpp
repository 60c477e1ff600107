/*
 * Turns coded packets into motion results. CheckMotionLevel decides whether a packet is worth
 * decoding and feeds it to the luminance decoder, which hands its pictures to OnImage during that
 * call. OnImage drops pictures that come too soon and passes the others to Examine, which compares
 * them with the previous one for the regions, the grids and the overlay. After a reset, a decoding
 * error or a skipped key frame, other frames are ignored until a key frame is decoded. Full-colour
 * pictures come from a second decoder, or on demand from the last key frame.
 */
#include "MediaProcessing/StreamMotionDetection/StreamMotionDetection.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/Operations/ImageCrop.h"
#include "MediaProcessing/MotionDetection/DetectorHelpers.h"
#include "MediaProcessing/MotionDetection/MotionSensitivityThreshold.h"
#include "MediaProcessing/StreamAnalyzer/ParameterSets.h"
#include "MediaProcessing/StreamAnalyzer/StreamAnalyzer.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {
namespace {

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

// The longest minimum intervals for which the automatic scope decodes all frames, and all reference frames.
constexpr CmTimeSpan LongestForAllFrames = CmTimeSpan::FromMilliseconds(200);
constexpr CmTimeSpan LongestForReferenceFrames = CmTimeSpan::FromMilliseconds(700);
// If a picture is earlier than the previous one by more than this, the camera's clock was set.
constexpr CmTimeSpan LargestStepBack = CmTimeSpan::FromMilliseconds(-1000);
// Some cameras send no further key frames. What has changed for longer than this is more often light than drift.
constexpr CmTimeSpan LongestDrift = CmTimeSpan::FromMilliseconds(10'000);
// Drift changes few pixels by more than this at once.
constexpr std::uint32_t LargestDrift = 100 * NmPixels::DifferencePerLevel;
constexpr std::uint64_t SmallestReducedSide = 50;

// In the automatic scope, an interval of 200 ms still gives all frames, the default of 250 ms
// gives reference pictures, and 701 ms or a negative interval gives key pictures.
SmFrameSelection SelectFrames(SmDetectionScope scope, CmTimeSpan interval) {
    const bool isReverse = interval.GetTicks() < 0;
    if (scope == SmDetectionScope::Automatic) {
        if (isReverse || interval > LongestForReferenceFrames) return SmFrameSelection::KeyPictures;
        return interval > LongestForAllFrames ? SmFrameSelection::ReferencePictures : SmFrameSelection::All;
    }
    if (scope == SmDetectionScope::KeyFramesOnly) return SmFrameSelection::KeyPictures;
    if (isReverse && scope != SmDetectionScope::LowDelay)
        NM_THROW(CmIntegrityError, "Reverse motion detection can only be performed in key frame only scope",
                 CmIntegrityErrorCode::InvalidInput);
    return scope == SmDetectionScope::ReferenceFramesOnly ? SmFrameSelection::ReferencePictures : SmFrameSelection::All;
}

// The result is used as it is for full-colour pictures. SetParameters derives the configuration of
// the luminance decoder from it.
SmVideoDecoderConfiguration MakeFullColorConfiguration(const SmStreamMotionDetectionParameters& parameters) {
    using enum SmDecoderImplementation;
    const SmDecoderImplementation wanted = parameters.decoderImplementation;
    SmVideoDecoderConfiguration configuration;
    configuration.frameSelection = SelectFrames(parameters.detectionScope, parameters.minimumInterval);
    // Key pictures do not depend on later ones, so there is no reordering to wait for.
    configuration.lowDelay = parameters.forceLowDelayDecoding ||
                             parameters.detectionScope == SmDetectionScope::LowDelay ||
                             configuration.frameSelection == SmFrameSelection::KeyPictures;
    configuration.decoderImplementation =
        wanted == AutoNvidia || wanted == OnlyIntel || wanted == OnlyNvidia ? wanted : Ipp;
    configuration.softwareJpeg = true;
    configuration.replacesIncomplete = true;
    return configuration;
}

// Tries 8, 4, 2 and 1. For 1920x1080 it stays at 8, since 1080 is not below 50 * 8 = 400. For
// 352x288 it becomes 4, since 288 is below 400 but not below 200. Below 100 pixels the picture
// keeps its full size.
std::uint32_t GetAutomaticDivisor(const SmVideoAnalysisResult& size) {
    std::uint32_t divisor = 8;
    while (divisor > 1 && std::min(size.width, size.height) < SmallestReducedSide * divisor) divisor /= 2;
    return divisor;
}

// Only the upper one of two stacked fields is examined. Everything else is treated as one progressive picture.
CmImage ToProgressive(CmImage image) {
    const SmInterlacing interlacing = std::exchange(image.GetAttributes().interlacing, SmInterlacing::Progressive);
    if ((interlacing == SmInterlacing::SeparateTopFirst || interlacing == SmInterlacing::SeparateBottomFirst) &&
        image.GetHeight() > 1) {
        // A height of 1 is excluded above, because half of it would be 0 lines. Half the lines
        // still show the whole scene, so each pixel stands for twice the height: 1920x1080 with a
        // ratio of 1 becomes 1920x540 with 0.5.
        CmImageCrop(0, 0, image.GetWidth(), image.GetHeight() / 2).Execute(image);
        image.GetAttributes().pixelAspectRatio *= 0.5;
    }
    return image;
}

// Sizes are not compared here. OnImage does that itself, because a new size must also lead to a
// new choice of the divisor.
bool HaveSameFormat(const CmImage& a, const CmImage& b) {
    return a.GetColorFormat() == b.GetColorFormat() &&
           a.GetAttributes().subColorFormat == b.GetAttributes().subColorFormat &&
           a.GetAttributes().orientation == b.GetAttributes().orientation;
}

// After an incomplete key frame, the pictures are built on an earlier one. Their errors normally stay small, but sharp
// edges between the blocks of the codec make them grow all over the picture.
bool HasDrifted(const CmImage& beforeLoss, const CmImage& image) {
    constexpr int leastLevels = 4;
    const auto counts = NmPixels::CountDifferences(CmDetectorHelpers::GetPicturePair(beforeLoss, image));
    // Leaves out the first four counts, so that small differences do not matter. In a picture of
    // 240x135, the rest must then reach 32400 / 4 = 8100 pixels.
    const std::uint64_t drifted = std::accumulate(counts.begin() + leastLevels, counts.end(), std::uint64_t{0});
    return drifted >= image.GetWidth() * image.GetHeight() / 4;
}

// Decodes a key frame in full colour only if its picture is asked for. It must not outlive its arguments.
class CmDecodingMotionSourceInformation : public ImBasicMotionSourceInformation {
public:
    CmDecodingMotionSourceInformation(const CmGenericByteData& keyFrame,
                                      const SmVideoDecoderConfiguration& configuration)
        : mKeyFrame(keyFrame), mConfiguration(configuration) {}

    // Reads the time from the packet, so asking for it decodes nothing.
    CmTimeStamp GetTimeStamp() const override {
        return CmRawVideoByteDataAccess(mKeyFrame, false, nullptr).firstTimeStamp;
    }
    // Each call decodes again with a new decoder. Without the flush, the decoder could still hold
    // the picture back, as no further packet follows.
    CmImage GetImage() const override {
        CmLastImageDecoder decoder(mConfiguration);
        decoder.Decode(mKeyFrame);
        decoder.Flush();
        return decoder.GetImage();
    }

private:
    const CmGenericByteData& mKeyFrame;
    const SmVideoDecoderConfiguration& mConfiguration;
};

}  // namespace

// The decoder delivers its pictures to this object. SetParameters then applies the defaults to
// both decoders, so that the object can be used at once.
CmStreamMotionDetection::CmStreamMotionDetection() : mDecoder({}, this) { SetParameters(mParameters); }

CmStreamMotionDetection::~CmStreamMotionDetection() {
    for (CmRegionMotionDetection& detection : mRegionDetections) detection.Reset();
}

void CmStreamMotionDetection::SetParameters(const SmStreamMotionDetectionParameters& parameters) {
    mParameters = parameters;
    SmVideoDecoderConfiguration configuration = MakeFullColorConfiguration(parameters);
    // Must come before the changes below, which are for the luminance decoder alone: this one
    // keeps colour and full size. With automatic resolution, the divisor is left to
    // ChooseResolution.
    mLastImageDecoder.SetConfiguration(configuration);
    if (parameters.detectionResolution != SmDetectionResolution::Automatic)
        configuration.scaleDivisor = static_cast<std::uint32_t>(parameters.detectionResolution);
    configuration.luminanceOnly = true;
    mDecoder.SetConfiguration(configuration);
    Reset();
}

void CmStreamMotionDetection::AddRegionDetection(const CmRegionMotionDetection& detection) {
    mRegionDetections.push_back(detection);
}

// With automaticRegionSensitivity, Examine replaces this value at the next comparison.
void CmStreamMotionDetection::SetNoiseSensitivity(double sensitivity) {
    for (CmRegionMotionDetection& detection : mRegionDetections) detection.SetNoiseSensitivity(sensitivity);
}

// The parameters, the region detections and mOverlayFlags stay. CheckMotionLevel may reset in the
// middle of CheckMotionLevelWithOverlay, and the mask must still be painted after that.
void CmStreamMotionDetection::Reset() {
    ResetDecoders();
    mCodec = SmVideoCodec::None;
    mFramesSinceLastImage = 0;
    mMustChooseResolution = true;
    mParameterSets.clear();
    mLastKeyFrame.reset();
    mPreviousImage.Reset();
    mOverlay.Reset();
    mBeforeLoss.Reset();
    mHistogramGrids.clear();
    mLevelGrids.clear();
    for (CmRegionMotionDetection& detection : mRegionDetections) detection.Reset();
}

// Keeps the previous picture, unlike Reset. After a decoding error or a change of codec, the first
// new picture can thus still be compared with the last one examined.
void CmStreamMotionDetection::ResetDecoders() {
    mIsDecoding = false;
    mWaitsForKeyFrame = true;
    mDecoder.Reset();
    mLastImageDecoder.Reset();
}

void CmStreamMotionDetection::SetInterruption(const std::function<bool()>& isInterrupted) {
    mDecoder.SetInterruption(isInterrupted);
    mLastImageDecoder.SetInterruption(isInterrupted);
}

bool CmStreamMotionDetection::DecodesKeyFramesOnly() const {
    return mDecoder.GetConfiguration().frameSelection == SmFrameSelection::KeyPictures;
}

// Needs a valid previous picture, which both callers make sure of. With a previous time of 1000,
// forward play gives 250 for 1250, and reverse play gives 300 for 700.
CmTimeSpan CmStreamMotionDetection::GetAdvance(CmTimeStamp time) const {
    const CmTimeStamp previous = mPreviousImage.GetAttributes().timeStamp;
    return IsReverse() ? previous - time : time - previous;
}

// GetAdvance is positive in the direction of play, so a negative interval changes its sign here:
// -250 also asks for an advance of 250 ms.
bool CmStreamMotionDetection::IsFarEnough(CmTimeStamp time) const {
    return GetAdvance(time) >= (IsReverse() ? CmTimeSpan() - mParameters.minimumInterval : mParameters.minimumInterval);
}

// --- From packets to pictures ---

void CmStreamMotionDetection::CheckMotionLevel(const CmGenericByteData& packet) {
    const CmRawVideoByteDataAccess video(packet, false, nullptr);
    if (!video.IsValid())
        NM_THROW(CmIntegrityError, "Invalid byte data passed to motion detection", CmIntegrityErrorCode::OutOfRange);
    // Comes before ShouldDecode, because a change of codec makes the object wait for a key frame,
    // and this packet may be another kind of frame.
    FollowCodec(video.codec);
    if (!ShouldDecode(video)) return;
    Decode(packet, video);
    if (!video.IsKeyFrame()) {
        // A count of 0 means that the group was not seen from its key frame. It stays 0, so that a
        // partial group is not taken for a whole one.
        if (mFramesInGroup != 0) mFramesInGroup += video.numberOfImages;
        return;
    }
    // A decoder that has given nothing for longer than a group of pictures is stuck.
    if (mFramesInPreviousGroup != 0 && mFramesSinceLastImage > mFramesInPreviousGroup) {
        // Reset also forgets the codec and what was fed, so the codec is noted again and the key
        // frame is decoded a second time. The zero in mFramesInGroup moves on to
        // mFramesInPreviousGroup below, which turns the check off for the next key frame and gives
        // the decoder time to start.
        Reset();
        FollowCodec(video.codec);
        mFramesInGroup = 0;
        Decode(packet, video);
    }
    mFramesInPreviousGroup = std::exchange(mFramesInGroup, video.numberOfImages);
}

CmImage& CmStreamMotionDetection::CheckMotionLevelWithOverlay(CmImage& mask, const CmGenericByteData& packet,
                                                              std::uint32_t maskFlags) {
    mOverlay.Reset();
    mOverlayFlags = maskFlags;
    try {
        CheckMotionLevel(packet);
    } catch (...) {
        // If the flags stayed set, later calls of CheckMotionLevel would paint masks that nobody
        // asked for.
        mOverlayFlags.reset();
        throw;
    }
    mOverlayFlags.reset();
    mask = mOverlay;
    mOverlay.Reset();
    return mask;
}

void CmStreamMotionDetection::FollowCodec(std::uint32_t codec) {
    const std::uint32_t previous = std::exchange(mCodec, codec);
    // The first codec after a reset is not a change.
    if (previous == SmVideoCodec::None || previous == codec) return;
    // The groups of the old stream say nothing about the new one.
    mFramesInGroup = mFramesInPreviousGroup = 0;
    // The empty packet brings out pictures that the decoders still hold, and these are examined as
    // usual. ResetDecoders would drop them, so it must come second.
    FeedDecoders(CmGenericByteData());
    ResetDecoders();
}

bool CmStreamMotionDetection::ShouldDecode(const CmRawVideoByteDataAccess& video) {
    if (!video.IsKeyFrame()) return !mWaitsForKeyFrame && !DecodesKeyFramesOnly();
    // A key frame that follows the examined one too closely is skipped with its whole group. But some cameras send new
    // parameter sets only once.
    const std::vector<std::uint8_t> sets = ReadParameterSets(video.codec, {video.payload, video.payloadLength}).content;
    // The exchange stores the new sets and compares them with the old ones. A key frame without
    // sets leaves the stored ones alone, and the first sets after a reset count as new.
    const bool hasNewSets = !sets.empty() && std::exchange(mParameterSets, sets) != sets;
    // This applies only if the previous picture was itself a key frame. With the default interval,
    // a key frame at 1200 after one at 1000 is skipped, and mWaitsForKeyFrame then drops the rest
    // of its group.
    if (!hasNewSets && mPreviousImage.IsValid() && mPreviousImage.GetAttributes().isKeyFrame &&
        !IsFarEnough(video.firstTimeStamp)) {
        if (GetAdvance(video.firstTimeStamp).GetTicks() >= 0) {
            mWaitsForKeyFrame = true;
            return false;
        }
        // The key frame lies behind the previous one in the direction of play, so time has jumped.
        // Without a previous picture, its own picture becomes a new start and is not compared.
        mPreviousImage.Reset();
    }
    return true;
}

void CmStreamMotionDetection::ChooseResolution(const CmRawVideoByteDataAccess& video) {
    if (!mMustChooseResolution || mParameters.detectionResolution != SmDetectionResolution::Automatic) return;
    SmVideoAnalysisResult size;
    try {
        if (!CmVideoSizeSpecificAnalyzer().AnalyzeRawData(video.codec, video.payload, video.payloadLength, size))
            return;
    } catch (const NmError::CmError&) {
        return;  // The decoder decides what can be decoded. Without a size, the divisor stays as it is.
    }
    // Set only when a size was found. Otherwise the next key frame that is decoded tries again.
    mMustChooseResolution = false;
    SmVideoDecoderConfiguration configuration = mDecoder.GetConfiguration();
    configuration.scaleDivisor = GetAutomaticDivisor(size);
    mDecoder.SetConfiguration(configuration);
}

void CmStreamMotionDetection::Decode(const CmGenericByteData& packet, const CmRawVideoByteDataAccess& video) {
    // Cleared before feeding, because an error in FeedDecoders sets it again, and that must last.
    mWaitsForKeyFrame = false;
    if (video.IsKeyFrame()) ChooseResolution(video);
    // Must be stored before feeding, since CheckRegions passes it to the motion checks while the
    // decoder runs.
    if (DecodesKeyFramesOnly() && mParameters.provideFullColorImage) mLastKeyFrame.emplace(packet);
    // Counted before feeding, because OnImage sets the count to 0 from within. Counted afterwards,
    // the frame would seem to be still without a picture.
    mFramesSinceLastImage += video.numberOfImages;
    FeedDecoders(packet);
    // Flushes, so that the picture comes out during this call and not with the next key frame,
    // which may be long after.
    if (DecodesKeyFramesOnly()) FeedDecoders(CmGenericByteData());
}

void CmStreamMotionDetection::FeedDecoders(const CmGenericByteData& packet) {
    try {
        // The full-colour decoder goes first, so that its picture of this packet is there when the
        // luminance decoder leads to the motion checks.
        if (mParameters.provideFullColorImage && !DecodesKeyFramesOnly()) mLastImageDecoder.Decode(packet);
        mIsDecoding = true;
        mDecoder.Decode(packet);
        mIsDecoding = false;
    } catch (const NmError::CmError& error) {
        // Errors of the motion checks arrive here too, since they run inside Decode. The reset
        // clears mIsDecoding and comes before OnException, so the object waits for a key frame
        // even if that call throws.
        ResetDecoders();
        OnException(error);
    } catch (...) {
        ResetDecoders();
        throw;
    }
}

// --- From pictures to results ---

void CmStreamMotionDetection::OnImage(const CmImage& decoded) {
    if (!mIsDecoding)
        NM_THROW(CmIntegrityError, "OnImage called when there are no outstanding frames in decoder.",
                 CmIntegrityErrorCode::InvalidState);
    // Pictures that are dropped below count as well: they show that the decoder is not stuck.
    mFramesSinceLastImage = 0;
    const bool isMarked = decoded.GetAttributes().skip;
    if (isMarked && decoded.GetAttributes().isKeyFrame) return;  // It is incomplete, or looks like the one before it.
    const CmImage image = ToProgressive(decoded);
    const CmTimeStamp time = image.GetAttributes().timeStamp;
    bool isExamined = false;
    if (mPreviousImage.IsValid()) {
        if (image.GetWidth() != mPreviousImage.GetWidth() || image.GetHeight() != mPreviousImage.GetHeight()) {
            mMustChooseResolution = true;
        } else if (HaveSameFormat(image, mPreviousImage) && GetAdvance(time) >= LargestStepBack) {
            // The previous picture stays, so slow changes add up: with 250 ms and pictures at 0,
            // 100, 200 and 300, the one at 300 is compared with the one at 0. A step back by 500
            // ms also ends here, while one by 1500 ms fails the test above and makes the picture a
            // new start.
            if (!IsFarEnough(time)) return;
            // In the first whole picture after marked ones, everything that has drifted would seem to move.
            isExamined = isMarked || !mPreviousImage.GetAttributes().skip;
            if (isExamined) Examine(image);
        }
    }
    // During a run of marked pictures this stays at the picture before them, for up to 10 seconds.
    // After a whole picture at 5 s, the marked ones are measured against it until one at 15 s or
    // later takes its place.
    if (!isExamined || !isMarked || time - mBeforeLoss.GetAttributes().timeStamp >= LongestDrift) mBeforeLoss = image;
    // Must follow Examine, which compares the picture with the old value.
    mPreviousImage = image;
    mExamined = {time, mDecoder.GetMask(), mDecoder.GetNotes()};
}

void CmStreamMotionDetection::Examine(const CmImage& image) {
    double automaticSensitivity = 0.0;
    if (mParameters.automaticRegionSensitivity || mParameters.automaticLevelGridSensitivity)
        automaticSensitivity = CmMotionSensitivityThreshold::GetMotionSensitivityThreshold(mPreviousImage, image);
    // Must come before CheckRegions, so that the sensitivity fits the pair that is compared there.
    if (mParameters.automaticRegionSensitivity) SetNoiseSensitivity(automaticSensitivity);
    CheckRegions(image);

    if (mParameters.histogramGridWidth != 0 && mParameters.histogramGridHeight != 0) {
        auto grid = std::make_unique<CmMotionHistogramGrid>();
        grid->Update(mPreviousImage, image, mParameters.histogramGridWidth, mParameters.histogramGridHeight);
        mHistogramGrids.push_back(std::move(grid));
    }
    if (mParameters.levelGridWidth != 0 && mParameters.levelGridHeight != 0) {
        auto grid = std::make_unique<CmMotionLevelGrid>(mCompressor);
        grid->Update(
            mPreviousImage, image, mParameters.levelGridWidth, mParameters.levelGridHeight,
            mParameters.automaticLevelGridSensitivity ? automaticSensitivity : mParameters.levelGridSensitivity);
        mLevelGrids.push_back(std::move(grid));
    }
    if (mOverlayFlags) PaintOverlay(image, *mOverlayFlags);
}

void CmStreamMotionDetection::CheckRegions(const CmImage& image) {
    // Differences are ignored only in a marked picture that has drifted widely. Otherwise the
    // limit is 0.
    const std::uint32_t ignored = image.GetAttributes().skip && HasDrifted(mBeforeLoss, image) ? LargestDrift : 0;
    for (CmRegionMotionDetection& detection : mRegionDetections) {
        const double level = detection.GetMotionLevel(mPreviousImage, image, ignored);
        // The key frame is stored only if full colour is wanted and key frames alone are decoded.
        // The source made from it refers to members of this object and lasts for this one call.
        if (mLastKeyFrame)
            detection.CheckMotionLevel(
                level, CmDecodingMotionSourceInformation(*mLastKeyFrame, mLastImageDecoder.GetConfiguration()));
        else
            detection.CheckMotionLevel(
                level, CmBasicMotionSourceInformation(mParameters.provideFullColorImage ? mLastImageDecoder.GetImage()
                                                                                        : image));
    }
}

// The first region paints straight into the overlay. The others paint into a mask of their own
// that is combined by OR, so a pixel marked by one region stays marked. Without regions, a mask is
// still allocated for the picture.
void CmStreamMotionDetection::PaintOverlay(const CmImage& image, std::uint32_t maskFlags) {
    if (mRegionDetections.empty())
        AllocateMotionMask(image, mOverlay, maskFlags);
    else
        mRegionDetections.front().UpdateMotionMask(mPreviousImage, image, mOverlay, maskFlags);
    for (std::size_t i = 1; i < mRegionDetections.size(); ++i) {
        CmImage further;
        mRegionDetections[i].UpdateMotionMask(mPreviousImage, image, further, maskFlags);
        CmImageBufferHelpers::BitwiseOrPlaneContents(further.Allocator().GetPlane(0),
                                                     mOverlay.Allocator().GetWriteablePlane(0));
    }
    mOverlay.GetAttributes().timeStamp = image.GetAttributes().timeStamp;
}

// With a stored key frame, each call decodes it again, so a caller that needs the picture twice
// should keep it.
CmImage& CmStreamMotionDetection::GetLastImage(CmImage& image) const {
    if (mLastKeyFrame)
        return image =
                   CmDecodingMotionSourceInformation(*mLastKeyFrame, mLastImageDecoder.GetConfiguration()).GetImage();
    return image = mParameters.provideFullColorImage ? mLastImageDecoder.GetImage() : mPreviousImage;
}

// Chooses by the same conditions as GetLastImage. Change both together, or the time, mask and
// notes will come from another source than the pixels.
SmPictureOrigin CmStreamMotionDetection::GetOriginOfLastImage() const {
    if (mLastKeyFrame || !mParameters.provideFullColorImage) return mExamined;
    return {mLastImageDecoder.GetImage().GetAttributes().timeStamp, mLastImageDecoder.GetMask(),
            mLastImageDecoder.GetNotes()};
}

// Both decoders need the mask, because GetOriginOfLastImage may take it from the second one.
void CmStreamMotionDetection::ReplaceMasks(const CmSharedMaskGrid& mask) {
    mDecoder.ReplaceMasks(mask);
    mLastImageDecoder.ReplaceMasks(mask);
}

void CmStreamMotionDetection::SetMaskDrawnLater(const CmSharedMaskGrid& mask) {
    mDecoder.SetMaskDrawnLater(mask);
    mLastImageDecoder.SetMaskDrawnLater(mask);
}

void CmStreamMotionDetection::PopMotionLevelGrid(std::unique_ptr<CmMotionLevelGrid>& grid) {
    // Comes first, so that an empty queue gives null and not the grid from an earlier call.
    grid.reset();
    if (mLevelGrids.empty()) return;
    grid = std::move(mLevelGrids.front());
    mLevelGrids.pop_front();
}

}  // namespace NmMediaProcessing
