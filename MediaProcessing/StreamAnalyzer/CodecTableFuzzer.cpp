// Gives the input to the analyzer and the splitter of every codec. Units must follow each other inside the input.

#include "MediaProcessing/GenericByteData/PacketFormat.h"
#include "MediaProcessing/StreamAnalyzer/CodecTable.h"
#include "MediaProcessing/StreamAnalyzer/ParameterSets.h"
#include "MediaProcessing/VideoCodecH265/VideoParserH265.h"
#include "Testing/Require.h"

using NmTesting::Require;
using namespace NmMediaProcessing;

namespace {

// A successful analysis must give a valid size, and a failed one must leave the result in its
// default state, with no half-read values.
void Analyze(std::uint32_t codec, const std::uint8_t* data, std::size_t size) {
    SmVideoAnalysisResult result;
    const bool found = CreateVideoAnalyzer(codec)->Analyze(data, size, result);
    Require(found ? result.HasValidSize() : result == SmVideoAnalysisResult());
}

void Split(std::uint32_t codec, const std::uint8_t* data, std::size_t size) {
    const auto splitter = CreateVideoSequenceSplitter(codec);
    SmSequenceSplitResult unit;
    for (std::uint64_t end = 0; splitter->Split(data, size, unit) && unit.length != 0;) {
        // Units must touch: each starts where the last one ended. As `end` never exceeds `size`,
        // the subtraction cannot wrap around. With 10 bytes and a first unit of 4, the second must
        // start at 4 and have at most 6.
        Require(unit.offset == end && unit.length <= size - end);
        end += unit.length;
        if (!unit.moreData) break;
    }
}

void ReadSets(std::uint32_t codec, const std::uint8_t* data, std::size_t size) {
    Require(ReadParameterSets(codec, {data, size}).content.size() <= size);
}

// The codec parameter is there only to give the function the signature that `run` expects.
void ParseWithoutStartCode(std::uint32_t, const std::uint8_t* data, std::size_t size) {
    CmVideoParserDataSourceBufferSpan source(data, size);
    CmVideoParserH265().Parse(source);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // Catches errors for each piece of work separately, since bad input may be refused with a
    // CmError and the remaining checks must still run. Other exceptions are not caught.
    const auto run = [&](auto work, std::uint32_t codec) {
        try {
            work(codec, data, size);
        } catch (const NmError::CmError&) {
        }
    };
    using Codec = SmVideoCodec;
    for (const std::uint32_t codec : {Codec::JPEG, Codec::MPEG4, Codec::H263, Codec::H264, Codec::H265, Codec::MxPEG}) {
        run(Analyze, codec);
        run(Split, codec);
        run(ReadSets, codec);
    }
    run(ParseWithoutStartCode, Codec::H265);
    return 0;
}
