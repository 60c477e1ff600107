/*
 * Decodes MxPEG frames into the back end, which holds the current image between calls, and assigns
 * that image to the caller's when a picture is wanted. The mask and the loss flag are carried from
 * frame to frame and start afresh at a key frame.
 */
#include "MediaProcessing/SoftwareCodec/VideoDecoderMxPEG.h"

namespace NmMediaProcessing {

void CmVideoDecoderMxPEG::Reset() {
    mKit.Reset();
    mProgress.Reset();
}

void CmVideoDecoderMxPEG::SetConfiguration(const SmVideoDecoderConfiguration& configuration) {
    CmSoftwareVideoDecoder::SetConfiguration(configuration);
    mBackEnd.SetLuminanceOnly(configuration.luminanceOnly);
    mBackEnd.SetSizeDivisor(configuration.scaleDivisor);
}

bool CmVideoDecoderMxPEG::DecodeImage(const std::uint8_t* data, std::uint64_t size, const SmFrameInfo& input,
                                      CmImage& image, SmVideoDecodingResult& status) {
    using NmPlatform::SmDecoded;
    constexpr std::size_t smallestFrame = 11;
    std::span<const std::uint8_t> bytes = mProgress.Begin(data, data != nullptr ? size : 0);
    // A drain request is passed on with size 0 and ends here as a success.
    if (bytes.size() < smallestFrame) return true;

    const SmDecoded result = mKit.Decode(bytes, mBackEnd);
    if (result == SmDecoded::Damaged || result == SmDecoded::Unsupported) return false;
    // A rest too short for a frame counts as 0, which ends the chunk.
    mProgress.Finish(bytes.size() < smallestFrame ? 0 : bytes.size(), status);
    if (result != SmDecoded::Picture) return true;

    const SmVideoDecoderConfiguration& configuration = GetConfiguration();
    const NmPlatform::SmMxPEGFrame& frame = mBackEnd.GetFrame();
    if (frame.key) mHidden = input.hidden;
    // A loss stays in force until the next key frame: if frame 2 follows one, frames 3 and 4 are
    // affected too. This must be updated before the return below, or undelivered frames would be
    // missed.
    mFollowsLoss = !frame.key && (mFollowsLoss || input.followsLoss);
    status.frameTag = input.frameTag;
    status.pictureReady = configuration.postProcessingFlag &&
                          (frame.key || configuration.frameSelection != SmFrameSelection::KeyPictures);
    if (!status.pictureReady) return true;
    // The assignment replaces the attributes as well, so the values for this frame are set after
    // it.
    image = mBackEnd.GetImage();
    image.GetAttributes().isKeyFrame = frame.key;
    // The masks are compared by pointer, so an equal mask in another object counts as changed.
    image.GetAttributes().erasesHidden = !image.GetAttributes().skip && (!mFollowsLoss || input.hidden == mHidden);
    image.GetAttributes().timeStamp = input.time;
    image.SetDisplayWidth(frame.width);
    image.SetDisplayHeight(frame.height);
    return true;
}

}  // namespace NmMediaProcessing
