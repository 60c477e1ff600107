#include "Attackers.h"

#include <functional>
#include <iostream>
#include <memory>
#include <optional>
#include <sstream>
#include <stdexcept>

#include "Cameras.h"
#include "MediaProcessing/VideoCodecCommon/UnitsForTests.h"
#include "Quirks.h"
#include "Testing/Clips.h"
#include "Testing/ImageServer/StandInImageServer.h"

namespace NmLoad {
namespace {

using namespace NmExamples;
using namespace NmTesting;
using NmMediaProcessing::Bytes;
using NmMediaProcessing::NalUnit;
using NmMediaProcessing::operator+;
using Codec = NmMediaProcessing::SmVideoCodec;

constexpr std::int64_t Day = 24 * 3600 * 1000;
constexpr int WrongClocks = 4;  // The first attackers.

Bytes Repeat(const Bytes& unit, int count) {
    Bytes all;
    for (int i = 0; i < count; ++i) all.insert(all.end(), unit.begin(), unit.end());
    return all;
}

// A stream of gray H.264 pictures. The key picture has a byte for each macroblock, and each further one some 15 bytes.
class CmGrayVideo {
public:
    // The side is in macroblocks of 16 x 16 pixels.
    explicit CmGrayVideo(int side, int references = 1) : mMacroblocks(std::to_string(side * side)) {
        const std::string last = "u" + std::to_string(side - 1);
        mHeaders = NalUnit("8:103 8:66 8:0 8:62 u0 u0 u2 u" + std::to_string(references) + " 0 " + last + " " + last +
                           " 1 1 0 0") +
                   NalUnit("8:104 u0 u0 0 0 u0 u0 u0 0 00 s0 s0 s0 0 0 0");
    }
    // Without its data, the decoder has to conceal the whole picture.
    Bytes MakeKeyPicture(bool hasData = true) const {
        constexpr char predictedMacroblock[] = "00100111";
        std::string data;
        for (int i = hasData ? std::stoi(mMacroblocks) : 1; i > 0; --i) data += predictedMacroblock;
        return mHeaders + NalUnit("8:101 u0 u7 u0 4:0 u0 00 s0 " + data);
    }
    Bytes MakeCopy(int number) const {
        return NalUnit("8:65 u0 u5 u0 4:" + std::to_string(number % 16) + " 0 0 0 s0 u" + mMacroblocks);
    }

private:
    const std::string mMacroblocks;
    Bytes mHeaders;
};

struct SmAttack {
    std::string name;
    std::int64_t interval;  // In milliseconds.
    std::function<Bytes(std::int64_t time)> makePacket;
};

// Sends the same payload again and again, each time as a key picture.
SmAttack Repeated(const char* name, std::uint32_t codec, Bytes payload, std::int64_t interval = 1000) {
    return {name, interval, [codec, payload = std::move(payload)](std::int64_t time) {
                return MakeVideoPacket(codec, payload, time, time).bytes;
            }};
}

Bytes MakePicturesInOnePacket(const CmGrayVideo& video, int count) {
    Bytes payload = video.MakeKeyPicture();
    for (int i = 1; i < count; ++i) payload = std::move(payload) + video.MakeCopy(i);
    return payload;
}

// The picture is small, but its sequence header says otherwise.
Bytes MakeJpegOfManyScans() {
    const CmTemporaryFolder folder;
    WriteText(folder / "in.ppm", "P6\n40 24\n255\n" + std::string(3 * 40 * 24, static_cast<char>(200)));
    const std::string text = CmProgram({"cjpeg", "-progressive", folder / "in.ppm"}).ReadAll();
    const std::size_t frame = text.find("\xFF\xC2"), scans = text.find("\xFF\xDA"), end = text.size() - 2;
    if (frame == std::string::npos || scans == std::string::npos) throw std::runtime_error("cjpeg has failed");
    std::string jpeg = text.substr(0, end);
    for (const std::size_t field : {5, 7})
        jpeg.replace(frame + field, 2, {11584 >> 8, static_cast<char>(11584 & 0xFF)});
    for (int i = 0; i < 60; ++i) jpeg += text.substr(scans, end - scans);
    jpeg += text.substr(end);
    return {jpeg.begin(), jpeg.end()};
}

int GetFirstAttacker(const SmSetup& setup) { return GetQuirkyCameras(setup).back() + 1; }

std::vector<SmAttack> MakeAttacks(const CmFootage& footage) {
    constexpr int largest = 724, large = 511;  // 11584 x 11584 and 8176 x 8176 pixels.
    const CmGrayVideo huge(largest), tiny(4), changing(large);
    const Bytes emptyUnit{0, 0, 1, 12, 255}, filler = Bytes{0, 0, 1, 12} + Bytes(5 << 20, 255);
    const auto endless = [tiny, filler, first = std::int64_t{0}](std::int64_t time) mutable {
        const bool isKeyFrame = first == 0;
        if (isKeyFrame) first = time;
        const auto number = static_cast<int>((time - first) / 200);
        return MakeVideoPacket(Codec::H264, (isKeyFrame ? tiny.MakeKeyPicture() : tiny.MakeCopy(number)) + filler, time,
                               first, static_cast<std::uint16_t>(number))
            .bytes;
    };
    const auto alternating = [small = tiny.MakeKeyPicture(), great = changing.MakeKeyPicture()](std::int64_t time) {
        return MakeVideoPacket(Codec::H264, time / 500 % 2 == 0 ? small : great, time, time).bytes;
    };
    const auto withClock = [&](const char* name, auto convert) {
        return SmAttack{name, PictureInterval,
                        [&footage, convert](std::int64_t time) { return footage.MakePacket(0, convert(time)); }};
    };
    const std::int64_t start = 1'700'000'000'000;
    return {
        withClock("a clock that is a day ahead", [](std::int64_t time) { return time + Day; }),
        withClock("a clock that almost stands still",
                  [=](std::int64_t time) { return start + time / 10'000 % 1000 * PictureInterval; }),
        withClock("a clock that runs backwards", [=](std::int64_t time) { return 2 * start - time; }),
        withClock("a clock that jumps by years",
                  [](std::int64_t time) { return time + (time / 3000 % 2 == 0 ? 365 : -365) * Day; }),
        Repeated("1.6 million empty units", Codec::H264, tiny.MakeKeyPicture() + Repeat(emptyUnit, 1'600'000)),
        {"a group that never ends", 200, endless},
        Repeated("5000 huge pictures in a packet", Codec::H264, MakePicturesInOnePacket(huge, 5000)),
        Repeated("16 references to huge pictures", Codec::H264, MakePicturesInOnePacket(CmGrayVideo(largest, 16), 20)),
        Repeated("huge pictures without data", Codec::H264, huge.MakeKeyPicture(/*hasData=*/false), 100),
        {"small and huge pictures in turn", 500, alternating},
        Repeated("a huge JPEG of many scans", Codec::JPEG, MakeJpegOfManyScans())};
}

}  // namespace

CmAttackers::CmAttackers(SmSetup setup) {
    setup.cameraPort = mPort.Get();
    mProcess.emplace(setup.GetChildCommand("attack"));
    const std::string output = mProcess->ReadUntil("Ready\n");
    int clocks = 0, count = 0;
    if (!(std::istringstream(output) >> clocks >> count))
        throw std::runtime_error("The attackers did not start: " + output);
    for (int i = 0; i < count; ++i) (i < clocks ? mWrongClocks : mOthers).push_back(GetFirstAttacker(setup) + i);
}

CmAttackedFork::CmAttackedFork(const SmSetup& setup, int camera)
    : mFork("attacker-" + std::to_string(camera),
            Describe("source", "zfork",
                     "<buffer_current_gop/>" +
                         Describe("source", "zkr",
                                  "<stream_motion_detection detection_scope='all_frames'>"
                                  "<set_property name='Privacy_Mask' value='2x2;10;00'>" +
                                      DescribeCamera(setup, camera) + "</set_property></stream_motion_detection>"))),
      mLagging(DescribeBranch(mFork)) {
    mLagging->ConnectSimple(Timeout);
    mLagging->StartLiveStream({});
}

void ServeAttackers(const SmSetup& setup) {
    const CmFootage footage(setup);
    CmStandInImageServer server({.port = static_cast<std::uint16_t>(setup.cameraPort)});
    int camera = GetFirstAttacker(setup);
    for (const SmAttack& attack : MakeAttacks(footage))
        AddCamera(setup, camera++, server, {attack.interval, 0, attack.makePacket});
    std::cout << WrongClocks << ' ' << camera - GetFirstAttacker(setup) << "\nReady" << std::endl;
    std::cin.get();
}

}  // namespace NmLoad
