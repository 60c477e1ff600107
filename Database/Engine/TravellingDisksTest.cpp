// Two servers, and two disks that travel between them. Stickers are made, moved and deleted on both, and the servers
// are restarted and killed. In the end, each server deletes what none of its stickers covers, and nothing else.
#include <gmock/gmock.h>

#include <cerrno>
#include <filesystem>
#include <map>
#include <random>
#include <set>
#include <string>

#include "Database/Engine/DatabaseForTests.h"
#include "Testing/FaultyFiles.h"

using namespace NmDatabase;
using namespace NmTesting;
namespace fs = std::filesystem;

namespace {

constexpr int Recordings = 8, Steps = 60;

// What a server should know of one sticker. A deleted one stays in the map with its step, so that
// later changes can be compared with it.
struct SmExpectedSticker {
    int recording = 0;  // The one that it locks.
    int changed = 0;    // The number of the step.
    bool isDeleted = false;
};
using CmExpectedStickers = std::map<std::string, SmExpectedSticker>;

class CmTravellingDisks : public testing::TestWithParam<unsigned> {
protected:
    struct SmServer {
        CmTestDatabase database{SmCatalogue::None};
        CmExpectedStickers stickers;
        std::set<std::string> guests;  // The disks that are here now.
    };

    // Gives 0 to count - 1, so the count must be above zero.
    int Draw(int count) { return static_cast<int>(mRandom() % static_cast<unsigned>(count)); }

    void Start(SmServer& server) {
        server.database.Start({"home"});
        server.database->Public_SetStickers({});
        // These disks are late.
        for (const std::string& disk : server.guests)
            server.database->Public_AddBank(server.database.Describe(disk.c_str()));
    }

    void Restart(SmServer& server) {
        // With the first change failing and all later ones too, the stop cannot save anything. The
        // faults have to end before the next start.
        if (Draw(2) == 0) mFiles.FailAt(1);  // A killed server writes nothing more.
        server.database.Stop();
        mFiles.FailAt(CmFaultyFiles::Never);
        Start(server);
    }

    void ChangeSticker(SmServer& server, int step) {
        const std::string id = std::to_string(Draw(4));
        // An id that is not known yet starts out as deleted, so it takes the path of a new
        // sticker.
        SmExpectedSticker& sticker =
            server.stickers.try_emplace(id, SmExpectedSticker{.isDeleted = true}).first->second;
        // This has to be read before the next line overwrites the entry. A new sticker is not
        // deleted in the same step.
        const bool isNew = sticker.isDeleted;
        sticker = {Draw(Recordings), step, !isNew && Draw(2) == 0};
        const NmTimeStamp::CmTimeStamp time = TimeOfRecord(10 * sticker.recording);
        if (sticker.isDeleted)
            server.database->Public_DeleteSticker("Gate", id);
        else if (isNew)
            server.database->Public_CreateSticker("Gate", {id, time, time});
        else
            server.database->Public_UpdateSticker("Gate", {id, time, time});
    }

    void MoveDisk(const std::string& disk) {
        const int from = mServers[0].guests.contains(disk) ? 0 : 1;
        SmServer &source = mServers[from], &target = mServers[1 - from];
        // The source lets go of the disk before its folder is renamed, and the target opens it
        // only afterwards.
        source.database->Public_RemoveBank(source.database.GetPath(disk), SmBankFiles::Keep);
        source.guests.erase(disk);
        fs::rename(source.database.GetPath(disk), target.database.GetPath(disk));
        target.database->Public_AddBank(target.database.Describe(disk.c_str()));
        target.guests.insert(disk);
        for (const auto& [id, theirs] : source.stickers) {
            // Deletions do not travel: if the source deleted a sticker in step 9 and the target
            // has it from step 4, it stays alive at the target.
            if (theirs.isDeleted) continue;
            const auto [ours, isNew] = target.stickers.try_emplace(id, theirs);
            // The later step wins. A change from step 12 replaces one from step 7, even if that
            // was a deletion.
            if (!isNew && theirs.changed > ours->second.changed) ours->second = theirs;
        }
    }

    std::mt19937 mRandom{GetParam()};
    // Declared before the servers, so it is destroyed after them.
    CmFaultyFiles mFiles{CmFaultyFiles::Never, CmFaultyFiles::SmFault::AllAfter, EIO};
    SmServer mServers[2];
};

TEST_P(CmTravellingDisks, DeletesOnlyWhatNoLivingStickerCovers) {
    for (SmServer& server : mServers) {
        Start(server);
        for (int i = 0; i < Recordings; ++i) {
            server.database.Record("Gate", "home", 10 * i, 10 * i + 1);
            // Splitting after each single record lets each one be deleted by itself.
            server.database.Split("Gate");
        }
    }
    for (const char* const disk : {"a", "b"}) {
        mServers[0].database->Public_AddBank(mServers[0].database.Describe(disk));
        mServers[0].guests.insert(disk);
    }
    for (int step = 1; step <= Steps; ++step) {
        SmServer& server = mServers[Draw(2)];
        const int event = Draw(10);
        if (event < 6)
            ChangeSticker(server, step);
        else if (event < 8)
            MoveDisk(Draw(2) == 0 ? "a" : "b");
        else
            Restart(server);
    }
    for (SmServer& server : mServers) {
        server.database->Public_DeleteTable("Gate", SmSelectTables::ArchivesInSameBank);
        // The set joins stickers on the same recording and sorts them. Two stickers on recording 3
        // give one 30, in the order in which the records are read.
        std::set<int> covered;
        for (const auto& [id, sticker] : server.stickers)
            if (!sticker.isDeleted) covered.insert(10 * sticker.recording);
        EXPECT_THAT(server.database.Read("Gate"), testing::ElementsAreArray(covered));
    }
}

// The end of the range is left out, so the seeds are 1 to 8.
INSTANTIATE_TEST_SUITE_P(, CmTravellingDisks, testing::Range(1u, 9u));

}  // namespace
