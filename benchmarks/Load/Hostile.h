// The trial with hostile cameras. See README.md.
#pragma once

#include "Setup.h"
#include "Verdict.h"

namespace NmLoad {

// Records and shows healthy cameras beside the attackers. Prints its figures, and returns false if one misses its goal.
bool RunBesideAttackers(SmSetup setup, SmTiming timing);

}  // namespace NmLoad
