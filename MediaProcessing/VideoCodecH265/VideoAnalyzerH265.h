// Reports the cropped size of the last key picture that came with an SPS.
//
// Not thread-safe. The parser's CmVideoParserError passes through.
#pragma once

#include "MediaProcessing/VideoCodecCommon/VideoAnalyzer.h"

namespace NmMediaProcessing {

class CmVideoAnalyzerH265 final : public ImVideoAnalyzer {
public:
    bool Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) override;

private:
    SmVideoAnalysisResult mCachedSize;
};

}  // namespace NmMediaProcessing
