#include "MediaProcessing/VideoCodecH265/VideoAnalyzerH265.h"

#include <optional>

#include "MediaProcessing/VideoCodecH265/VideoParserH265.h"

namespace NmMediaProcessing {

bool CmVideoAnalyzerH265::Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) {
    bool hasKeyPicture = false;
    std::optional<SmVideoAnalysisResult> found;
    for (const SmH265NalUnit& unit : FindH265NalUnitsWithStartCodes(data, size)) {
        CmVideoParserDataSourceBufferSpan source(data + unit.offset, unit.length);
        const auto parsed = CmVideoParserH265().Parse(source);
        hasKeyPicture = hasKeyPicture || parsed->IsKeyPicture();
        if (unit.type == SmH265UnitType::SPS && parsed->GetNuhLayerId() == 0)
            found = {parsed->GetWidth(), parsed->GetHeight()};
    }
    if (hasKeyPicture && found) mCachedSize = found->HasValidSize() ? *found : SmVideoAnalysisResult();
    result = mCachedSize;
    return result.HasValidSize();
}

}  // namespace NmMediaProcessing
