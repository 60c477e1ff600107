/*
 * Finds the picture size in a raw buffer of one of five codecs. Each Analyze refuses null and
 * empty input, looks for the header that holds the size and passes what it found through Report,
 * which turns a missing or invalid size into an empty result. MPEG-2 and MPEG-4 let Report write
 * to mCachedSize instead and answer from there, so their result depends on the buffers seen
 * before. Such an analyzer must therefore stay with one stream.
 */
#include "MediaProcessing/StreamAnalyzer/VideoAnalyzers.h"

#include <limits>

#include "MediaProcessing/StreamAnalyzer/PictureHeaders.h"
#include "Primitives/BitStream/StartCode.h"
#include "Primitives/BitStream/VideoHeaders.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {
namespace {

using namespace NmBitStream;
using Bytes = std::span<const std::uint8_t>;
using Size = std::optional<SmVideoAnalysisResult>;

// The upper bound for JPEG and MxPEG buffers, 2^31 - 1 bytes. Larger ones throw before any byte is
// read.
constexpr std::uint64_t LargestJPEG = std::numeric_limits<std::int32_t>::max();

// Overwrites `result` in every case. Used on a cache, it therefore erases the old size when the
// new one is invalid.
bool Report(const Size& size, SmVideoAnalysisResult& result) {
    result = size && size->HasValidSize() ? *size : SmVideoAnalysisResult();
    return result.HasValidSize();
}

Size FindH263Size(Bytes bytes) {
    // Without a start code the offset equals the size, and the header reader receives an empty
    // span.
    const auto header = ReadH263PictureHeader(bytes.subspan(FindStartCode(bytes, 0, SmStartCode::H263Picture)));
    return header ? Size(header->size) : std::nullopt;
}

// A stream with short headers may begin with MPEG-4 start codes, so both kinds are accepted until the first picture.
Size FindMPEG4Size(Bytes bytes) {
    // The condition keeps the byte after the start code readable; a start code at the very end
    // stops the search.
    for (std::uint64_t at = FindStartCode(bytes, 0, SmStartCode::Either); at + StartCodeLength < bytes.size();
         at = FindStartCode(bytes, at + StartCodeLength, SmStartCode::Either)) {
        // The third byte of an MPEG-4 start code is 1. Any other value marks a short header, which
        // is read as H.263 from here on.
        if (bytes[at + 2] != 1) return FindH263Size(bytes.subspan(at));
        const std::uint8_t code = bytes[at + StartCodeLength];
        // The layer header precedes the pictures it describes, so the search ends at the first
        // picture.
        if (code == SmMPEG4StartCode::Picture) break;
        if (code < SmMPEG4StartCode::FirstLayer || code > SmMPEG4StartCode::LastLayer) continue;
        // The first layer header decides. If it cannot be read, later ones are not tried.
        const auto size = ReadMPEG4Layer(bytes.subspan(at + StartCodeLength + 1));
        return size ? Size({size->width, size->height}) : std::nullopt;
    }
    return std::nullopt;
}

}  // namespace

bool CmVideoAnalyzerH263::Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) {
    if (data == nullptr || size == 0)
        NM_THROW(NmError::CmIntegrityError, "Null input parameters given", NmError::CmIntegrityErrorCode::InvalidInput);
    return Report(FindH263Size({data, size}), result);
}

bool CmVideoAnalyzerMPEG4::Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) {
    if (data == nullptr || size == 0)
        NM_THROW(NmError::CmIntegrityError, "Null input parameters given", NmError::CmIntegrityErrorCode::InvalidInput);
    result = {};
    // A buffer without any start code gets no size, not even the cached one, but the cache
    // survives it.
    if (FindStartCode({data, size}, 0, SmStartCode::Either) == size) return false;
    // If no header was found, the cache keeps its size; a header with an invalid size clears it.
    if (const Size found = FindMPEG4Size({data, size})) Report(found, mCachedSize);
    result = mCachedSize;
    return result.HasValidSize();
}

bool CmVideoAnalyzerMPEG2::Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) {
    if (data == nullptr || size == 0)
        NM_THROW(NmError::CmIntegrityError, "Null input parameters given", NmError::CmIntegrityErrorCode::InvalidInput);
    const Bytes bytes(data, size);
    result = {};
    std::uint64_t at = FindStartCode(bytes, 0, SmStartCode::Prefix);
    if (at == size) return false;
    // Stops at the first picture, since a sequence header behind it is not meant for it. If
    // several precede the picture, the last one wins, because each overwrites the cache.
    for (; at + StartCodeLength < size && bytes[at + StartCodeLength] != SmMPEG2StartCode::Picture;
         at = FindStartCode(bytes, at + StartCodeLength, SmStartCode::Prefix))
        if (bytes[at + StartCodeLength] == SmMPEG2StartCode::Sequence)
            Report(ReadMPEG2Size(bytes.subspan(at + StartCodeLength + 1)), mCachedSize);
    result = mCachedSize;
    return result.HasValidSize();
}

bool CmVideoAnalyzerJPEG::Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) {
    if (data == nullptr || size == 0 || size > LargestJPEG)
        NM_THROW(NmError::CmIntegrityError, "Invalid input parameters given",
                 NmError::CmIntegrityErrorCode::InvalidInput);
    return Report(ReadJPEGSize({data, size}), result);
}

bool CmVideoAnalyzerMxPEG::Analyze(const std::uint8_t* data, std::uint64_t size, SmVideoAnalysisResult& result) {
    if (data == nullptr || size == 0 || size > LargestJPEG)
        NM_THROW(NmError::CmIntegrityError, "Invalid length and/or pointer", NmError::CmIntegrityErrorCode::OutOfRange);
    const auto frame = FindMxPEGFrame({data, size});
    return Report(frame ? Size(frame->header.size) : std::nullopt, result);
}

}  // namespace NmMediaProcessing
