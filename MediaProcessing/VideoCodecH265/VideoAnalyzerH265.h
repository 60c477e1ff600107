// Reports the cropped size of the last key picture whose SPS is known. Threads and failures: see ImVideoAnalyzer.
#pragma once

#include "MediaProcessing/VideoCodecCommon/VideoAnalyzer.h"
#include "MediaProcessing/VideoCodecH265/VideoParserH265.h"

namespace NmMediaProcessing {

class CmVideoAnalyzerH265 final : public ImVideoAnalyzer {
public:
    bool Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) override;

private:
    CmH265ParameterSets mParameterSets;
    SmVideoAnalysisResult mCachedSize;
};

}  // namespace NmMediaProcessing
