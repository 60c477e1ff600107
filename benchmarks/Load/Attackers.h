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

    // The numbers of the attackers follow those of the healthy cameras, and DescribeCamera takes them too. Those with a
    // wrong clock send ordinary footage.
    const std::vector<int>& GetWrongClocks() const { return mWrongClocks; }
    const std::vector<int>& GetOthers() const { return mOthers; }

private:
    const NmTesting::CmReservedPort mPort;
    std::optional<NmTesting::CmProgram> mProcess;
    std::vector<int> mWrongClocks, mOthers;
};

// Prints the numbers of wrong clocks and of all attackers, and "Ready", and serves them until the standard input ends.
void ServeAttackers(const SmSetup& setup);

}  // namespace NmLoad
