// The working object of CmQuickSyncVideoDecoder: one stream of one picture size on one Media SDK session.
//
// Each call of Decode gives the runtime one coded picture and waits for the picture that comes out, if any. The runtime
// carries a number from CmPictureTimes as the frame's time stamp, which leads back to the chunk's tag and time.
//
// Not thread-safe. The creating calls throw NmError::CmSystemError; Decode fails as ImVideoDecoder::Decode does.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "MediaProcessing/DxSurface/DxSurfacePool.h"
#include "MediaProcessing/MediaSDKCodec/FrameAllocator.h"
#include "MediaProcessing/MediaSDKCodec/MediaSDKSession.h"
#include "MediaProcessing/Transformation/DxNormalTransformers.h"
#include "MediaProcessing/VideoDecoderBase/BalancedStream.h"
#include "MediaProcessing/VideoDecoderBase/ChunkProgress.h"
#include "MediaProcessing/VideoDecoderBase/ImageSurfaceOutput.h"
#include "MediaProcessing/VideoDecoderBase/PicturePlanes.h"
#include "Platform/Video/PictureTimes.h"

namespace NmMediaProcessing {

class CmMediaSDKVideoDecoder {
public:
    CmMediaSDKVideoDecoder(const SmVideoDecoderConfiguration& configuration, SmDecodingCodec codec);

    // Registers the stream with the load balancer, which may refuse it with a policy, and opens the session.
    void CreateMFXVideoDecoder(const std::uint8_t* data, std::uint64_t size, SmFallbackPolicy& fallbackPolicy);
    // Instead of the above: opens the session without the load balancer and decodes a built-in picture.
    bool TestDecoding();

    bool Decode(const std::uint8_t* data, std::uint64_t size, const SmFrameInfo& input,
                std::shared_ptr<CmDxSurface>& output, SmVideoDecodingResult& status);
    // Keeps the session and its frames.
    void Reset();
    bool IsInputPending() const { return mProgress.IsPending(); }

    void SetConfiguration(const SmVideoDecoderConfiguration& configuration) { mConfiguration = configuration; }
    void SetSeekTarget(const NmTimeStamp::CmTimeStamp& time) { mSeekTarget = time; }
    const std::string& GetDeviceText() const { return mDeviceText; }

private:
    using Bytes = std::span<const std::uint8_t>;

    // What the runtime gave for one coded picture.
    struct SmOutput {
        mfxStatus status = MFX_ERR_NONE;
        mfxFrameSurface1* frame = nullptr;  // Null without a picture.
        mfxSyncPoint syncPoint = nullptr;

        bool HasFailed() const;
    };

    void CreateMFXVideoDecoderInternal();
    bool InitializeDecoding(mfxBitstream stream);
    bool UseSystemMemory(mfxFrameAllocRequest request);
    bool UseVideoMemory();
    void KeepHeaders(Bytes chunk);
    bool DecodeChunk(Bytes chunk, const SmFrameInfo& input, std::shared_ptr<CmDxSurface>& output,
                     SmVideoDecodingResult& status);
    bool Drain(std::shared_ptr<CmDxSurface>& output, SmVideoDecodingResult& status);
    SmOutput Submit(mfxBitstream* stream);
    bool Complete(const SmOutput& decoded, std::shared_ptr<CmDxSurface>& output, SmVideoDecodingResult& status);
    std::shared_ptr<CmDxSurface> DeliverFrame(const mfxFrameSurface1& frame, const NmPlatform::SmUnitLabel& label);
    std::shared_ptr<CmDxSurface> DeliverTexture(const NmPlatform::ImTexture& texture, const mfxFrameInfo& info);
    std::shared_ptr<CmDxSurface> DeliverImage(const mfxFrameSurface1& frame);

    SmVideoDecoderConfiguration mConfiguration;
    const SmDecodingCodec mCodec;
    CmBalancedStream mStream;
    std::string mDeviceText;

    // The frames must outlive the session.
    std::unique_ptr<CmBaseFrameAllocator> mFrameAllocator;
    std::optional<CmMediaSDKSession> mSession;
    mfxVideoParam mVideoParams{};

    bool mInitialised = false;
    bool mKeyFrameSeen = false;
    std::vector<std::uint8_t> mHeaders;  // Parameter sets that came before the next key frame.
    CmResolutionChecker mResolutionChecker;
    SmStreamColours mColours;
    CmChunkProgress mProgress;
    NmPlatform::CmPictureTimes mTimes;
    NmTimeStamp::CmTimeStamp mSeekTarget;

    CmPlaneScaler mScaler;
    CmImageSurfaceOutput mSurfaces;
    std::shared_ptr<CmDxSurfacePool> mTexturePool;  // Only for video memory.
    CmDxNormalTransformers mGpuTransformers;
};

}  // namespace NmMediaProcessing
