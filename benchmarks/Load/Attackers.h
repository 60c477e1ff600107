// Cameras that send what costs a careless receiver its memory or its time, and the child process that serves them.
//
// Failures: std::exception.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "Host.h"
#include "Setup.h"
#include "Testing/Program.h"

namespace NmLoad {

// Runs ServeAttackers in a child process, beside the healthy cameras of the setup.
class CmAttackers {
public:
    explicit CmAttackers(SmSetup setup);

    // The numbers of the attackers follow those of the quirky cameras, and DescribeCamera takes them too. Those with a
    // wrong clock send ordinary footage.
    const std::vector<int>& GetWrongClocks() const { return mWrongClocks; }
    const std::vector<int>& GetOthers() const { return mOthers; }

private:
    const NmTesting::CmReservedPort mPort;
    std::optional<NmTesting::CmProgram> mProcess;
    std::vector<int> mWrongClocks, mOthers;
};

// An attacker's fork, which keeps its groups of pictures, behind a stage that looks for motion and imposes a mask.
class CmAttackedFork {
public:
    CmAttackedFork(const SmSetup& setup, int camera);

    std::string DescribeLiveSource() const { return DescribeBranch(mFork); }

private:
    const NmExamples::CmRegistration mFork;
    const NmExamples::CmToolkit<NmToolkit::ImLiveSourceToolkit> mLagging;  // Nobody reads it.
};

// Prints the numbers of wrong clocks and of all attackers, and "Ready", and serves them until the standard input ends.
void ServeAttackers(const SmSetup& setup);

}  // namespace NmLoad
