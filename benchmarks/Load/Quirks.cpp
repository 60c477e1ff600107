/*
 * Simulates cameras that each deviate from a steady one in some way, and recognises their packets
 * when they are read back. A camera number beyond the steady ones selects an entry of the table,
 * and a feed asks its camera object for the packet of each moment. The object repeats one
 * generated clip, changes its stamps or leaves gaps as the habit demands, and signs each payload.
 * GetSentTime later checks that signature and returns the time in it.
 */
#include "Quirks.h"

#include <cstdio>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

#include "Ledger.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Testing/Clips.h"

namespace NmLoad {
namespace {

using namespace NmTesting;
using Bytes = std::vector<std::uint8_t>;
using Codec = NmMediaProcessing::SmVideoCodec;

constexpr std::int64_t Hour = 3'600'000;
// Milliseconds since 1970 have 13 digits from 2001 until 2286, and a 64-bit hash fills 16
// hexadecimal ones. GetSentTime cuts the trailer by these fixed widths.
constexpr std::size_t TimeDigits = 13, HashDigits = 16;

// The position decides the number: with 10 steady cameras, camera 12 has the third entry.
constexpr SmQuirk Quirks[] = {
    {"repeated and falling time stamps", SmHabit::StampsBackwards},
    {"B pictures", SmHabit::None, PicturesInGroup, 2},
    {"groups of 12 seconds and 8 MB", SmHabit::None, 12 * PicturesPerSecond, 0, 30, 27'000},
    {"sound within groups", SmHabit::SendsSound, PicturesInGroup, 0, 400},
    {"pauses", SmHabit::Pauses},
    {"groups that arrive twice", SmHabit::RepeatsGroups},
    {"a clock that is set back", SmHabit::SetsItsClockBack},
};

// Many cameras send the same pictures.
const CmClip& GetGroup(int length, int bPictures) {
    static std::map<std::pair<int, int>, CmClip> groups;
    CmClip& group = groups[{length, bPictures}];
    if (group.empty())
        group = MakeVideoClip(
            {.width = 64, .height = 48, .pictures = length, .groupLength = length, .bPictures = bPictures});
    return group;
}

std::string HashPayload(std::string_view payload) {
    char text[HashDigits + 1];
    std::snprintf(text, sizeof text, "%016zx", std::hash<std::string_view>()(payload));
    return text;
}

// Appends a unit of filler data, which decoders ignore.
Bytes Sign(Bytes payload, std::int64_t time) {
    const std::string text = std::to_string(time);
    // A start code and the H.264 unit type 12. With 13 digits of time and 16 of hash, the trailer
    // is 33 bytes long, and the hash covers all that precedes it.
    payload.insert(payload.end(), {0, 0, 1, 12});
    payload.insert(payload.end(), text.begin(), text.end());
    const std::string hash = HashPayload({reinterpret_cast<const char*>(payload.data()), payload.size()});
    payload.insert(payload.end(), hash.begin(), hash.end());
    return payload;
}

Bytes MakeSound(std::int64_t time) {
    const Bytes payload = Sign(Bytes(320), time);
    NmMediaProcessing::CmGenericAudioStreamDataPacket packet(/*releaseOnDestruction=*/true);
    if (!packet.Allocate(payload.size()) || !packet.SetPayload(payload.data(), payload.size()) ||
        !packet.SetTimeStamp(NmTimeStamp::CmTimeStamp(time)))
        throw std::runtime_error("Cannot make an audio packet");
    return {packet.GetData(), packet.GetData() + packet.GetLength()};
}

// Sends the same group of pictures again and again. Thread-safe.
class CmQuirkyCamera {
public:
    CmQuirkyCamera(const SmSetup& setup, int camera, const SmQuirk& quirk)
        : mQuirk(quirk), mLedger(setup, camera), mGroup(GetGroup(quirk.groupLength, quirk.bPictures)) {
        if (mQuirk.habit != SmHabit::StampsBackwards) return;
        // With pictures one interval apart, picture 10 moves back by one and repeats the stamp of
        // picture 9, while picture 5 moves back by three and falls to that of picture 2. The key
        // frame at index 0 keeps its time.
        for (std::size_t i = 5; i < mGroup.size(); i += 5) mGroup[i].time -= (i % 2 == 0 ? 1 : 3) * PictureInterval;
    }

    // Returns nothing in a pause.
    Bytes MakePacket(std::int64_t time) {
        const std::lock_guard lock(mMutex);
        if (mFirst == 0) Start(time);
        time -= mDelay;
        std::int64_t number = (time - mFirst) / PictureInterval, interval = PictureInterval;
        // Groups 0 to 5 are sent, 6 and 7 are left out, and 8 to 13 are sent again.
        if (mQuirk.habit == SmHabit::Pauses && number / PicturesInGroup % 8 >= 6) return {};
        // Every second slot carries sound, so pictures advance at half the rate: slot 6 holds
        // picture 3 and slot 7 sound. The doubled interval keeps the stamps in step with the time.
        if (mQuirk.habit == SmHabit::SendsSound) {
            if (number % 2 == 1) return MakeSound(time);
            number /= 2;
            interval *= 2;
        }
        // The clock error goes into the stamps alone. The signature keeps the time without it, so
        // the packet can still be matched with the ledger.
        const std::int64_t index = number % mQuirk.groupLength, keyTime = time - index * interval - mClockError;
        const SmClipPacket& picture = mGroup[static_cast<std::size_t>(index)];
        Bytes payload(picture.GetPayload().begin(), picture.GetPayload().end());
        payload.resize(std::max(payload.size(), mQuirk.pictureSize));  // Decoders skip zeros between units.
        return MakeVideoPacket(Codec::H264, Sign(std::move(payload), time),
                               keyTime + (picture.time - ClipBeginTime) * interval / PictureInterval, keyTime,
                               static_cast<std::uint16_t>(time / PictureInterval))
            .bytes;
    }

private:
    // It has been started before if something of it was stored.
    void Start(std::int64_t time) {
        mFirst = time;
        const std::size_t stored = mLedger.GetCount();
        if (stored == 0) return;
        if (mQuirk.habit == SmHabit::SetsItsClockBack) mClockError = Hour;
        if (mQuirk.habit != SmHabit::RepeatsGroups) return;
        mFirst = mLedger.Read(0, 1).front();
        const std::int64_t last = mLedger.Read(stored - 1, 1).front();
        // Makes `time - mDelay` the start of the group that holds the last stored picture. If that
        // was the eighth of its group, the remainder is 7 intervals, and sending resumes 7
        // intervals before it, at the key frame.
        mDelay = time - last + (last - mFirst) % (PicturesInGroup * PictureInterval);
    }

    const SmQuirk& mQuirk;
    const CmLedger mLedger;
    std::mutex mMutex;
    CmClip mGroup;
    std::int64_t mFirst = 0;  // The time of a key frame.
    std::int64_t mDelay = 0, mClockError = 0;
};

}  // namespace

std::vector<int> GetQuirkyCameras(const SmSetup& setup) {
    std::vector<int> cameras;
    for (int i = 0; i < std::ssize(Quirks); ++i) cameras.push_back(setup.cameras + i);
    return cameras;
}

const SmQuirk* FindQuirk(const SmSetup& setup, int camera) {
    const std::ptrdiff_t number = camera - setup.cameras;
    return number >= 0 && number < std::ssize(Quirks) ? &Quirks[number] : nullptr;
}

std::vector<SmLiveFeed> MakeQuirkyFeeds(const SmSetup& setup) {
    std::vector<SmLiveFeed> feeds;
    for (const int camera : GetQuirkyCameras(setup)) {
        // The closure shares ownership, so the camera and its mutex live as long as the feed that
        // calls it.
        const auto source = std::make_shared<CmQuirkyCamera>(setup, camera, *FindQuirk(setup, camera));
        feeds.push_back({PictureInterval, 0, [source](std::int64_t time) { return source->MakePacket(time); }});
    }
    return feeds;
}

std::int64_t GetSentTime(const NmToolkit::ImMediaData& packet) {
    const std::string_view payload(reinterpret_cast<const char*>(packet.GetMediaBodyPointer()),
                                   packet.GetMediaBodySize());
    // The hash is compared before the digits are parsed, so a payload that was changed or cut ends
    // in the exception below.
    if (payload.size() > TimeDigits + HashDigits) {
        const std::string_view signedPart = payload.substr(0, payload.size() - HashDigits);
        if (payload.substr(signedPart.size()) == HashPayload(signedPart))
            return std::stoll(std::string(signedPart.substr(signedPart.size() - TimeDigits)));
    }
    throw std::runtime_error("The packet at " + std::to_string(packet.GetBeginTimeStamp()) +
                             " differs from the one that was sent");
}

bool IsSound(const NmToolkit::ImMediaData& packet) {
    constexpr std::uint8_t soundPacket = 0x20;  // See doc/packets.md.
    return packet.GetDataPointer()[1] == soundPacket;
}

}  // namespace NmLoad
