// How the pixels of an image are laid out and what their values mean. The numbers are exchanged with hosts and packets.
#pragma once

#include <cstdint>

namespace NmMediaProcessing {

// The bytes of a pixel follow the name. RGB32 and BGR32 have a fourth byte without meaning, RGBA and BGRA one of alpha.
// Planar formats keep Y, Cb and Cr in three planes; NV12 keeps Y in one and pairs of Cb and Cr in the other.
enum class SmColorFormat : std::uint32_t {
    Gray = 0,
    RGB24 = 1,
    BGR24 = 2,
    RGB32 = 3,
    BGR32 = 4,
    YCbCr420_Planar = 5,
    YCbCr422_Planar = 6,
    YCbCr444_Planar = 7,
    RGBA = 8,
    BGRA = 9,
    NV12 = 10,
    None = 0xFFFFFFFF  // of an allocator without an image
};

// The range and matrix behind gray and YCbCr values; NotApplicable for all others.
enum class SmSubColorFormat : std::uint32_t {
    NotApplicable = 0,
    JFIF = 1,      // BT.601, full range
    BT601 = 2,     // luma 16 to 235, chroma 16 to 240
    FullRange = 3  // full range of luma with the chroma scaling of YUV
};

// Where the two fields of an interlaced frame are.
enum class SmInterlacing : std::uint32_t {
    Progressive = 0,
    InterleavedTopFirst = 1,
    InterleavedBottomFirst = 2,
    SeparateTopFirst = 3,  // one above the other, the top field in the upper half
    SeparateBottomFirst = 4,
    TopField = 5,  // only this field
    BottomField = 6
};

struct SmPlaneLayout {
    std::uint64_t width = 0, height = 0;
    std::uint64_t bytesPerPixel = 0;  // those that carry a value
    std::uint64_t pixelStride = 0;

    bool operator==(const SmPlaneLayout&) const = default;
};

// The planes of an image. Chroma planes of an odd size have the larger half.
struct SmImageLayout {
    static constexpr std::uint64_t MaximumPlanes = 3;

    std::uint64_t planeCount = 0;  // 0 for an unknown format
    SmPlaneLayout planes[MaximumPlanes];
};

SmImageLayout GetImageLayout(SmColorFormat format, std::uint64_t width, std::uint64_t height);

// RGB32, BGR32, RGBA and BGRA, which can be taken for one another without moving a byte.
constexpr bool HasFourBytePixels(SmColorFormat format) {
    return format == SmColorFormat::RGB32 || format == SmColorFormat::BGR32 || format == SmColorFormat::RGBA ||
           format == SmColorFormat::BGRA;
}

constexpr bool HasAlpha(SmColorFormat format) { return format == SmColorFormat::RGBA || format == SmColorFormat::BGRA; }
// Planar formats whose chroma planes are smaller than the image.
constexpr bool IsSubsampled(SmColorFormat format) {
    return format == SmColorFormat::YCbCr420_Planar || format == SmColorFormat::YCbCr422_Planar;
}

// The formats whose values depend on a sub colour format; NV12 is neither these nor packed.
constexpr bool IsYCbCrOrGray(SmColorFormat format) {
    return format == SmColorFormat::Gray || format == SmColorFormat::YCbCr420_Planar ||
           format == SmColorFormat::YCbCr422_Planar || format == SmColorFormat::YCbCr444_Planar;
}
constexpr bool IsRGB(SmColorFormat format) {
    return format == SmColorFormat::RGB24 || format == SmColorFormat::BGR24 || HasFourBytePixels(format);
}
constexpr bool IsBlueFirst(SmColorFormat format) {
    return format == SmColorFormat::BGR24 || format == SmColorFormat::BGR32 || format == SmColorFormat::BGRA;
}

}  // namespace NmMediaProcessing
