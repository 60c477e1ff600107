#include "Database/Retention/FreedSpace.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <optional>
#include <utility>

#include "Testing/ManualClock.h"

using namespace NmDatabase;
using NmThread::CmDeadline;
using NmTimeStamp::CmTimeSpan;

namespace {

constexpr std::uint64_t Archive = 50, Limit = 200, Recorded = 10;  // In each step.
constexpr CmTimeSpan Step = CmTimeSpan::FromSeconds(10);

// A full disk with cameras, whose oldest archives are deleted.
class CmFullDisk {
public:
    explicit CmFullDisk(std::optional<CmTimeSpan> timeToFree, std::uint64_t takenByOthers = 0,
                        std::uint64_t everySecondArchive = Archive)
        : delay(timeToFree), mTakenByOthers(takenByOthers), mEverySecondArchive(everySecondArchive) {}

    void Live(CmTimeSpan time) {
        for (const CmDeadline end = CmDeadline::ExactlyAfter(time); !end.IsOver(); mClock.Advance(Step)) {
            for (; !mDeleted.empty() && mDeleted.front().first.IsOver(); mDeleted.pop_front())
                disk.available += mDeleted.front().second;
            freed.Note(disk);
            while (disk.available + freed.GetExpected() < Limit && freed.MayDelete()) Delete();
            disk.available -= std::min(disk.available, mTakenByOthers);
            if (disk.available < minimum + Recorded) {
                ++refused;
            } else {
                disk.available -= Recorded;
                disk.used += Recorded;
            }
        }
    }

