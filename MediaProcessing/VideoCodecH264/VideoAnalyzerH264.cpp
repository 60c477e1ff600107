#include "MediaProcessing/VideoCodecH264/VideoAnalyzerH264.h"

#include "MediaProcessing/VideoCodecH264/VideoUnitStreamSplitterH264.h"

namespace NmMediaProcessing {

CmVideoAnalyzerH264::CmVideoAnalyzerH264() { mParser.SetOptions({.computePictureSize = true}); }

bool CmVideoAnalyzerH264::Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) {
    if (const auto found = FindKeyPictureSize(data, size)) mCachedSize = {found->width, found->height};
    result = mCachedSize;
    return result.HasValidSize();
}

std::optional<SmH264PictureSize> CmVideoAnalyzerH264::FindKeyPictureSize(const std::uint8_t* data, std::uint64_t size) {
    mParser.Reset();
    CmVideoUnitStreamSplitterH264 splitter;
    SmNALUnitPosition unit;
    try {
        for (std::uint64_t at = 0; at < size && splitter.FindNALUnit(data + at, size - at, unit) && unit.size != 0;
             at += unit.offset + unit.size) {
            CmVideoParserDataSourceBufferSpan source(data + at + unit.offset, unit.size);
            SmH264VideoParserResult parsed;
            if (mParser.Parse(source, parsed) && parsed.pictureSize)
                return parsed.isKeyPicture ? parsed.pictureSize : std::nullopt;
        }
    } catch (const CmVideoParserError&) {
        // A damaged unit ends the search.
    }
    return std::nullopt;
}

}  // namespace NmMediaProcessing
