// Reads the library's own tables of toolkits and stages, so that a new one cannot be forgotten in the tests of roads.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <regex>
#include <set>
#include <string>

#include "Testing/TemporaryFolder.h"
#include "Toolkits/Entry/RoadsForTests.h"

namespace {

using namespace NmTesting;

// Returns the first group of each match.
std::set<std::string> FindRows(const std::string& file, const std::string& row) {
    const std::string text = ReadText(std::filesystem::path(SOURCES) / file);
    const std::regex pattern(row);
    std::set<std::string> names;
    for (std::sregex_iterator match(text.begin(), text.end(), pattern), end; match != end; ++match)
        names.insert((*match)[1]);
    return names;
}

bool HasTest(const std::string& suite, const std::string& name) {
    const auto& program = *testing::UnitTest::GetInstance();
    for (int i = 0; i < program.total_test_suite_count(); ++i) {
        const testing::TestSuite& each = *program.GetTestSuite(i);
        for (int j = 0; j < each.total_test_count(); ++j)
            if (each.name() == suite && each.GetTestInfo(j)->name() == name) return true;
    }
    return false;
}

TEST(Roads, LeadThroughEveryStage) {
    std::set<std::string> stages = FindRows("Toolkits/Processing/Chain/StageFactory.cpp", R"re(\n    \{"(\w+)", )re");
    // The first is no stage, and the others deliver only sound. A panoramic view bends its picture, so that the roads'
    // tests could not read it; the stage shares its way of handling items with the other picture stages.
    for (const char* exception : {"toolkit", "audio_decoder", "conditional_audio_decoder", "ptz_immer_vision"})
        EXPECT_EQ(stages.erase(exception), 1u) << exception;
    const auto roads = ListRoads();
    for (const std::string& stage : stages) {
        const auto uses = [&](const SmRoad& road) { return road.toolkit.find("<" + stage + " ") != std::string::npos; };
        EXPECT_TRUE(std::any_of(roads.begin(), roads.end(), uses)) << "ListRoads needs a row for " << stage;
    }
}

TEST(Roads, LeadThroughEveryToolkit) {
    // The test that both MaskRoadsTest.cpp and DamageRoadsTest.cpp have for it, or nothing for the reason given.
    const std::map<std::string, std::string> tests{
        {R"("audio", "aud")", "ToAnAudioHost"},
        {R"("export", "mkv")", "ToExports"},
        {R"("export", "qvks")", "ToExports"},
        {R"("export", "qvsi")", "ToExports"},
        {R"("generic", "chrec")", "ToWhatARecorderHandsOver"},
        {R"("generic", "qtd")", ""},  // It hands out toolkits, and no data.
        {R"("renderer", "vr")", "ToTheRenderersPictures"},
        {R"("search", "metadata")", "ToAnIndexedStream"},
        {R"("source", "dd")", ""},           // It needs a driver, and drivers deliver no masks.
        {R"("source", "imagefolder")", ""},  // Its files have no masks.
        {R"("source", "is")", ""},           // All roads begin with it.
        {R"("source", "qvks")", ""},         // It stores no masks, and the damaged recording is one of its tables.
        {R"("source", "tav")", "FromAMobileServer"},
        {R"("source", "zfork")", ""},  // It is in ListRoads.
        {R"("source", "zkr")", ""},    // The same.
    };
    const std::set<std::string> toolkits =
        FindRows("Toolkits/Entry/Entry.cpp", R"re(\n    \{("\w+", "\w+"), Create)re");
    EXPECT_EQ(toolkits.size(), tests.size());
    for (const std::string& toolkit : toolkits) {
        const auto test = tests.find(toolkit);
        ASSERT_NE(test, tests.end()) << "Test masks and damage with " << toolkit << ", and name the tests here.";
        for (const char* suite : {"MaskRoads", "DamageRoads"})
            EXPECT_TRUE(test->second.empty() || HasTest(suite, test->second)) << suite << "." << test->second;
    }
}

}  // namespace