    CmFreedSpace freed{Limit};
    SmDiskUsage disk{.available = Limit, .used = 100'000};
    std::uint64_t minimum = 0;  // Cameras leave so much free.
    int deletions = 0, refused = 0;
    std::optional<CmTimeSpan> delay;  // Until the space of a deleted archive is free. Without a value, that is never.

private:
    void Delete() {
        const SmDiskUsage before = disk;
        const std::uint64_t size = ++deletions % 2 == 0 ? Archive : mEverySecondArchive;
        disk.used -= size;
        if (delay == CmTimeSpan())
            disk.available += size;
        else if (delay)
            mDeleted.emplace_back(CmDeadline::ExactlyAfter(*delay), size);
        freed.NoteDeletion(before, size, disk);
    }

    NmTesting::CmManualClock mClock;
    const std::uint64_t mTakenByOthers, mEverySecondArchive;
    std::deque<std::pair<CmDeadline, std::uint64_t>> mDeleted;
};

constexpr CmTimeSpan Hour = CmTimeSpan::FromMinutes(60), Minute = CmTimeSpan::FromMinutes(1);

struct SmDiskCase {
    const char* name;
    std::optional<CmTimeSpan> delay;
    std::uint64_t takenByOthers;
    int deletions;  // In an hour.
    std::uint64_t everySecondArchive = Archive;
};
void PrintTo(const SmDiskCase& c, std::ostream* out) { *out << c.name; }
class CmWorkingDisk : public testing::TestWithParam<SmDiskCase> {};

TEST_P(CmWorkingDisk, LosesWhatCamerasNeedAndNoMore) {
    CmFullDisk disk(GetParam().delay, GetParam().takenByOthers, GetParam().everySecondArchive);
    disk.Live(Hour);
    EXPECT_NEAR(disk.deletions, GetParam().deletions, 3);
    EXPECT_EQ(disk.refused, 0);
    EXPECT_FALSE(disk.freed.IsInVain());
}
INSTANTIATE_TEST_SUITE_P(, CmWorkingDisk,
                         testing::Values(SmDiskCase{"FreesAtOnce", CmTimeSpan(), 0, 72},
                                         SmDiskCase{"FreesAfterAMinute", Minute, 0, 72},
                                         SmDiskCase{"AnotherProgramFillsItToo", CmTimeSpan(), 30, 4 * 72},
                                         SmDiskCase{"AnotherProgramFillsItTooAndItFreesLate", Minute, 3, 94},
                                         SmDiskCase{"TheSameWithSmallArchives", Step, 3, 180, 2}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(FreedSpace, ADiskThatKeepsWhatIsDeletedLosesAFewArchives) {
    CmFullDisk disk(std::nullopt);
    disk.Live(Hour);
    EXPECT_EQ(disk.deletions, 3) << "after a start, ten minutes, and twenty more";
    disk.delay = CmTimeSpan();
    disk.disk.available += Archive;
    disk.Live(Hour);
    EXPECT_GT(disk.deletions, 50);
    disk.delay.reset();
    disk.deletions = 0;
    disk.Live(Hour);
    const int few = disk.deletions;
    EXPECT_LE(few, 6);
    EXPECT_TRUE(disk.freed.IsInVain());
    // Recorders that try again close and open their files.
    for (int i = 0; i < 100; ++i) {
        disk.disk.available += 100;
        disk.disk.used -= 100;
        disk.Live(Minute);
        disk.disk.used += std::exchange(disk.disk.available, 0);
        disk.Live(Minute);
    }
    EXPECT_LE(disk.deletions, few + 2) << "one after an hour, and one after two more";
    // Another program writes a large file again and again, and removes it.
    disk.deletions = 0;
    for (int i = 0; i < 5; ++i) {
        disk.disk.available += 6 * Archive;
        disk.Live(Hour);
    }
    EXPECT_LE(disk.deletions, 5 * 3);
    // An export is added as a bank, and the snapshot is removed.
    ++disk.disk.banks;
    disk.disk.used += 1000;
    disk.freed.Note(disk.disk);
    EXPECT_TRUE(disk.freed.IsInVain());
    disk.disk.available += disk.deletions * Archive;
    disk.freed.Note(disk.disk);
    EXPECT_TRUE(disk.freed.MayDelete());
    EXPECT_FALSE(disk.freed.IsInVain());
}

// Each time that the file goes, it looks as if deleting had freed something.
TEST(FreedSpace, ADiskThatKeepsWhatIsDeletedLosesAFewArchivesAlsoIfAnotherFileComesAndGoes) {
    CmFullDisk disk(CmTimeSpan{});
    disk.minimum = 3 * Archive;
    disk.Live(Hour);
    disk.delay.reset();
    disk.deletions = 0;
    for (int i = 0; i < 500; ++i) {
        const std::uint64_t file = std::min(disk.disk.available, disk.minimum);
        disk.disk.available -= file;
        disk.Live(Minute);
        disk.disk.available += file;
        disk.Live(Minute);
    }
    EXPECT_LE(disk.deletions, 30);
}

// A player in another process may hold the oldest archive just when the first one is deleted after a start.
TEST(FreedSpace, AWrongVerdictRefusesCamerasForMinutesOnly) {
    CmFullDisk disk(std::nullopt);
    disk.Live(Minute);
    disk.delay = CmTimeSpan();
    disk.Live(Hour);
    EXPECT_GT(disk.deletions, 40);
    EXPECT_LT(disk.refused, 60);
}

// The space that a snapshot returns is used up by another program. That hides more than the next archives free.
TEST(FreedSpace, AWrongVerdictRefusesCamerasForMinutesOnlyAlsoAfterADayWithASnapshot) {
    CmFullDisk disk(std::nullopt);
    disk.Live(Hour * 24);
    disk.disk.available += 10 * Limit;
    disk.freed.Note(disk.disk);
    disk.disk.available -= 9 * Limit;
    disk.delay = Minute;
    disk.refused = 0;
    disk.Live(Hour * 24);
    EXPECT_LT(disk.refused, 60);
}

// Each archive is held until the last snapshot that has it is removed.
TEST(FreedSpace, ADiskWhoseSnapshotsAreKeptForADayIsTriedAgainEachTimeThatOneGoes) {
    CmFullDisk disk(Hour * 24);
    disk.Live(Hour * 24 * 7);
    disk.deletions = 0;
    disk.Live(Hour * 24);
    EXPECT_GT(disk.deletions, 50);
}

// The program takes about as much as the archives free, which appears little by little.
TEST(FreedSpace, ADiskThatFreesLateIsNotGivenUpIfAnotherProgramFillsItFast) {
    CmFullDisk disk(Minute, 15);
    disk.Live(Hour);
    EXPECT_FALSE(disk.freed.IsInVain());
    EXPECT_LT(disk.refused, 10);
}

// It does so each night, and the first time before anything was deleted.
TEST(FreedSpace, ADiskThatFreesLateIsNotGivenUpIfAnotherProgramHasFilledIt) {
    CmFullDisk disk(Minute);
    for (int night = 0; night < 3; ++night) {
        disk.disk.available = 100 * Limit;
        disk.freed.Note(disk.disk);
        disk.disk.available = Limit;
        disk.deletions = 0;
        disk.Live(Hour);
        EXPECT_NEAR(disk.deletions, 72, 3) << night;
        EXPECT_EQ(disk.refused, 0) << night;
    }
}

// After a start, the disk has freed nothing yet when another bank on it answers for the first time.
TEST(FreedSpace, ADiskThatFreesLateIsNotGivenUpIfItsBanksChange) {
    CmFullDisk disk(Minute);
    disk.Live(Step + Step);
    ASSERT_EQ(disk.deletions, 1);
    ++disk.disk.banks;
    disk.disk.used += 1000;
    disk.Live(Hour);
    EXPECT_NEAR(disk.deletions, 72, 3);
}

// In this rhythm, each deletion would be compared with what another number of banks uses.
TEST(FreedSpace, ADiskThatKeepsWhatIsDeletedLosesAFewArchivesAlsoIfItsBanksComeAndGo) {
    CmFullDisk disk(std::nullopt);
    for (int i = 0; i < 100; ++i) {
        disk.Live(CmTimeSpan::FromSeconds(110));
        ++disk.disk.banks;
        disk.Live(CmTimeSpan::FromSeconds(130));
        --disk.disk.banks;
    }
    EXPECT_LE(disk.deletions, 8);
}

}  // namespace
