// Cameras that send what costs a careless receiver its memory or its time, and the child process that serves them.
//
// Failures: std::exception.
#pragma once

#include <optional>
#include <vector>

#include "Setup.h"
#include "Testing/Program.h"

namespace NmLoad {

// Runs ServeAttackers in a child process, beside the healthy cameras of the setup.
class CmAttackers {
public:
    explicit CmAttackers(SmSetup setup);

    // The numbers of the attackers, which follow those of the healthy cameras. DescribeCamera takes them too. The first
    // attacker sends ordinary footage, but its clock is a day ahead.
    const std::vector<int>& GetCameras() const { return mCameras; }

private:
    const NmTesting::CmReservedPort mPort;
    std::optional<NmTesting::CmProgram> mProcess;
    std::vector<int> mCameras;
};

// Prints how many attackers there are and "Ready", and serves them until the standard input ends.
void ServeAttackers(const SmSetup& setup);

}  // namespace NmLoad
