// The sound of the AAC codecs is tested in MediaProcessing/GenericAudio. This file covers an engine that fails.
#include "MediaProcessing/AudioCodecAAC/AACEncoder.h"

#include <gtest/gtest.h>

#include <utility>

#include "Testing/Errors.h"

using namespace NmMediaProcessing;
using NmPlatform::ImAudioEncodingEngine;

namespace {

// These are globals because OpenFaulty is handed over as a plain function pointer, which cannot
// carry captured state.
bool failsToStart = false, failsToEncode = false;

// Forwards to a real engine until failsToEncode is set. The flag is read at each call, so an
// engine that is already running can be made to fail and to recover.
struct SmFaultyEngine : ImAudioEncodingEngine {
    explicit SmFaultyEngine(std::unique_ptr<ImAudioEncodingEngine> next) : next(std::move(next)) {}
    bool Encode(const std::uint8_t* pcm, std::vector<std::uint8_t>& frame) override {
        return !failsToEncode && next->Encode(pcm, frame);
    }
    const std::unique_ptr<ImAudioEncodingEngine> next;
};

std::unique_ptr<ImAudioEncodingEngine> OpenFaulty(NmPlatform::SmAudioEncoderSettings settings) {
    // A null engine stands for a failed start, which the encoder must turn into an Initialize
    // error.
    if (failsToStart) return nullptr;
    return std::make_unique<SmFaultyEngine>(ImAudioEncodingEngine::Open(settings));
}

TEST(AACEncoder, ReportsFailuresAndStartsAnew) {
    const CmCodecEncoderParameters parameters(SmAudioCodec::MPEG4AAC, 0, 1, 16000, 16);
    const auto create = [&] { return std::make_unique<CmAACEncoder>(parameters, OpenFaulty); };
    failsToStart = true;
    EXPECT_EQ(NmTesting::CodeOf<CmAudioEncoderError>(create), CmAudioEncoderError::Initialize);
    failsToStart = false;

    const auto encoder = create();
    CmRawAudioData input(parameters.GetFormat());
    // At 1024 samples a frame, this is four whole frames and 100 samples that cannot fill a fifth.
    // The final check that the input is empty shows that those 100 are consumed too.
    input.AppendSilence(4 * 1024 + 100);
    failsToEncode = true;
    // The first frame fails and ends the call, so only its 1024 samples are gone from the input.
    EXPECT_EQ(NmTesting::CodeOf<CmAudioEncoderError>([&] { encoder->GetFrame(input, parameters); }),
              CmAudioEncoderError::Encode);
    failsToEncode = false;
    // Three frames are left, and the restarted encoder holds one of them back.
    EXPECT_EQ(encoder->GetFrame(input, parameters).sampleCount, 2 * 1024u);
    EXPECT_TRUE(input.IsEmpty());
}

}  // namespace
