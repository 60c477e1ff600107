/*
 * Maps a codec value to the objects that analyse, split and parse its stream. One table holds a
 * row of factory functions for each supported family, and a codec is reduced to its family before
 * the search. FindSupportedRow answers a miss with null and FindRow with an exception; the public
 * functions build on the one that suits their contract. MPEG-2 has no row and is handled
 * separately, for the analyzer alone.
 */
#include "MediaProcessing/StreamAnalyzer/CodecTable.h"

#include <algorithm>
#include <string>
#include <utility>

#include "MediaProcessing/GenericByteData/PacketFormat.h"
#include "MediaProcessing/StreamAnalyzer/VideoAnalyzers.h"
#include "MediaProcessing/StreamAnalyzer/VideoSequenceSplitters.h"
#include "MediaProcessing/VideoCodecH264/VideoAnalyzerH264.h"
#include "MediaProcessing/VideoCodecH264/VideoSequenceSplitterH264.h"
#include "MediaProcessing/VideoCodecH265/VideoAnalyzerH265.h"
#include "MediaProcessing/VideoCodecH265/VideoParserH265.h"

namespace NmMediaProcessing {
namespace {

// The three templates return the interface type, so that their addresses fit the function pointers
// in a row. std::make_unique<T> itself returns a pointer to T, and a function pointer does not
// convert between the two.
template <class T>
std::unique_ptr<ImVideoAnalyzer> Analyzer() {
    return std::make_unique<T>();
}
template <class T>
std::unique_ptr<ImVideoSequenceSplitter> Splitter() {
    return std::make_unique<T>();
}
template <class T>
std::unique_ptr<ImVideoParser> Parser() {
    return std::make_unique<T>();
}

struct SmCodecRow {
    // Must be a value that GetCodecFamily returns. A row for a variant such as H263PlusPlus would
    // never be found.
    std::uint32_t family;
    const char* name;
    // The analyzer and the splitter are called without a check, so each row needs both. Only the
    // parser may be null.
    std::unique_ptr<ImVideoAnalyzer> (*analyzer)();
    std::unique_ptr<ImVideoSequenceSplitter> (*splitter)();
    std::unique_ptr<ImVideoParser> (*parser)();
};

constexpr SmCodecRow Codecs[] = {
    {SmVideoCodec::JPEG, "JPEG", Analyzer<CmVideoAnalyzerJPEG>, Splitter<CmBasicAcceptAllVideoSequenceSplitter>,
     nullptr},
    {SmVideoCodec::MPEG4, "MPEG-4", Analyzer<CmVideoAnalyzerMPEG4>, Splitter<CmVideoSequenceSplitterMPEG4>, nullptr},
    {SmVideoCodec::H263, "H.263", Analyzer<CmVideoAnalyzerH263>, Splitter<CmVideoSequenceSplitterH263>, nullptr},
    {SmVideoCodec::H264, "H.264", Analyzer<CmVideoAnalyzerH264>, Splitter<CmVideoSequenceSplitterH264>,
     Parser<CmVideoParserH264>},
    {SmVideoCodec::H265, "H.265", Analyzer<CmVideoAnalyzerH265>, Splitter<CmVideoSequenceSplitterH265>,
     Parser<CmVideoParserH265>},
    {SmVideoCodec::MxPEG, "Mobotix MxPEG", Analyzer<CmVideoAnalyzerMxPEG>, Splitter<CmVideoSequenceSplitterMxPEG>,
     nullptr}};

// Returns null for a codec that is not supported.
const SmCodecRow* FindSupportedRow(std::uint32_t codec) {
    // Variants find the row of their family: MPEG4ASP is first turned into MPEG4 and then matches
    // that row.
    const auto row = std::find_if(std::begin(Codecs), std::end(Codecs),
                                  [&](const SmCodecRow& each) { return each.family == GetCodecFamily(codec); });
    return row != std::end(Codecs) ? row : nullptr;
}

// Never returns without a row, so callers can use the reference directly.
const SmCodecRow& FindRow(std::uint32_t codec) {
    if (const SmCodecRow* const row = FindSupportedRow(codec)) return *row;
    // Tells a known codec without a row from a value that is no codec: MPEG2 gives "Codec type not
    // supported" and None gives "Unknown codec type".
    const char* const message = codec == SmVideoCodec::JPEG2000 ? "Codec type JPEG2000 not supported"
                                : SmVideoCodec::IsValid(codec)  ? "Codec type not supported"
                                                                : "Unknown codec type";
    NM_THROW(NmError::CmIntegrityError, message, NmError::CmIntegrityErrorCode::InvalidState);
}

}  // namespace

std::uint32_t GetCodecFamily(std::uint32_t codec) {
    switch (codec) {
        case SmVideoCodec::MPEG4ShortHeader:
        case SmVideoCodec::MPEG4ASP:
        case SmVideoCodec::MPEG4SP:
            return SmVideoCodec::MPEG4;
        case SmVideoCodec::H263PlusPlus:
            return SmVideoCodec::H263;
        // Unknown values pass through unchanged. Rejecting them is left to the search in the
        // table.
        default:
            return codec;
    }
}

std::uint32_t GetSupportedCodecFamily(std::uint32_t codec) { return FindRow(codec).family; }

bool IsVideoCodecSupported(std::uint32_t codec) { return FindSupportedRow(codec) != nullptr; }

std::string GetVideoCodecName(std::uint32_t codec) {
    // Variants share the name of their family, so H263PlusPlus gives "H.263". The list below is
    // compared with the exact value instead.
    if (const SmCodecRow* const row = FindSupportedRow(codec)) return row->name;
    constexpr std::pair<std::uint32_t, const char*> others[] = {{SmVideoCodec::MPEG1, "MPEG-1"},
                                                                {SmVideoCodec::MPEG2, "MPEG-2"},
                                                                {SmVideoCodec::JPEG2000, "JPEG2000"},
                                                                {SmVideoCodec::VC1, "VC-1"},
                                                                {SmVideoCodec::H261, "H.261"}};
    for (const auto& [other, name] : others)
        if (other == codec) return name;
    return "unknown video codec";
}

std::unique_ptr<ImVideoAnalyzer> CreateVideoAnalyzer(std::uint32_t codec) {
    // MPEG2 must be caught before FindRow, which would throw for it.
    return codec == SmVideoCodec::MPEG2 ? std::make_unique<CmVideoAnalyzerMPEG2>() : FindRow(codec).analyzer();
}

std::unique_ptr<ImVideoParser> CreateVideoParser(std::uint32_t codec) {
    // An unsupported codec already fails here with its own message and code, so the error below is
    // left for codecs that have a row but no parser.
    const SmCodecRow& row = FindRow(codec);
    if (row.parser == nullptr)
        NM_THROW(NmError::CmIntegrityError, std::string("No parser for ") + row.name + " implemented",
                 NmError::CmIntegrityErrorCode::InvalidInput);
    return row.parser();
}

std::unique_ptr<ImVideoSequenceSplitter> CreateVideoSequenceSplitter(std::uint32_t codec) {
    return FindRow(codec).splitter();
}

}  // namespace NmMediaProcessing
