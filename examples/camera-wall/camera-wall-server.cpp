// Sixteen made-up cameras on the stand-in image server. Each has a minute of recording, and continues recording in real
// time for half an hour.
//
//     camera-wall-server FOLDER
//
// It writes a source description for each camera into the folder, and prints one line when they can be used.
#include <chrono>
#include <filesystem>
#include <fstream>
#include <future>
#include <iostream>
#include <thread>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Testing/Clips.h"
#include "Testing/ImageServer/StandInImageServer.h"

namespace {

using namespace NmTesting;
using NmMediaProcessing::SmVideoCodec;
using std::chrono::milliseconds;

// Camera indexes start at 0, so the masked one is labelled Camera 7.
constexpr int Cameras = 16, MaskedCamera = 6;
constexpr int PicturesInLoop = 100, PicturesInGroup = 10;
// 10 pictures take 400 ms, and the loop of 100 lasts 4 seconds. Dividing durations gives whole
// numbers: 150 groups for the recorded minute and 4500 for the half hour.
constexpr milliseconds PictureInterval(40), GroupInterval = PicturesInGroup * PictureInterval;
constexpr int RecordedGroups = std::chrono::minutes(1) / GroupInterval;
constexpr int LiveGroups = std::chrono::minutes(30) / GroupInterval;

// A few seconds of one of ffmpeg's patterns, with a red mark in the top left corner and the camera's number.
CmClip MakeLoop(int camera) {
    constexpr const char* scenes[] = {
        "testsrc2",
        "mandelbrot=start_scale=1.5:maxiter=120",
        "gradients=speed=0.03:nb_colors=3:c0=0x0b3954:c1=0x087e8b:c2=0xffc857",
        "smptehdbars",
        "sierpinski=type=carpet:jump=2:seed=1",
        "mandelbrot=start_scale=0.02:end_scale=0.005:maxiter=250",
        "gradients=speed=0.03:type=spiral:c0=0x3d348b:c1=0xf7b801",
    };
    // The scene is picked by camera % 7 and the codec by camera % 3. As 7 and 3 have no common
    // factor, the pairs differ for all 16 cameras: index 7 has the first scene again, but in
    // H.265.
    constexpr std::uint32_t codecs[] = {SmVideoCodec::H264, SmVideoCodec::H265, SmVideoCodec::MPEG4};
    const std::string scene = scenes[camera % std::size(scenes)];
    // The division is in whole numbers: indexes 0 to 6 keep their colours, 7 to 13 turn the hue by
    // 120 degrees, 14 and 15 by 240. The colour bars do not move by themselves, so they are
    // scrolled.
    const std::string filters =
        "format=yuv420p," + std::string(scene == "smptehdbars" ? "scroll=h=0.01," : "") +
        "hue=h=" + std::to_string(camera / std::size(scenes) * 120) +
        ",drawbox=x=8:y=8:w=172:h=32:c=black@0.7:t=fill,drawbox=x=16:y=16:w=16:h=16:c=red:t=fill"
        ",drawtext=text='Camera " +
        std::to_string(camera + 1) + "':x=42:y=16:fontsize=22:fontcolor=white";
    return MakeVideoClip({.codec = codecs[camera % std::size(codecs)],
                          .width = 480,
                          .height = 270,
                          .pictures = PicturesInLoop,
                          .groupLength = PicturesInGroup,
                          .source = scene,
                          .filters = filters,
                          .arguments = {"-q:v", "8", "-crf", "28"}});
}

// Cuts a group of pictures out of the loop and gives it its place in time.
SmServedRecord MakeRecord(const CmClip& loop, int camera, int group, std::int64_t time) {
    SmServedRecord record{.time = time, .mask = camera == MaskedCamera ? MakeMaskXml(8, 5) : ""};
    for (int i = 0; i < PicturesInGroup; ++i) {
        // The loop starts over after ten groups: group 10 begins at 100 % 100 = 0. Since
        // PicturesInLoop is a multiple of PicturesInGroup, a record starts where the encoder began
        // a group.
        const SmClipPacket& packet = loop[(group * PicturesInGroup + i) % loop.size()];
        const auto codec =
            NmMediaProcessing::CmGenericVideoStreamDataPacket(packet.bytes.data(), packet.bytes.size()).GetCodec();
        // A picture gets its own time, 40 ms after the one before, and the start of the group as
        // the second time: picture 3 has time + 120.
        record.packets.push_back(
            MakeVideoPacket(codec, packet.GetPayload(), time + i * PictureInterval.count(), time).bytes);
    }
    return record;
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc != 2) throw std::invalid_argument("Usage: camera-wall-server FOLDER");
    // The loops are encoded in parallel. Calling get() in camera order keeps loops[camera] right,
    // and it rethrows an encoder's exception here, to be printed by the handler of main.
    std::vector<std::future<CmClip>> encoders;
    for (int camera = 0; camera < Cameras; ++camera)
        encoders.push_back(std::async(std::launch::async, MakeLoop, camera));
    std::vector<CmClip> loops;
    for (auto& encoder : encoders) loops.push_back(encoder.get());

    CmStandInImageServer server;
    std::vector<std::string> ids;
    for (int camera = 0; camera < Cameras; ++camera) {
        // Adding 101 and dropping the first digit gives two digits: 0 becomes 101 and then 01, 15
        // becomes 116 and then 16.
        const std::string number = std::to_string(101 + camera).substr(1);
        ids.push_back(server.AddDevice({.id = "00112233-4455-6677-8899-aabbccddee" + number,
                                        .pace = SmLivePace::RealTime,
                                        .liveStart = SmLiveStart::NextAddedRecord}));
        // The folder must exist, as ofstream does not create it. The temporary stream closes at
        // the end of the statement, before Ready is printed.
        std::ofstream(std::filesystem::path(argv[1]) / ("camera-" + number + ".xml"))
            << server.GetDescription(ids.back());
    }

    const auto start =
        std::chrono::floor<milliseconds>(std::chrono::system_clock::now()) - RecordedGroups * GroupInterval;
    for (int group = 0; group < RecordedGroups + LiveGroups; ++group) {
        const auto time = start + group * GroupInterval;
        if (group == RecordedGroups) std::cout << "Ready" << std::endl;
        // The times of the recorded groups have passed, so the first 150 rounds do not wait. Later
        // rounds wait for absolute times, so the work of a round does not add up to a delay.
        std::this_thread::sleep_until(time);
        for (int camera = 0; camera < Cameras; ++camera)
            server.AddRecord(ids[camera], MakeRecord(loops[camera], camera, group, time.time_since_epoch().count()));
    }
    return 0;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
