// Reads the picture size from coded video without decoding it.
//
// Not thread-safe. Invalid arguments throw CmIntegrityError; data without a usable size makes Analyze return false.
#pragma once

#include <cstdint>

namespace NmMediaProcessing {

// The size of the pictures after cropping, or zero if no size was found.
struct SmVideoAnalysisResult {
    // Block headers store each dimension in 16 bits, so analyzers never report more than this.
    static constexpr std::uint64_t LargestDimension = 65535;

    bool HasValidSize() const {
        return width >= 1 && width <= LargestDimension && height >= 1 && height <= LargestDimension;
    }
    bool operator==(const SmVideoAnalysisResult&) const = default;

    std::uint64_t width = 0;
    std::uint64_t height = 0;
};

class ImVideoAnalyzer {
public:
    virtual ~ImVideoAnalyzer() = default;

    // Returns true if `result` holds a valid size. The H.264, H.265 and MPEG-4 analyzers remember the size of the
    // last key picture and report it for the pictures that follow, but not for data without a start code.
    virtual bool Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) = 0;
};

}  // namespace NmMediaProcessing
