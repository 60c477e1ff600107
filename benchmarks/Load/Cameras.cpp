/*
 * Makes the footage of the simulated cameras, and runs the child process that serves it. One
 * encoded loop lies on disk, and a packet follows from the camera's number and the time alone. The
 * parent puts its reserved port into the setup, starts the child and waits for "Ready"; by then
 * the child has written the descriptions that DescribeCamera reads. The count of sent pictures
 * lies in a mapped file, so it outlives each child.
 */
#include "Cameras.h"

#include <sys/mman.h>

#include <atomic>
#include <iostream>
#include <stdexcept>
#include <utility>

#include "Quirks.h"
#include "Testing/Clips.h"
#include "Testing/TemporaryFolder.h"

namespace NmLoad {
namespace {

using namespace NmTesting;

// A whole number of groups, so that the loop wraps from the end of one group to the start of
// another.
constexpr int PicturesInLoop = 4 * PicturesInGroup;

std::filesystem::path GetDescriptionFile(const SmSetup& setup, int camera) {
    return setup.folder / "cameras" / (std::to_string(camera) + ".xml");
}

// A number in a shared mapping of a file, so that it is exact even if its process is killed.
class CmSentCounter {
public:
    explicit CmSentCounter(const SmSetup& setup) {
        const CmDescriptor file(Checked(open((setup.folder / "sent").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)));
        // A new file is filled with zeros, and one that has this size already keeps its count, so
        // counting goes on after a restart.
        Checked(ftruncate(file.Get(), sizeof *mCount));
        // The mapping stays valid when the descriptor is closed at the end of the constructor.
        void* const memory = mmap(nullptr, sizeof *mCount, PROT_READ | PROT_WRITE, MAP_SHARED, file.Get(), 0);
        if (memory == MAP_FAILED) throw std::system_error(errno, std::generic_category(), "mmap");
        mCount = static_cast<std::uint64_t*>(memory);
    }
    CmSentCounter(const CmSentCounter&) = delete;
    CmSentCounter& operator=(const CmSentCounter&) = delete;
    ~CmSentCounter() { munmap(mCount, sizeof *mCount); }

    std::atomic_ref<std::uint64_t> Get() const { return std::atomic_ref<std::uint64_t>(*mCount); }

private:
    std::uint64_t* mCount;
};

// A test pattern that stands still for the second half of the loop, so that motion starts and ends.
void EncodeLoop(const std::filesystem::path& folder, int kilobits) {
    const std::string rate = std::to_string(kilobits) + "k";
    const CmClip clip = MakeVideoClip(
        {.width = 640,
         .height = 360,
         .pictures = PicturesInLoop,
         .picturesPerSecond = PicturesPerSecond,
         .groupLength = PicturesInGroup,
         .filters = "trim=end_frame=" + std::to_string(PicturesInLoop / 2) + ",tpad=stop=-1:stop_mode=clone",
         .arguments = {"-b:v", rate, "-maxrate", rate, "-bufsize", std::to_string(kilobits / 4) + "k", "-nal-hrd",
                       "cbr"}});
    std::filesystem::create_directories(folder);
    for (std::size_t i = 0; i < clip.size(); ++i) {
        const auto payload = clip[i].GetPayload();
        WriteText(folder / std::to_string(i), {payload.begin(), payload.end()});
    }
}

}  // namespace

CmFootage::CmFootage(const SmSetup& setup) {
    const std::filesystem::path folder = setup.folder / "footage";
    if (!exists(folder)) EncodeLoop(folder, setup.kilobits);
    for (int i = 0; i < PicturesInLoop; ++i) {
        const std::string payload = ReadText(folder / std::to_string(i));
        mPayloads.emplace_back(payload.begin(), payload.end());
    }
}

// The factor shares no divisor with the length of the loop, so no two cameras send the same packet.
std::int64_t CmFootage::GetPhase(int camera) { return camera * 1531 % (PicturesInLoop * PictureInterval); }

std::vector<std::uint8_t> CmFootage::MakePacket(int camera, std::int64_t time) const {
    // The time must not precede the phase, because a negative remainder is no index into the
    // payloads.
    const std::int64_t number = (time - GetPhase(camera)) / PictureInterval;
    // The fourth picture of a group, with remainder 3, gets a key frame time three intervals
    // before its own.
    const std::int64_t keyFrameTime = GetPhase(camera) + (number - number % PicturesInGroup) * PictureInterval;
    // The last argument wraps at 16 bits: picture 65537 gets 1.
    return MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, mPayloads.at(number % PicturesInLoop), time,
                           keyFrameTime, static_cast<std::uint16_t>(number))
        .bytes;
}

CmCameraServer::CmCameraServer(SmSetup& setup) : mSetup(setup) {
    // Must precede Start: mSetup refers to this same object, from which the child's command is
    // made.
    setup.cameraPort = mPort.Get();
    Start();
}

void CmCameraServer::Start() {
    mProcess.emplace(mSetup.GetChildCommand("serve"));
    const std::string output = mProcess->ReadUntil("Ready\n");
    if (output != "Ready\n") throw std::runtime_error("The camera server did not start: " + output);
}

void CmCameraServer::Kill() {
    mProcess->Kill();
    // Nothing is expected after "Ready", so any remaining output is taken for an error message.
    const std::string output = mProcess->ReadAll();
    if (!output.empty()) throw std::runtime_error("The camera server has failed: " + output);
}

std::uint64_t CmCameraServer::CountSentPictures() const { return CmSentCounter(mSetup).Get(); }

std::string DescribeCamera(const SmSetup& setup, int camera) { return ReadText(GetDescriptionFile(setup, camera)); }

void AddCamera(const SmSetup& setup, int camera, CmStandInImageServer& server, SmLiveFeed feed) {
    // Adding 10000 keeps the last group of the id at twelve digits for cameras below 90000: camera
    // 7 ends in 10007.
    const std::string id = server.AddDevice(
        {.id = "00112233-4455-6677-8899-aabbccd" + std::to_string(10000 + camera), .feed = std::move(feed)});
    create_directories(GetDescriptionFile(setup, camera).parent_path());
    WriteText(GetDescriptionFile(setup, camera), server.GetDescription(id));
}

void ServeCameras(const SmSetup& setup) {
    const CmFootage footage(setup);
    const CmSentCounter sent(setup);
    const std::vector<SmLiveFeed> quirkyFeeds = MakeQuirkyFeeds(setup);
    CmStandInImageServer server({.port = static_cast<std::uint16_t>(setup.cameraPort)});
    for (int camera = 0; camera < setup.cameras; ++camera) {
        // The camera's number is copied because the loop changes it. The footage and the counter
        // are captured by reference, so they are declared before the server and outlive it.
        const auto makePacket = [&, camera](std::int64_t time) {
            ++sent.Get();
            return footage.MakePacket(camera, time);
        };
        AddCamera(setup, camera, server, {PictureInterval, CmFootage::GetPhase(camera), makePacket});
    }
    // Quirky cameras take the numbers after the healthy ones: with 10 healthy cameras, the first
    // is 10.
    int camera = setup.cameras;
    for (const SmLiveFeed& feed : quirkyFeeds) AddCamera(setup, camera++, server, feed);
    // Comes after all descriptions are written, and is flushed because the parent blocks until it
    // arrives.
    std::cout << "Ready" << std::endl;
    std::cin.get();
}

}  // namespace NmLoad
