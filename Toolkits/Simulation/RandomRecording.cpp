#include "Toolkits/Simulation/RandomRecording.h"

#include <algorithm>
#include <limits>
#include <map>
#include <utility>

#include "Testing/ClipTimes.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"

namespace NmTesting {

using namespace NmMediaProcessing;

namespace {

const char* DescribeMask(SmHalf mask) { return mask == SmHalf::Top ? "1x2;1;0" : "1x2;0;1"; }

CmClip Merge(const CmClip& video, const CmClip& sound) {
    CmClip all;
    std::merge(video.begin(), video.end(), sound.begin(), sound.end(), std::back_inserter(all),
               [](const SmClipPacket& a, const SmClipPacket& b) { return a.time < b.time; });
    return all;
}

}  // namespace

CmRandomRecording::CmRandomRecording(std::uint64_t seed)
    : mRandom(static_cast<std::mt19937::result_type>(seed)),
      mInterval(Pick({40, 40, 200, 1000, 5000})),
      mRecordLength(Pick<std::size_t>({1, 7, 25, 1000})),
      mHasSound(Draw(2) == 0),
      mSecret(Pick({SmHalf::None, SmHalf::Top, SmHalf::Bottom})),
      mTableMask(Pick({SmHalf::None, SmHalf::Top, SmHalf::Bottom})) {
    hasDamage = Draw(4) == 0;
    diary << "one picture each " << mInterval << " ms, records of " << mRecordLength << (mHasSound ? ", sound" : "")
          << (hasDamage ? ", damage" : "");

    std::int64_t begin = ClipBeginTime;
    for (int parts = 1 + Draw(3); parts > 0; --parts) {
        if (mScenes.empty() || Draw(4) == 0) SetCamera();
        const int count = (10 + Draw(60)) * Pick({1, 1, 1, 5});
        const int soundAlone = Pick({0, 0, 5000});
        Record(begin, count, soundAlone);
        end = std::max(end, begin + count * mInterval + soundAlone);
        // The camera's masks are found by their time.
        const bool isSetBack = parts > 1 && mSecret == SmHalf::None && Draw(2) == 0;
        isClockSetBack |= isSetBack;
        begin = isSetBack ? begin + count / 2 * mInterval + Pick({0, 13}) : end + Pick({10, 15'000, 60'000, 1'000'000});
    }
    static std::map<std::uint32_t, CmClip> nextGroups;
    if (!nextGroups.contains(mCodec)) nextGroups[mCodec] = MakeVideoClip({.codec = mCodec, .width = 64, .height = 48});
    mNextGroup = nextGroups[mCodec];
    mNextTime = end;
    camera.description = script.GetDescription();
    camera.hidesSecrets = mSecret != SmHalf::None;
    table.description = DescribeTable("<name>gate</name>");
    if (mTableMask != SmHalf::None)
        diary << "; the table is masked at the " << (mTableMask == SmHalf::Top ? "top" : "bottom");
}

std::string CmRandomRecording::DescribeTable(const std::string& names) const {
    const std::string source = mServer.DescribeSource(names);
    if (mTableMask == SmHalf::None) return source;
    return "<toolkit type='source'><provider>zkr</provider><config><set_property name='Privacy_Mask' value='" +
           std::string(DescribeMask(mTableMask)) + "'>" + source + "</set_property></config></toolkit>";
}

void CmRandomRecording::SetCamera() {
    mCodec = Pick({SmVideoCodec::H264, SmVideoCodec::H265, SmVideoCodec::MPEG4, SmVideoCodec::JPEG});
    mGroupLength = mCodec == SmVideoCodec::JPEG ? 1 : Pick({1, 5, 12, 25, 100});
    mHasSetsOnce = mGroupLength > 1 && Draw(3) == 0;
    needsEarlierSets |= mHasSetsOnce;
    // The first pictures of an open group refer to some that are missing. Then a decoder that still holds B pictures
    // erases what is masked from them, and a strip around it.
    const bool holdsMasked = mBPictures != 0 && IsMasked();
    mHasOpenGroups = mCodec == SmVideoCodec::H265 && !mHasSetsOnce && Draw(2) == 0 && !holdsMasked;
    mHasUnusedSets = mCodec == SmVideoCodec::H264 && Draw(2) == 0;
    mBPictures = mGroupLength > 5 && mCodec != SmVideoCodec::MPEG4 && !mHasOpenGroups ? Draw(3) : 0;
    diary << "; codec " << mCodec << ", groups of " << mGroupLength << " with " << mBPictures << " B pictures"
          << (mHasSetsOnce ? ", parameter sets once" : "") << (mHasOpenGroups ? ", open groups" : "")
          << (mHasUnusedSets ? ", unused parameter sets" : "");
}

void CmRandomRecording::SendLive() {
    script.PushLive(live);
    script.PushLive(MakeNextGroup());
}

CmClip CmRandomRecording::MakeNextGroup() {
    return StampInCodingOrder(mNextGroup, mCodec, std::exchange(mNextTime, mNextTime + 1000));
}

SmSource CmRandomRecording::RecordAlarm() {
    const SmScene scene{.id = static_cast<int>(mScenes.size())};
    const int count = 10 + Draw(60);
    const std::int64_t begin =
        table.pictures[static_cast<std::size_t>(Draw(static_cast<int>(table.pictures.size())))].time + Pick({0, 13});
    SmSource alarm{DescribeTable("<name>alarm</name><name>gate</name>"), {}, false};
    const CmClip clip = StampInCodingOrder(FilmScene(scene, count), mCodec, begin, mInterval);
    for (int i = 0; i < count; ++i) {
        alarm.pictures.push_back({clip[static_cast<std::size_t>(i)].time, Imagine(scene, i)});
        Cover(alarm.pictures.back().cells, mTableMask);
    }
    Store("alarm", clip, mHasSound ? MakeSound(begin + 3, count * mInterval) : CmClip());
    return alarm;
}

void CmRandomRecording::Record(std::int64_t begin, int count, int soundAlone) {
    // A mask can only move at a key frame.
    const int change =
        mGroupLength < count && Draw(2) == 0 ? (1 + Draw((count - 1) / mGroupLength)) * mGroupLength : count;
    // After a gap, nothing from before it may be seen.
    const SmScene* const earlier = !mScenes.empty() && begin > end + 2000 ? &mScenes.back() : nullptr;
    const SmScene& scene = mScenes.emplace_back(SmScene{static_cast<int>(mScenes.size()), mSecret, change});
    diary << "; " << count << " pictures from " << begin - ClipBeginTime << " ms";
    if (mSecret != SmHalf::None)
        diary << ", masked at the " << (mSecret == SmHalf::Top ? "top" : "bottom") << " up to picture " << change;

    CmClip clip = StampInCodingOrder(FilmScene(scene, count), mCodec, begin, mInterval);
    const std::size_t first = table.pictures.size();
    for (int i = 0; i < count; ++i) {
        const auto& [bytes, headerLength, time, isKeyFrame] = clip.at(static_cast<std::size_t>(i));
        SmPicture picture{time, Imagine(scene, i), isKeyFrame, false, earlier};
        table.pictures.push_back(picture);
        Cover(table.pictures.back().cells, mTableMask);
        camera.pictures.push_back(picture);
        Cover(camera.pictures.back().cells, scene.GetSecret(i));
        if (mSecret != SmHalf::None && (i == 0 || i == change))
            script.SetMask(time, static_cast<std::uint64_t>(scene.GetSecret(i)),
                           NmToolkit::PrivacyMaskFromString(DescribeMask(scene.GetSecret(i))));
    }
    if (hasDamage) Damage(clip, first);
    const CmClip sound = mHasSound ? MakeSound(begin + 3, count * mInterval + soundAlone) : CmClip();
    soundPackets += sound.size();
    Store("gate", clip, sound);
    const CmClip all = Merge(clip, sound);
    live.insert(live.end(), all.begin(), all.end());
    if (isClockSetBack) return;
    if (Draw(2) == 0)
        script.AddRecords(clip);
    else
        script.AddPieces(clip, mRecordLength);
}

CmClip CmRandomRecording::FilmScene(const SmScene& scene, int count) {
    // Of smaller damaged pictures, H.265 would have nothing to show.
    const int scale = hasDamage ? 4 : Pick({1, 1, 2});
    // Somebody who connects to a running camera may get an open group first.
    const int skipped = mHasOpenGroups ? mGroupLength : 0;
    SmVideoClipOptions options{.codec = mCodec,
                               .width = 64 * scale,
                               .height = 48 * scale,
                               .pictures = count + skipped,
                               .groupLength = mGroupLength,
                               .bPictures = mBPictures};
    // The gray levels must survive.
    const bool hasQuality = mCodec == SmVideoCodec::H264 || mCodec == SmVideoCodec::H265;
    options.arguments = hasQuality ? std::vector<std::string>{"-crf", "12"} : std::vector<std::string>{"-q:v", "2"};
    if (mHasOpenGroups)
        options.arguments.insert(
            options.arguments.end(),
            {"-x265-params",
             "log-level=none:pools=none:frame-threads=1:scenecut=0:open-gop=1:repeat-headers=1:info=0"});
    Film(scene, options, skipped);
    CmClip clip = MakeVideoClip(options);
    clip.erase(clip.begin(), clip.begin() + skipped);
    if (mHasUnusedSets) AddUnusedSets(clip);
    return mHasSetsOnce ? KeepFirstParameterSets(clip) : clip;
}

// Some cameras send the headers of all their streams. These belong to one of another size and range of colours.
void CmRandomRecording::AddUnusedSets(CmClip& clip) {
    static const CmClip other = MakeVideoClip(
        {.width = 320, .height = 240, .pictures = 1, .arguments = {"-x264-params", "sps-id=1:fullrange=on"}});
    const std::uint8_t keyPicture[] = {0, 0, 1, 0x65};
    const auto findPicture = [&](std::span<const std::uint8_t> payload) {
        return std::search(payload.begin(), payload.end(), std::begin(keyPicture), std::end(keyPicture));
    };
    const auto unused = other[0].GetPayload();
    for (SmClipPacket& packet : clip) {
        if (!packet.keyFrame) continue;
        const auto payload = packet.GetPayload();
        std::vector<std::uint8_t> joined(payload.begin(), findPicture(payload));
        joined.insert(joined.end(), unused.begin(), findPicture(unused));
        joined.insert(joined.end(), findPicture(payload), payload.end());
        packet = MakeVideoPacket(mCodec, joined, packet.time, packet.time);
    }
}

CmClip CmRandomRecording::MakeSound(std::int64_t begin, std::int64_t length) {
    CmClip sound =
        MakeAudioClip({.milliseconds = static_cast<int>(std::min<std::int64_t>(length, 300'000)), .beginTime = begin});
    if (Draw(2) == 0)  // The microphone is silent for a while.
        sound.erase(sound.begin() + std::ssize(sound) / 4, sound.begin() + std::ssize(sound) * 3 / 4);
    return sound;
}

// Damages a picture, and with it those that depend on it. A decoder fills what is missing from earlier ones.
void CmRandomRecording::Damage(CmClip& clip, std::size_t first) {
    std::size_t hit = static_cast<std::size_t>(Draw(static_cast<int>(clip.size())) * Draw(2));
    if (Draw(2) == 0)
        while (!clip[hit].keyFrame) --hit;
    SmClipPacket& packet = clip[hit];
    if (packet.keyFrame && mHasSetsOnce) return;
    const auto payload = packet.bytes.begin() + static_cast<std::ptrdiff_t>(packet.headerLength);
    const bool canShowParts = mCodec == SmVideoCodec::H264 || mCodec == SmVideoCodec::H265,
               lacksEnd = canShowParts && packet.keyFrame && Draw(2) == 0;
    diary << (lacksEnd ? ", without the end of " : ", damaged at ") << hit;
    constexpr int few = 8;  // In flat pictures, that is some rows of blocks.
    const int lost = lacksEnd ? Pick({static_cast<int>(packet.bytes.end() - payload) / 5, few}) : 0;
    // If anything is masked, the last rows that have arrived are black too. Without a fifth of their data, these
    // pictures may have no others.
    const bool showsPart = canShowParts && (lacksEnd ? !IsMasked() || lost == few : !packet.keyFrame);
    const std::size_t partlyThere = showsPart ? hit : clip.size();
    if (lacksEnd)
        packet = MakeVideoPacket(mCodec, {payload, packet.bytes.end() - lost}, packet.time, packet.time);
    else if (Draw(2) == 0)
        std::fill(payload, packet.bytes.end(), 0x55);
    else
        std::fill(payload + (packet.bytes.end() - payload) / 2, packet.bytes.end(), 0);
    while (!clip[hit].keyFrame) --hit;
    // With B pictures, the decoder still holds the last ones of the group before. If H.264 has only key pictures, it
    // can hold the first 16, because it does not know yet that they are in order. If anything is masked, it erases that
    // and a strip around it from them too.
    const std::size_t mostHeld = mBPictures != 0 ? 2 : mCodec == SmVideoCodec::H264 && mGroupLength == 1 ? 16 : 0;
    const std::size_t held = IsMasked() ? std::min(hit, mostHeld) : 0;
    std::size_t end = hit + 1;
    while (end < clip.size() && !clip[end].keyFrame) ++end;
    for (std::size_t i = first + hit - held; i < first + end; ++i)
        table.pictures[i].isDamaged = camera.pictures[i].isDamaged = true;
    for (std::size_t i = first + partlyThere; i < first + end; ++i)
        table.pictures[i].isPartlyThere = camera.pictures[i].isPartlyThere = true;
}

void CmRandomRecording::Store(const std::string& name, const CmClip& video, const CmClip& sound) {
    CmTestRecording recording(mServer, name);
    CmClip record;
    const auto flush = [&] {
        if (!record.empty()) recording.Add(std::exchange(record, {}), mRecordLength);
    };
    auto nextSound = sound.begin();
    const auto storeSoundUntil = [&](std::int64_t time) {
        for (; nextSound != sound.end() && nextSound->time < time; ++nextSound) {
            flush();
            recording.Add({*nextSound});
        }
    };
    for (const SmClipPacket& packet : video) {
        storeSoundUntil(packet.time);
        if (packet.keyFrame || record.size() == mRecordLength) flush();
        record.push_back(packet);
    }
    flush();
    storeSoundUntil(std::numeric_limits<std::int64_t>::max());
}

}  // namespace NmTesting
