#include "MediaProcessing/VideoCodecH264/VideoAnalyzerH264.h"

#include <algorithm>

#include "Primitives/BitStream/StartCode.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using namespace NmBitStream;

CmVideoAnalyzerH264::CmVideoAnalyzerH264() { mParser.SetOptions({.computePictureSize = true}); }

bool CmVideoAnalyzerH264::Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) {
    if (data == nullptr)
        NM_THROW(NmError::CmIntegrityError, "Null input parameters given", NmError::CmIntegrityErrorCode::InvalidInput);
    result = {};
    if (FindStartCode({data, size}, 0, SmStartCode::Prefix) == size) return false;
    if (const auto found = FindKeyPictureSize({data, size})) mCachedSize = {found->width, found->height};
    result = mCachedSize;
    return result.HasValidSize();
}

std::optional<SmH264PictureSize> CmVideoAnalyzerH264::FindKeyPictureSize(std::span<const std::uint8_t> bytes) {
    // Only the header of a slice is read, so the rest of its data need not be searched for the next unit.
    constexpr std::uint64_t longestSliceHeader = 1024;
    bool hasSPS = false;
    mParser.Reset();
    try {
        for (std::uint64_t at = FindStartCode(bytes, 0, SmStartCode::Prefix); at + StartCodeLength < bytes.size();
             at = FindStartCode(bytes, at + StartCodeLength, SmStartCode::Prefix)) {
            const std::uint32_t type = bytes[at + StartCodeLength] & 0x1F;
            const bool isSlice = type == SmH264UnitType::Slice || type == SmH264UnitType::IdrSlice;
            // Other units say nothing about the size. They can be long, and a misplaced one would end the search.
            if (!isSlice && type != SmH264UnitType::SPS && type != SmH264UnitType::PPS) continue;
            const SmAnnexBUnit unit =
                FindAnnexBUnit(isSlice ? bytes.first(std::min(bytes.size(), at + longestSliceHeader)) : bytes, at);
            CmVideoParserDataSourceBufferSpan source(bytes.data() + unit.offset, unit.size);
            SmH264VideoParserResult parsed;
            if (!mParser.Parse(source, parsed)) continue;
            if (type == SmH264UnitType::SPS) hasSPS = true;
            if (parsed.pictureSize) return parsed.isKeyPicture || hasSPS ? parsed.pictureSize : std::nullopt;
        }
    } catch (const CmVideoParserError&) {
        // A damaged unit ends the search.
    }
    return std::nullopt;
}

}  // namespace NmMediaProcessing
