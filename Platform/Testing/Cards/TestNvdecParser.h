// The parser of the simulated NVDEC driver. Private to this module.
//
// The video engine does the decoding and decides the display order. The parser gives each coded picture a decode
// surface and an empty frame, and fills the frame just before it asks for the picture to be displayed. It refuses a
// picture if all surfaces are waiting to be displayed or may still be referred to.
//
// Not thread-safe.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "Platform/Nvidia/NvdecDriver.h"
#include "Platform/Video/JpegDecoder.h"
#include "Platform/Video/VideoEngine.h"

namespace NmPlatform {

struct SmTestFrame {
    // Converts the planes to NV12.
    void Fill(const NmPixels::SmSourcePlanes& planes, SmChroma chroma);
    // The luma rows and then the chroma rows. The data is null until the frame is filled.
    NmPixels::SmTarget GetRows();

    std::uint32_t width = 0, height = 0;
    std::vector<std::uint8_t> bytes = {};
};

class CmTestNvdecParser {
public:
    using Bytes = std::span<const std::uint8_t>;

    CmTestNvdecParser(SmNvdecCodec codec, std::uint32_t decodeSurfaces, ImNvdecListener& listener);

    SmCudaStatus Parse(Bytes bytes, std::int64_t timeStamp);
    SmCudaStatus EndStream();

private:
    struct SmHeld {
        std::uint32_t surface;
        std::shared_ptr<SmTestFrame> frame;
    };

    bool ParseVideo(Bytes bytes, std::int64_t timeStamp);
    bool ParseJpeg(Bytes bytes, std::int64_t timeStamp);
    bool Announce(const SmNvdecFormat& format);
    bool BeginPicture(std::int64_t timeStamp);
    // Displays what the engine has ready after it has taken the unit. Null drains the engine.
    bool RunEngine(SmUnit* unit);
    bool Display(const SmPicture& picture);
    void Lose(std::int64_t timeStamp, SmLoss loss);

    const SmNvdecCodec mCodec;
    const std::uint32_t mDecodeSurfaces;
    ImNvdecListener& mListener;

    CmPictureCutter mCutter;
    // The probe decodes a sequence's first picture ahead of the engine, to learn its display area and aspect ratio.
    std::unique_ptr<CmVideoEngine> mEngine, mProbe;
    CmJpegDecoder mJpeg;
    std::optional<SmStreamFormat> mCodedFormat;
    std::optional<SmNvdecFormat> mAnnounced;
    std::map<std::int64_t, SmHeld> mHeld;   // The pictures that have not been displayed, by time stamp.
    std::deque<std::uint32_t> mReferences;  // The surfaces that the next pictures may refer to.
    std::size_t mReferenceCount = 0;
};

}  // namespace NmPlatform
