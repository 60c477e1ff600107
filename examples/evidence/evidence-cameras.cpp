// Two made-up cameras with microphones on the stand-in image server. Each sends ten seconds in real time.
//
//     evidence-cameras FOLDER
//
// It writes the source descriptions NAME-video.xml and NAME-audio.xml into the folder, prints one line when they can be
// used, and ends after ten minutes.
#include <chrono>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <thread>

#include "Testing/Clips.h"
#include "Testing/ImageServer/StandInImageServer.h"

namespace {

using namespace NmTesting;

constexpr int Seconds = 10;

// A street with the neighbour's house at the top right. A van drives by, which takes three seconds.
CmClip MakeVideo(const std::string& name, int vanAt, std::int64_t beginTime) {
    const std::string scene =
        "drawbox=y=200:h=160:c=0x5b8c51:t=fill,drawbox=y=250:h=80:c=0x484c52:t=fill,"
        "drawbox=x=400:y=60:w=220:h=160:c=0xb5653f:t=fill,drawbox=x=490:y=96:w=60:h=34:c=0xfff3b0:t=fill,"
        "drawtext=text=private:x=494:y=106:fontsize=15,"
        "drawtext=text=' Delivery ':fontsize=44:box=1:boxborderw=16:y=255:x='(t-" +
        std::to_string(vanAt) + ")*300-250',drawtext=text='" + name + "':x=16:y=16:fontsize=28:fontcolor=white";
    return MakeVideoClip({.width = 640,
                          .height = 360,
                          .pictures = 25 * Seconds,
                          .groupLength = 25,
                          .beginTime = beginTime,
                          .source = "color=c=0x6fa8dc",
                          .filters = scene});
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc != 2) throw std::invalid_argument("Usage: evidence-cameras FOLDER");
    const std::filesystem::path folder = argv[1];
    std::filesystem::create_directories(folder);
    const std::int64_t now =
        std::chrono::floor<std::chrono::milliseconds>(std::chrono::system_clock::now()).time_since_epoch().count();

    CmStandInImageServer server;
    int devices = 0;
    const auto add = [&](const std::string& file, SmServedMedia media, const CmClip& clip) {
        const std::string id =
            server.AddDevice({.id = "00112233-4455-6677-8899-aabbccddee0" + std::to_string(++devices),
                              .media = media,
                              .records = GroupIntoRecords(clip),
                              .pace = SmLivePace::RealTime});
        std::ofstream(folder / file) << server.GetDescription(id);
    };
    for (const auto& [name, vanAt] : {std::pair<std::string, int>("gate", 2), std::pair<std::string, int>("yard", 4)}) {
        add(name + "-video.xml", SmServedMedia::Video, MakeVideo(name, vanAt, now));
        add(name + "-audio.xml", SmServedMedia::Audio,
            MakeAudioClip({.codec = NmMediaProcessing::SmAudioCodec::MPEG4AAC,
                           .sampleRate = 16000,
                           .milliseconds = 1000 * Seconds,
                           .beginTime = now}));
    }
    std::cout << "Ready" << std::endl;
    std::this_thread::sleep_for(std::chrono::minutes(10));
    return 0;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
