// The video engine of NVIDIA cards (NVDEC): a parser that reads the stream, and decoders that hold its pictures.
//
// The parser calls back from inside Parse, on the caller's thread: OnSequence before the first picture of a format,
// OnDecode for each picture in coding order, and OnDisplay for each picture in display order. Contexts are needed as
// CudaDriver.h describes.
//
// Thread-safe, but a parser or decoder belongs to one thread at a time. Failures are returned as a status.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "Platform/Nvidia/CudaDriver.h"
#include "Platform/Video/PictureCutter.h"
#include "Platform/Video/PictureTimes.h"

namespace NmPlatform {

enum class SmNvdecCodec : std::uint32_t { H264 = 4, JPEG = 5, HEVC = 8 };
enum class SmNvdecParser : std::uint64_t { None = 0 };
enum class SmNvdecDecoder : std::uint64_t { None = 0 };

// For 8-bit 4:2:0.
struct SmNvdecCapabilities {
    bool supported = false;
    std::uint32_t maxWidth = 0, maxHeight = 0;
};

struct SmNvdecFormat {
    SmNvdecCodec codec = SmNvdecCodec::H264;
    SmChroma chroma = SmChroma::Planar420;
    std::uint32_t width = 0, height = 0;    // The display area.
    std::int64_t aspectX = 0, aspectY = 0;  // The shape of the display area.

    bool operator==(const SmNvdecFormat&) const = default;
};

// Decoders deliver NV12 at the size of the display area, with the fields woven, and map one picture at a time.
struct SmNvdecDecoderParameters {
    SmNvdecCodec codec = SmNvdecCodec::H264;
    SmChroma chroma = SmChroma::Planar420;
    std::uint32_t width = 0, height = 0;
    std::uint32_t decodeSurfaces = 0;
    bool intraOnly = false;
};

struct SmNvdecPicture {
    std::uint32_t surface = 0;   // The decode surface that the parser has chosen.
    std::shared_ptr<void> data;  // What the parser has read. Only the driver understands it.
};

// A callback returns false to make Parse fail. It must not throw.
class ImNvdecListener {
public:
    virtual ~ImNvdecListener() = default;
    virtual bool OnSequence(const SmNvdecFormat& format) noexcept = 0;
    virtual bool OnDecode(const SmNvdecPicture& picture) noexcept = 0;
    // The time stamp is the one that was passed to Parse with the picture's data.
    virtual bool OnDisplay(std::uint32_t surface, std::int64_t timeStamp) noexcept = 0;
    // The data with this time stamp will give no picture.
    virtual void OnLost(std::int64_t timeStamp, SmLoss loss) noexcept = 0;
};

class ImNvdecDriver {
public:
    virtual ~ImNvdecDriver() = default;

    [[nodiscard]] virtual SmCudaStatus GetCapabilities(SmNvdecCodec codec, SmNvdecCapabilities& capabilities) = 0;

    [[nodiscard]] virtual SmCudaStatus CreateParser(SmNvdecCodec codec, std::uint32_t decodeSurfaces,
                                                    ImNvdecListener& listener, SmNvdecParser& parser) = 0;
    virtual SmCudaStatus DestroyParser(SmNvdecParser parser) = 0;
    // The bytes are one coded picture.
    [[nodiscard]] virtual SmCudaStatus Parse(SmNvdecParser parser, std::span<const std::uint8_t> bytes,
                                             std::int64_t timeStamp) = 0;
    // Displays all pictures that are held for reordering. Parsing continues at the next key picture.
    [[nodiscard]] virtual SmCudaStatus EndStream(SmNvdecParser parser) = 0;

    [[nodiscard]] virtual SmCudaStatus CreateDecoder(const SmNvdecDecoderParameters& parameters,
                                                     SmNvdecDecoder& decoder) = 0;
    virtual SmCudaStatus DestroyDecoder(SmNvdecDecoder decoder) = 0;
    [[nodiscard]] virtual SmCudaStatus DecodePicture(SmNvdecDecoder decoder, const SmNvdecPicture& picture) = 0;
    // The rows of chroma pairs follow the last row of luma directly, also if the height is odd.
    [[nodiscard]] virtual SmCudaStatus MapPicture(SmNvdecDecoder decoder, std::uint32_t surface, SmCardRows& rows) = 0;
    virtual SmCudaStatus UnmapPicture(SmNvdecDecoder decoder) = 0;
};

}  // namespace NmPlatform
