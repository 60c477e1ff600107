// Decoding itself is tested in GenericVideo. These tests cover the frames, and a runtime that misbehaves.
#include <gmock/gmock.h>

#include <deque>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "MediaProcessing/MediaSDKCodec/QuickSyncVideoDecoder.h"
#include "MediaProcessing/MediaSDKCodec/SystemMemoryFrameAllocator.h"
#include "MediaProcessing/MediaSDKCodec/TestPictures.h"
#include "Platform/Testing/Cards/SoftwareMediaSdk.h"

namespace NmMediaProcessing {
namespace {

using NmHardwareInformation::SmDecodingCodec;
using NmTimeStamp::CmTimeStamp;

TEST(SystemMemoryFrameAllocator, HandsOutOnlyFramesThatNobodyUses) {
    CmSystemMemoryFrameAllocator allocator;
    mfxFrameAllocRequest request{};
    request.Type = MFX_MEMTYPE_SYSTEM_MEMORY;
    request.NumFrameSuggested = 2;
    request.Info.Width = request.Info.Height = 48;
    request.Info.FourCC = MFX_FOURCC_P010;
    mfxFrameAllocResponse response{};
    // The allocator takes NV12 but not P010. The refused request leaves it usable for the calls
    // below.
    EXPECT_EQ(allocator.Alloc(allocator.pthis, &request, &response), MFX_ERR_UNSUPPORTED);
    request.Info.FourCC = MFX_FOURCC_NV12;
    // Redirect answers a null self before it reaches an allocator.
    EXPECT_EQ(allocator.Alloc(nullptr, &request, &response), MFX_ERR_MEMORY_ALLOC);
    ASSERT_EQ(allocator.Alloc(allocator.pthis, &request, &response), MFX_ERR_NONE);

    FrameHandle held, locked, none;
    ASSERT_EQ(allocator.GetFreeFrame(held), MFX_ERR_NONE);
    ASSERT_EQ(allocator.GetFreeFrame(locked), MFX_ERR_NONE);
    EXPECT_NE(held, locked);
    // Gives up the test's handle while marking the frame as locked, so from here on only the
    // runtime's lock count keeps it from being handed out.
    std::exchange(locked, nullptr)->surface.Data.Locked = 1;
    // One of the two frames is held by a handle and the other is locked, so either reason alone
    // must be enough.
    EXPECT_EQ(allocator.GetFreeFrame(none), MFX_ERR_NOT_FOUND);
    held.reset();
    EXPECT_EQ(allocator.GetFreeFrame(held), MFX_ERR_NONE);

    mfxFrameData data{};
    ASSERT_EQ(allocator.Lock(allocator.pthis, response.mids[1], &data), MFX_ERR_NONE);
    // The chroma plane starts 3072 bytes after the luma plane, more than the 48 * 48 = 2304 bytes
    // of the picture, because the frame is padded.
    EXPECT_EQ(data.UV - data.Y, 48 * 64);
}

// A hardware session that decodes in software, after giving the statuses that the test has queued.
class CmQuickSync : public testing::Test {
protected:
    // Starts from the software runtime's table and replaces three of its functions. The table has
    // to be installed before the decoder opens a session, because a session keeps a reference to
    // the table that it finds.
    CmQuickSync() {
        mRuntime.DecodeFrameAsync = [](mfxSession session, auto... arguments) {
            return mDecodeStatuses.empty() ? NmPlatform::GetSoftwareMediaSdk().DecodeFrameAsync(session, arguments...)
                                           : Pop(mDecodeStatuses);
        };
        mRuntime.InitDecoder = [](mfxSession session, mfxVideoParam* parameters) {
            parameters->mfx.NumThread = 1;  // More would hold pictures back.
            return NmPlatform::GetSoftwareMediaSdk().InitDecoder(session, parameters);
        };
        mRuntime.SyncOperation = [](mfxSession, mfxSyncPoint, mfxU32) {
            return mSyncStatuses.empty() ? MFX_ERR_NONE : Pop(mSyncStatuses);
        };
        NmPlatform::ReplaceHardwareMediaSdk(&mRuntime);
        mDecoder = std::make_unique<CmQuickSyncVideoDecoder>(SmDecodingCodec::H265);
    }
    ~CmQuickSync() override {
        // The decoder goes first, because closing its session still calls functions of the
        // replaced table.
        mDecoder.reset();
        NmPlatform::ReplaceHardwareMediaSdk(nullptr);
    }
    static mfxStatus Pop(std::deque<mfxStatus>& statuses) {
        const mfxStatus status = statuses.front();
        statuses.pop_front();
        return status;
    }
    // The chunk is freed at once, so that a pointer kept into it shows under the sanitizer.
    bool Decode(std::int64_t time, int pictures = 1) {
        std::vector<std::uint8_t> chunk;
        for (const auto picture = GetTestPicture(SmDecodingCodec::H265); pictures > 0; --pictures)
            chunk.insert(chunk.end(), picture.begin(), picture.end());
        // Each chunk counts as a key frame, so none is passed over while the decoder waits for its
        // first one.
        return mDecoder->Decode(chunk.data(), chunk.size(), {1, CmTimeStamp(time), true}, mSurface, mStatus);
    }

