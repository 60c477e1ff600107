// The edge cases of each stage. Collection/CollectionTest.cpp checks whole searches against a model.
#include <Ostrakit/PropertyKeys.h>
#include <gtest/gtest.h>

#include <sstream>

#include "Toolkits/MetadataSearch/Results/DataSequencers.h"

using namespace NmToolkit;
using NmTimeStamp::CmTimeStamp;

namespace {

// Concatenator and Expander are run on their own. The others are run with a real slicer, which
// feeds them.
enum SmStage { Concatenator, Expander, Slicer, Filter, NotTracked, Tracked };

// The input has "begin end number id" for each item, and "-" is the empty id. The number is the flags of a hit (1
// starts and 2 ends a sequence), or the property of a span. In the output, "|" marks the end of the input.
struct SmStageCase {
    // This becomes part of the test's name, so it has to be unique and made of letters and digits.
    const char* name;
    SmStage stage;
    const char *input, *output;
};
// GoogleTest finds this by argument-dependent lookup and shows the input of a failed case instead
// of the bytes of the struct.
void PrintTo(const SmStageCase& c, std::ostream* out) { *out << c.input; }

std::vector<SmObjectSpan> Parse(const char* input) {
    std::vector<SmObjectSpan> items;
    std::istringstream text(input);
    // The loop ends at the first item that lacks a field, so each one needs all four. The item is
    // stored after the body has run, and thus with its id already cleared.
    for (SmObjectSpan item; text >> item.begin >> item.end >> item.property >> item.objectId; items.push_back(item))
        if (item.objectId == "-") item.objectId.clear();
    return items;
}

// An empty id still leaves the blank before the bracket, as in "[0 5 ]".
std::string Show(std::int64_t begin, std::int64_t end, const std::string& id) {
    return '[' + std::to_string(begin) + ' ' + std::to_string(end) + ' ' + id + ']';
}

std::string RunTransformer(ImDataTransformer&& transformer, const char* input) {
    std::vector<SmObjectSpan> spans;
    for (const SmObjectSpan& item : Parse(input)) {
        // The property field carries the flags here. The number 3 sets both, which makes the hit a
        // whole sequence.
        const CmSearchEngineData hit({CmTimeStamp(item.begin), CmTimeStamp(item.end), (item.property & 1) != 0,
                                      (item.property & 2) != 0, item.objectId, nullptr, nullptr});
        transformer.Transform(hit, spans);
    }
    std::string output;
    // Taking the spans out of the list leaves it empty, so that only what Finish appends is shown
    // after the bar.
    for (const SmObjectSpan& span : std::exchange(spans, {})) output += Show(span.begin, span.end, span.objectId);
    output += '|';
    transformer.Finish(spans);
    for (const SmObjectSpan& span : spans) output += Show(span.begin, span.end, span.objectId);
    return output;
}

// Turns each slice into text at once, since its parts may not be used after the call.
struct SmSliceRecorder : ImSliceConsumer {
    void Add(CmSlicedData& slice) override { output += Show(slice.begin, slice.end, slice.GetObjectId()); }
    void Finish() override {}
    std::string output;
};

std::string RunChain(SmStage stage, const char* input) {
    SmSliceRecorder recorder;
    CmDataList results;
    // With two properties, the spans of a Filter case can only have property 0 or 1.
    CmDataFilter filter(2, recorder);
    CmDataSequencerNotTracked notTracked(results);
    CmDataSequencerTracked tracked(results);
    // All consumers exist in every case, but the slicer feeds just the chosen one.
    const std::map<SmStage, ImSliceConsumer*> consumers{
        {Slicer, &recorder}, {Filter, &filter}, {NotTracked, &notTracked}, {Tracked, &tracked}};
    // Empties the list, so the second call shows only the results that Finish added. For Slicer
    // and Filter there are none, and the output is the recorder's alone.
    const auto showResults = [&] {
        for (const auto& result : std::exchange(results, {})) {
            // A cast to a reference throws std::bad_cast if the type is wrong, which makes the
            // case fail.
            const auto& trigger =
                dynamic_cast<const ImUTCTimeProperty&>(*result->GetProperty(PropertyKeys::TriggerTime));
            recorder.output +=
                Show(result->GetBeginTimeStamp(), result->GetEndTimeStamp(),
                     dynamic_cast<ImSearchData&>(*result).GetText() + " @" + std::to_string(trigger.GetValue()));
        }
    };
    CmDataSlicer slicer(*consumers.at(stage));
    for (const SmObjectSpan& span : Parse(input)) slicer.Add(span);
    // What is shown here was emitted while input was still arriving, before the end was known.
    showResults();
    recorder.output += '|';
    slicer.Finish();
    showResults();
    return recorder.output;
}

class CmStage : public testing::TestWithParam<SmStageCase> {};

TEST_P(CmStage, GivesItsOutput) {
    const SmStageCase& c = GetParam();
    // The left side is a std::string, so the texts are compared and not the pointers.
    EXPECT_EQ(c.stage == Concatenator ? RunTransformer(CmDataConcatenator(), c.input)
              : c.stage == Expander   ? RunTransformer(CmDataExpander(), c.input)
                                      : RunChain(c.stage, c.input),
              c.output);
}

// In MiddleSlice, the slices 0 to 5, 5 to 6 and 6 to 10 touch, so the second one gives the trigger
// time 5 and the ids "b, a". The slice at 12 closes that run, but it only arrives when the span at
// 20 is added. In StrayEndSwallowsTheNextSequence, the first end takes the count to -1 and the
// start of b only back to 0, so b is dropped. The start of c makes it 1, and c is held until d
// arrives at 4.
const SmStageCase StageCases[] = {
    {"LatestEndWins", Concatenator, "10 20 1 a  15 30 1 a  16 18 2 a", "[10 30 a]|"},
    {"LaterObjectWaitsForEarlier", Concatenator, "10 10 1 a  20 20 1 b  30 30 2 b  40 40 2 a", "[10 40 a][20 30 b]|"},
    {"ObjectStillInViewIsFlushed", Concatenator, "10 12 1 a  20 30 3 b", "|[10 12 a][20 30 b]"},
    {"EqualBeginNeedNotWait", Concatenator, "10 12 1 a  10 30 3 b", "[10 30 b]|[10 12 a]"},
    {"FragmentWithoutStartIsDropped", Concatenator, "10 20 0 a  20 30 2 a", "|"},
    {"BackwardHitIsAnInstant", Concatenator, "10 5 3 a", "[10 10 a]|"},
    {"SamplesLastUntilTheNext", Expander, "0 0 1 a  0 1 0 b  5 5 0 a  9 11 2 a", "[0 5 a][0 5 b][5 9 a][9 11 a]|"},
    {"EarlierSampleIsDropped", Expander, "5 6 1 a  3 4 0 b", "|[5 6 a]"},
    {"StrayEndSwallowsTheNextSequence", Expander, "1 1 2 a  2 2 1 b  3 3 1 c  4 4 2 d", "[3 4 c][4 4 d]|"},
    {"Nested", Slicer, "0 10 0 a  5 6 0 b", "[0 5 a]|[5 6 b, a][6 10 a]"},
    {"NothingForAGap", Slicer, "0 2 0 a  5 6 0 b", "[0 2 a]|[5 6 b]"},
    {"Instant", Slicer, "0 10 0 a  7 7 0 d  8 9 0 e", "[0 7 a][7 7 d, a][7 8 a]|[8 9 e, a][9 10 a]"},
    {"InstantAtAnEnd", Slicer, "0 7 0 a  7 7 0 d", "[0 7 a]|[7 7 d]"},
    {"SliceThatEndsAtZero", Slicer, "-5 3 0 a  0 2 0 b  1 2 0 c", "[-5 0 a][0 1 b, a]|[1 2 b, c, a][2 3 a]"},
    {"LateSpansAreCutOrDropped", Slicer, "0 9 0 a  5 6 0 b  1 4 0 c  2 7 0 d",
     "[0 5 a]|[5 6 b, d, a][6 7 d, a][7 9 a]"},
    {"LateSpanInAGap", Slicer, "0 2 0 a  5 6 0 b  3 4 0 c", "[0 2 a][3 4 c]|[5 6 b]"},
    {"SeparatorPrecedesEmptyId", Slicer, "0 1 0 b  0 1 0 -  0 1 0 b", "|[0 1 b, ]"},
    {"ObjectNeedsEveryProperty", Filter, "0 5 0 a  0 5 1 a  0 9 0 b  0 9 1 c", "|[0 5 a]"},
    {"SceneCountsForObjects", Filter, "0 5 0 a  0 9 1 -", "|[0 5 a]"},
    {"SceneAlone", Filter, "0 5 0 -  0 9 1 -", "|[0 5 ]"},
    {"MiddleSlice", NotTracked, "0 10 0 a  5 6 0 b  12 15 0 c  20 21 0 d", "[0 10 b, a @5]|[12 15 c @12][20 21 d @20]"},
    {"LaterOfTwoMiddleSlices", NotTracked, "0 2 0 a  2 4 0 b  4 6 0 c  6 8 0 d", "|[0 8 c @4]"},
    {"TiesInOrderOfEnd", Tracked, "0 10 0 b  0 6 0 a", "|[0 6 a @3][0 10 b @5]"},
    {"HalvesAreTruncated", Tracked, "3 5 0 a  5 9 0 a", "|[3 9 a @5]"},
    {"ObjectReturnsBehindAnOpenRun", Tracked, "0 9 0 a  1 2 0 b  4 6 0 b", "|[0 9 a @4][1 2 b @1][4 6 b @5]"},
};
// The empty first argument leaves the test names without a prefix.
INSTANTIATE_TEST_SUITE_P(, CmStage, testing::ValuesIn(StageCases),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
