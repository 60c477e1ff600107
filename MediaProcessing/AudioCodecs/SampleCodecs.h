// The codecs whose frames have a fixed size: PCM, G.711 and G.726. doc/packets.md describes their payloads.
//
// Threads and failures: as ImAudioDecoder and ImAudioEncoder.
#pragma once

#include <cstddef>
#include <cstdint>

#include "MediaProcessing/AudioCodecs/G711.h"
#include "MediaProcessing/AudioCodecs/G726.h"
#include "MediaProcessing/AudioCodecs/UMCDecoder.h"
#include "MediaProcessing/AudioCodecs/UMCEncoder.h"

namespace NmMediaProcessing {

// These return false if the decoder does not accept the format, and otherwise compute the sizes for its Init.
[[nodiscard]] bool GetPCMInitializationParameters(const SmAudioStreamFormat& format, SmFrameSizes& sizes);
[[nodiscard]] bool GetG711InitializationParameters(const SmAudioStreamFormat& format, SmFrameSizes& sizes);
[[nodiscard]] bool GetG726InitializationParameters(const SmAudioStreamFormat& format, SmFrameSizes& sizes);

class CmFixedFrameDecoder : public CmUMCDecoder {
public:
    SmCodecStatus Init(const SmAudioStreamFormat& format, SmFrameSizes sizes) override;
    void ResetDecoder() override {}

protected:
    SmCodecStatus DecodeFrame(CmCodecInput& input, CmCodecOutput& output, SmRawAudioFormat& format) final;
    // The coded bytes are whole frames.
    virtual void Convert(CmCodecInput coded, std::uint8_t* pcm) = 0;
    const SmAudioStreamFormat& GetFormat() const { return mFormat; }
    const SmFrameSizes& GetSizes() const { return mSizes; }

private:
    SmAudioStreamFormat mFormat;
    SmFrameSizes mSizes;
};

class CmUMCWrappedPCMAudioDecoder : public CmFixedFrameDecoder {
protected:
    void Convert(CmCodecInput coded, std::uint8_t* pcm) override;
};

class CmUMCWrappedG711Decoder : public CmFixedFrameDecoder {
protected:
    void Convert(CmCodecInput coded, std::uint8_t* pcm) override;
};

class CmUMCWrappedG726Decoder : public CmFixedFrameDecoder {
public:
    SmCodecStatus Init(const SmAudioStreamFormat& format, SmFrameSizes sizes) override;
    void ResetDecoder() override { mCoder.Reset(); }

protected:
    void Convert(CmCodecInput coded, std::uint8_t* pcm) override;

private:
    CmG726Coder mCoder;
};

class CmUMCWrappedPCMAudioEncoder : public CmUMCEncoder {
protected:
    SmFrameSizes Open(const CmGenericAudioEncodeParameters& parameters) override;
    SmCodecStatus EncodeFrame(const std::uint8_t* pcm, std::size_t frames, CmCodecOutput& output) override;
};

// The G.711 and G.726 encoders take only 16-bit mono.
class CmUMCWrappedG711Encoder : public CmUMCEncoder {
protected:
    SmFrameSizes Open(const CmGenericAudioEncodeParameters& parameters) override;
    SmCodecStatus EncodeFrame(const std::uint8_t* pcm, std::size_t frames, CmCodecOutput& output) override;

private:
    SmG711Law mLaw = SmG711Law::MuLaw;
};

class CmUMCWrappedG726Encoder : public CmUMCEncoder {
protected:
    SmFrameSizes Open(const CmGenericAudioEncodeParameters& parameters) override;
    SmCodecStatus EncodeFrame(const std::uint8_t* pcm, std::size_t frames, CmCodecOutput& output) override;

private:
    CmG726Coder mCoder;
    std::size_t mGroupSize = 0;
};

}  // namespace NmMediaProcessing
