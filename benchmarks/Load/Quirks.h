// Cameras with the quirks of real ones. What they send is judged as strictly as that of the steady cameras.
//
// Their time stamps do not tell which picture it is. So each packet ends with the time at which it was sent, which the
// ledgers hold, and with a hash of the payload before it.
//
// Failures: std::exception.
#pragma once

#include <Ostrakit/Ostrakit.h>

#include <cstddef>
#include <cstdint>
#include <vector>

#include "Setup.h"
#include "Testing/ImageServer/Recordings.h"

namespace NmLoad {

enum class SmHabit {
    None,
    StampsBackwards,  // Some time stamps repeat, and others fall.
    SendsSound,       // In the same stream, between the pictures.
    Pauses,           // For two seconds of each eight.
    RepeatsGroups,    // After a reconnection it continues with the group that the recorder has stored last.
    SetsItsClockBack  // By an hour, when it starts again.
};

struct SmQuirk {
    const char* name;
    SmHabit habit = SmHabit::None;
    int groupLength = PicturesInGroup;
    int bPictures = 0;            // They are stamped with the times at which they are shown.
    int pipeLength = 40;          // How many vectors the host can keep. Sound cuts the groups into single pictures.
    std::size_t pictureSize = 0;  // At least.
};

// Their numbers follow those of the steady cameras.
std::vector<int> GetQuirkyCameras(const SmSetup& setup);
// Returns null for all other cameras.
const SmQuirk* FindQuirk(const SmSetup& setup, int camera);
// In the order of their numbers.
std::vector<NmTesting::SmLiveFeed> MakeQuirkyFeeds(const SmSetup& setup);

// Throws if the packet is not as it was sent.
std::int64_t GetSentTime(const NmToolkit::ImMediaData& packet);
bool IsSound(const NmToolkit::ImMediaData& packet);

}  // namespace NmLoad
