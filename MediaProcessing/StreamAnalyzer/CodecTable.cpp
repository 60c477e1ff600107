#include "MediaProcessing/StreamAnalyzer/CodecTable.h"

#include <string>

#include "MediaProcessing/GenericByteData/PacketFormat.h"
#include "MediaProcessing/StreamAnalyzer/VideoAnalyzers.h"
#include "MediaProcessing/StreamAnalyzer/VideoSequenceSplitters.h"
#include "MediaProcessing/VideoCodecH264/VideoAnalyzerH264.h"
#include "MediaProcessing/VideoCodecH264/VideoSequenceSplitterH264.h"
#include "MediaProcessing/VideoCodecH265/VideoAnalyzerH265.h"
#include "MediaProcessing/VideoCodecH265/VideoParserH265.h"

namespace NmMediaProcessing {
namespace {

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
    std::uint32_t family;
    const char* name;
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

const SmCodecRow& FindRow(std::uint32_t codec) {
    for (const SmCodecRow& row : Codecs)
        if (row.family == GetCodecFamily(codec)) return row;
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
        default:
            return codec;
    }
}

std::uint32_t GetSupportedCodecFamily(std::uint32_t codec) { return FindRow(codec).family; }

std::unique_ptr<ImVideoAnalyzer> CreateVideoAnalyzer(std::uint32_t codec) { return FindRow(codec).analyzer(); }

std::unique_ptr<ImVideoParser> CreateVideoParser(std::uint32_t codec) {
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
