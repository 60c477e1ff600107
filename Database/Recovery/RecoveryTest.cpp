// Names. The engine's crash tests cover the recovery of real banks.
#include <gtest/gtest.h>

#include "Database/Recovery/RepairNames.h"

using namespace NmDatabase;

namespace {

TEST(RepairNames, CarryOneTimeOnly) {
    const NmTimeStamp::CmTimeStamp time(2024, 3, 3, 14, 5, 9, 0, /*utc=*/false);
    // 218 bytes fit in front of the suffix, but they would end within a character.
    std::string longName = "x", longNameInRepair = "x";
    // Each of these characters takes two bytes in UTF-8, so the name has 1 + 240 bytes. Byte 218
    // is the second half of a character, and the cut moves back to 217 = 1 + 2 * 108, hence the
    // 108 below.
    for (int i = 0; i < 120; ++i) longName += "\u00e4";
    for (int i = 0; i < 108; ++i) longNameInRepair += "\u00e4";
    longNameInRepair += "_REPAIR_2024-03-03_14-05-09";
    // The second name keeps its lower-case infix and loses the "_1" behind the old time. The last
    // has a space inside its time, so it is not recognized and gets a second infix.
    const std::pair<const char*, const char*> cases[] = {
        {"Camera 1", "Camera 1_REPAIR_2024-03-03_14-05-09"},
        {"Cam_repair_2023-01-01_00-00-00_1", "Cam_repair_2024-03-03_14-05-09"},
        {longName.c_str(), longNameInRepair.c_str()},
        {"Cam_REPAIR_x", "Cam_REPAIR_x_REPAIR_2024-03-03_14-05-09"},
        {"Cam_REPAIR_2023-01-01 00-00-00", "Cam_REPAIR_2023-01-01 00-00-00_REPAIR_2024-03-03_14-05-09"}};
    for (const auto& c : cases) EXPECT_EQ(MakeRepairName(c.first, time), c.second);
}

TEST(RepairNames, RecognizeOnlyTheFoldersOfASplit) {
    const std::string second =
        FindFreeName("Cam", SplitSuffix, [](const std::string& name) { return name == "Cam_TEMP"; });
    EXPECT_EQ(second, "Cam_1_TEMP");
    for (const char* name : {"Cam_TEMP", "cam_temp", second.c_str()}) EXPECT_TRUE(IsSplitName(name, "Cam")) << name;
    // "Cam_old_TEMP" fails because only digits may stand between the underscore and the suffix.
    for (const char* name : {"Cam", "_TEMP", "Cam2_TEMP", "Cam_old_TEMP"})
        EXPECT_FALSE(IsSplitName(name, "Cam")) << name;
    EXPECT_FALSE(IsSplitName("_TEMP", ""));
}

}  // namespace
