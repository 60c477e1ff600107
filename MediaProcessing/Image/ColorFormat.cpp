#include "MediaProcessing/Image/ColorFormat.h"

namespace NmMediaProcessing {

SmImageLayout GetImageLayout(SmColorFormat format, std::uint64_t width, std::uint64_t height) {
    const std::uint64_t halfWidth = (width + 1) / 2, halfHeight = (height + 1) / 2;
    const auto packed = [&](std::uint64_t bytes, std::uint64_t stride) {
        return SmImageLayout{1, {{width, height, bytes, stride}}};
    };
    const auto planar = [&](std::uint64_t chromaWidth, std::uint64_t chromaHeight) {
        const SmPlaneLayout chroma{chromaWidth, chromaHeight, 1, 1};
        return SmImageLayout{3, {{width, height, 1, 1}, chroma, chroma}};
    };
    switch (format) {
        case SmColorFormat::Gray:
            return packed(1, 1);
        case SmColorFormat::RGB24:
        case SmColorFormat::BGR24:
            return packed(3, 3);
        case SmColorFormat::RGB32:
        case SmColorFormat::BGR32:
            return packed(3, 4);
        case SmColorFormat::RGBA:
        case SmColorFormat::BGRA:
            return packed(4, 4);
        case SmColorFormat::YCbCr420_Planar:
            return planar(halfWidth, halfHeight);
        case SmColorFormat::YCbCr422_Planar:
            return planar(halfWidth, height);
        case SmColorFormat::YCbCr444_Planar:
            return planar(width, height);
        case SmColorFormat::NV12:
            return {2, {{width, height, 1, 1}, {halfWidth, halfHeight, 2, 2}}};
        case SmColorFormat::None:
            break;
    }
    return {};
}

}  // namespace NmMediaProcessing
