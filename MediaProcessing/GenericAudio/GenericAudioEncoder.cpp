/*
 * Cuts raw audio into numbered, timed packets, using a codec encoder that is created when input in
 * a new format arrives. Both Encode and HasEnoughData go through InitializeSpecificEncoder, which
 * copies the input's format into the parameters; WritePacket and GetNextTimeStamp then read it
 * from there. The sequence number and the sample count advance only when a packet is written.
 */
#include "MediaProcessing/GenericAudio/GenericAudioEncoder.h"

#include "MediaProcessing/GenericAudio/AudioCodecFactories.h"

namespace NmMediaProcessing {

using NmTimeStamp::CmTimeSpan;

namespace {

// Has to pass before InitializeSpecificEncoder casts the values to 32 bits, which would cut off
// larger ones.
bool FitsPacketHeader(const SmRawAudioFormat& format) {
    return format.channels <= UINT8_MAX && format.bitsPerSample <= UINT8_MAX && format.samplingRate >= 2 &&
           format.samplingRate <= UINT32_MAX;
}

}  // namespace

void CmGenericAudioEncoder::Encode(CmRawAudioData* input, CmGenericByteData& output, bool& more) {
    more = false;
    auto* const packet = dynamic_cast<CmGenericAudioStreamDataPacket*>(&output);
    if (packet == nullptr)
        NM_THROW(CmAudioEncoderError,
                 "Error down casting given generic byte data to an generic audio stream data packet!",
                 CmAudioEncoderError::InvalidArgument);
    if (input == nullptr)
        NM_THROW(CmAudioEncoderError, "Input cannot be a null pointer!", CmAudioEncoderError::InvalidArgument);

    InitializeSpecificEncoder(*input);
    const SmEncodedAudio encoded = mEncoder->GetFrame(*input, *mParameters);
    if (!encoded.payload.empty()) WritePacket(encoded, *packet);
    more = encoded.more;
}

// The smallest input depends on the codec, so this call may create the encoder and can throw
// Initialize.
bool CmGenericAudioEncoder::HasEnoughData(const CmRawAudioData& input) {
    InitializeSpecificEncoder(input);
    return input.GetSize() >= mEncoder->GetSmallestInput();
}

void CmGenericAudioEncoder::Reset() {
    mEncoder.reset();
    mSequenceNumber = 0;
    mTimeBase = {};
    mSampleCount = 0;
}

void CmGenericAudioEncoder::InitializeSpecificEncoder(const CmRawAudioData& input) {
    const SmRawAudioFormat& format = input.GetFormat();
    if (mEncoder && format == mParameters->GetFormat()) return;
    // Dropped before the checks, so that after a failure the next call tries again, even if the
    // parameters already hold the new format.
    mEncoder.reset();
    if (!FitsPacketHeader(format))
        NM_THROW(CmAudioEncoderError, "Error initializing audio encoder!", CmAudioEncoderError::Initialize);
    if (format.samplingRate != mParameters->GetSamplingRate()) {
        // Needs the old rate, so it comes before SetSamplingRate. After 8000 samples at 8000 Hz
        // the base moves on by 1 s, and counting restarts at the new rate.
        mTimeBase = GetNextTimeStamp();
        mSampleCount = 0;
    }
    mParameters->SetChannels(static_cast<std::uint32_t>(format.channels));
    mParameters->SetSamplingRate(static_cast<std::uint32_t>(format.samplingRate));
    mParameters->SetBitsPerSample(static_cast<std::uint32_t>(format.bitsPerSample));
    mEncoder = CmAudioEncoderFactory::CreateEncoder(*mParameters);
}

void CmGenericAudioEncoder::WritePacket(const SmEncodedAudio& encoded, CmGenericAudioStreamDataPacket& packet) {
    if (!packet.Allocate(encoded.payload.size()) || !packet.SetPayload(encoded.payload.data(), encoded.payload.size()))
        NM_THROW(CmAudioEncoderError, "Error encoding frame!", CmAudioEncoderError::Encode);
    packet.SetCodec(mParameters->GetCodec());
    packet.SetCodecParameter(mParameters->GetCodecParameter());
    packet.SetNumberOfChannels(mParameters->GetChannels());
    packet.SetSampleRate(mParameters->GetSamplingRate());
    packet.SetBitsPerSample(mParameters->GetBitsPerSample());
    packet.SetNumberOfSamples(static_cast<std::uint32_t>(encoded.sampleCount));  // A count of 1 is stored as 0.
    // Wraps from 65535 to 0, which the decoder accepts as the next number.
    packet.SetSequenceNumber(mSequenceNumber++);
    // Taken before the count grows, so the packet carries the time of its first sample.
    packet.SetTimeStamp(GetNextTimeStamp());
    mSampleCount += encoded.sampleCount;
}

NmTimeStamp::CmTimeStamp CmGenericAudioEncoder::GetNextTimeStamp() const {
    // Also avoids dividing by a rate of 0, which the parameters may hold before the first input.
    if (mSampleCount == 0) return mTimeBase;
    constexpr std::uint64_t ticksPerSecond = CmTimeSpan::FromSeconds(1).GetTicks();
    const std::uint64_t rate = mParameters->GetSamplingRate();
    // Whole seconds are converted separately, because the plain product would overflow after a year.
    const std::uint64_t ticks = mSampleCount / rate * ticksPerSecond + mSampleCount % rate * ticksPerSecond / rate;
    return mTimeBase + CmTimeSpan::FromTicks(static_cast<std::int64_t>(ticks));
}

}  // namespace NmMediaProcessing
