/*
 * Tests the playback adapters against recorded sources whose frame times are listed in the tests.
 * FrameFor reduces a lookup to a single time, so that results can be compared with times found by
 * a plain search. The source counts its moves, which shows whether an answer came from data
 * already held. The image tests compare plane addresses to show that no pixels were copied.
 */
#include <gmock/gmock.h>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Testing/RecordedSource.h"
#include "Toolkits/Framework/Data/EventData.h"
#include "Toolkits/Framework/Data/ImageData.h"
#include "Toolkits/Framework/Data/SharedData.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Playback/ImageAdapter.h"
#include "Toolkits/Framework/Playback/PlaybackCache.h"
#include "Toolkits/Framework/Playback/VideoDataAccessAdapter.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"

using namespace NmToolkit;
using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStamp;

namespace {

CmTimeStamp At(std::int64_t time) { return CmTimeStamp(time); }

// Returns the end time of the packet that was found, or 0 if there was none. The tests must
// therefore not use 0 as a frame time.
std::int64_t FrameFor(CmVideoDataAccessAdapter& adapter, std::int64_t time, TimeMatch match,
                      bool sequenceStart = false) {
    CmGenericByteData packet;
    if (!adapter.GetVideoData(At(time), match, sequenceStart, packet)) return 0;
    return CmGenericVideoStreamDataPacket(packet.GetData(), packet.GetLength()).GetEndTimeStamp().GetAsMilliseconds();
}

}  // namespace

// Checks each millisecond from 5 before the first frame to 5 after the last. For time 125 the
// expected frames are 150 for After and AtOrAfter, 120 for Before and AtOrBefore, and 0 for Exact.
TEST(VideoDataAccessAdapter, FindsTheFrameForEveryTimeAndMatch) {
    const std::vector<NmTesting::CmFrames> records{{100, 110, 120}, {150}, {200, 205, 230}, {260, 270}};
    NmTesting::CmFrames frames;
    // The groups are joined into one ascending list, because the expected frame may lie in a
    // neighbouring group. The binary searches below need that order.
    for (const auto& record : records) frames.insert(frames.end(), record.begin(), record.end());
    NmTesting::CmRecordedSource source(records);
    for (std::int64_t time = 95; time <= 275; ++time) {
        SCOPED_TRACE(time);
        // A new adapter for each time ensures that no group held from the previous lookup can
        // answer.
        CmVideoDataAccessAdapter adapter(&source);
        // The first frame later than the time. For 110 this is 120, while atOrAfter is 110 itself.
        const auto after = std::upper_bound(frames.begin(), frames.end(), time);
        const auto atOrAfter = std::lower_bound(frames.begin(), frames.end(), time);
        EXPECT_EQ(FrameFor(adapter, time, TimeMatch::After), after != frames.end() ? *after : 0);
        // The frame in front of the first one at or after the time is the last earlier one. At
        // begin() there is none, and std::prev must not be called.
        EXPECT_EQ(FrameFor(adapter, time, TimeMatch::Before), atOrAfter != frames.begin() ? *std::prev(atOrAfter) : 0);
        EXPECT_EQ(FrameFor(adapter, time, TimeMatch::AtOrAfter), atOrAfter != frames.end() ? *atOrAfter : 0);
        EXPECT_EQ(FrameFor(adapter, time, TimeMatch::AtOrBefore), after != frames.begin() ? *std::prev(after) : 0);
        const bool exists = atOrAfter != frames.end() && *atOrAfter == time;
        EXPECT_EQ(FrameFor(adapter, time, TimeMatch::Exact), exists ? time : 0);
    }
}

// The first lookup makes the adapter hold the group 100, 110, 120. The frame for 115 is in the
// same group, so the source must not move again.
TEST(VideoDataAccessAdapter, AnswersFromTheHeldGroup) {
    NmTesting::CmRecordedSource source({{100, 110, 120}, {200, 210}});
    CmVideoDataAccessAdapter adapter(&source);
    EXPECT_EQ(FrameFor(adapter, 105, TimeMatch::AtOrAfter), 110);
    const int moves = source.moves;
    EXPECT_EQ(FrameFor(adapter, 115, TimeMatch::AtOrAfter), 120);
    EXPECT_EQ(source.moves, moves);
    EXPECT_EQ(FrameFor(adapter, 115, TimeMatch::AtOrAfter, true), 0);  // no sequence begins in there
    // With sequenceStart only the first frame of a group counts, so the answer is 100 although 110
    // is nearer.
    EXPECT_EQ(FrameFor(adapter, 115, TimeMatch::AtOrBefore, true), 100);
}

