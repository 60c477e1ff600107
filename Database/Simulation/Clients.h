// What clients see. After each day, all of it is compared with what the cameras have sent. Some players stay connected
// while everything else happens.
#pragma once

#include <vector>

#include "Database/Engine/Database.h"

namespace NmSimulation {

class CmSite;
struct SmCamera;
struct SmEvent;

// Somebody who watches a camera's recordings. It never keeps the camera from anything.
struct SmPlayer {
    NmDatabase::CmTablePtr table{};
    NmDatabase::NmInterface::ImTableReadCursor* cursor = nullptr;
};

std::vector<SmEvent> GetClientEvents();

// Returns the numbers of the camera's records in the order in which they are played.
std::vector<int> PlayAll(NmDatabase::CmDatabase& server, const SmCamera& camera);
void GoOnWatching(CmSite& site, SmCamera& camera);
void ClosePlayer(CmSite& site, SmCamera& camera);
// Throws std::runtime_error if a promise was broken.
void Compare(CmSite& site, SmCamera& camera);

}  // namespace NmSimulation
