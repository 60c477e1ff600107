// The trials of the load program. They print their figures, and return false if one of those misses its goal.
//
// A lost or changed picture and any error of the library end a trial with an exception.
#pragma once

#include "Setup.h"
#include "Verdict.h"

namespace NmLoad {

// Records, shows, seeks and exports all at once, while the camera server is killed and restarted.
bool RunEverything(SmSetup setup, SmTiming timing);

// Kills a recording process again and again, and reads the database back each time.
void RunKills(SmSetup setup, int kills);
// That process. It prints "Ready" once retention is at work, and records until its standard input ends.
void RecordUntilKilled(const SmSetup& setup);

// Compares the cost of a camera among sixteen with its cost among all of the setup's cameras.
bool RunScaling(SmSetup setup);

}  // namespace NmLoad
