// The sound of the AAC codecs is tested in MediaProcessing/GenericAudio. This file covers a session that fails.
#include "MediaProcessing/AudioCodecAAC/MediaSDKAACAudioEncoder.h"

#include <gtest/gtest.h>

#include "Testing/Errors.h"

using namespace NmMediaProcessing;

namespace {

// Fails on demand and counts the balance of starts and closes in open. The flags can be members
// because the test shares the wrapper with the encoder and keeps it after the encoder is gone.
struct SmFaultyWrapper : CmMediaSDKAudioEncoderWrapper {
    mfxStatus InitEncoder(const mfxAudioParam& parameters) override {
        // Returns before counting, since an encoder that did not start must not be closed either.
        if (failsToStart) return MFX_ERR_MEMORY_ALLOC;
        ++open;
        return CmMediaSDKAudioEncoderWrapper::InitEncoder(parameters);
    }
    mfxStatus EncodeFrame(const mfxAudioFrame& frame, mfxBitstream& stream) override {
        return failsToEncode ? MFX_ERR_UNKNOWN : CmMediaSDKAudioEncoderWrapper::EncodeFrame(frame, stream);
    }
    void CloseEncoder() override {
        --open;
        CmMediaSDKAudioEncoderWrapper::CloseEncoder();
    }
    bool failsToStart = false, failsToEncode = false;
    int open = 0;
};

TEST(MediaSDKAACEncoder, ReportsFailuresAndStartsAnew) {
    const CmCodecEncoderParameters parameters(SmAudioCodec::MPEG4AAC, 0, 1, 16000, 16);
    const auto wrapper = std::make_shared<SmFaultyWrapper>();
    const auto create = [&] {
        return std::make_unique<CmMediaSDKAACEncoder>(wrapper, SetupAACEncodeParameters(parameters));
    };
    wrapper->failsToStart = true;
    EXPECT_EQ(NmTesting::CodeOf<CmAudioEncoderError>(create), CmAudioEncoderError::Initialize);
    wrapper->failsToStart = false;

    auto encoder = create();
    CmRawAudioData input(parameters.GetFormat());
    // Four whole frames and a rest of 100 samples, which must be consumed although it fills no
    // frame.
    input.AppendSilence(4 * 1024 + 100);
    wrapper->failsToEncode = true;
    // The failure makes the encoder close and start again, so open goes from 1 to 0 and back to 1.
    EXPECT_EQ(NmTesting::CodeOf<CmAudioEncoderError>([&] { encoder->GetFrame(input, parameters); }),
              CmAudioEncoderError::Encode);
    wrapper->failsToEncode = false;
    // Three frames are left, and the restarted encoder holds one of them back.
    EXPECT_EQ(encoder->GetFrame(input, parameters).sampleCount, 2 * 1024u);
    EXPECT_TRUE(input.IsEmpty());
    encoder.reset();
    // The successful creation and the restart add two; the close after the failed frame and the
    // one in the destructor take two away. The failed creation counts on neither side.
    EXPECT_EQ(wrapper->open, 0);
}

}  // namespace
