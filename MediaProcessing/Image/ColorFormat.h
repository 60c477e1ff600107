// Pixel layouts and colour spaces. The numeric values are also used by hosts and in packets.
#pragma once

#include <cstdint>

namespace NmMediaProcessing {

// The name gives the order of the bytes in a pixel. The fourth byte is unused in RGB32 and BGR32, and is alpha in RGBA
// and BGRA. Planar formats have one plane each for Y, Cb and Cr. NV12 has one for Y and one for pairs of Cb and Cr.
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
    None = 0xFFFFFFFF  // The format of an empty allocator.
};

// The range and matrix of gray and YCbCr values. All other formats use NotApplicable.
enum class SmSubColorFormat : std::uint32_t {
    NotApplicable = 0,
    JFIF = 1,      // BT.601 with the full range.
    BT601 = 2,     // Luma from 16 to 235 and chroma from 16 to 240.
    FullRange = 3  // Full-range luma with the chroma scaling of YUV.
};

// How the two fields of an interlaced frame are stored.
enum class SmInterlacing : std::uint32_t {
    Progressive = 0,
    InterleavedTopFirst = 1,
    InterleavedBottomFirst = 2,
    SeparateTopFirst = 3,  // Stacked, with the top field in the upper half.
    SeparateBottomFirst = 4,
    TopField = 5,  // A single field.
    BottomField = 6
};

struct SmPlaneLayout {
    std::uint64_t width = 0, height = 0;
    std::uint64_t bytesPerPixel = 0;  // Not counting unused bytes.
    std::uint64_t pixelStride = 0;

    bool operator==(const SmPlaneLayout&) const = default;
};

// The planes of an image. For an odd size, the size of a subsampled chroma plane is rounded up.
struct SmImageLayout {
    static constexpr std::uint64_t MaximumPlanes = 3;

    std::uint64_t planeCount = 0;  // 0 for an unknown format.
    SmPlaneLayout planes[MaximumPlanes];
};

SmImageLayout GetImageLayout(SmColorFormat format, std::uint64_t width, std::uint64_t height);

// Returns true for RGB32, BGR32, RGBA and BGRA, which can be reinterpreted as each other without moving data.
constexpr bool HasFourBytePixels(SmColorFormat format) {
    return format == SmColorFormat::RGB32 || format == SmColorFormat::BGR32 || format == SmColorFormat::RGBA ||
           format == SmColorFormat::BGRA;
}

constexpr bool HasAlpha(SmColorFormat format) { return format == SmColorFormat::RGBA || format == SmColorFormat::BGRA; }
// Returns true for planar formats whose chroma planes are smaller than the image.
constexpr bool IsSubsampled(SmColorFormat format) {
    return format == SmColorFormat::YCbCr420_Planar || format == SmColorFormat::YCbCr422_Planar;
}

// Returns true for the formats whose values depend on a sub colour format. NV12 is in neither this group nor IsRGB.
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
