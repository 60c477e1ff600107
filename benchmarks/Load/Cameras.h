// The cameras: what they film, and the child process that serves it.
//
// Failures: std::exception.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "Setup.h"
#include "Testing/ImageServer/StandInImageServer.h"
#include "Testing/Program.h"

namespace NmLoad {

// A loop of H.264 from which any process can compute the packet of any camera at any time. What is read back is
// compared with that, so nobody has to remember what was sent. Thread-safe.
class CmFootage {
public:
    // Encodes the loop into the folder, unless it is there already.
    explicit CmFootage(const SmSetup& setup);

    // The time of the camera's first key frame after 1970. It spreads the cameras' work over the second.
    static std::int64_t GetPhase(int camera);
    std::vector<std::uint8_t> MakePacket(int camera, std::int64_t time) const;

private:
    std::vector<std::vector<std::uint8_t>> mPayloads;
};

// Runs ServeCameras in a child process. Not thread-safe.
class CmCameraServer {
public:
    // Sets the camera port of the setup, and starts the server.
    explicit CmCameraServer(SmSetup& setup);

    void Start();
    void Kill();
    // The pictures of all starts together.
    std::uint64_t CountSentPictures() const;

private:
    const SmSetup& mSetup;
    const NmTesting::CmReservedPort mPort;
    std::optional<NmTesting::CmProgram> mProcess;
};

// The description of a camera's live source. The server must have been started once.
std::string DescribeCamera(const SmSetup& setup, int camera);
// Adds the camera to a server in this process, and makes its description.
void AddCamera(const SmSetup& setup, int camera, NmTesting::CmStandInImageServer& server, NmTesting::SmLiveFeed feed);

// Prints "Ready", and serves the cameras until the standard input ends.
void ServeCameras(const SmSetup& setup);

}  // namespace NmLoad
