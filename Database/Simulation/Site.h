// A simulated recording site: one database, some cameras, and everything that happens to them in a year.
//
// Each event is one small function, and the next one is drawn at random. The database runs no threads of its own here
// and the clock stands still between events, so a seed always gives the same year.
#pragma once

#include <cstdint>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "Database/Engine/DatabaseForTests.h"
#include "Database/Simulation/Cameras.h"
#include "Database/Simulation/Disks.h"
#include "Testing/ManualClock.h"

namespace NmSimulation {

struct SmEvent {
    const char* name;
    int weight;  // How often it happens, compared with the others.
    void (*happen)(CmSite& site);
};

enum class SmDiskQuality { Good, Poor };

class CmSite {
public:
    CmSite(std::uint64_t seed, SmDiskQuality quality);
    ~CmSite() { StopServer(); }

    // Returns an empty string, or what went wrong and the events before it.
    std::string LiveFor(int days);

    // --- For the events ---

    // Sends a request to the server. Returns false if the server was killed before it answered, or if it refused the
    // request while a disk fails.
    bool Ask(const std::function<void()>& request);
    // Repeats the request after a kill.
    void AskUntilDone(const std::function<void()>& request);
    void StartServer();
    void StopServer();
    void RestartServer();
    void SetLimits(const SmDisk& disk);
    // The setting with which a disk keeps one record of each step when it moves them to the archive.
    std::string LinkToArchive(CmTimeSpan step) const;

    // Returns the events since the last call. Throws std::runtime_error if one repeats what still holds.
    std::vector<NmDatabase::CmDatabaseEvent> TakeEvents();

    int Draw(std::size_t count) { return static_cast<int>(mRandom() % count); }
    template <class Items>
    auto& DrawFrom(Items& items) {
        return items[mRandom() % std::size(items)];
    }
    SmCamera& DrawCamera() { return DrawFrom(cameras); }
    void Note(const std::string& event) { mDiary.push_back(now.GetAsRFC3339String(false) + "  " + event); }
    std::string GetPath(const SmDisk& disk) const { return database.GetPath(disk.bank); }
    std::string GetCatalogue() const { return database.folder / "catalogue"; }
    // Returns true if the disk is missing or has failed, and the server has not had the time to recover yet.
    bool IsTroubled(const SmDisk& disk) const { return disk.isAway || disks.faults.IsTroubled(GetPath(disk)); }
    bool AreDisksWell() const;

    int hour = 0;                 // Since the site was opened.
    bool hasNewStickers = false;  // The server was killed before it confirmed them.
    CmTimeStamp now{1700000000000};
    NmTesting::CmManualClock clock{NmTesting::SmSleeps::AdvanceTheClock};
    SmDisks disks;
    NmTesting::CmTestDatabase database;
    std::vector<SmCamera> cameras;

private:
    void HappenAtRandom();
    void RunBackgroundTasks();
    void FinishBackgroundTasks();
    void CompareAll();

    std::mt19937_64 mRandom;
    int mRequests = 0;
    std::vector<SmEvent> mEvents;
    std::vector<std::string> mDiary;
    NmDatabase::CmLastingProblems mProblems;  // What the server has said since its start.
};

}  // namespace NmSimulation
