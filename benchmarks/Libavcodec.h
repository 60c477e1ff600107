// libavcodec called directly, as the peer of the benchmarks that decode, and the clips that they decode.
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "Testing/Clips.h"
#include "Testing/Require.h"

namespace NmMeasure {

// Makes a full-HD clip with a camera's noise. The arguments are further output options of ffmpeg.
inline NmTesting::CmClip MakeCameraClip(std::uint32_t codec, int pictures, std::vector<std::string> arguments) {
    return NmTesting::MakeVideoClip({.codec = codec,
                                     .width = 1920,
                                     .height = 1080,
                                     .pictures = pictures,
                                     .groupLength = 25,
                                     .filters = "noise=alls=6:allf=t",
                                     .arguments = std::move(arguments)});
}

// Every packet must give a picture at once, so the clip cannot have B pictures.
class CmLibavcodec {
public:
    explicit CmLibavcodec(AVCodecID id = AV_CODEC_ID_H264)
        : mContext(avcodec_alloc_context3(avcodec_find_decoder(id))) {
        NmTesting::Require(avcodec_open2(mContext, nullptr, nullptr) == 0);
    }
    ~CmLibavcodec() {
        avcodec_free_context(&mContext);
        av_packet_free(&mPacket);
        av_frame_free(&mFrame);
    }
    CmLibavcodec(const CmLibavcodec&) = delete;
    CmLibavcodec& operator=(const CmLibavcodec&) = delete;

    // The frame is valid until the next call.
    AVFrame* Decode(const NmTesting::SmClipPacket& packet) {
        mPacket->data = const_cast<std::uint8_t*>(packet.GetPayload().data());
        mPacket->size = static_cast<int>(packet.GetPayload().size());
        mPacket->pts = packet.time;
        NmTesting::Require(avcodec_send_packet(mContext, mPacket) == 0 && avcodec_receive_frame(mContext, mFrame) == 0);
        return mFrame;
    }
    void Decode(const NmTesting::CmClip& clip) {
        for (const NmTesting::SmClipPacket& packet : clip) Decode(packet);
    }

private:
    AVCodecContext* mContext;
    AVPacket* mPacket = av_packet_alloc();
    AVFrame* mFrame = av_frame_alloc();
};

}  // namespace NmMeasure