    // These are static so that lambdas without captures can reach them. A status that one test
    // leaves behind would therefore reach the next.
    static inline std::deque<mfxStatus> mDecodeStatuses, mSyncStatuses;
    NmPlatform::SmMediaSdkRuntime mRuntime = NmPlatform::GetSoftwareMediaSdk();
    std::unique_ptr<CmQuickSyncVideoDecoder> mDecoder;
    DxSurfacePtr mSurface;
    SmVideoDecodingResult mStatus;
};

TEST_F(CmQuickSync, WaitsOutWarnings) {
    // None of these three takes input or gives a picture, so the decoder must offer the same chunk
    // again. The fourth call reaches the software decoder.
    mDecodeStatuses = {MFX_WRN_DEVICE_BUSY, MFX_WRN_VIDEO_PARAM_CHANGED, MFX_ERR_MORE_SURFACE};
    // The third wait finds the queue empty and succeeds.
    mSyncStatuses = {MFX_WRN_IN_EXECUTION, MFX_WRN_IN_EXECUTION};
    ASSERT_TRUE(Decode(10));
    ASSERT_TRUE(mStatus.pictureReady);
    EXPECT_EQ(mSurface->GetImageSize(), (SmSurfaceSize{320, 240}));
    EXPECT_EQ(mStatus.usedImplementation, SmDecoderImplementation::HardwareIntel);
}

TEST_F(CmQuickSync, FailuresNameTheirPolicyAndShiftNoTime) {
    // The first two calls fail while decoding. The third decodes, but fails while waiting for its
    // picture, which also asks for a retry.
    mDecodeStatuses = {MFX_ERR_DEVICE_FAILED, MFX_ERR_INCOMPATIBLE_VIDEO_PARAM};
    mSyncStatuses = {MFX_ERR_DEVICE_LOST};
    for (const auto policy :
         {SmFallbackPolicy::None, SmFallbackPolicy::RetrySameDecoder, SmFallbackPolicy::RetrySameDecoder}) {
        EXPECT_FALSE(Decode(10));
        EXPECT_EQ(mStatus.fallbackPolicy, policy);
    }
    ASSERT_TRUE(Decode(20) && mStatus.pictureReady);
    // The three failed chunks carried time 10. If one of their labels were still waiting, this
    // picture could come out with the wrong time.
    EXPECT_EQ(mSurface->GetTimeStamp(), CmTimeStamp(20));
}

TEST_F(CmQuickSync, AResetForgetsTheRestOfAChunk) {
    // One call decodes one picture, so the second picture of the chunk is still pending.
    ASSERT_TRUE(Decode(10, 2) && mStatus.inputPending);
    mDecoder->Reset();
    // Without the reset, this call would finish the first chunk and nothing would be pending. The
    // call after it does finish its chunk, because no reset comes between.
    ASSERT_TRUE(Decode(20, 2) && mStatus.inputPending);
    ASSERT_TRUE(Decode(30, 2) && mStatus.pictureReady);
    EXPECT_FALSE(mStatus.inputPending);
}

TEST_F(CmQuickSync, PicturesBeforeTheSeekTargetAreNotDelivered) {
    ASSERT_TRUE(Decode(10));
    mDecoder->SetSeekTarget(CmTimeStamp(30));
    // The call succeeds, since the picture is decoded and only its delivery is left out. A picture
    // exactly at the target, as in the next call, is delivered.
    EXPECT_TRUE(Decode(20) && !mStatus.pictureReady);
    EXPECT_TRUE(Decode(30) && mStatus.pictureReady);
}

TEST_F(CmQuickSync, ASessionThatDoesNotOpenIsTriedAgain) {
    // H265 needs a plug-in, so a session cannot open while loading fails. The installed table is
    // this very object, so the change takes effect at the next call, and so does putting the
    // function back.
    const auto load =
        std::exchange(mRuntime.LoadPlugin, [](mfxSession, const mfxPluginUID*, mfxU32) { return MFX_ERR_NOT_FOUND; });
    EXPECT_FALSE(Decode(10));
    EXPECT_THROW(mDecoder->CreateImplementation(), NmError::CmSystemError);
    mRuntime.LoadPlugin = load;
    EXPECT_TRUE(Decode(20));
}

}  // namespace
}  // namespace NmMediaProcessing
