// How each video codec is stored in Matroska: its codec ID, its private data, and the bytes of its frames.
//
// A strategy is constructed from the payload of the stream's first key frame. If that lacks the headers that the
// private data needs, the private data is empty.
//
// A strategy never changes, so it is thread-safe. Any bytes are accepted, except that CmH265Strategy throws
// NmMediaProcessing::CmVideoParserError for a parameter set that is cut short.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "Platform/Video/PictureOrder.h"
#include "Toolkits/Export/Matroska/MatroskaEmitter.h"

namespace NmToolkit {

class ImVideoStrategy {
public:
    virtual ~ImVideoStrategy() = default;
    // Returns the content of a frame's block. It points into the payload.
    virtual SmFrameBytes PrepareFrame(CmByteSpan payload, bool keyFrame) const = 0;
    virtual CmByteSpan GetCodecPrivate() const = 0;
    virtual std::string GetCodecId() const = 0;
    // Returns the name that "conditional_video_decoder" knows the codec by.
    virtual std::string GetCodecName() const = 0;
    // Returns nothing if all pictures are shown in decoding order.
    virtual std::optional<NmPlatform::SmReorderingCodec> GetReorderingCodec() const { return std::nullopt; }
};

// Frames are NAL units with length prefixes in place of start codes (ISO/IEC 14496-15, 8.3).
class CmH265Strategy final : public ImVideoStrategy {
public:
    explicit CmH265Strategy(CmByteSpan firstPayload);
    SmFrameBytes PrepareFrame(CmByteSpan payload, bool keyFrame) const override;
    CmByteSpan GetCodecPrivate() const override { return mCodecPrivate; }
    std::string GetCodecId() const override { return "V_MPEGH/ISO/HEVC"; }
    std::string GetCodecName() const override { return "h265"; }
    std::optional<NmPlatform::SmReorderingCodec> GetReorderingCodec() const override {
        return NmPlatform::SmReorderingCodec::H265;
    }

private:
    const std::vector<std::uint8_t> mCodecPrivate;
};

// Frames are NAL units with length prefixes in place of start codes (ISO/IEC 14496-15, 5.3).
class CmH264Strategy final : public ImVideoStrategy {
public:
    explicit CmH264Strategy(CmByteSpan firstPayload);
    SmFrameBytes PrepareFrame(CmByteSpan payload, bool keyFrame) const override;
    CmByteSpan GetCodecPrivate() const override { return mCodecPrivate; }
    std::string GetCodecId() const override { return "V_MPEG4/ISO/AVC"; }
    std::string GetCodecName() const override { return "h264"; }
    std::optional<NmPlatform::SmReorderingCodec> GetReorderingCodec() const override {
        return NmPlatform::SmReorderingCodec::H264;
    }

private:
    const std::vector<std::uint8_t> mCodecPrivate;
};

// The headers before the first picture are the private data. Key frames lose headers of the same length.
class CmMPEG4Strategy final : public ImVideoStrategy {
public:
    explicit CmMPEG4Strategy(CmByteSpan firstPayload);
    // Such a stream is H.263, which cannot be stored under this codec ID.
    static bool HasShortVideoHeader(CmByteSpan payload);

    SmFrameBytes PrepareFrame(CmByteSpan payload, bool keyFrame) const override;
    CmByteSpan GetCodecPrivate() const override { return mCodecPrivate; }
    std::string GetCodecId() const override { return "V_MPEG4/ISO/ASP"; }
    std::string GetCodecName() const override { return "mpeg4"; }
    std::optional<NmPlatform::SmReorderingCodec> GetReorderingCodec() const override {
        return NmPlatform::SmReorderingCodec::MPEG4;
    }

private:
    const std::vector<std::uint8_t> mCodecPrivate;
};

// The private data are the sequence headers, which also stay in the frames.
class CmMPEG2Strategy final : public ImVideoStrategy {
public:
    explicit CmMPEG2Strategy(std::vector<std::uint8_t> headers) : mCodecPrivate(std::move(headers)) {}
    SmFrameBytes PrepareFrame(CmByteSpan payload, bool /*keyFrame*/) const override { return {{payload}}; }
    CmByteSpan GetCodecPrivate() const override { return mCodecPrivate; }
    std::string GetCodecId() const override { return "V_MPEG2"; }
    std::string GetCodecName() const override { return "mpeg2"; }
    std::optional<NmPlatform::SmReorderingCodec> GetReorderingCodec() const override {
        return NmPlatform::SmReorderingCodec::MPEG2;
    }

private:
    const std::vector<std::uint8_t> mCodecPrivate;
};

class CmJPEGStrategy final : public ImVideoStrategy {
public:
    SmFrameBytes PrepareFrame(CmByteSpan payload, bool /*keyFrame*/) const override { return {{payload}}; }
    CmByteSpan GetCodecPrivate() const override { return {}; }
    std::string GetCodecId() const override { return "V_MJPEG"; }
    std::string GetCodecName() const override { return "jpeg"; }
};

}  // namespace NmToolkit
