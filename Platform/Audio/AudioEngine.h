// Decodes and encodes MPEG audio (layers 1 and 2) and AAC, one frame at a time.
//
// PCM is always interleaved, little-endian and 16 bits wide. Nothing is written to the host's standard error.
//
// Threads: one at a time for each object. Failures are returned; only std::bad_alloc is thrown.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "Platform/Audio/AudioFrameHeader.h"

namespace NmPlatform {

struct SmDecodedAudio {
    std::span<const std::uint8_t> pcm;  // Valid until the next call of the engine.
    // These can differ from the frame's header, because AAC extensions double the rate or the channels.
    std::uint32_t channels = 0;
    std::uint32_t samplingRate = 0;
};

class CmAudioCodecContext;

class CmAudioDecodingEngine {
public:
    CmAudioDecodingEngine();
    ~CmAudioDecodingEngine();

    // Decodes the frame at the start of the bytes, which must be whole. Returns false if it is damaged. The engine
    // resets itself after a damaged frame and when the headers change their format.
    [[nodiscard]] bool Decode(const SmAudioFrameHeader& header, const std::uint8_t* bytes, SmDecodedAudio& decoded);
    // Forgets the preceding frames.
    void Reset();

private:
    bool Open(const SmAudioFrameHeader& header);
    bool DecodeWithOpenContext(const std::uint8_t* bytes, std::uint32_t size, SmDecodedAudio& decoded);

    std::unique_ptr<CmAudioCodecContext> mContext;
    SmAudioFrameHeader mOpenedFor;
    std::vector<std::uint8_t> mPcm;
};

struct SmAudioEncoderSettings {
    SmAudioCoding coding = SmAudioCoding::AAC;
    std::uint32_t channels = 0;
    std::uint32_t samplingRate = 0;
    std::uint32_t bitRate = 0;  // An upper limit; see ChooseBitRate.

    std::uint32_t GetPcmFrameSize() const { return GetSamplesPerFrame(coding) * channels * 2; }
};

class ImAudioEncodingEngine {
public:
    // Returns null if the format is not supported.
    static std::unique_ptr<ImAudioEncodingEngine> Open(SmAudioEncoderSettings settings);
    virtual ~ImAudioEncodingEngine() = default;

    // Takes the PCM of one frame, and replaces `frame` with a coded frame including its header. The AAC encoder is one
    // frame behind, so its first call leaves `frame` empty. After a failure, the engine must be opened again.
    [[nodiscard]] virtual bool Encode(const std::uint8_t* pcm, std::vector<std::uint8_t>& frame) = 0;
};

}  // namespace NmPlatform
