// Reports the cropped size of the last key picture seen: an IDR picture, or one whose packet has its own SPS, as at a
// recovery point. Threads and failures: see ImVideoAnalyzer.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "MediaProcessing/VideoCodecCommon/VideoAnalyzer.h"
#include "MediaProcessing/VideoCodecH264/VideoParserH264.h"

namespace NmMediaProcessing {

class CmVideoAnalyzerH264 final : public ImVideoAnalyzer {
public:
    CmVideoAnalyzerH264();

    bool Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) override;

private:
    // Returns nothing unless the first slice that can be parsed belongs to a key picture.
    std::optional<SmH264PictureSize> FindKeyPictureSize(std::span<const std::uint8_t> bytes);

    CmVideoParserH264 mParser;
    SmVideoAnalysisResult mCachedSize;
};

}  // namespace NmMediaProcessing
