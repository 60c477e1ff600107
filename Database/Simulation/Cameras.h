// The site's cameras, and what happens to them and to their recordings.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "Database/Engine/DatabaseForTests.h"
#include "Database/Simulation/Clients.h"
#include "Database/Simulation/ExpectedRecording.h"

namespace NmSimulation {

constexpr CmTimeSpan Hour = CmTimeSpan::FromMinutes(60);
// Deletes a camera with all its recordings.
constexpr std::uint16_t WithAllArchives = NmDatabase::SmSelectTables::Table |
                                          NmDatabase::SmSelectTables::ArchivesInSameBank |
                                          NmDatabase::SmSelectTables::ArchivesInOtherBanks;

struct SmCamera {
    std::string name;
    std::size_t disk;       // Where it records.
    std::string preBuffer;  // Where records wait for an event, or empty if it records all the time.
    std::string label = name;
    bool hasSettings = false;     // The server has confirmed them.
    bool isIdle = false;          // It waits for an event, also after a restart.
    bool isWaiting = false;       // The table does so now.
    std::size_t firstAtRisk = 0;  // A power cut may take this record and all later ones.
    bool hasMotion = false;       // What its recorder has told last.
    CmTimeSpan clockError{};
    int silentUntil = 0;           // The hour in which it sends something again.
    bool wasDeletedApart = false;  // From some disks only, because another one was away.
    CmExpectedRecording expected{};
    std::unique_ptr<NmTesting::CmTestRecorder> recorder{};  // Null while it doesn't record.
    SmPlayer player{};
};

std::vector<SmEvent> GetCameraEvents();

void RecordHour(CmSite& site, SmCamera& camera);
// Records some minutes from now on. The recorder begins again and again.
void RecordNewestPictures(CmSite& site, SmCamera& camera);
// Returns whether the server has acknowledged the picture.
bool SendPicture(CmSite& site, SmCamera& camera, const CmTimeSlice& time,
                 const std::function<NmTesting::CmTestRecorder&()>& getRecorder);
// Returns whether the camera has a live table, and notes its disk. The table can have returned with another disk.
bool FindTable(CmSite& site, SmCamera& camera);
void OpenRecorder(CmSite& site, SmCamera& camera);
void CloseRecorder(CmSite& site, SmCamera& camera);
// Returns the number of the record with this payload. Throws std::runtime_error if it is damaged or not the camera's.
std::size_t Identify(const SmCamera& camera, const std::string& payload);

}  // namespace NmSimulation
