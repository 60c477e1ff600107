// The Media SDK's calls for AAC in ADTS frames. The dispatcher has no audio runtime, so they run on the audio engine.
//
// The calls take the SDK's records and return its statuses. Each is finished when it returns, so there are no sync
// points and no locked frames. Destroying the session closes it.
//
// Threads: one at a time for each session. Only std::bad_alloc is thrown.
#pragma once

#include <mfxastructures.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "Platform/Audio/AudioEngine.h"

namespace NmPlatform {

class CmMediaSdkAudioSession {
public:
    // Fills in the format from the header at the start of the bit stream, and consumes nothing.
    static mfxStatus DecodeHeader(const mfxBitstream& stream, mfxAudioParam& parameters);
    static mfxStatus QueryDecoderIOSize(const mfxAudioParam& parameters, mfxAudioAllocRequest& sizes);
    mfxStatus InitDecoder(const mfxAudioParam& parameters);
    mfxStatus ResetDecoder();
    // Consumes one frame and fills in the samples and their format. Returns MFX_ERR_MORE_DATA if the frame is cut.
    mfxStatus DecodeFrame(mfxBitstream& stream, mfxAudioFrame& frame);

    static mfxStatus QueryEncoderIOSize(const mfxAudioParam& parameters, mfxAudioAllocRequest& sizes);
    mfxStatus InitEncoder(const mfxAudioParam& parameters);
    // Takes a frame of the suggested input size and appends to the bit stream. Returns MFX_ERR_MORE_DATA if the frame
    // was taken but there is no output yet.
    mfxStatus EncodeFrame(const mfxAudioFrame& frame, mfxBitstream& stream);
    void CloseEncoder() { mEncoder.reset(); }

private:
    std::optional<CmAudioDecodingEngine> mDecoder;
    std::unique_ptr<ImAudioEncodingEngine> mEncoder;
    std::uint32_t mEncoderInputSize = 0;
    std::vector<std::uint8_t> mCoded;
};

}  // namespace NmPlatform
