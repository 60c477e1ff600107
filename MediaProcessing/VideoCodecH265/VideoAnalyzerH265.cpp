/*
 * Reads the units up to the first base layer slice, collects their parameter sets, and looks up
 * the SPS if that slice belongs to a key picture. Parameter sets and size outlive the call, so
 * buffers must come in stream order.
 */
#include "MediaProcessing/VideoCodecH265/VideoAnalyzerH265.h"

#include <span>

#include "Primitives/BitStream/StartCode.h"

namespace NmMediaProcessing {

using NmBitStream::FindAnnexBUnit;
using NmBitStream::FindStartCode;
using NmBitStream::SmAnnexBUnit;
using NmBitStream::SmStartCode;

bool CmVideoAnalyzerH265::Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) {
    // A null pointer gives an empty span, which the next check turns into false.
    const std::span bytes(data, data != nullptr ? size : 0);
    result = {};
    if (FindStartCode(bytes, 0, SmStartCode::Prefix) == bytes.size()) return false;
    try {
        for (SmAnnexBUnit unit; (unit = FindAnnexBUnit(bytes, unit.offset + unit.size)).size != 0;) {
            CmVideoParserDataSourceBufferSpan source(data + unit.offset, unit.size);
            const auto parsed = CmVideoParserH265().Parse(source);
            if (parsed->GetNuhLayerId() != 0) continue;
            mParameterSets.Add(parsed);
            if (!parsed->IsVcl()) continue;
            const auto sps = parsed->IsKeyPicture() ? mParameterSets.FindSps(*parsed) : nullptr;
            if (sps) mCachedSize = {sps->GetWidth(), sps->GetHeight()};
            break;
        }
    } catch (const CmVideoParserError&) {
        // A damaged unit ends the search. Decoding must continue, so that the stream recovers.
    }
    // A known SPS without a usable size clears the cache, so that the size of an older picture is
    // not reported.
    if (!mCachedSize.HasValidSize()) mCachedSize = {};
    result = mCachedSize;
    return result.HasValidSize();
}

}  // namespace NmMediaProcessing
