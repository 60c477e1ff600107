// What a seed describes: a recording in a database, a camera that sends the same, and plain lists of the pictures that
// a host must get from them.
#pragma once

#include <list>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "Testing/RecordedSource.h"
#include "Toolkits/Simulation/Scene.h"
#include "Toolkits/Storage/Testing/TestStorage.h"

namespace NmTesting {

struct SmPicture {
    std::int64_t time = 0;
    CmCells cells{};
    bool isKeyFrame = true;
    bool isDamaged = false;  // It may be missing, or show anything but what a mask hides and `earlierScene`.
    const SmScene* earlierScene = nullptr;
    bool isPartlyThere = false;  // The beginning of its group's key frame is there, so it is not wholly black.
};
using CmPictures = std::vector<SmPicture>;

// A source and its pictures, in the order in which they are played, under their masks.
struct SmSource {
    std::string description;
    CmPictures pictures;
    bool hidesSecrets = false;
};

class CmRandomRecording {
public:
    explicit CmRandomRecording(std::uint64_t seed);

    int Draw(int count) { return static_cast<int>(mRandom() % static_cast<unsigned>(count)); }
    template <class Value = std::string>
    Value Pick(std::initializer_list<Value> values) {
        return values.begin()[Draw(static_cast<int>(values.size()))];
    }
    // Lets the camera send everything once more, and the beginning of another recording.
    void SendLive();
    // Also records a motion alarm of the camera in a table of its own. The source plays both tables as one, and its
    // pictures are those of the alarm.
    SmSource RecordAlarm();
    // Decoders hold the last pictures back until others follow.
    CmClip MakeNextGroup();

    SmSource table, camera;  // The camera can also be played, unless its clock was set back.
    bool isClockSetBack = false;
    bool hasDamage = false;
    bool needsEarlierSets = false;  // Some key frames come without parameter sets.
    std::size_t soundPackets = 0;   // Of 40 ms each.
    std::int64_t end = 0;
    CmSourceScript script;     // The camera's.
    CmClip live;               // What the camera sends.
    std::ostringstream diary;  // What was drawn.

private:
    // Sets the camera up, at first or anew, which may end a group early.
    void SetCamera();
    // The microphone goes on alone for that many milliseconds.
    void Record(std::int64_t begin, int count, int soundAlone);
    CmClip FilmScene(const SmScene& scene, int count);
    CmClip MakeSound(std::int64_t begin, std::int64_t length);
    void AddUnusedSets(CmClip& clip);
    void Damage(CmClip& clip, std::size_t first);
    bool IsMasked() const { return mSecret != SmHalf::None || mTableMask != SmHalf::None; }
    void Store(const std::string& name, const CmClip& video, const CmClip& sound);
    // `names` are the <name> elements.
    std::string DescribeTable(const std::string& names) const;

    std::mt19937 mRandom;
    const CmTestServer mServer;
    CmClip mNextGroup;
    std::int64_t mNextTime = 0;
    std::list<SmScene> mScenes;
    std::uint32_t mCodec = 0;
    int mGroupLength = 0, mBPictures = 0;
    bool mHasSetsOnce = false, mHasOpenGroups = false, mHasUnusedSets = false;
    std::int64_t mInterval;
    std::size_t mRecordLength;
    bool mHasSound;
    SmHalf mSecret, mTableMask;
};

}  // namespace NmTesting
