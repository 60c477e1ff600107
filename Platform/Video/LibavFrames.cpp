/*
 * Translates libavcodec's frames into the pictures of the video engine. ToChroma decides whether a
 * pixel format is supported, and its result is what Describe and RoundToEightBits expect. Describe
 * copies no samples: the planes point into the frame, which must outlive their use.
 * RoundToEightBits makes a new frame from one for which HasTenBits is true, and finds the planes
 * of the old one through Describe.
 */
#include "Platform/Video/LibavFrames.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace NmPlatform {

// Only the layout counts here. Bit depth is left to HasTenBits, and the full-range YUVJ formats
// are not told apart from the others.
std::optional<SmChroma> ToChroma(int format) {
    switch (format) {
        case AV_PIX_FMT_GRAY8:
        case AV_PIX_FMT_GRAY10:
            return SmChroma::Gray;
        case AV_PIX_FMT_YUV420P:
        case AV_PIX_FMT_YUVJ420P:
        case AV_PIX_FMT_YUV420P10:
            return SmChroma::Planar420;
        case AV_PIX_FMT_YUV422P:
        case AV_PIX_FMT_YUVJ422P:
        case AV_PIX_FMT_YUV422P10:
            return SmChroma::Planar422;
        case AV_PIX_FMT_YUV444P:
        case AV_PIX_FMT_YUVJ444P:
        case AV_PIX_FMT_YUV444P10:
            return SmChroma::Planar444;
        default:
            return std::nullopt;
    }
}

// Must name every ten-bit format that ToChroma accepts. Their samples take two bytes each.
bool HasTenBits(int format) {
    return format == AV_PIX_FMT_GRAY10 || format == AV_PIX_FMT_YUV420P10 || format == AV_PIX_FMT_YUV422P10 ||
           format == AV_PIX_FMT_YUV444P10;
}

SmPicture Describe(const AVFrame& frame, SmChroma chroma, const SmUnitLabel& label) {
    SmPicture picture;
    picture.chroma = chroma;
    const auto width = static_cast<std::uint32_t>(frame.width), height = static_cast<std::uint32_t>(frame.height);
    picture.planes.y = {frame.data[0], frame.linesize[0], width, height};
    if (chroma != SmChroma::Gray) {
        // Subsampled sizes round up, so that an odd last column or row keeps its chroma: a width
        // of 1919 gives 960.
        const std::uint32_t chromaWidth = chroma == SmChroma::Planar444 ? width : (width + 1) / 2;
        const std::uint32_t chromaHeight = chroma == SmChroma::Planar420 ? (height + 1) / 2 : height;
        picture.planes.cb = {frame.data[1], frame.linesize[1], chromaWidth, chromaHeight};
        picture.planes.cr = {frame.data[2], frame.linesize[2], chromaWidth, chromaHeight};
    }
    // libavcodec gives 0 as the numerator if the ratio is unknown. The picture then keeps its
    // default.
    if (frame.sample_aspect_ratio.num > 0 && frame.sample_aspect_ratio.den > 0) {
        picture.aspectWidth = static_cast<std::uint32_t>(frame.sample_aspect_ratio.num);
        picture.aspectHeight = static_cast<std::uint32_t>(frame.sample_aspect_ratio.den);
    }
    if (frame.interlaced_frame != 0)
        picture.fieldOrder = frame.top_field_first != 0 ? SmFieldOrder::TopFirst : SmFieldOrder::BottomFirst;
    picture.intra = frame.pict_type == AV_PICTURE_TYPE_I;
    picture.label = label;
    return picture;
}

Owned<AVFrame> RoundToEightBits(const AVFrame& frame, SmChroma chroma) {
    // Indexed by SmChroma, so the order must be that of its values.
    constexpr AVPixelFormat formats[] = {AV_PIX_FMT_GRAY8, AV_PIX_FMT_YUV420P, AV_PIX_FMT_YUV422P, AV_PIX_FMT_YUV444P};
    Owned<AVFrame> rounded = Own(av_frame_alloc());
    rounded->format = formats[static_cast<int>(chroma)];
    rounded->width = frame.width;
    rounded->height = frame.height;
    // The buffer is laid out from the format and size set above. The copied properties include the
    // timestamp, the aspect ratio and the field flags.
    if (av_frame_get_buffer(rounded.get(), 0) < 0 || av_frame_copy_props(rounded.get(), &frame) < 0)
        throw std::bad_alloc();
    const NmPixels::SmSourcePlanes planes = Describe(frame, chroma, {}).planes;
    const NmPixels::SmSource sources[] = {planes.y, planes.cb, planes.cr};
    for (int plane = 0; plane < 3; ++plane) {
        for (std::uint32_t y = 0; y < sources[plane].height; ++y) {
            // Line sizes count bytes even for ten-bit samples, so the row is found first and cast
            // afterwards.
            const auto* const source = reinterpret_cast<const std::uint16_t*>(sources[plane].Row(y));
            std::uint8_t* const target =
                rounded->data[plane] + static_cast<std::ptrdiff_t>(y) * rounded->linesize[plane];
            // Adding 2 rounds to the nearest value: 513 gives 128 and 514 gives 129. The values
            // from 1022 up would give 256, hence the limit.
            for (std::uint32_t x = 0; x < sources[plane].width; ++x)
                target[x] = static_cast<std::uint8_t>(std::min((source[x] + 2) >> 2, 255));
        }
    }
    return rounded;
}

}  // namespace NmPlatform
