// The values of chroma_format_idc in H.264 and H.265, and the subsampling factors that follow from them.
#pragma once

#include <cstdint>

namespace NmMediaProcessing {

struct SmChromaFormat {
    enum : std::uint32_t { Monochrome = 0, YCbCr420 = 1, YCbCr422 = 2, YCbCr444 = 3 };

    static constexpr std::int64_t SubWidthC(std::uint32_t format) {
        return format == YCbCr420 || format == YCbCr422 ? 2 : 1;
    }
    static constexpr std::int64_t SubHeightC(std::uint32_t format) { return format == YCbCr420 ? 2 : 1; }
};

}  // namespace NmMediaProcessing
