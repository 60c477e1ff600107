// Detects motion in a coded video stream, one packet at a time.
//
// It decodes only the pictures that the parameters need, as reduced luminance, and compares each with the one it
// examined before. The region detections report to their motion checks from within CheckMotionLevel. At first, after
// Reset and after a decoding error it waits for a key frame. A packet that cannot be decoded gives no picture and no
// error. README.md follows a packet through the class.
//
// Not thread-safe. Failures: NmError::CmIntegrityError for invalid arguments. Errors of the decoders and the motion
// checks are nested in a CmVideoProcessingError; the object remains usable.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/MotionDetection/MotionHistogramGrid.h"
#include "MediaProcessing/MotionDetection/MotionLevelGrid.h"
#include "MediaProcessing/MotionDetection/RegionMotionDetection.h"
#include "MediaProcessing/StreamMotionDetection/LastImageDecoder.h"

namespace NmMediaProcessing {

// Which pictures are decoded.
enum class SmDetectionScope : std::uint32_t {
    AllFrames = 0,
    ReferenceFramesOnly = 1,
    KeyFramesOnly = 2,
    LowDelay = 3,  // All frames, with low-delay decoding.
    Automatic = 4  // The longer the minimum interval, the fewer frames.
};

// The divisor of the decoded width and height. Values that are not listed are passed to the decoder as they are.
enum class SmDetectionResolution : std::uint32_t {
    Full = 1,
    Half = 2,
    Quarter = 4,
    Eighth = 8,
    Automatic = 9  // The largest of these divisors that leaves at least 50 pixels on each side.
};

struct SmStreamMotionDetectionParameters {
    // The least time between two examined pictures. A negative value is for key frames that are played backwards.
    NmTimeStamp::CmTimeSpan minimumInterval = NmTimeStamp::CmTimeSpan::FromMilliseconds(250);
    SmDetectionScope detectionScope = SmDetectionScope::Automatic;
    SmDetectionResolution detectionResolution = SmDetectionResolution::Automatic;
    // GetLastImage and the motion checks get the picture in colour and at full size.
    bool provideFullColorImage = false;
    bool forceLowDelayDecoding = false;
    // Sets the sensitivity of all regions from the noise in each pair of pictures.
    bool automaticRegionSensitivity = false;
    // A grid is made only if both of its dimensions are above 0. Histogram grids stay queued until Reset.
    std::uint64_t histogramGridWidth = 0, histogramGridHeight = 0;
    std::uint64_t levelGridWidth = 0, levelGridHeight = 0;
    bool automaticLevelGridSensitivity = false;
    double levelGridSensitivity = 0.95;
    // Any value except AutoNvidia, OnlyIntel and OnlyNvidia selects the library's own software decoders.
    SmDecoderImplementation decoderImplementation = SmDecoderImplementation::None;

    bool operator==(const SmStreamMotionDetectionParameters&) const = default;
};

// What belongs to a picture besides its pixels: its time, its privacy mask, and the notes of the packet in which it was
// coded.
struct SmPictureOrigin {
    NmTimeStamp::CmTimeStamp time;
    CmSharedMaskGrid mask;
    CmSharedNotes notes;
    bool operator==(const SmPictureOrigin&) const = default;
};

class CmStreamMotionDetection : public ImImageConsumer {
public:
    CmStreamMotionDetection();
    CmStreamMotionDetection(const CmStreamMotionDetection&) = delete;
    CmStreamMotionDetection& operator=(const CmStreamMotionDetection&) = delete;
    // Resets the motion checks, so whatever they report to must still exist.
    ~CmStreamMotionDetection() override;

    // Also calls Reset. Throws InvalidInput for a negative interval with a scope of all or reference frames.
    void SetParameters(const SmStreamMotionDetectionParameters& parameters);
    const SmStreamMotionDetectionParameters& GetParameters() const { return mParameters; }
    // Keeps a copy.
    void AddRegionDetection(const CmRegionMotionDetection& detection);
    void SetNoiseSensitivity(double sensitivity);

    // The function is asked between two pictures of one packet. If it returns true, the rest is dropped, and detection
    // waits for the next key frame.
    void SetInterruption(const std::function<bool()>& isInterrupted);

