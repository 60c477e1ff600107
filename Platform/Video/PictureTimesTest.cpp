/*
 * Runs short scripts against CmPictureTimes and compares the times that the pictures take, in the
 * order of taking. The number in a step is a time for an added unit and otherwise the unit's
 * position in the script, counted from 1. The tag holds that position too, so a picture paired
 * with the wrong unit fails the test.
 */
#include "Platform/Video/PictureTimes.h"

#include <gmock/gmock.h>

#include <sstream>
#include <string>
#include <vector>

namespace NmPlatform {
namespace {

// A script of steps: "K40" and "P40" add a key or other unit with that time, "-2" and "<2" drop the second unit as
// plain or leading, and ">2" takes its picture.
struct SmTimesCase {
    const char* name;
    const char* script;
    std::vector<std::uint64_t> times;
};
void PrintTo(const SmTimesCase& c, std::ostream* out) { *out << c.script; }
class CmPictureTimesTest : public testing::TestWithParam<SmTimesCase> {};

TEST_P(CmPictureTimesTest, PairsPicturesWithTimes) {
    CmPictureTimes times;
    // The entry at 0 is a filler. It makes ids[1] the first unit, and the size before each push
    // the new unit's position.
    std::vector<CmPictureTimes::Id> ids{0};
    std::vector<std::uint64_t> taken;
    std::istringstream script(GetParam().script);
    char step;
    for (std::uint64_t value; script >> step >> value;) {
        if (step == 'K' || step == 'P') ids.push_back(times.Add({std::ssize(ids), value, step == 'K'}));
        if (step == '-' || step == '<') times.Drop(ids[value], step == '<' ? SmLoss::Leading : SmLoss::Plain);
        if (step != '>') continue;
        const auto label = times.Take(ids[value]);
        ASSERT_TRUE(label);
        EXPECT_EQ(label->tag, static_cast<std::int64_t>(value));
        taken.push_back(label->time);
    }
    EXPECT_EQ(taken, GetParam().times);
}

// In LostUnitWhoseTimeIsTaken, pictures 1 and 3 take 10 and 20. Unit 2 then finds its own 20 gone
// and removes 30, so unit 4 gets 40.
INSTANTIATE_TEST_SUITE_P(
    , CmPictureTimesTest,
    testing::Values(SmTimesCase{"StampedInCodingOrder", "K10 P20 >1 P30 >3 >2", {10, 20, 30}},
                    SmTimesCase{"StampedInDisplayOrder", "K10 P30 >1 P20 >3 >2", {10, 20, 30}},
                    SmTimesCase{"LostUnitTakesItsTime", "K10 P20 -2 P30 >1 >3", {10, 30}},
                    SmTimesCase{"LostUnitWhoseTimeIsTaken", "K10 P20 P30 >1 >3 -2 P40 >4", {10, 20, 40}},
                    SmTimesCase{"LeadingPictureTakesTheEarliest", "K10 P20 <2 P30 >1 >3", {20, 30}},
                    SmTimesCase{"UnnoticedLossEndsWithTheGroup", "K10 P20 P30 >1 >3 K40 P50 >4 >5", {10, 20, 40, 50}},
                    SmTimesCase{"ClockSetBackAtKeyPicture", "K100 P110 >1 K10 >2 P20 >3 >4", {100, 110, 10, 20}}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace NmPlatform
