// The working object of CmNvdecVideoDecoder: one stream of one picture size on one card.
//
// One call of Decode: the first coded picture of the chunk goes to the card's parser, with a number from CmPictureTimes
// as its time stamp. The parser calls back. OnSequence takes a decoder from the pool, OnDecode passes the picture on to
// it, and OnDisplay copies a finished picture out of the decoder and lists it. Decode then delivers the first listed
// picture that is wanted. Once the card has failed, the object is no longer healthy, and every call asks for a new one.
//
// Not thread-safe. CreateNvidiaDecoder throws NmError::CmError. Decode fails as ImVideoDecoder::Decode does, and throws
// if the context cannot be bound or a picture cannot be delivered.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <string>

#include "MediaProcessing/NvidiaSDKCodec/NvidiaPictureOutput.h"
#include "MediaProcessing/VideoDecoderBase/BalancedStream.h"
#include "MediaProcessing/VideoDecoderBase/ChunkProgress.h"
#include "Platform/Video/PictureCutter.h"
#include "Platform/Video/PictureTimes.h"

namespace NmMediaProcessing {

class CmNvidiaSDKVideoDecoder final : private NmPlatform::ImNvdecListener {
public:
    CmNvidiaSDKVideoDecoder(const SmVideoDecoderConfiguration& configuration, SmDecodingCodec codec);
    ~CmNvidiaSDKVideoDecoder() override { ReleaseDecoder(); }

    // Registers the stream with the load balancer, which may refuse it with a policy.
    void CreateNvidiaDecoder(SmFallbackPolicy& fallbackPolicy, const std::uint8_t* data, std::uint64_t size);

    bool Decode(const std::uint8_t* data, std::uint64_t size, const SmFrameInfo& input, DxSurfacePtr& output,
                SmVideoDecodingResult& status);
    // Keeps the parser and the decoder. With the configuration's deferReset it takes effect at the next key frame.
    void Reset();
    bool IsInputPending() const { return mProgress.IsPending(); }

    void SetConfiguration(const SmVideoDecoderConfiguration& configuration) { mConfiguration = configuration; }
    // The number of decode surfaces depends on the frame selection that the object was created with.
    bool SuitsConfiguration() const { return mKeyFramesOnly == WantsKeyFramesOnly(); }
    void SetSeekTarget(const NmTimeStamp::CmTimeStamp& time) { mSeekTarget = time; }
    const std::string& GetDeviceName() const { return mDeviceName; }
    const std::string& GetDeviceId() const { return mStream.GetRecord().deviceId; }

private:
    using Bytes = std::span<const std::uint8_t>;

    static void DestroyParser(NmPlatform::SmNvdecParser parser) { Nvdec().DestroyParser(parser); }

    bool WantsKeyFramesOnly() const { return mConfiguration.frameSelection == SmFrameSelection::KeyPictures; }
    bool DecodeChunk(Bytes whole, const SmFrameInfo& input, DxSurfacePtr& output, SmVideoDecodingResult& status);
    bool Drain(DxSurfacePtr& output, SmVideoDecodingResult& status);
    bool FitsParser(Bytes keyFrame);
    bool Parse(Bytes picture, const SmFrameInfo& input);
    bool EndStream();
    bool Fail(SmVideoDecodingResult& status);
    bool DeliverPicture(DxSurfacePtr& output, SmVideoDecodingResult& status);
    void ResetDecodingState();
    void ReleaseDecoder() noexcept;

    bool OnSequence(const NmPlatform::SmNvdecFormat& format) noexcept override;
    bool OnDecode(const NmPlatform::SmNvdecPicture& picture) noexcept override;
    bool OnDisplay(std::uint32_t surface, std::int64_t timeStamp) noexcept override;
    void OnLost(std::int64_t timeStamp, NmPlatform::SmLoss loss) noexcept override { mTimes.Drop(timeStamp, loss); }
    template <class Work>
    bool RunCallback(Work&& work) noexcept;
    bool AcquireDecoder(const NmPlatform::SmNvdecFormat& format);
    bool ListPicture(std::uint32_t surface, const NmPlatform::SmUnitLabel& label);

    SmVideoDecoderConfiguration mConfiguration;
    const SmDecodingCodec mCodec;
    const bool mKeyFramesOnly;
    CmBalancedStream mStream;
    std::string mDeviceName;
    std::optional<CmNvidiaPictureOutput> mOutput;

    CmOwnedHandle<NmPlatform::SmNvdecParser, DestroyParser> mParser;
    std::uint32_t mDecodeSurfaces = 0;  // 0 until the first key frame.
    NmPlatform::SmNvdecDecoder mDecoder = NmPlatform::SmNvdecDecoder::None;
    SmSurfaceSize mPictureSize;
    double mPixelAspectRatio = 1;

    bool mHealthy = true;
    bool mCreationFailed = false;  // The card has refused a decoder, and not for lack of memory.
    bool mKeyFrameSeen = false, mResetPending = false;
    bool mParserHoldsPictures = false;
    CmResolutionChecker mResolutionChecker;
    SmSubColorFormat mSubColorFormat = SmSubColorFormat::BT601;
    NmPlatform::CmPictureCutter mCutter;
    CmChunkProgress mProgress;
    NmPlatform::CmPictureTimes mTimes;
    NmTimeStamp::CmTimeStamp mSeekTarget;
    std::deque<NvidiaSurfacePtr> mDecodedPictures;
};

}  // namespace NmMediaProcessing