TEST(VideoDataAccessAdapter, AsksACacheForTimesFirst) {
    NmTesting::CmRecordedSource source({{100, 110, 120}, {200, 210}});
    CmPlaybackCache cache(&source);
    CmVideoDataAccessAdapter adapter(&cache);
    CmTimeStamp found;
    EXPECT_TRUE(adapter.GetVideoDataTime(At(105), TimeMatch::AtOrBefore, true, found));
    EXPECT_EQ(found, At(100));
    // Counted after the first lookup, which had to load the record. The second time is in the same
    // record, so the cache can answer without a move of the source.
    const int moves = source.moves;
    EXPECT_TRUE(adapter.GetVideoDataTime(At(111), TimeMatch::After, false, found));
    EXPECT_EQ(found, At(120));
    EXPECT_EQ(source.moves, moves);
    // An unsupported match and a missing source must raise an error and not look like a time
    // without video.
    EXPECT_THROW((void)adapter.GetVideoDataTime(At(1), static_cast<TimeMatch>(6), true, found),
                 CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>);
    EXPECT_THROW(CmVideoDataAccessAdapter(nullptr), CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>);
}

// Gives each record a mask with an identifier of its own.
class CmMaskedSource : public NmTesting::CmRecordedSource {
public:
    using CmRecordedSource::CmRecordedSource;
    // Replaces the record by one that carries the mask. The shared pointer takes over the
    // original, and release() hands the new object to the caller, who then owns it.
    std::uint32_t GetData(ImData*& data) override {
        const std::uint32_t status = CmRecordedSource::GetData(data);
        if (status != StatusSuccess) return status;
        auto properties = std::make_shared<CmPropertySet>();
        // The begin time serves as the identifier, so the record {100, 120} gets mask 100 and
        // {200, 220} gets mask 200.
        const auto id = static_cast<std::uint64_t>(data->GetBeginTimeStamp());
        properties->SetProperty(PropertyKeys::PrivacyMask, new CmPrivacyMaskProperty(id, {}));
        data = AddPropertiesToData(std::shared_ptr<ImData>(data), properties).release();
        return status;
    }
};

// The two lookups load the records in order, so the mask changes from 100 to 200. Times up to 120,
// the last frame of the older record, must still get the older mask. Time 121 lies between the
// records and already gets the newer one.
TEST(VideoDataAccessAdapter, RemembersTheMaskBeforeTheLastChange) {
    CmMaskedSource source({{100, 120}, {200, 220}});
    CmVideoDataAccessAdapter adapter(&source);
    EXPECT_EQ(adapter.SelectPrivacyMask(At(100)), nullptr);
    EXPECT_TRUE(adapter.HasVideoData(At(100), TimeMatch::Exact, false));
    EXPECT_TRUE(adapter.HasVideoData(At(200), TimeMatch::Exact, false));
    for (const std::int64_t time : {100, 110, 120}) EXPECT_EQ(adapter.SelectPrivacyMask(At(time))->GetMaskId(), 100u);
    for (const std::int64_t time : {121, 200, 300}) EXPECT_EQ(adapter.SelectPrivacyMask(At(time))->GetMaskId(), 200u);
}

// Runs through formats with one, three and two planes, because each plane has an address of its
// own to compare.
TEST(ImageAdapter, ShowsPicturesOfAnyKindWithoutCopying) {
    for (const SmColorFormat format : {SmColorFormat::BGRA, SmColorFormat::YCbCr420_Planar, SmColorFormat::NV12}) {
        CmImage image;
        image.Allocate(64, 48, format);
        image.GetAttributes().timeStamp = At(7);
        CmImageData own(image, {});
        CmImageAdapter direct(&own);
        EXPECT_EQ(direct.GetImage(), own.GetImage());
        // A host's own class, as far as the adapter can tell.
        const auto foreign = ShareData(std::make_shared<CmImageData>(image, CmPropertySet()));
        CmImageAdapter adapter(foreign.get());
        const CmImage& seen = *adapter.GetImage();
        // Stops the test here if the image is empty, since the checks below read its planes.
        ASSERT_TRUE(seen.IsValid());
        EXPECT_EQ(seen.GetColorFormat(), format);
        EXPECT_EQ(seen.GetAttributes().timeStamp, At(7));
        const CmImage& original = *own.GetImage();
        for (std::uint64_t i = 0; i < original.Allocator().GetPlaneCount(); ++i)
            EXPECT_EQ(seen.Allocator().GetPlane(i).GetData(), original.Allocator().GetPlane(i).GetData());
    }
    CmEventData event("text", At(1), nullptr);
    // The result for other data is an empty image and not a null pointer. The temporary adapter
    // lives until the end of the statement, so its image can still be asked.
    EXPECT_FALSE(CmImageAdapter(&event).GetImage()->IsValid());
    EXPECT_FALSE(CmImageAdapter(nullptr).GetImage()->IsValid());
}
