/*
 * Maps a position in the joined sequence to a byte through spans that carry cumulative offsets.
 * Spans are appended end to end, so the list stays sorted and can be bisected. GetByte tries its
 * copy of the last span first and searches only when the position leaves it, so Clear must drop
 * that copy too.
 */
#include "MediaProcessing/VideoCodecCommon/VideoParserDataSource.h"

#include <algorithm>

#include "MediaProcessing/VideoCodecCommon/VideoParserError.h"

namespace NmMediaProcessing {

CmVideoParserDataSourceBufferSpan::CmVideoParserDataSourceBufferSpan() {
    constexpr std::size_t usualSpanCount = 50;
    mSpans.reserve(usualSpanCount);
}

CmVideoParserDataSourceBufferSpan::CmVideoParserDataSourceBufferSpan(const std::uint8_t* data, std::uint64_t length)
    : mSpans{{0, length, data}} {}

void CmVideoParserDataSourceBufferSpan::Clear() {
    mSpans.clear();
    mCursor = {};
}

void CmVideoParserDataSourceBufferSpan::AddSpan(const std::uint8_t* data, std::uint64_t length) {
    const std::uint64_t begin = GetSize();
    mSpans.push_back({begin, begin + length, data});
}

std::uint8_t CmVideoParserDataSourceBufferSpan::GetByte(std::uint64_t position) {
    if (position < mCursor.begin || position >= mCursor.end) {
        // Finds the first span that ends after the position. After spans of 4, 0 and 3 bytes,
        // position 4 selects [4, 7), never the empty span.
        const auto span = std::partition_point(mSpans.begin(), mSpans.end(),
                                               [position](const SmSpan& each) { return each.end <= position; });
        if (span == mSpans.end())
            NM_THROW(CmVideoParserError, "Video-unit data ends before expected", CmVideoParserErrorCode::EndOfData);
        mCursor = *span;
    }
    return mCursor.data[position - mCursor.begin];
}

}  // namespace NmMediaProcessing
