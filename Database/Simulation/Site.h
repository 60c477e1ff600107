// A simulated recording site: one database, some cameras, and everything that happens to them in a year.
//
// Each event is one small function, and the next one is drawn at random. After each day, everything that a client can
// see is compared with a plain list of what the cameras have sent. The database runs no threads of its own here and the
// clock stands still between events, so a seed always gives the same year.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "Database/Engine/DatabaseForTests.h"
#include "Database/Simulation/ExpectedRecording.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

namespace NmSimulation {

struct SmDisk {
    std::string bank;
    bool isAway = false;
    bool isKnown = true;  // False if the server was started without it.
};

// Somebody who watches a camera's recordings. It never keeps the camera from anything.
struct SmPlayer {
    NmDatabase::CmTablePtr table;
    NmDatabase::NmInterface::ImTableReadCursor* cursor = nullptr;
};

struct SmCamera {
    std::string name;
    std::size_t disk;       // Where it records.
    std::string preBuffer;  // Where records wait for an event, or empty if it records all the time.
    std::string label = name;
    bool hasSettings = false;     // The server has confirmed them.
    bool isWaiting = false;       // For an event.
    std::size_t firstAtRisk = 0;  // A power cut may take this record and all later ones.
    CmTimeSpan clockError{};
    CmExpectedRecording expected{};
    std::unique_ptr<NmTesting::CmTestRecorder> recorder{};  // Null while it doesn't record.
    SmPlayer player{};
};

class CmSite {
public:
    explicit CmSite(std::uint64_t seed);
    ~CmSite() { StopServer(); }

    // Returns an empty string, or what went wrong and the events before it.
    std::string LiveFor(int days);

private:
    using CmCursor = NmDatabase::NmInterface::ImTableReadCursor;
    enum class SmDirection { Forward, Backward };
    struct SmEvent {
        const char* name;
        int weight;  // How often it happens, compared with the others.
        void (CmSite::*happen)();
    };
    static const std::vector<SmEvent> Events;

    // --- Each hour ---
    void RecordHour(SmCamera& camera);
    void Record(SmCamera& camera, const CmTimeSlice& time);
    void Watch(SmCamera& camera);
    void HappenAtRandom();
    void RunBackgroundTasks();
    void FinishBackgroundTasks();

    // --- At random ---
    void SplitTable();
    void RestartRecorder();
    void RestartServer();
    void KillServerSoon();
    void CutPowerSoon();
    void SetCameraClock();
    void DeleteCamera();
    void AddSticker();
    void RemoveSticker();
    void TakeOutDisk();
    void ReturnDisk();
    void WaitForEvent();
    void CommitEvent();
    void MoveCamera();
    void RenameCamera();
    void PlayCamera();
    void EncryptCamera();

    // --- Each day ---
    void Compare();
    void Compare(SmCamera& camera);
    // Returns the number of the record at the cursor.
    std::size_t Read(const SmCamera& camera, CmCursor& cursor);
    // Returns the numbers of the records in the order in which they are played.
    std::vector<int> Play(const SmCamera& camera, CmCursor& cursor, SmDirection direction);
    void Search(const SmCamera& camera, CmCursor& cursor);

    // Sends a request to the server. Returns false if the server was killed before it answered.
    template <class Request>
    bool Ask(const Request& request);
    // Repeats the request after a kill.
    template <class Request>
    void AskUntilDone(const Request& request);
    void ClosePlayer(SmCamera& camera);
    void OpenRecorder(SmCamera& camera);
    void CloseRecorder(SmCamera& camera);
    void StartServer();
    void StopServer();
    bool IsServerDown() const { return mFiles.HasStruck() || (mPower && mPower->HasStruck()); }
    bool IsAnyDiskAway() const;
    std::string GetPath(const SmDisk& disk) const { return mDatabase.GetPath(disk.bank); }

    int Draw(int count) { return static_cast<int>(mRandom() % static_cast<std::uint64_t>(count)); }
    SmCamera& DrawCamera() { return mCameras[static_cast<std::size_t>(Draw(static_cast<int>(mCameras.size())))]; }
    void Note(const std::string& event);

    std::mt19937_64 mRandom;
    std::vector<SmDisk> mDisks{{"a"}, {"b"}, {"archive"}};
    std::vector<SmCamera> mCameras;
    CmTimeStamp mNow{1700000000000};
    std::vector<std::string> mDiary;

    NmTesting::CmManualClock mClock{NmTesting::SmSleeps::AdvanceTheClock};
    const NmTesting::CmSkippedSyncs mSkippedSyncs{};
    // A killed server is one that can't change any file from some moment on.
    NmTesting::CmFaultyFiles mFiles{NmTesting::CmFaultyFiles::Never, NmTesting::CmFaultyFiles::SmFault::AllAfter, EIO};
    NmTesting::CmTestDatabase mDatabase{NmTesting::SmCatalogue::None};
    // It follows each write and each flush, and leaves what a power cut may leave.
    std::optional<NmTesting::CmPowerCut> mPower;
};

}  // namespace NmSimulation
