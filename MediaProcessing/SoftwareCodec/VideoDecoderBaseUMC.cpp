/*
 * Decodes chunks of video through a platform engine, which is opened when the first chunk or drain
 * request arrives. DecodeImage takes the open part of the chunk from mProgress, passes it to the
 * engine and scales a finished picture into the caller's image. A changed setting only raises
 * mReinitialise; the engine is replaced later, and the new one receives the parameter sets of the
 * old. The H.264 and H.265 classes put a question to the load balancer in front of this path and
 * otherwise share it.
 */
#include "MediaProcessing/SoftwareCodec/VideoDecoderBaseUMC.h"

#include <algorithm>

#include "Primitives/Thread/DebugLine.h"

namespace NmMediaProcessing {
namespace {

using NmPlatform::SmDecoded;

// Fewer bytes cannot hold a start code and a header.
constexpr std::size_t SmallestUnit = 4;

NmPlatform::SmPictureSelection ToPictureSelection(SmFrameSelection selection) {
    if (selection == SmFrameSelection::KeyPictures) return NmPlatform::SmPictureSelection::Key;
    if (selection == SmFrameSelection::ReferencePictures) return NmPlatform::SmPictureSelection::Reference;
    return NmPlatform::SmPictureSelection::All;
}

// Any field order other than the two named ones counts as progressive.
SmInterlacing ToInterlacing(NmPlatform::SmFieldOrder order) {
    if (order == NmPlatform::SmFieldOrder::TopFirst) return SmInterlacing::InterleavedTopFirst;
    if (order == NmPlatform::SmFieldOrder::BottomFirst) return SmInterlacing::InterleavedBottomFirst;
    return SmInterlacing::Progressive;
}

}  // namespace

// May be called before the first chunk, when there is no engine yet. A pending restart and the
// seek target survive the call.
void CmVideoDecoderBaseUMC::Reset() {
    mProgress.Reset();
    if (mEngine) mEngine->Reset();
}

void CmVideoDecoderBaseUMC::SetConfiguration(const SmVideoDecoderConfiguration& configuration) {
    const SmVideoDecoderConfiguration& held = GetConfiguration();
    // The comparison comes before the call of the base class, because `held` may refer to the very
    // object that the call overwrites. The scale divisor and the post-processing flag are left
    // out: they are read anew for each picture and need no restart.
    if (configuration.lowDelay != held.lowDelay || configuration.frameSelection != held.frameSelection ||
        configuration.luminanceOnly != held.luminanceOnly || configuration.numberOfThreads != held.numberOfThreads ||
        configuration.replacesIncomplete != held.replacesIncomplete)
        mReinitialise = true;
    CmSoftwareVideoDecoder::SetConfiguration(configuration);
}

void CmVideoDecoderBaseUMC::OpenEngine() {
    const SmVideoDecoderConfiguration& configuration = GetConfiguration();
    // A negative number selects automatic threading, 0 becomes 1, and a number such as 4 is used
    // as it is.
    const int threads = configuration.numberOfThreads < 0 ? NmPlatform::SmEngineOptions::AutomaticThreads
                                                          : std::max(configuration.numberOfThreads, 1);
    // Keeps the old engine alive until its parameter sets have been handed over below. If the new
    // one cannot be opened, mEngine stays null, so the next call of DecodeImage tries again.
    const std::unique_ptr<NmPlatform::CmVideoEngine> previous = std::move(mEngine);
    mEngine = NmPlatform::CmVideoEngine::Open(
        mCodec, {threads, configuration.lowDelay, ToPictureSelection(configuration.frameSelection),
                 configuration.replacesIncomplete});
    if (!mEngine) NM_THROW(CmUMCError, "the decoder cannot be initialised");
    mReinitialise = false;
    // A stream may send its parameter sets only once, at its start. Without this step the new
    // engine could wait in vain for them.
    if (previous) mEngine->SetParameterSets(previous->GetParameterSets());
}

// Handles at most one unit and one picture per call. True without pictureReady means that nothing
// went wrong but there is no picture to show, for example because it lies before the seek target.
bool CmVideoDecoderBaseUMC::DecodeImage(const std::uint8_t* data, std::uint64_t size, const SmFrameInfo& input,
                                        CmImage& image, SmVideoDecodingResult& status) {
    const bool draining = data == nullptr;
    // Do not restart in the middle of a chunk, nor while the caller drains the pictures that the old engine holds.
    if (!mEngine || (mReinitialise && !draining && !mProgress.IsPending())) OpenEngine();

    NmPlatform::SmUnit unit{mProgress.Begin(data, draining ? 0 : size),
                            {input.frameTag, input.time.GetTicks(), input.keyFrame},
                            input.followsLoss,
                            input.hidden};
    // A chunk or rest that is too short is passed over and is not a failure. A drain request has
    // no bytes at all, so it must not be caught here.
    if (!draining && unit.bytes.size() < SmallestUnit) return true;
    NmPlatform::SmPicture picture;
    const SmDecoded result = mEngine->Decode(draining ? nullptr : &unit, picture);
    // This way out leaves both the status and the progress within the chunk as they were before
    // the decoding.
    if (result == SmDecoded::Damaged || result == SmDecoded::Unsupported) return false;

    if (result == SmDecoded::Picture) {
        // The tag comes from the label that travelled with the picture and not from `input`,
        // because an engine that holds pictures back may return one from an earlier chunk.
        status.frameTag = static_cast<std::int32_t>(picture.label.tag);
        // Pictures before the target are still decoded, since later ones may refer to them, but
        // they are not delivered. A picture exactly at the target is.
        const bool isWanted = NmTimeStamp::CmTimeStamp::FromTicks(picture.label.time) >= mSeekTarget;
        status.pictureReady = GetConfiguration().postProcessingFlag && isWanted;
        if (status.pictureReady) WriteImage(picture, image);
    }
    // The caller repeats the drain request while this is true. With two held pictures, the calls
    // give true, true and then false.
    if (draining)
        status.inputPending = result == SmDecoded::Picture;
    else
        mProgress.Finish(unit.bytes.size() < SmallestUnit ? 0 : unit.bytes.size(), status);
    return true;
}

void CmVideoDecoderBaseUMC::WriteImage(const NmPlatform::SmPicture& picture, CmImage& image) {
    const SmVideoDecoderConfiguration& configuration = GetConfiguration();
    mScaler.ToImage(picture.planes, configuration.luminanceOnly ? SmColorFormat::Gray : ToColorFormat(picture.chroma),
                    configuration.GetScaleDivisor(), GetMatrixChange(picture.usesBT709, picture.fullRange), image);
    CmStandardImageAttributes& attributes = image.GetAttributes();
    attributes.timeStamp = NmTimeStamp::CmTimeStamp::FromTicks(picture.label.time);
    attributes.isKeyFrame = picture.intra;
    attributes.interlacing = ToInterlacing(picture.fieldOrder);
    // Only the range decides here. Whether the picture uses BT.709 goes into the scaling above.
    attributes.subColorFormat = picture.fullRange ? SmSubColorFormat::JFIF : SmSubColorFormat::BT601;
    // The cast comes before the division to keep the fraction: 4 by 3 gives 1.33 and not 1.
    attributes.pixelAspectRatio = static_cast<double>(picture.aspectWidth) / picture.aspectHeight;
    attributes.secondScaleFactor = attributes.pixelAspectRatio;
    // Such a picture is delivered with a mark, unlike the result SmDecoded::Damaged, which makes
    // DecodeImage return false.
    attributes.skip = picture.damaged;
    attributes.erasesHidden = picture.erasesHidden;
}

bool CmVideoDecoderH264::DecodeImage(const std::uint8_t* data, std::uint64_t size, const SmFrameInfo& input,
                                     CmImage& image, SmVideoDecodingResult& status) {
    // A drain request carries no bytes to examine, so it goes directly to the engine.
    if (data != nullptr && !mStream.MayDecodeInSoftware(GetConfiguration(), {data, size}, input.keyFrame, status))
        return false;
    return CmVideoDecoderBaseUMC::DecodeImage(data, size, input, image, status);
}

void CmVideoDecoderH265::GetImplementationDetails(std::string& first, std::string& second) const {
    if (mDeviceText.empty()) return;
    first = mDeviceText;
    second = "N/A";
}

bool CmVideoDecoderH265::DecodeImage(const std::uint8_t* data, std::uint64_t size, const SmFrameInfo& input,
                                     CmImage& image, SmVideoDecodingResult& status) {
    // Set before anything can fail, so that a refused chunk also reports the implementation.
    status.usedImplementation = SmDecoderImplementation::SoftwareIntel;
    if (data != nullptr && !IsBalanced({data, size}, input.keyFrame, status)) return false;
    return CmVideoDecoderBaseUMC::DecodeImage(data, size, input, image, status);
}

// Uses mDeviceText as the sign that the stream is registered. The first chunk registers it; after
// that only key frames are checked, because another decoder could not start at a picture that
// depends on earlier ones.
bool CmVideoDecoderH265::IsBalanced(std::span<const std::uint8_t> chunk, bool isKeyFrame,
                                    SmVideoDecodingResult& status) {
    if (!mDeviceText.empty()) return !isKeyFrame || !mStream.MustMove(chunk, status);
    try {
        // If this throws, mDeviceText stays empty, and the next chunk tries to register again.
        mDeviceText = mStream.Register(GetConfiguration(), chunk, status.fallbackPolicy);
        return true;
    } catch (const NmError::CmError& error) {
        NmThread::WriteDebugDetail(error.GetDescription());
        return false;
    }
}

}  // namespace NmMediaProcessing