    // Throws OutOfRange unless the packet holds video.
    void CheckMotionLevel(const CmGenericByteData& packet);
    // The same, but also returns a mask of the changed pixels in all regions. The mask is empty if this packet led to
    // no comparison. The flags are SmMotionMaskFlag bits.
    CmImage& CheckMotionLevelWithOverlay(CmImage& mask, const CmGenericByteData& packet, std::uint32_t maskFlags);

    // Returns the last full-colour picture if those are provided, and otherwise the last examined one. It may be empty.
    CmImage& GetLastImage(CmImage& image) const;
    SmPictureOrigin GetOriginOfLastImage() const;
    // Returns the picture that the next one will be compared with. It is not valid before the first picture.
    const SmPictureOrigin& GetExaminedPicture() const { return mExamined; }
    // Gives this mask to all pictures of the packets that were fed until now.
    void ReplaceMasks(const CmSharedMaskGrid& mask);
    // See CmPictureMasks.
    void SetMaskDrawnLater(const CmSharedMaskGrid& mask);
    SmDecoderImplementation GetUsedImplementation() const { return mDecoder.GetUsedImplementation(); }

    // Returns whether the decoder has been fed, but nothing is known about motion because no picture has come out.
    bool IsBlind() const { return !mPreviousImage.IsValid() && mFramesSinceLastImage != 0; }

    // Each comparison queues a level grid if the parameters ask for one. This takes the oldest, or gives null.
    void PopMotionLevelGrid(std::unique_ptr<CmMotionLevelGrid>& grid);

    // Forgets the stream, the queued grids and the state of the motion checks.
    void Reset();

    // Only the decoder may call this.
    void OnImage(const CmImage& decoded) override;

private:
    bool DecodesKeyFramesOnly() const;
    bool IsReverse() const { return mParameters.minimumInterval.GetTicks() < 0; }
    // Returns how far the time is ahead of the previous picture, in the direction of play.
    NmTimeStamp::CmTimeSpan GetAdvance(NmTimeStamp::CmTimeStamp time) const;
    bool IsFarEnough(NmTimeStamp::CmTimeStamp time) const;

    void FollowCodec(std::uint32_t codec);
    bool ShouldDecode(const CmRawVideoByteDataAccess& video);
    void ChooseResolution(const CmRawVideoByteDataAccess& video);
    void Decode(const CmGenericByteData& packet, const CmRawVideoByteDataAccess& video);
    // An empty packet flushes the decoders.
    void FeedDecoders(const CmGenericByteData& packet);
    void ResetDecoders();

    void Examine(const CmImage& image);
    void CheckRegions(const CmImage& image);
    void PaintOverlay(const CmImage& image, std::uint32_t maskFlags);

    SmStreamMotionDetectionParameters mParameters;
    std::vector<CmRegionMotionDetection> mRegionDetections;
    CmSequentialVideoDecoder mDecoder;
    CmLastImageDecoder mLastImageDecoder;
    // If only key frames are decoded, the full-colour picture is decoded from this packet on demand.
    std::optional<CmGenericByteData> mLastKeyFrame;

    CmImage mPreviousImage;
    SmPictureOrigin mExamined;                   // The same picture.
    CmImage mBeforeLoss;                         // What drift is measured from: see HasDrifted.
    std::optional<std::uint32_t> mOverlayFlags;  // Set during CheckMotionLevelWithOverlay.
    CmImage mOverlay;

    std::uint32_t mCodec = SmVideoCodec::None;
    std::vector<std::uint8_t> mParameterSets;  // The latest ones.
    bool mIsDecoding = false;
    bool mWaitsForKeyFrame = true;
    bool mMustChooseResolution = true;
    // These count frames that were given to the decoder. The first two are 0 while they are unknown.
    std::uint64_t mFramesInGroup = 0, mFramesInPreviousGroup = 0, mFramesSinceLastImage = 0;

    const std::shared_ptr<ImDataCompressor> mCompressor = std::make_shared<CmDataCompressor>();
    std::deque<std::unique_ptr<CmMotionHistogramGrid>> mHistogramGrids;
    std::deque<std::unique_ptr<CmMotionLevelGrid>> mLevelGrids;
};

}  // namespace NmMediaProcessing
