// The installation under test: a database, the cameras that record into it, and a video wall.
//
// Only the thread that made an object may call it, unless a method says otherwise. Failures: std::exception, and the
// toolkits' own errors.
#pragma once

#include <atomic>
#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "DatabaseRecorder.h"
#include "Host.h"
#include "Ledger.h"
#include "Quirks.h"
#include "Setup.h"
#include "Worker.h"

namespace NmLoad {

// A server with a live bank and an archive bank in the setup's folder, and a bank for the quirky cameras.
class CmDatabase {
public:
    explicit CmDatabase(const SmSetup& setup);

    // Sets the banks' limits. Until then nothing is archived or deleted.
    void StartRetention() const;
    std::uint16_t GetPort() const { return mPort.Get(); }
    // The description of a source that plays the camera's recording. Thread-safe.
    std::string DescribeRecording(int camera) const;

private:
    const SmSetup& mSetup;
    const NmTesting::CmReservedPort mPort;
    const NmExamples::CmRegistration mServer;
};

enum class SmMotionScope { AllPictures, KeyFrames };

// One camera's way through motion detection, fork and recorder into its table, with a thread that feeds the database.
class CmChannel {
public:
    CmChannel(const SmSetup& setup, int camera, const CmDatabase& database, SmMotionScope scope);

    void ThrowIfFailed() { mWriter.ThrowIfFailed(); }
    // Deletes the recorder, stores what it has delivered, and closes the table.
    void Finish();

    // These are thread-safe.
    std::string DescribeLiveSource() const;
    const CmLedger& GetLedger() const { return mLedger; }
    std::uint64_t CountGroupsWithMotion() const { return mGroupsWithMotion; }

private:
    // Returns false if nothing has arrived.
    bool StoreNextGroup(std::int64_t timeout);
    // Quirky cameras record to the faulty disk, so this tries again until they succeed.
    void Store(const std::vector<NmToolkit::ImMediaData*>& packets);

    const SmQuirk* const mQuirk;  // Null for a steady camera.
    CmLedger mLedger;
    std::atomic<std::uint64_t> mGroupsWithMotion = 0;
    const NmExamples::CmRegistration mFork;
    NmExamples::CmDatabaseConnection mConnection;
    NmExamples::CmTableRecorder mTable;
    NmExamples::CmGroupCollector mGroups;
    CmWorker mWriter;
};

class CmSite {
public:
    // Starts to record all cameras.
    CmSite(const SmSetup& setup, SmMotionScope scope, const std::vector<int>& quirkyCameras = {});

    // These throw if storing has failed.
    void ThrowIfFailed();
    void Finish();

    // These are thread-safe.
    const CmDatabase& GetDatabase() const { return mDatabase; }
    const std::deque<CmChannel>& GetChannels() const { return mChannels; }  // Those of the steady cameras.
    const std::deque<CmChannel>& GetQuirkyChannels() const { return mQuirkyChannels; }
    std::uint64_t CountStoredPictures() const;
    // Whether every camera, the quirky ones included, has stored a picture of this time or later.
    bool HaveAllStored(std::int64_t time) const;
    // Whether the first camera's first picture has passed through both banks and is gone.
    bool HasRetentionDeleted() const;

private:
    const CmDatabase mDatabase;
    std::deque<CmChannel> mChannels, mQuirkyChannels;
};

// Shows the first sixteen cameras live, and counts their pictures instead of drawing them. The quirky cameras and other
// sources are shown beside them, and are not counted.
class CmWall {
public:
    explicit CmWall(const CmSite& site, const std::vector<std::string>& otherSources = {});

    // The pictures of the tile that has shown the fewest.
    std::uint64_t CountPicturesOfSlowestTile() const;
    // Whether every tile has shown a picture of this time or later.
    bool HaveAllShown(std::int64_t time) const;

private:
    class CmHandler;

    const NmExamples::CmToolkit<NmToolkit::ImRendererToolkit> mRenderer;
    CmHandler* mHandler;  // The renderer owns it.
    std::vector<int> mIds;
};

}  // namespace NmLoad
