// The parameters of the generic audio decoder and encoder. These are value types, and only Clone can throw.
#pragma once

#include <cstdint>

#include "MediaProcessing/GenericByteData/PacketFormat.h"
#include "MediaProcessing/RawAudio/RawAudioData.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmMediaProcessing {

// Limits the output of one Decode call. The limit applies only if both values are set.
class CmGenericAudioDecodeParameters {
public:
    CmGenericAudioDecodeParameters() = default;
    CmGenericAudioDecodeParameters(std::uint64_t maximumOutputSize, NmTimeStamp::CmTimeSpan outputDuration)
        : mMaximumOutputSize(maximumOutputSize), mOutputDuration(outputDuration) {}
    virtual ~CmGenericAudioDecodeParameters() = default;

    std::uint64_t GetMaximumOutputSize() const { return mMaximumOutputSize; }
    NmTimeStamp::CmTimeSpan GetOutputDuration() const { return mOutputDuration; }

private:
    std::uint64_t mMaximumOutputSize = 0;
    NmTimeStamp::CmTimeSpan mOutputDuration;
};

class CmGenericAudioEncodeParameters {
public:
    // The format is that of the encoder's input. outputBufferSize limits the payload of a packet, and frameDuration
    // limits the audio in it; 0 means no limit. A packet always has room for one frame of the codec.
    CmGenericAudioEncodeParameters(std::uint32_t channels, std::uint32_t samplingRate, std::uint32_t bitsPerSample,
                                   std::uint64_t outputBufferSize, NmTimeStamp::CmTimeSpan frameDuration)
        : mChannels(channels),
          mSamplingRate(samplingRate),
          mBitsPerSample(bitsPerSample),
          mBitRate(channels * samplingRate * bitsPerSample),
          mOutputBufferSize(outputBufferSize),
          mFrameDuration(frameDuration) {}
    virtual ~CmGenericAudioEncodeParameters() = default;

    // Returns one of SmAudioCodec.
    virtual std::uint32_t GetCodec() const = 0;
    virtual std::uint16_t GetCodecParameter() const = 0;
    // The caller owns the copy.
    virtual CmGenericAudioEncodeParameters* Clone() const = 0;

    SmRawAudioFormat GetFormat() const { return {mChannels, mSamplingRate, mBitsPerSample}; }
    std::uint32_t GetChannels() const { return mChannels; }
    std::uint32_t GetSamplingRate() const { return mSamplingRate; }
    std::uint32_t GetBitsPerSample() const { return mBitsPerSample; }
    void SetChannels(std::uint32_t channels) { mChannels = channels; }
    void SetSamplingRate(std::uint32_t samplingRate) { mSamplingRate = samplingRate; }
    void SetBitsPerSample(std::uint32_t bitsPerSample) { mBitsPerSample = bitsPerSample; }
    // The bit rate of the PCM format that was passed to the constructor. The setters do not change it.
    std::uint32_t GetBitRate() const { return mBitRate; }
    std::uint64_t GetOutputBufferSize() const { return mOutputBufferSize; }
    NmTimeStamp::CmTimeSpan GetFrameDuration() const { return mFrameDuration; }

private:
    std::uint32_t mChannels, mSamplingRate, mBitsPerSample, mBitRate;
    std::uint64_t mOutputBufferSize;
    NmTimeStamp::CmTimeSpan mFrameDuration;
};

class CmPCMEncoderParameters : public CmGenericAudioEncodeParameters {
public:
    using CmGenericAudioEncodeParameters::CmGenericAudioEncodeParameters;
    std::uint32_t GetCodec() const override { return SmAudioCodec::PCM; }
    std::uint16_t GetCodecParameter() const override { return 0; }
    CmGenericAudioEncodeParameters* Clone() const override { return new CmPCMEncoderParameters(*this); }
};

class CmMPEG1AudioEncoderParameters : public CmGenericAudioEncodeParameters {
public:
    // The layer must be 1 or 2.
    CmMPEG1AudioEncoderParameters(std::uint32_t channels, std::uint32_t samplingRate, std::uint32_t bitsPerSample,
                                  std::uint64_t outputBufferSize, NmTimeStamp::CmTimeSpan frameDuration,
                                  std::uint32_t layer)
        : CmGenericAudioEncodeParameters(channels, samplingRate, bitsPerSample, outputBufferSize, frameDuration),
          mLayer(layer) {}
    std::uint32_t GetCodec() const override { return SmAudioCodec::MPEG1; }
    std::uint16_t GetCodecParameter() const override { return static_cast<std::uint16_t>(mLayer); }
    CmGenericAudioEncodeParameters* Clone() const override { return new CmMPEG1AudioEncoderParameters(*this); }
    std::uint32_t GetLayer() const { return mLayer; }

private:
    std::uint32_t mLayer;
};

// The parameters for G.711, G.726 and AAC. doc/packets.md lists the codec parameters.
class CmCodecEncoderParameters : public CmGenericAudioEncodeParameters {
public:
    CmCodecEncoderParameters(std::uint32_t codec, std::uint16_t codecParameter, std::uint32_t channels,
                             std::uint32_t samplingRate, std::uint32_t bitsPerSample,
                             std::uint64_t outputBufferSize = 0, NmTimeStamp::CmTimeSpan frameDuration = {})
        : CmGenericAudioEncodeParameters(channels, samplingRate, bitsPerSample, outputBufferSize, frameDuration),
          mCodec(codec),
          mCodecParameter(codecParameter) {}
    std::uint32_t GetCodec() const override { return mCodec; }
    std::uint16_t GetCodecParameter() const override { return mCodecParameter; }
    CmGenericAudioEncodeParameters* Clone() const override { return new CmCodecEncoderParameters(*this); }

private:
    std::uint32_t mCodec;
    std::uint16_t mCodecParameter;
};

}  // namespace NmMediaProcessing
