// Encodes 16-bit audio as low-complexity AAC in ADTS frames.
//
// Each call consumes its whole input, keeps an incomplete frame for the next call, and returns all frames that became
// ready. The limits of the encode parameters do not apply. The output lags one frame behind, and there is no flush.
//
// Threads and failures: as ImAudioEncoder. If a frame fails, the output of that call is lost and the encoder restarts.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "MediaProcessing/AudioCodecs/AudioCodec.h"
#include "Platform/Audio/MediaSdkAudio.h"

namespace NmMediaProcessing {

// The encoder's calls into its session. Tests override them to make them fail.
class CmMediaSDKAudioEncoderWrapper {
public:
    virtual ~CmMediaSDKAudioEncoderWrapper() = default;
    virtual mfxStatus QueryIOSize(const mfxAudioParam& parameters, mfxAudioAllocRequest& sizes) {
        return mSession.QueryEncoderIOSize(parameters, sizes);
    }
    virtual mfxStatus InitEncoder(const mfxAudioParam& parameters) { return mSession.InitEncoder(parameters); }
    virtual mfxStatus EncodeFrame(const mfxAudioFrame& frame, mfxBitstream& stream) {
        return mSession.EncodeFrame(frame, stream);
    }
    virtual void CloseEncoder() { mSession.CloseEncoder(); }

private:
    NmPlatform::CmMediaSdkAudioSession mSession;
};

mfxAudioParam SetupAACEncodeParameters(const CmGenericAudioEncodeParameters& parameters);

class CmMediaSDKAACEncoder : public ImAudioEncoder {
public:
    // Throws CmAudioEncoderError (Initialize) if the encoder cannot start.
    CmMediaSDKAACEncoder(std::shared_ptr<CmMediaSDKAudioEncoderWrapper> wrapper, const mfxAudioParam& parameters);
    ~CmMediaSDKAACEncoder() override { mWrapper->CloseEncoder(); }
    CmMediaSDKAACEncoder(const CmMediaSDKAACEncoder&) = delete;
    CmMediaSDKAACEncoder& operator=(const CmMediaSDKAACEncoder&) = delete;

    SmEncodedAudio GetFrame(CmRawAudioData& input, const CmGenericAudioEncodeParameters& parameters) override;
    std::uint64_t GetSmallestInput() const override { return 0; }

private:
    // Encodes mFrame and appends the result to mPayload. Returns false if there is no output yet.
    bool EncodeFrame(std::uint32_t codec);

    const std::shared_ptr<CmMediaSDKAudioEncoderWrapper> mWrapper;
    const mfxAudioParam mParameters;
    mfxAudioAllocRequest mSizes{};
    std::vector<std::uint8_t> mFrame;  // The input frame that is being filled.
    std::vector<std::uint8_t> mPayload;
};

}  // namespace NmMediaProcessing
