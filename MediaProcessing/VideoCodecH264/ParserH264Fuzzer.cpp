// Parses the input as an H.264 stream at every check level, and as the text form of the units that contain lists.
// Giving the parser one span for each byte must not change any result.
#include <cstdlib>
#include <sstream>

#include "MediaProcessing/VideoCodecH264/ParameterSets.h"
#include "MediaProcessing/VideoCodecH264/SEIMessages.h"
#include "MediaProcessing/VideoCodecH264/VideoParserH264.h"
#include "Primitives/BitStream/StartCode.h"

using namespace NmMediaProcessing;
using NmBitStream::FindAnnexBUnit;
using NmBitStream::SmAnnexBUnit;

namespace {

// Returns what the parser had put into the result even when it threw, so units rejected halfway
// are compared too.
std::unique_ptr<ImParsedVideoStreamUnit> Parse(CmVideoParserH264& parser, ImVideoParserDataSource& source) {
    SmH264VideoParserResult result;
    try {
        parser.Parse(source, result);
    } catch (const CmVideoParserError&) {
    }
    return std::move(result.parsedUnit);
}

void ParseStream(std::span<const std::uint8_t> bytes, SmH264CheckLevel level) {
    // A parser remembers earlier units, so each way of feeding needs a parser of its own that sees
    // the same units in the same order.
    CmVideoParserH264 wholeParser, scatteredParser;
    for (CmVideoParserH264* parser : {&wholeParser, &scatteredParser}) parser->SetOptions({level, true, true, true});
    for (SmAnnexBUnit unit; (unit = FindAnnexBUnit(bytes, unit.offset + unit.size)).size != 0;) {
        CmVideoParserDataSourceBufferSpan whole(&bytes[unit.offset], unit.size), scattered;
        // The loop variable has to be a reference, because AddSpan takes its address and a copy
        // would lie outside the input.
        for (const std::uint8_t& byte : bytes.subspan(unit.offset, unit.size)) scattered.AddSpan(&byte, 1);
        const auto first = Parse(wholeParser, whole), second = Parse(scatteredParser, scattered);
        // With two units their texts decide. Otherwise the pointers are compared, which differ if
        // just one is null and match if both are.
        if (first && second ? !first->Equals(*second) : first != second) std::abort();
    }
}

template <class Unit>
void Load(const std::string& text) {
    std::istringstream input(text);
    std::ostringstream output;
    Unit unit;
    try {
        unit.Load(input);
    } catch (const CmVideoParserError&) {
    }
    // The text is arbitrary, so Load may stop anywhere. Dump then has to cope with a half-filled
    // unit, for example one whose count was read but whose list was not.
    unit.Dump(output);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    for (const auto level : {SmH264CheckLevel::Tolerant, SmH264CheckLevel::Strict, SmH264CheckLevel::NoRangeChecks})
        ParseStream({data, size}, level);
    const std::string text(data, data + size);
    Load<CmParsedVideoStreamUnitH264SequenceParameterSet>(text);
    Load<CmParsedVideoStreamUnitH264PictureParameterSet>(text);
    Load<CmParsedVideoStreamUnitH264SupplementalEnhancementInformation>(text);
    Load<CmParsedVideoStreamUnitH264SliceDataPartitionA>(text);
    return 0;
}
