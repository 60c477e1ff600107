// The interface of a decoder for one codec, and the records that travel with each call.
//
// Most code should use the codec-independent decoders in MediaProcessing/GenericVideo, which drive this interface.
//
// A decoder is not thread-safe. Decode returns false for data that it cannot decode and throws NmError::CmError for
// invalid arguments.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "MediaProcessing/VideoCodecCommon/VideoDecoderConfiguration.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmPlatform {
struct SmHiddenCells;
}

namespace NmMediaProcessing {

class CmDxSurface;
class CmImage;

// Describes one chunk of coded data.
struct SmFrameInfo {
    static constexpr std::int32_t NoTag = -1;
    static constexpr std::int32_t FlushTag = 0;

    std::int32_t frameTag = NoTag;  // Comes back with the picture that was coded in this chunk.
    NmTimeStamp::CmTimeStamp time;
    bool keyFrame = false;
    // For decoders that erase what is hidden from the pictures that they keep. See NmPlatform::SmUnit.
    bool followsLoss = false;
    std::shared_ptr<const NmPlatform::SmHiddenCells> hidden = {};
};

// How the caller recovers from a failed Decode.
enum class SmFallbackPolicy : std::uint32_t {
    None = 0,
    Fallthrough = 1,       // Go on to the next implementation.
    GoBackToOriginal = 2,  // Start again from the configured implementation.
    RetrySameDecoder = 3   // Create the same decoder again.
};

struct SmVideoDecodingResult {
    std::int32_t frameTag = SmFrameInfo::NoTag;  // The tag of the chunk that the delivered picture was coded in.
    bool inputPending = false;                   // The caller must call again with the same chunk.
    bool pictureReady = false;                   // The output argument holds a new picture.
    bool inputUntouched = false;                 // The call consumed nothing of the chunk.
    SmDecoderImplementation usedImplementation = SmDecoderImplementation::None;
    SmFallbackPolicy fallbackPolicy = SmFallbackPolicy::None;  // Set when the call fails.
};

class ImVideoDecoder {
public:
    virtual ~ImVideoDecoder() = default;

    // Feeds one chunk and delivers at most one picture. Null data drains the pictures that the decoder still holds.
    [[nodiscard]] virtual bool Decode(const std::uint8_t* data, std::uint64_t size, SmFrameInfo input,
                                      std::shared_ptr<CmDxSurface>& output, SmVideoDecodingResult& status) = 0;
    // The same into an image. Decoders that only make surfaces return false.
    [[nodiscard]] virtual bool Decode(const std::uint8_t* /*data*/, std::uint64_t /*size*/, SmFrameInfo /*input*/,
                                      CmImage& /*output*/, SmVideoDecodingResult& /*status*/) {
        return false;
    }
    // Forgets the stream and all held pictures.
    virtual void Reset() = 0;

    virtual const SmVideoDecoderConfiguration& GetConfiguration() const = 0;
    // The decoder decides itself whether the change requires a restart.
    virtual void SetConfiguration(const SmVideoDecoderConfiguration& configuration) = 0;

    virtual bool IsNvdecDecoder() const { return false; }
    // Returns two texts that describe the decoding device.
    virtual void GetImplementationDetails(std::string& first, std::string& second) const { first = second = "N/A"; }
    // A hint that pictures before this time are not wanted. The default time stamp withdraws it.
    virtual void SetSeekTarget(const NmTimeStamp::CmTimeStamp& /*time*/) {}
};

}  // namespace NmMediaProcessing
