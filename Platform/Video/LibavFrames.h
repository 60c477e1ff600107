// What the video engine needs to know of libavcodec's frames. Only for the sources of this module.
#pragma once

#include <memory>
#include <new>
#include <optional>

#include "Platform/Video/VideoEngine.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace NmPlatform {

struct SmFree {
    void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
};
template <class T>
using Owned = std::unique_ptr<T, SmFree>;

template <class T>
Owned<T> Own(T* allocated) {
    if (allocated == nullptr) throw std::bad_alloc();
    return Owned<T>(allocated);
}

// Returns nothing for a format that the library does not support.
std::optional<SmChroma> ToChroma(int format);
bool HasTenBits(int format);
SmPicture Describe(const AVFrame& frame, SmChroma chroma, const SmUnitLabel& label);
Owned<AVFrame> RoundToEightBits(const AVFrame& frame, SmChroma chroma);

}  // namespace NmPlatform
