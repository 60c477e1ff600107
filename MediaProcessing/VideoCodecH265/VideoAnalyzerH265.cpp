#include "MediaProcessing/VideoCodecH265/VideoAnalyzerH265.h"

#include <optional>
#include <span>

#include "MediaProcessing/VideoCodecH265/VideoParserH265.h"
#include "Primitives/BitStream/StartCode.h"

namespace NmMediaProcessing {

using NmBitStream::FindAnnexBUnit;
using NmBitStream::FindStartCode;
using NmBitStream::SmAnnexBUnit;
using NmBitStream::SmStartCode;

bool CmVideoAnalyzerH265::Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) {
    bool hasKeyPicture = false;
    std::optional<SmVideoAnalysisResult> found;
    const std::span bytes(data, data != nullptr ? size : 0);
    result = {};
    if (FindStartCode(bytes, 0, SmStartCode::Prefix) == bytes.size()) return false;
    try {
        for (SmAnnexBUnit unit; (unit = FindAnnexBUnit(bytes, unit.offset + unit.size)).size != 0;) {
            CmVideoParserDataSourceBufferSpan source(data + unit.offset, unit.size);
            const auto parsed = CmVideoParserH265().Parse(source);
            hasKeyPicture = hasKeyPicture || parsed->IsKeyPicture();
            if (parsed->GetNalUnitType() == SmH265UnitType::SPS && parsed->GetNuhLayerId() == 0)
                found = {parsed->GetWidth(), parsed->GetHeight()};
        }
    } catch (const CmVideoParserError&) {
        // A damaged unit ends the search. Decoding must continue, so that the stream recovers.
    }
    if (hasKeyPicture && found) mCachedSize = found->HasValidSize() ? *found : SmVideoAnalysisResult();
    result = mCachedSize;
    return result.HasValidSize();
}

}  // namespace NmMediaProcessing
