// Judges what the quirky cameras have recorded. Failures: std::exception, and the toolkits' own errors.
#pragma once

#include "Setup.h"

namespace NmLoad {

// Starts the database again and holds each recording against its ledger. So must be a signed export of it, and films
// and still images must show every picture, with and without a privacy mask. At first, the disk has bad sectors, which
// may only cost the records that they hit.
void ReadBackQuirkyCameras(const SmSetup& setup);

}  // namespace NmLoad
