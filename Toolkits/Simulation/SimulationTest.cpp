// Sends random recordings through random chains of toolkits, and compares what comes out with what was put in. The
// fixed seeds are quick and always run. `./check --simulate SECONDS [SEED]` draws as many others as there is time for.
// A failure prints its seed, what was drawn and the last steps.
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <limits>
#include <map>
#include <set>

#include "Testing/ClipTimes.h"
#include "Testing/NewSeeds.h"
#include "Toolkits/Export/ExportsForTests.h"
#include "Toolkits/Export/MatroskaExport/MKVExportToolkit.h"
#include "Toolkits/Export/StillImages/QVStillImageExportToolkit.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Renderer/Toolkit/HostForTests.h"
#include "Toolkits/Simulation/RandomRecording.h"

namespace {

using namespace NmTesting;
using namespace NmToolkit;

// In milliseconds. ReadUntil gives up when a read brings nothing and this much time has passed
// since it began.
constexpr std::int64_t Patience = 120'000;

// Hides NmTesting::Describe within this namespace, so the one for cells has to be called with its
// full name. The arguments go into the XML as they are, so they must be well-formed already.
std::string Describe(const std::string& provider, const std::string& settings) {
    return "<toolkit type='source'><provider>" + provider + "</provider><config>" + settings + "</config></toolkit>";
}

// Wraps a source in a stage, which is given with its settings.
std::string Wrap(const std::string& stage, const std::string& source) {
    // The closing tag must not repeat the attributes, so a stage of "image_resize width='128'
    // height='72'" closes as image_resize. A stage without a space is taken whole, since find then
    // returns npos.
    return Describe("zkr", "<" + stage + ">" + source + "</" + stage.substr(0, stage.find(' ')) + ">");
}

// For forks whose viewers are expected to get every intact picture, even if they read more slowly
// than the camera sends.
const std::string LongQueue = "<max_queue_length>100000</max_queue_length>";

std::string Fork(const std::string& source, const std::string& settings) {
    // The inner toolkit is the fork, which holds the source, and the outer one is a branch that
    // reads from it. The settings therefore apply to the fork and not to the branch.
    return Describe("zfork", "<get_branch>" + Describe("zfork", settings + source) + "</get_branch>");
}

// The stages below leave every picture in its place.

std::string WrapCodedVideo(CmRandomRecording& drawn, std::string source) {
    // Draws zero to two stages, and the same one may come twice. They work on coded video, so a
    // caller that needs images puts a decoder around the result.
    for (int stages = drawn.Draw(3); stages > 0; --stages)
        source = Wrap(drawn.Pick({"set_property name='label' value='x'", "set_onvif_properties",
                                  "skip_to_catch_up enable='false'", "stream_motion_detection"}),
                      source);
    return source;
}

std::string WrapPictures(CmRandomRecording& drawn, std::string source) {
    // The text of the chain tells whether key_frames_only_video_decoder is in it. Such a chain
    // gets no JPEG stage. One that is drawn is dropped without a replacement, so fewer stages may
    // result.
    const bool isKeyFramesOnly = source.find("key_frames") != std::string::npos;
    for (int stages = drawn.Draw(3); stages > 0; --stages) {
        const std::string stage = drawn.Pick(
            {"image_resize width='128' height='72'", "image_boxed_resize width='160' height='160'",
             "image_color_format_convert format='Gray'", "image_color_format_convert format='BGR24'",
             "image_color_format_convert format='YCbCr422_Planar'", "median_filter", "jpeg_encoder quality='95'"});
        if (isKeyFramesOnly && stage.starts_with("jpeg")) continue;
        source = Wrap(stage, source);
        // The JPEG stage leaves coded pictures, but the stages that may follow and AddPicture need
        // images, so they are decoded at once.
        if (stage.starts_with("jpeg")) source = Wrap("video_decoder", source);
    }
    return source;
}

// Adds the item if it is a picture. What is left of a damaged one may be empty.
void AddPicture(CmPictures& pictures, const ImData& item) {
    // The cast passes over sound and other items. The new entry keeps the default flags, because
    // ExpectPictures takes the flags from the expected pictures alone. The item still belongs to
    // the caller.
    const auto* const image = dynamic_cast<const ImImage*>(&item);
    if (image != nullptr && image->GetWidth() != 0) pictures.push_back({item.GetBeginTimeStamp(), Look(*image)});
}

// The limit lies about halfway between black, at 16, and the darkest level of a scene, at 45, so a
// coding error on either side does not matter.
bool IsBlack(int luma) { return luma < 30; }

void ExpectPictures(const CmPictures& actual, const SmSource& source, const CmPictures& expected) {
    // Runs before the matching, which ends at the first wrong picture, so that an uncovered
    // picture further on is reported too.
    for (const SmPicture& each : actual)
        EXPECT_FALSE(source.hidesSecrets && ShowsSecret(each.cells))
            << "uncovered at " << each.time - ClipBeginTime << NmTesting::Describe(each.cells);
    // One cursor walks through what came out while the loop walks through what should have. An
    // intact picture must be the next one, with its time and its cells. A damaged one may take the
    // next picture of its time or be skipped. Whatever the cursor has not passed in the end is too
    // many.
    auto next = actual.begin();
    for (const SmPicture& each : expected) {
        const bool isHere = next != actual.end() && next->time == each.time;
        const bool isOlder = isHere && each.earlierScene != nullptr && ShowsScene(next->cells, *each.earlierScene);
        EXPECT_FALSE(isOlder) << "an older scene at " << each.time - ClipBeginTime;
        // The first cell is black if a mask covers the top half. Then an entirely black picture is
        // not reported.
        const bool isVisible = each.isPartlyThere && !IsBlack(each.cells.front());
        EXPECT_FALSE(isHere && isVisible && std::ranges::all_of(next->cells, IsBlack))
            << "black at " << each.time - ClipBeginTime;
        // If the clock was set back, a damaged picture is missing where a later one of the same time has arrived.
        const auto isNext = [&](const SmPicture& later) {
            // Dereferences the cursor, so it may run only while there is a next picture. The check
            // of isHere comes first below for that reason.
            return !later.isDamaged && later.time == each.time && IsSame(next->cells, later.cells);
        };
        // Say a damaged picture and an intact one both have time 80, and only the intact one came
        // out. At the damaged one's turn the cursor stays, because the cells match the later
        // picture, which then finds its match. Without this the damaged one would use it up and
        // the intact one would be reported missing. The addresses work because the vector's
        // elements lie side by side.
        const bool isLater =
            isHere && each.isDamaged && std::any_of(&each + 1, expected.data() + expected.size(), isNext);
        if (isHere && (each.isDamaged ? !isLater : IsSame(next->cells, each.cells))) {
            ++next;
        } else if (!each.isDamaged) {
            ADD_FAILURE() << "Picture " << &each - expected.data() << " of " << expected.size() << ", at "
                          << each.time - ClipBeginTime << " ms, is missing or wrong. There is "
                          << (next == actual.end() ? "none"
                              : isHere             ? "another one of that time:" + NmTesting::Describe(next->cells) +
                                             "\ninstead of" + NmTesting::Describe(each.cells)
                                       : "one at " + std::to_string(next->time - ClipBeginTime));
            // After a mismatch the cursor no longer fits the list, so more messages would only
            // follow from the first.
            return;
        }
    }
    EXPECT_EQ(actual.end() - next, 0) << "pictures too many";
}

// Damaged records may throw, and playback goes on behind them.
template <class Function>
void Visit(CmTestPlayer& player, const Function& visit) {
    // GetData hands the item over, so it is deleted after the visit, and the callback must not
    // keep a reference to it. If there is no item, after a stream error or otherwise, there is no
    // visit. Errors of other types go on to the caller.
    ImData* item = nullptr;
    try {
        player->GetData(item);
    } catch (const ImStreamError&) {
    }
    if (item != nullptr) visit(*std::unique_ptr<ImData>(item));
}

// Collects the whole recording in both directions before it compares anything, so a wrong picture
// forward does not prevent the pass backward. Steps are counted even if they bring no picture. A
// player that runs in circles therefore fails at the limit instead of hanging.
void PlayBothWays(CmTestPlayer& player, const SmSource& source, const CmPictures& expected) {
    CmPictures forward, backward;
    constexpr int mostSteps = 50'000;  // More than any recording has records.
    int steps = 0;
    for (auto status = player->MoveFirst(); status == StatusSuccess; status = player->MoveNext()) {
        ASSERT_LT(++steps, mostSteps) << "Playback forward does not end";
        Visit(player, [&](const ImData& item) { AddPicture(forward, item); });
    }
    steps = 0;
    for (auto status = player->MoveLast(); status == StatusSuccess; status = player->MovePrevious()) {
        ASSERT_LT(++steps, mostSteps) << "Playback backward does not end";
        Visit(player, [&](const ImData& item) { AddPicture(backward, item); });
    }
    // The last picture came first, so the list is turned round to be held against the same
    // expectation.
    std::reverse(backward.begin(), backward.end());
    {
        // The block ends this trace before the next one begins, so a failure names one direction.
        SCOPED_TRACE("forward");
        ExpectPictures(forward, source, expected);
    }
    SCOPED_TRACE("backward");
    ExpectPictures(backward, source, expected);
}

// Returns the number of the picture that is shown after a search, or -1 if it is wrong. If the time was recorded twice,
// either will do.
int FindShown(CmTestPlayer& player, const CmPictures& pictures, std::int64_t time) {
    // Unlike Visit, this expects an item to be there, because the caller has just moved
    // successfully and plays only recordings without damage.
    CmPictures shown;
    AddPicture(shown, *player.Get());
    const auto isShown = [&](const SmPicture& each) {
        // True for the last picture at or before the time, also where the clock jumps back. With
        // times 0, 40, 80, 40, 80 and a search for 41, both pictures at 40 qualify, because 80
        // follows each. A search for 80 accepts the first 80 too, since the 40 behind it is not
        // later. The test for the last element comes first, so nothing beyond the end is read.
        const bool isLast = &each == &pictures.back() || (&each)[1].time > time || (&each)[1].time <= each.time;
        return !shown.empty() && each.time == shown[0].time && each.time <= time && isLast &&
               IsSame(shown[0].cells, each.cells);
    };
    const auto found = std::find_if(pictures.begin(), pictures.end(), isShown);
    return found != pictures.end() ? static_cast<int>(found - pictures.begin()) : -1;
}

// Searches for times, and steps to and fro.
void PlayAtRandom(CmTestPlayer& player, CmRandomRecording& drawn, const SmSource& source) {
    const CmPictures& pictures = source.pictures;
    const int count = static_cast<int>(pictures.size());
    for (int run = 0; run < 15; ++run) {
        // Draws a picture and adds 0 or 1 ms, so the search hits its time exactly or falls just
        // behind it. Both must show a picture that FindShown accepts.
        const std::int64_t time = pictures[static_cast<std::size_t>(drawn.Draw(count))].time + drawn.Draw(2);
        std::string move = "to " + std::to_string(time - ClipBeginTime) + " ms";
        ASSERT_EQ(player->MoveTo(time, MoveToMode::TimeOrBefore), StatusSuccess) << move;
        int at = FindShown(player, pictures, time);
        ASSERT_GE(at, 0) << move;
        move += " and from " + std::to_string(at);
        const int step = drawn.Draw(2) == 0 ? 1 : -1;
        // Up to 29 steps in one direction, stopped at either end of the list. One step must mean
        // one picture, or `at` would no longer tell where the player stands.
        for (int steps = drawn.Draw(30); steps > 0 && at + step >= 0 && at + step < count; --steps, at += step)
            ASSERT_EQ(step > 0 ? player->MoveNext() : player->MovePrevious(), StatusSuccess) << move << " at " << at;
        CmPictures actual;
        AddPicture(actual, *player.Get());
        SCOPED_TRACE(move + " to " + std::to_string(at));
        // Only the picture at the end of the walk is compared, so a step that went wrong on the
        // way shows up as a wrong position here.
        ExpectPictures(actual, source, {pictures[static_cast<std::size_t>(at)]});
    }
}

std::string DrawDecoder(CmRandomRecording& drawn, const std::string& stage = "video_decoder") {
    // The empty choice leaves the number of threads to the decoder.
    return stage + drawn.Pick({"", " number_of_threads='4'", " number_of_threads='8'"});
}

// Takes a copy of the source, because the second mask is also drawn into the expected pictures,
// and the other roads still need them without it.
void Play(CmRandomRecording& drawn, SmSource source) {
    // A second mask hides the quarter at the right.
    const bool hasOtherMask = drawn.Draw(3) == 0;
    if (hasOtherMask)
        for (SmPicture& each : source.pictures) CoverRightQuarter(each.cells);
    // Runs through the decoders with newly drawn stages for each. The same second mask applies to
    // all three, since the expected pictures are covered once, before the loop.
    for (const std::string stage :
         {"video_decoder", "conditional_video_decoder pass_format='mpeg2'", "key_frames_only_video_decoder"}) {
        std::string chain = Wrap(DrawDecoder(drawn, stage), WrapCodedVideo(drawn, source.description));
        // Four columns in one row, of which the last is hidden. That is the quarter which
        // CoverRightQuarter blackens in the expected cells, so the two must be changed together.
        if (hasOtherMask) chain = Wrap("apply_privacy_mask mask='4x1;0001'", chain);
        chain = WrapPictures(drawn, chain);
        SCOPED_TRACE(chain);
        CmTestPlayer player(chain);
        CmPictures expected = source.pictures;
        const bool isKeyFramesOnly = stage.starts_with("key");
        // A damaged key frame stays in the list, as ExpectPictures can skip it.
        if (isKeyFramesOnly) std::erase_if(expected, [](const SmPicture& each) { return !each.isKeyFrame; });
        PlayBothWays(player, source, expected);
        // Random walks count one picture a step, which damage or a decoder that leaves pictures
        // out would upset.
        if (!isKeyFramesOnly && !drawn.hasDamage) PlayAtRandom(player, drawn, source);
    }
}
void PlayTable(CmRandomRecording& drawn) { Play(drawn, drawn.table); }
void PlayCamera(CmRandomRecording& drawn) {
    if (!drawn.isClockSetBack) Play(drawn, drawn.camera);
}

const SmSource& PickSource(CmRandomRecording& drawn) {
    // Nothing is drawn if the clock was set back, because the camera cannot be played then. The
    // result refers into `drawn`, so callers can tell by its address which source it is.
    return drawn.isClockSetBack || drawn.Draw(2) == 0 ? drawn.table : drawn.camera;
}

// A second table holds what was recorded around an alarm, and both are played as one. Each picture is that of one of
// them, and where the tables change, no more than one is left out.
void PlayWithAlarm(CmRandomRecording& drawn) {
    // Behind the alarm, its parameter sets would be taken for those of the recording.
    if (drawn.hasDamage || drawn.isClockSetBack || drawn.needsEarlierSets) return;
    const SmSource alarm = drawn.RecordAlarm();
    const std::string chain = Wrap(DrawDecoder(drawn), alarm.description);
    SCOPED_TRACE(chain);
    // A binary search, which needs rising times. That is one more reason to leave out recordings
    // whose clock was set back.
    const auto find = [](const SmSource& source, std::int64_t time) {
        return std::ranges::lower_bound(source.pictures, time, {}, &SmPicture::time);
    };
    const auto isOf = [&](const SmSource& source, const SmPicture& picture) {
        // Accepts the cells of the picture at that time or of the next two in playing order. The
        // minimum keeps the range inside the list when fewer than three are left.
        const auto found = find(source, picture.time), end = source.pictures.end();
        // If the tables change before a B picture, the picture that was sent before it takes its place.
        const auto last = found + std::min<std::ptrdiff_t>(end - found, 3);
        return found != end && found->time == picture.time &&
               std::any_of(found, last, [&](const SmPicture& each) { return IsSame(each.cells, picture.cells); });
    };
    CmTestPlayer player(chain);
    CmPictures shown;
    for (auto status = player->MoveFirst(); status == StatusSuccess; status = player->MoveNext())
        Visit(player, [&](const ImData& item) { AddPicture(shown, item); });
    const CmPictures& always = drawn.table.pictures;
    // Points to the first picture of the table that has not been accounted for.
    auto next = always.begin();
    for (const SmPicture& each : shown) {
        ASSERT_TRUE(isOf(drawn.table, each) || isOf(alarm, each))
            << "a wrong picture at " << each.time - ClipBeginTime << NmTesting::Describe(each.cells);
        const auto here = find(drawn.table, each.time);
        // If the cursor stands at picture 10 and picture 11 is shown, the distance is 1 and one
        // picture was left out, which is allowed. Picture 12 gives 2 and fails.
        ASSERT_LE(here - next, 1) << "pictures are missing before " << each.time - ClipBeginTime;
        // An alarm picture may have a time that the table lacks. The cursor then moves to the next
        // later picture of the table without passing it.
        next = here != always.end() && here->time == each.time ? here + 1 : here;
    }
    EXPECT_LE(always.end() - next, 1) << "pictures are missing at the end";
}

// Reads one item, and adds it if it is a picture. A damaged one may throw.
bool TryRead(ImLiveSourceToolkit& live, CmPictures& pictures, std::int64_t timeout = 0) {
    // The default timeout of 0 asks for what is there already. The result tells whether an item
    // came, not whether it was a picture, so sound also counts as progress. After a stream error
    // without an item it is false, like after a timeout.
    ImData* item = nullptr;
    try {
        live.GetLiveData(item, timeout);
    } catch (const ImStreamError&) {
    }
    if (item != nullptr) AddPicture(pictures, *std::unique_ptr<ImData>(item));
    return item != nullptr;
}

// Reads up to that time.
void ReadUntil(ImLiveSourceToolkit& live, std::int64_t end, CmPictures& pictures) {
    // Stops once the last picture added is at `end` or later, so the list then holds at least one
    // picture that is not before it. A list that already ends there causes no read at all. The
    // limit is checked only after a read without an item. The exception ends the road, and
    // Simulate reports it.
    const auto limit = std::chrono::steady_clock::now() + std::chrono::milliseconds(Patience);
    while (pictures.empty() || pictures.back().time < end)
        if (!TryRead(live, pictures, /*timeout=*/1000) && std::chrono::steady_clock::now() > limit)
            throw std::runtime_error("No more pictures after " + std::to_string(pictures.size()));
}

// Reads up to the end of the recording.
void Watch(CmRandomRecording& drawn, ImLiveSourceToolkit& live) {
    CmPictures pictures;
    ReadUntil(live, drawn.end, pictures);
    // The picture that ended the reading is at or after the end of the recording, so it is not
    // among the expected ones.
    pictures.pop_back();
    ExpectPictures(pictures, drawn.camera, drawn.camera.pictures);
}

std::shared_ptr<ImLiveSourceToolkit> Start(const std::string& description) {
    // The returned pointer keeps the viewer connected. A caller that drops it at once makes a
    // viewer that comes and goes.
    const std::shared_ptr live = Create<ImLiveSourceToolkit>(description);
    live->ConnectSimple(Patience);
    live->StartLiveStream(nullptr);
    return live;
}

// The toolkit stays the same, so this shows what its stages remember beyond a lost connection,
// such as an updated mask.
void Reconnect(ImLiveSourceToolkit& live) {
    live.Disconnect();
    live.ConnectSimple(Patience);
    live.StartLiveStream(nullptr);
}

// A fork or a pipe that several share for their own lifetime.
class CmSharedFork {
public:
    // Stores the fork under its name, so that descriptions made elsewhere can find the same one.
    // DescribeBranch reads from it, and DescribeSink writes into it if it is a pipe. The
    // descriptions hold just the name, so they are useful only while this object lives.
    CmSharedFork(std::string name, const std::string& source) : mName(std::move(name)) {
        mDictionary->Add(mName, Describe("zfork", LongQueue + source));
    }
    // The name is found through other dictionary toolkits as well, so the entry is shared. Left
    // behind, it could keep the source in use after the road, which Simulate reports.
    ~CmSharedFork() { mDictionary->Remove(mName); }
    std::string DescribeBranch() const {
        // The branch passes updates with the key `mask` on to the fork. The mask tests rely on
        // this to reach a stage that lies before the fork.
        return Describe("zfork", "<get_branch>" + Lookup() + "<forward_configuration_update key='mask'/></get_branch>");
    }
    std::string DescribeSink() const { return Describe("zfork", "<get_sink>" + Lookup() + "</get_sink>"); }

private:
    std::string Lookup() const { return Describe("qtd", "<lookup name='" + mName + "'/>"); }

    const std::string mName;
    const std::unique_ptr<ImDictionaryToolkit> mDictionary = Create<ImDictionaryToolkit>(Describe("qtd", ""));
};

void WatchLive(CmRandomRecording& drawn) {
    std::string source = drawn.camera.description;
    // Puts zero to two forks in a row, with newly drawn stages before each. Their long queues
    // matter, because Watch expects the whole recording.
    for (int forks = drawn.Draw(3); forks > 0; --forks) source = Fork(WrapCodedVideo(drawn, source), LongQueue);
    const std::string chain = WrapPictures(drawn, Wrap(DrawDecoder(drawn), source));
    SCOPED_TRACE(chain);
    // The viewer has to be connected before the camera sends, so that it sees the beginning.
    const auto live = Start(chain);
    drawn.SendLive();
    Watch(drawn, *live);
}

// Somebody searches or connects where a key frame lacks its end.
void StartInDamagedGroup(CmRandomRecording& drawn) {
    const CmPictures& pictures = drawn.camera.pictures;
    // Takes the first unbroken run of pictures whose key frame is partly there. Without such a run
    // there is nothing to do.
    const auto first = std::ranges::find_if(pictures, &SmPicture::isPartlyThere);
    if (first == pictures.end() || drawn.isClockSetBack) return;
    const std::string decoder = DrawDecoder(drawn);
    SCOPED_TRACE(decoder);
    const auto end = std::find_if_not(first, pictures.end(), [](const SmPicture& each) { return each.isPartlyThere; });
    for (const SmSource* const source : {&drawn.table, &drawn.camera}) {
        // The same position is used in the table and in the camera, whose lists correspond picture
        // for picture. The position is drawn anew for each source.
        const std::ptrdiff_t number = first - pictures.begin() + drawn.Draw(static_cast<int>(end - first));
        const SmPicture& expected = source->pictures[static_cast<std::size_t>(number)];
        CmTestPlayer player(Wrap(decoder, source->description));
        // The status is ignored, since a search into damage may fail. No picture, or one of
        // another time, is also accepted. Only a picture of the expected time is judged.
        player->MoveTo(expected.time, MoveToMode::TimeOrBefore);
        CmPictures shown;
        Visit(player, [&](const ImData& item) { AddPicture(shown, item); });
        if (!shown.empty() && shown[0].time == expected.time) ExpectPictures(shown, *source, {expected});
    }
    const auto firstPacket = std::ranges::find(drawn.live, first->time, &SmClipPacket::time);
    if (!firstPacket->keyFrame) return;  // The camera may have sent its parameter sets only before that.
    const auto live = Start(Wrap(decoder, drawn.camera.description));
    // Sends from the damaged key frame on, so the decoder has no earlier group to fall back on.
    // The next group then pushes out the pictures that the decoder holds back, and brings the one
    // at or after the end that stops ReadUntil.
    drawn.script.PushLive({firstPacket, drawn.live.end()});
    drawn.script.PushLive(drawn.MakeNextGroup());
    CmPictures shown;
    ReadUntil(*live, drawn.end, shown);
    shown.pop_back();
    // The expectation begins with the damaged run too, as nothing before it was sent.
    ExpectPictures(shown, drawn.camera, {first, pictures.end()});
}

// The source fails, and the viewer connects again when it is told.
void BreakSource(CmRandomRecording& drawn, ImLiveSourceToolkit& live, CmPictures& pictures) {
    // The next read fails once. ReadUntil has an end that no picture reaches, so it normally
    // leaves through this error, after it has collected what was still on its way. The error may
    // have to pass a fork and a decoder first.
    drawn.script.Fail(SmCall::GetLiveData, {.times = 1},
                      std::make_exception_ptr(CmNotConnectedError<ImNotConnectedError::ConnectFailed>()));
    try {
        ReadUntil(live, std::numeric_limits<std::int64_t>::max(), pictures);
    } catch (const ImNotConnectedError&) {
        Reconnect(live);
    }
}

// The host is held up now and then, so that a fork drops what does not fit into its short queue. The pictures after a
// loss may show parts of earlier ones, but nothing that is hidden.
void WatchWithLosses(CmRandomRecording& drawn) {
    // The fork has no LongQueue here, unlike in WatchLive, because losses are wanted.
    const std::string fork = Describe("zfork", drawn.Pick({"", "<buffer_current_gop/>"}) + drawn.camera.description),
                      skip = drawn.Pick({"", "<on_overflow_skip_to_most_recent_gop/>"}),
                      branch = Describe("zfork", "<get_branch>" + fork + skip + "</get_branch>");
    SCOPED_TRACE(branch);
    const auto live = Start(Wrap("video_decoder", branch));
    CmPictures pictures;
    // Waits until the source has handed out what was pushed, and then reads without waiting. With
    // 0 reads it does neither, so packets pile up in the fork.
    const auto send = [&](const SmClipPacket& packet, int reads) {
        drawn.script.PushLive(packet);
        if (reads != 0) drawn.script.AwaitLiveQueueEmpty();
        while (--reads >= 0) TryRead(*live, pictures);
    };
    for (const SmClipPacket& packet : drawn.live) {
        // About four packets in five are sent without a read. After the others, zero to nine reads
        // follow.
        send(packet, drawn.Draw(5) == 0 ? drawn.Draw(10) : 0);
        if (drawn.Draw(100) == 0) BreakSource(drawn, *live, pictures);
    }
    // More groups follow with five reads per packet, so that the queues drain. The loop ends when
    // a picture from behind the recording has come through.
    while (pictures.empty() || pictures.back().time < drawn.end)
        for (const SmClipPacket& packet : drawn.MakeNextGroup()) send(packet, 5);
    std::erase_if(pictures, [&](const SmPicture& each) { return each.time >= drawn.end; });
    // Any picture may now be missing or spoilt, so each is marked as damaged. What remains is the
    // order of times, the ban on secrets and, in part, the ban on older scenes. That one is kept
    // only if the branch skips to the most recent group and there is no sound.
    CmPictures expected = drawn.camera.pictures;
    for (SmPicture& each : expected) {
        each.isDamaged = true;
        if (skip.empty() || drawn.soundPackets != 0) each.earlierScene = nullptr;
    }
    ExpectPictures(pictures, drawn.camera, expected);
}

// The mask moves from the top to the bottom.
const std::string ImposedMask = "set_property name='Privacy_Mask' value='1x2;1;0' value_update_key='mask'";
// The complement of the mask above. Once it applies, the bottom half must be black, which
// HasNewMask tells.
constexpr char NewMask[] = "1x2;0;1";

// Looks at the first 24 cells, the top half. It asks only whether they are covered, so a wholly
// black picture also passes.
bool HasOldMask(const CmCells& cells) { return std::all_of(cells.begin(), cells.begin() + cells.size() / 2, IsBlack); }
bool HasNewMask(const CmCells& cells) { return std::all_of(cells.begin() + cells.size() / 2, cells.end(), IsBlack); }

// A new mask also covers what a fork or a decoder holds, and survives a lost connection.
void UpdateMask(CmRandomRecording& drawn) {
    // Must be declared before the viewer, so that it is destroyed after it. The name has to stay
    // in the dictionary while the viewer uses it.
    const CmSharedFork fork("camera", Wrap(ImposedMask, drawn.camera.description));
    // Behind a fork the source can always be reached in this test. Otherwise the update fails in
    // half of the cases.
    const bool hasFork = drawn.Draw(2) == 0, isReachable = hasFork || drawn.Draw(2) == 0;
    SCOPED_TRACE(hasFork ? "behind a fork" : isReachable ? "reachable" : "unreachable");
    const auto live =
        Start(Wrap("video_decoder", hasFork ? fork.DescribeBranch() : Wrap(ImposedMask, drawn.camera.description)));
    drawn.SendLive();
    CmPictures pictures;
    // In half of the cases the first picture is read beforehand, so that the decoder is at work
    // when the mask changes. The pictures from before the update are dropped, since they rightly
    // show the old mask.
    if (drawn.Draw(2) == 0) ReadUntil(*live, ClipBeginTime, pictures);
    pictures.clear();
    const int updates = drawn.script.CountCalls(SmCall::Update);
    if (!isReachable) drawn.script.Fail(SmCall::Update, {.times = 1});
    try {
        live->UpdateConfiguration("mask", NewMask);
        // If the source cannot be reached, the update has to throw. After the new connection the
        // mask must hold all the same, although the update failed.
        EXPECT_TRUE(isReachable);
    } catch (const ImNotConnectedError&) {
        Reconnect(*live);
    }
    // The fork works on its own, so the call may return before the source has the mask. The first
    // wait sees the update arrive, and the second sees a read that began after it. Without both,
    // pictures with the old mask could still be right.
    if (hasFork) {  // It has applied the update when it reads on.
        drawn.script.AwaitCalls(SmCall::Update, updates + 1);
        drawn.script.AwaitCalls(SmCall::GetLiveData, drawn.script.CountCalls(SmCall::GetLiveData) + 1);
    }
    ReadUntil(*live, drawn.end, pictures);
    for (const SmPicture& each : pictures) EXPECT_TRUE(HasNewMask(each.cells)) << "at " << each.time - ClipBeginTime;
}

// Decoders hold a whole group of recorded pictures.
void UpdateMaskOfPlayer(CmRandomRecording& drawn) {
    const std::string& source = PickSource(drawn).description;
    const std::string chain = WrapPictures(drawn, Wrap("video_decoder", Wrap(ImposedMask, source)));
    SCOPED_TRACE(chain);
    CmTestPlayer player(chain);
    // The times come from the camera's list, whichever source is played.
    player->MoveTo(drawn.camera.pictures[static_cast<std::size_t>(drawn.Draw(std::ssize(drawn.camera.pictures)))].time,
                   MoveToMode::TimeOrBefore);
    // Reads one item and drops it, so that the decoder has filled up with pictures under the old
    // mask before the update.
    Visit(player, [](const ImData&) {});
    player->UpdateConfiguration("mask", NewMask);
    CmPictures pictures;
    // Twenty random steps to and fro around the place, so that held pictures are asked for in both
    // directions. The status is ignored: at an end of the recording a move may fail, and the
    // player is simply read again.
    for (int steps = 0; steps < 20; ++steps) {
        Visit(player, [&](const ImData& item) { AddPicture(pictures, item); });
        drawn.Draw(2) == 0 ? player->MoveNext() : player->MovePrevious();
    }
    for (const SmPicture& each : pictures) EXPECT_TRUE(HasNewMask(each.cells)) << "at " << each.time - ClipBeginTime;
}

// The update comes through another branch than that of the tile.
void UpdateMaskOfTile(CmRandomRecording& drawn) {
    const CmSharedFork fork("camera", Wrap(ImposedMask, drawn.camera.description));
    CmTestHost host;
    // The tile has a branch of its own, and the update below comes through a second branch of the
    // same fork. The stages in between are drawn, as they must not get in the way of the mask.
    const int id = host.Connect(WrapCodedVideo(drawn, fork.DescribeBranch()));
    host->DoLive(id, ImRendererToolkit::UnlimitedFrameRate);
    drawn.SendLive();
    host.Await(id, [](const SmTile& tile) { return !tile.pictures.empty(); });
    const bool isFrozen = drawn.Draw(2) == 0;
    SCOPED_TRACE(isFrozen ? "frozen" : "live");
    // A frozen tile gets no new picture that could bring the new mask, so the one on show has to
    // be replaced or blanked.
    if (isFrozen) host->DoLive(id, ImRendererToolkit::LiveOff);
    // The second viewer exists only for this statement. It connects, passes the update on and is
    // gone.
    Start(fork.DescribeBranch())->UpdateConfiguration("mask", NewMask);
    // A blank tile is accepted, because it shows nothing that the new mask hides.
    host.Await(id, [](const SmTile& tile) { return tile.isBlank || HasNewMask(Look(tile.pictures.back())); });
}

// The source does not answer, so a standing picture cannot be drawn again.
void UpdateMaskOfStalledTile(CmRandomRecording& drawn) {
    // The first picture must be found and shown at its own time, which damage or a repeated time
    // could prevent.
    if (drawn.hasDamage || drawn.isClockSetBack) return;
    CmTestHost host;
    const int id = host.Connect(Wrap(ImposedMask, drawn.camera.description));
    const std::int64_t time = drawn.camera.pictures.front().time;
    host->MoveTo(id, time);
    host.AwaitPicture(id, time);
    // One kind of call gets no answer from here on. It must begin after the picture is on show, or
    // there would be nothing to cover.
    drawn.script.Hang(drawn.Pick({SmCall::GetData, SmCall::Move, SmCall::Update}));
    host->UpdateSourceConfiguration(id, "mask", NewMask);
    host.Await(id, [](const SmTile& tile) { return tile.isBlank || HasNewMask(Look(tile.pictures.back())); });
    // Heals all three, as the drawn one was not kept. It has to happen before the host is
    // destroyed at the end of the function, so that a hanging call can finish.
    for (const SmCall call : {SmCall::GetData, SmCall::Move, SmCall::Update}) drawn.script.Heal(call);
}

// Other viewers of the camera come and go meanwhile.
void Record(CmRandomRecording& drawn) {
    if (drawn.isClockSetBack) return;  // A recorder gives its pictures rising times.
    // The recorder writes into the pipe through its sink, and the viewer reads from a branch of
    // the same pipe. So what Watch compares has gone through the recorder. Both objects outlive
    // the block below, in which they are used.
    const CmSharedFork fork("camera", drawn.camera.description), pipe("recording", "<pipe/>");
    const bool hasFork = drawn.Draw(2) == 0;
    std::string source = WrapCodedVideo(drawn, hasFork ? fork.DescribeBranch() : drawn.camera.description);
    // Half of the recordings are decoded and coded again as JPEG, picture by picture.
    if (drawn.Draw(2) == 0) source = Wrap("jpeg_encoder quality='95'", Wrap("video_decoder", source));
    const std::string queue = drawn.Pick({"", "<threaded_queue max_size='100'/>"});
    SCOPED_TRACE(queue + source);
    // The counters of the script go on from road to road, so the checks need the values from
    // before.
    const int connections = drawn.script.CountCalls(SmCall::Connect),
              reads = drawn.script.CountCalls(SmCall::GetLiveData);
    {
        // The viewer is there before the recorder, so that it gets the first picture.
        const auto live = Start(Wrap("video_decoder", pipe.DescribeBranch()));
        const auto recorder = Create<ImCompositeToolkit>(
            Describe("chrec", "<source>" + source + "</source><sink>" + pipe.DescribeSink() + "</sink>" + queue));
        // The camera must not send before the recorder reads from it, or the beginning could be
        // lost.
        drawn.script.AwaitCalls(SmCall::GetLiveData, reads + 1);
        drawn.SendLive();
        // Up to nine viewers connect and leave at once. Without the fork, each would open a
        // connection of its own to the camera and spoil the count below.
        for (int viewers = hasFork ? drawn.Draw(10) : 0; viewers > 0; --viewers) Start(fork.DescribeBranch());
        Watch(drawn, *live);
    }
    // One connection for the recorder, however many viewers came. A second one would mean that the
    // recorder had to connect again.
    EXPECT_EQ(drawn.script.CountCalls(SmCall::Connect), connections + 1) << "the source has not failed";
}

void DetectMotion(CmRandomRecording& drawn) {
    const int interval = drawn.Pick({0, 250, 1000});
    const std::string stage = "stream_motion_detection on_level='0.01' off_level='0.005' span_minimum_interval='" +
                              std::to_string(interval) + "'";
    SCOPED_TRACE(stage);
    const auto live = Create<ImLiveSourceToolkit>(Wrap(stage, drawn.camera.description));
    std::set<std::string> provided;
    // Asks for the motion property when it connects, in place of ConnectSimple. The stage is given
    // the coded video without a decoder before it.
    live->Connect({PropertyKeys::HasMotion}, provided, Patience);
    live->StartLiveStream(nullptr);
    drawn.SendLive();
    bool hasMotion = false;
    for (std::int64_t time = 0; time < drawn.end;) {
        ImData* data = nullptr;
        ASSERT_EQ(live->GetLiveData(data, Patience), StatusSuccess);
        const std::unique_ptr<ImData> item(data);
        time = item->GetBeginTimeStamp();
        // The item that ends the loop belongs to the recording behind this one, so its motion does
        // not count. An item without the property counts as no motion.
        hasMotion |= time < drawn.end && ValueOf<ImBooleanProperty>(*item, PropertyKeys::HasMotion).value_or(false);
    }
    // Long intervals compare only key frames.
    int compared = 0;
    std::int64_t next = 0;
    // Counts key frames that are at least one interval apart. With an interval of 1000 and key
    // frames at 0, 480, 960 and 1440, these are 0 and 1440, so two. With interval 0 every key
    // frame counts. Motion is demanded only from four on.
    for (const SmPicture& each : drawn.camera.pictures) {
        if (!each.isKeyFrame || each.time < next) continue;
        ++compared;
        next = each.time + interval;
    }
    EXPECT_TRUE(hasMotion || compared < 4);
}

// The picture of a gray room. Somebody walks through it from picture 60 to picture 110, past a red quarter that a mask
// hides. After a loss, somebody gray can become white, but not red.
const CmClip& FilmWalk(std::uint32_t codec, int slices, int groupLength) {
    // Films each combination once per process and returns a reference into the map, which stays
    // valid because a map does not move its elements. An empty clip means that it has yet to be
    // made, also after an attempt that threw.
    static std::map<std::tuple<std::uint32_t, int, int>, CmClip> clips;
    CmClip& clip = clips[{codec, slices, groupLength}];
    if (!clip.empty()) return clip;
    SmVideoClipOptions options{.codec = codec,
                               .width = 320,
                               .height = 192,
                               .pictures = 150,
                               .groupLength = groupLength,
                               .source = "color=c=0x505050"};
    // The red box is 320 / 2 - 8 = 152 wide and 192 / 2 - 8 = 88 high, so it ends 8 pixels inside
    // the hidden quarter of 160 x 96. Blocks at the edge of the mask can then mix a little without
    // showing red. The walker is cut from the noisy room and moves by 6 pixels a picture, from 0
    // to 300.
    options.filters =
        "noise=c0s=20,drawbox=w=iw/2-8:h=ih/2-8:color=red:t=fill,split[room][copy];"
        "[copy]crop=24:64:200:110,drawbox=color=0xA0A0A0:t=fill[walker];"
        "[room][walker]overlay=x='(n-60)*6':y=80:enable='between(n,60,110)',noise=c0s=4:c0f=t";
    const std::string count = "slices=" + std::to_string(slices);
    // The number of slices reaches only these two encoders. For MPEG-4 it just picks another entry
    // of the map.
    if (codec == NmMediaProcessing::SmVideoCodec::H264) options.arguments = {"-x264-params", count};
    if (codec == NmMediaProcessing::SmVideoCodec::H265)
        options.arguments = {"-x265-params",
                             "log-level=none:pools=2:frame-threads=1:scenecut=0:open-gop=0:"
                             "repeat-headers=1:info=0:" +
                                 count};
    return clip = MakeVideoClip(options);
}

// Returns what is left of a packet: nothing, its beginning, or all but one of its slices.
std::vector<std::uint8_t> LosePart(CmRandomRecording& drawn, std::span<const std::uint8_t> payload) {
    // The payload must not be empty, because Draw divides by its size in the third way.
    const std::ptrdiff_t size = std::ssize(payload);
    std::vector<std::uint8_t> left(payload.begin(), payload.end());
    const int way = drawn.Draw(3);
    if (way == 0) left.clear();
    // Keeps two to nine tenths. Of 1000 bytes and a draw of 3, (2 + 3) / 10 leaves 500.
    if (way == 1) left.resize(static_cast<std::size_t>(size * (2 + drawn.Draw(8)) / 10));
    if (way != 2) return left;
    const std::uint8_t startCode[] = {0, 0, 1};
    const auto findUnit = [&](auto from) {
        return std::search(from, left.end(), std::begin(startCode), std::end(startCode));
    };
    // Begins at a random byte, and removes from the next start code up to the one after it or the
    // end. If no start code follows, the packet stays whole, so a counted loss may lose nothing.
    // The search for the second one begins a byte further on, or it would find the first again.
    const auto unit = findUnit(left.begin() + drawn.Draw(static_cast<int>(size)));
    if (unit != left.end()) left.erase(unit, findUnit(unit + 1));
    return left;
}

// The link loses parts of pictures. That shows nothing that is hidden, hides nothing else, and nobody passes unseen.
// But codecs send only once what somebody looks like. Without that picture, he can be as gray as the room.
void WatchOverALossyLink(CmRandomRecording& drawn) {
    using Codec = NmMediaProcessing::SmVideoCodec;
    const auto codec = drawn.Pick<std::uint32_t>({Codec::H264, Codec::H265, Codec::MPEG4});
    const int slices = drawn.Pick({1, 4}), groupLength = drawn.Pick({25, 150});
    CmClip received;
    std::string losses;
    // The time of the last key frame, which goes into each packet along with its own time.
    std::int64_t keyTime = 0;
    std::uint16_t number = 0;
    bool isVisible = true;
    for (const SmClipPacket& packet : FilmWalk(codec, slices, groupLength)) {
        if (packet.keyFrame) keyTime = packet.time;
        std::vector<std::uint8_t> payload(packet.GetPayload().begin(), packet.GetPayload().end());
        // The number rises for lost packets too, so a gap remains where one is left out. Key
        // frames are spared, and so is everything from picture 134 on, which leaves whole pictures
        // for the reading below to end with.
        if (++number < 135 && !packet.keyFrame && drawn.Draw(30) == 0) {
            payload = LosePart(drawn, payload);
            losses += " " + std::to_string(number - 1) + ": " + std::to_string(payload.size());
            // `number` is one ahead, so this is picture 60, in which the walker first appears. If
            // it suffers, motion is not demanded at the end.
            isVisible = isVisible && number - 1 != 60;
        }
        if (!payload.empty()) received.push_back(MakeVideoPacket(codec, payload, packet.time, keyTime, number));
    }
    const std::string decoder = drawn.Pick({"video_decoder", "video_decoder number_of_threads='4'"});
    SCOPED_TRACE(decoder + ", codec " + std::to_string(codec) + ", " + std::to_string(slices) + " slices, groups of " +
                 std::to_string(groupLength) + ", bytes left of pictures" + losses);
    // A camera of its own, because this road takes nothing but random numbers from the recording.
    CmSourceScript camera;
    // Hides the upper left quarter, where the red box is, from time 0 on.
    camera.SetMask(0, 1, PrivacyMaskFromString("2x2;10;00"));
    // Plays the same damaged clip through a stage, and hands each item over with the number of its
    // picture. It goes on until picture 135, so every loss lies within it. What is left in the
    // camera is then cleared for the next call.
    const auto watch = [&](const std::string& stage, const auto& look) {
        const std::shared_ptr live = Create<ImLiveSourceToolkit>(Wrap(stage, camera.GetDescription()));
        std::set<std::string> provided;
        live->Connect({PropertyKeys::HasMotion}, provided, Patience);
        live->StartLiveStream(nullptr);
        camera.PushLive(received);
        for (std::int64_t time = 0; time < ClipBeginTime + 135 * PictureInterval;) {
            ImData* data = nullptr;
            // A read without success is tried again, since losses can cause it.
            if (live->GetLiveData(data, Patience) != StatusSuccess) continue;
            const std::unique_ptr<ImData> item(data);
            time = item->GetBeginTimeStamp();
            look(*item, (time - ClipBeginTime) / PictureInterval);
        }
        camera.ClearLive();
    };
    watch(decoder, [](const ImData& item, std::int64_t picture) {
        // The decoder must deliver images here. Another type makes the cast throw, which fails the
        // road.
        const auto& image = dynamic_cast<const ImImage&>(item);
        const auto count = [&](std::uint64_t plane, const auto& isCounted) {
            std::uint64_t samples = 0;
            for (std::uint64_t y = 0; y < image.GetPlaneHeight(plane); ++y) {
                const std::uint8_t* const row = image.GetPlaneData(plane) + y * image.GetPlaneRowStride(plane);
                samples += static_cast<std::uint64_t>(std::count_if(row, row + image.GetPlaneWidth(plane), isCounted));
            }
            return samples;
        };
        constexpr std::uint64_t mostWrongSamples = 5;
        // Plane 2 holds the red difference, which is 128 for gray. Red lifts it far above, so
        // values over 160 betray the box. A few stray samples are allowed.
        EXPECT_LE(count(2, [](int v) { return v > 160; }), mostWrongSamples)
            << "something hidden shows in picture " << picture;
        // The mask alone makes a quarter black, 15360 of 61440 samples. The limit is a third,
        // 20480, so a picture that lost much more to black fails.
        EXPECT_LT(count(0, [](int v) { return v < 30; }), image.GetWidth() * image.GetHeight() / 3)
            << "picture " << picture;
    });
    bool hasMotion = false;
    watch("stream_motion_detection on_level='0.004' off_level='0.002'", [&](const ImData& item, std::int64_t picture) {
        // Motion counts from picture 61 to 114, while the walker crosses or has just left.
        hasMotion |=
            picture > 60 && picture < 115 && ValueOf<ImBooleanProperty>(item, PropertyKeys::HasMotion).value_or(false);
    });
    EXPECT_TRUE(hasMotion || !isVisible);
}

void Listen(CmRandomRecording& drawn) {
    if (drawn.soundPackets == 0) return;
    CmTestPlayer player(Wrap("audio_decoder channels='1' sampling_rate='8000'", drawn.table.description));
    // Sums up the decoded bytes rather than counting packets, since a decoder may divide the sound
    // in its own way.
    std::uint64_t bytes = 0;
    for (auto status = player->MoveFirst(); status == StatusSuccess; status = player->MoveNext())
        Visit(player, [&](const ImData& item) {
            if (dynamic_cast<const ImMediaDataVector*>(&item) == nullptr) return;
            for (const ImMediaData* each : ElementsOf(item)) bytes += each->GetMediaBodySize();
        });
    // A packet lasts 40 ms, which is 320 samples at 8000 Hz, of 2 bytes each. For 100 packets that
    // is 64000 bytes, give or take 2000 + 1280 = 3280, because codecs may add or swallow a little
    // at the ends.
    const double expected = static_cast<double>(drawn.soundPackets) * 320 * 2;
    EXPECT_NEAR(static_cast<double>(bytes), expected, 2000 + expected / 50);
}

// Decodes one video track of a file, or a series of image files.
CmPictures ReadPictures(const std::vector<std::string>& input, int track = 0) {
    // Lets ffmpeg decode once and write two files at a time: the gray pixels of all pictures in a
    // row, and a list with one line for each picture. Line n of the list belongs to block n of the
    // pixels. Passthrough keeps ffmpeg from repeating or dropping pictures, which would falsify
    // the count.
    const CmTemporaryFolder folder;
    std::vector<std::string> arguments{"-copyts"};
    arguments.insert(arguments.end(), input.begin(), input.end());
    arguments.insert(arguments.end(),
                     {"-map", "0:v:" + std::to_string(track), "-fps_mode", "passthrough", "-enc_time_base", "1:1000",
                      "-vf", "scale=64:48:flags=neighbor,format=gray", "-c:v", "rawvideo", "-f", "tee",
                      "[f=data]" + folder / "pixels" + "|[f=framecrc]" + folder / "times"});
    RunFfmpeg(arguments);
    const std::string pixels = ReadText(folder / "pixels");
    std::istringstream times(ReadText(folder / "times"));
    CmPictures pictures;
    for (std::string line; std::getline(times, line);) {
        if (line.starts_with('#')) continue;
        // A picture takes 64 * 48 = 3072 bytes, so a cell is 8 x 8 pixels. If the pixels end too
        // early, at() throws instead of reading beyond them.
        const std::size_t begin = pictures.size() * 64 * 48;
        const CmCells cells = Look([&](double x, double y) {
            const std::size_t pixel = static_cast<std::size_t>(y * 48) * 64 + static_cast<std::size_t>(x * 64);
            return 16 + static_cast<std::uint8_t>(pixels.at(begin + pixel)) * 219.0 / 255;
        });
        // The second field of the line is the time, in milliseconds because of the time base
        // 1:1000.
        pictures.push_back({std::stoll(line.substr(line.find(',') + 1)), cells});
    }
    return pictures;
}

// What ordinary players find in a file.
struct SmFilm {
    // First lists the packets without decoding them, to find the tracks and count the sound. The
    // header lines with the media types come before the packets, so the set of sound tracks is
    // complete when the counting begins. Then it decodes each video track.
    SmFilm(const std::string& file, std::int64_t begin) {
        std::istringstream lines(RunFfmpeg({"-i", file, "-map", "0", "-c", "copy", "-f", "framecrc", "-"}));
        std::set<int> soundTracks;
        int videoTracks = 0;
        const std::string typeLine = "#media_type ";
        for (std::string line; std::getline(lines, line);) {
            if (line.starts_with(typeLine) && line.ends_with("audio"))
                soundTracks.insert(std::stoi(line.substr(typeLine.size())));
            else if (line.starts_with(typeLine))
                ++videoTracks;
            else if (!line.starts_with('#') && soundTracks.contains(std::atoi(line.c_str())))
                ++soundPackets;
        }
        while (--videoTracks >= 0)
            for (SmPicture picture : ReadPictures({"-i", file}, videoTracks)) {
                // Times in the file count from its own beginning, and `begin` puts them back on
                // the clock of the recording.
                picture.time += begin;
                pictures.push_back(picture);
            }
        // A film can have several video tracks, which were read one after the other, so their
        // pictures are put in order here.
        std::sort(pictures.begin(), pictures.end(), [](const auto& a, const auto& b) { return a.time < b.time; });
    }

    CmPictures pictures;
    std::size_t soundPackets = 0;
};

// An export fails if it finds nothing else.
bool IsAllDamaged(const SmSource& source) {
    // Also true for a source without pictures.
    return std::all_of(source.pictures.begin(), source.pictures.end(), [](const auto& each) { return each.isDamaged; });
}

void ExportFilm(CmRandomRecording& drawn) {
    const SmSource& source = PickSource(drawn);
    if (IsAllDamaged(source)) return;
    const CmTemporaryFolder folder;
    // The span begins 1000 ms before the recording and ends long after it, so that nothing is cut
    // off. The sound is taken from the table, even if the pictures come from the camera.
    const std::string file = folder / "film.mkv",
                      settings = "<file>" + file + "</file>" + drawn.Pick({"", "<force_transcoding/>"}) +
                                 DescribeSpan(-1000, drawn.end - ClipBeginTime + 100'000) +
                                 DescribeTrack(WrapCodedVideo(drawn, source.description)) +
                                 (drawn.soundPackets != 0 ? DescribeTrack(drawn.table.description, "audio") : "");
    SCOPED_TRACE(settings);
    CmMKVExportToolkit toolkit(DescribeExport("mkv", settings));
    ASSERT_EQ(RunExport(toolkit), StatusSuccess);
    // The file begins with the span. A picture at ClipBeginTime is therefore at 1000 ms in the
    // file, and gets its old time back.
    SmFilm film(file, ClipBeginTime - 1000);
    if (drawn.isClockSetBack) {  // One recording follows the other.
        if (drawn.hasDamage) return;
        // Pictures are matched by position and given the time of the source, as the file cannot
        // repeat times. That works only if none is missing, hence the return before. A list that
        // is too long or too short still fails in the comparison.
        for (std::size_t i = 0; i < std::min(film.pictures.size(), source.pictures.size()); ++i)
            film.pictures[i].time = source.pictures[i].time;
    }
    ExpectPictures(film.pictures, source, source.pictures);
    EXPECT_EQ(film.soundPackets, drawn.soundPackets);
}

// A new mask covers all that an export reads from then on.
void UpdateMaskOfFilm(CmRandomRecording& drawn) {
    if (drawn.hasDamage || drawn.isClockSetBack) return;
    const CmTemporaryFolder folder;
    const std::string file = folder / "film.mkv";
    CmMKVExportToolkit toolkit(DescribeExport("mkv", "<file>" + file + "</file>" +
                                                         DescribeSpan(0, drawn.end - ClipBeginTime) +
                                                         DescribeTrack(Wrap(ImposedMask, drawn.camera.description))));
    // Chooses one of the next ten reads, counted from the calls of earlier roads.
    const int update = drawn.script.CountCalls(SmCall::GetData) + drawn.Draw(10);
    // Updates the mask from within a read, while the export is running. The callback refers to
    // this function's toolkit, so it must not be called later. Simulate removes it before the next
    // road.
    drawn.script.OnCall([&toolkit, &drawn, update](SmCall call) {
        if (call == SmCall::GetData && drawn.script.CountCalls(call) == update)
            toolkit.UpdateConfiguration("mask", NewMask);
    });
    ASSERT_EQ(RunExport(toolkit), StatusSuccess);
    const CmPictures pictures = ReadPictures({"-i", file});
    ASSERT_FALSE(pictures.empty());
    for (const SmPicture& each : pictures)
        EXPECT_TRUE(HasOldMask(each.cells) || HasNewMask(each.cells)) << "at " << each.time;
    // Pictures that were read before the update may still follow it. The last one must have the
    // new mask only if more than three reads came after the chosen one.
    const bool isRead = drawn.script.CountCalls(SmCall::GetData) > update + 3;
    EXPECT_TRUE(!isRead || HasNewMask(pictures.back().cells));
}

void ExportStillImages(CmRandomRecording& drawn) {
    const SmSource& source = PickSource(drawn);
    if (IsAllDamaged(source)) return;
    const CmTemporaryFolder folder;
    // The file names are read as UTC below, so the time zone here must stay the same.
    const std::string settings = "<codec_name>JPEG</codec_name><time_zone>UTC</time_zone><directory>" +
                                 folder.GetPath() + "</directory>" +
                                 DescribeSpan(-1000, drawn.end - ClipBeginTime + 100'000) +
                                 DescribeTrack(WrapCodedVideo(drawn, source.description));
    SCOPED_TRACE(settings);
    CmQVStillImageExportToolkit toolkit(DescribeExport("qvsi", settings));
    ASSERT_EQ(RunExport(toolkit), StatusSuccess);

    // The set sorts the names, and ffmpeg's glob also reads the files in order of their names. So
    // the position of a picture leads to its file.
    std::set<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(folder.GetPath())) names.insert(file.path().filename());
    CmPictures pictures = ReadPictures({"-f", "image2", "-pattern_type", "glob", "-i", folder / "*.jpg"});
    for (SmPicture& picture : pictures) {
        // The files count as a film of 25 pictures a second. Damaged ones are missing.
        const std::string& name = *std::next(names.begin(), picture.time / PictureInterval);
        std::tm fields{};
        // strptime stops behind the seconds, and atoi reads the digits that follow. A name that
        // goes on with 05678.jpg after the minutes gives 5 s and 678 ms.
        const char* const milliseconds = strptime(name.c_str(), "%Y%m%d%H%M%S", &fields);
        picture.time = timegm(&fields) * std::int64_t{1000} + std::atoi(milliseconds);
    }
    if (drawn.isClockSetBack && drawn.hasDamage) return;  // A missing picture may have the time of another.
    CmPictures expected = source.pictures;
    // The images come in order of time, so a clock that was set back needs the expectation sorted
    // too. The stable sort keeps pictures of the same time in the order in which they were
    // recorded.
    std::stable_sort(expected.begin(), expected.end(), [](const auto& a, const auto& b) { return a.time < b.time; });
    ExpectPictures(pictures, source, expected);
}

// A signed table in a folder of its own, which is played like any other.
void ExportTable(CmRandomRecording& drawn) {
    SmSource source = PickSource(drawn);
    const CmTemporaryFolder folder;
    const std::string settings = "<bank_path>" + folder / "evidence" + "</bank_path><table><name>gate</name></table>" +
                                 "<signing exported_signatures='generate'/>" +
                                 DescribeSpan(-1000, drawn.end - ClipBeginTime + 100'000) +
                                 DescribeTrack(WrapCodedVideo(drawn, source.description));
    SCOPED_TRACE(settings);
    ImData* result = nullptr;
    std::string table;
    const auto toolkit = Create<ImExportToolkit>(DescribeExport("qvks", settings));
    try {
        // Besides its status, the export fills in a description of the new table, which is then
        // played as a source.
        ASSERT_EQ(toolkit->Export(result, &table), StatusSuccess);
    } catch (const ImStreamError&) {  // A damaged picture may hide something, but cannot be masked.
        if (drawn.hasDamage) return;
        throw;
    }
    // The result belongs to the caller. It may still be null, which delete allows.
    delete result;
    CmTestPlayer player(Wrap("video_decoder", table));
    // The exported table must give the same pictures in both directions, with the masks of the
    // source still in place.
    PlayBothWays(player, source, source.pictures);
}

void MoveTile(CmRandomRecording& drawn) {
    if (drawn.hasDamage || drawn.isClockSetBack) return;
    const SmSource& source = PickSource(drawn);
    const std::string chain = WrapCodedVideo(drawn, source.description);
    SCOPED_TRACE(chain);
    CmTestHost host;
    const int id = host.Connect(chain);
    for (int moves = 0; moves < 10; ++moves) {
        const auto isLive = [](const SmTile& tile) { return !tile.pictures.empty() && tile.pictures.back().isLive; };
        // Compares addresses, which works because PickSource returns a reference. About every
        // fourth move of the camera begins with live video, and waits for it, so that the move has
        // to leave it.
        if (&source == &drawn.camera && drawn.Draw(4) == 0) {
            host->DoLive(id, ImRendererToolkit::UnlimitedFrameRate);
            drawn.SendLive();
            host.Await(id, isLive);
        }
        const auto& expected = source.pictures[static_cast<std::size_t>(drawn.Draw(std::ssize(source.pictures)))];
        host->MoveTo(id, expected.time);
        // The camera sends the times of the recording again, so the time alone could mean a live
        // picture. The wait therefore also asks for one that is not live.
        const SmTile tile =
            host.Await(id, [&](const SmTile& each) { return each.Shows(expected.time) && !isLive(each); });
        ExpectPictures({{expected.time, Look(tile.pictures.back())}}, source, {expected});
        SCOPED_TRACE("saved");
        // The saved image is fetched separately from what the tile drew, and must show the same
        // picture under the same mask.
        ExpectPictures({{expected.time, Look(host.GetCurrentImage(id))}}, source, {expected});
        // Looks at all pictures the tile has kept, including those on the way to the right one.
        for (const SmShownPicture& each : tile.pictures)
            EXPECT_FALSE(source.hidesSecrets && ShowsSecret(Look(each))) << each.time - ClipBeginTime;
    }
}

// The roads run in this order and share one recording and its random numbers. A new road, another
// order or one more draw therefore changes what a seed means for the roads behind it.
constexpr struct {
    const char* name;
    void (*walk)(CmRandomRecording&);
} Roads[] = {{"playback of the table", PlayTable},
             {"playback of the camera", PlayCamera},
             {"playback with an alarm", PlayWithAlarm},
             {"live video", WatchLive},
             {"start in a damaged group", StartInDamagedGroup},
             {"live video with losses", WatchWithLosses},
             {"new mask", UpdateMask},
             {"new mask of a player", UpdateMaskOfPlayer},
             {"new mask of a tile", UpdateMaskOfTile},
             {"new mask of a stalled tile", UpdateMaskOfStalledTile},
             {"recorder", Record},
             {"motion", DetectMotion},
             {"lossy link", WatchOverALossyLink},
             {"sound", Listen},
             {"film", ExportFilm},
             {"new mask of a film", UpdateMaskOfFilm},
             {"still images", ExportStillImages},
             {"evidence", ExportTable},
             {"tile", MoveTile}};

// Runs the roads one after the other, each under its own name. A failed or throwing road does not
// stop those behind it. The handler of the function itself is for errors while the recording is
// made. There `drawn` no longer exists, so only the seed is printed.
void Simulate(std::uint64_t seed) try {
    CmRandomRecording drawn(seed);
    SCOPED_TRACE("./check --simulate 1 " + std::to_string(seed) + " repeats this: " + drawn.diary.str());
    for (const auto& [name, walk] : Roads) {
        SCOPED_TRACE(name);
        drawn.script.ClearLive();  // The road before may not have read everything.
        drawn.script.OnCall(nullptr);
        try {
            walk(drawn);
        } catch (const ImToolkitError& error) {
            ADD_FAILURE() << error.GetDescription();
        } catch (const std::exception& error) {
            ADD_FAILURE() << error.what();
        }
        // Stands behind the handlers, so it also checks roads that threw. By then the road's
        // objects are destroyed, and a toolkit that still exists would disturb the counts of the
        // next road.
        EXPECT_EQ(drawn.script.CountToolkits(), 0) << "a source is still in use";
    }
} catch (const NmError::CmError& error) {
    ADD_FAILURE() << "./check --simulate 1 " << seed << " repeats this: " << error.GetDescription();
}

class Recording : public testing::TestWithParam<std::uint64_t> {};

TEST_P(Recording, ArrivesWhole) { Simulate(GetParam()); }
// Each seed becomes a test of its own, so one can be run alone by its name.
INSTANTIATE_TEST_SUITE_P(Of, Recording, testing::Values(3, 4, 5, 7, 9, 10, 11, 23, 29));

TEST(NewSimulations, ArriveWhole) { RunNewSeeds(Simulate); }

// The camera sends its parameter sets once after it was set up anew, and a fork drops that packet. A decoder then puts
// the parts of a picture into other places.
TEST(Fork, ThatDropsNewParameterSetsUncoversNothing) {
    for (const std::uint32_t codec : {NmMediaProcessing::SmVideoCodec::H264, NmMediaProcessing::SmVideoCodec::H265,
                                      NmMediaProcessing::SmVideoCodec::MPEG4}) {
        SCOPED_TRACE(codec);
        CmSourceScript camera;
        // `change` keeps its high default, so the secret stays in the top half, which the mask
        // hides.
        const SmScene scene{.secret = SmHalf::Top};
        std::int64_t time = ClipBeginTime;
        camera.SetMask(time, 1, PrivacyMaskFromString("1x2;1;0"));
        // Each call makes a new clip whose pictures count from 0, and puts it behind the one
        // before in time. Scale 2 doubles both sides of the picture, so the decoder needs new
        // parameter sets.
        const auto send = [&](int scale, int pictures) {
            SmVideoClipOptions options{
                .codec = codec, .width = 64 * scale, .height = 48 * scale, .pictures = pictures, .groupLength = 5};
            Film(scene, options);
            camera.PushLive(StampInCodingOrder(KeepFirstParameterSets(MakeVideoClip(options)), codec, time));
            time += pictures * PictureInterval;
        };
        const auto live =
            Start(Wrap("video_decoder", Fork(camera.GetDescription(), "<max_queue_length>50</max_queue_length>")));
        CmPictures pictures;
        send(1, 20);
        // Ends with the first picture, so the decoder has taken up the small size before the
        // camera changes.
        ReadUntil(*live, ClipBeginTime, pictures);
        // Nobody reads meanwhile, and 60 packets do not fit into a queue of 50. The parameter sets
        // came with the first of them. The last clip is coded separately and brings its own again.
        send(2, 60);
        send(2, 20);
        // The fork must have taken everything in before the reading goes on, or the queue might
        // not overflow.
        camera.AwaitLiveQueueEmpty();
        // `time` is now the end of the last clip, which has 20 pictures. Ten intervals before it
        // comes that clip's picture 10, which is why Imagine gets 10 below.
        ReadUntil(*live, time - 10 * PictureInterval, pictures);
        for (const SmPicture& each : pictures) EXPECT_FALSE(ShowsSecret(each.cells)) << NmTesting::Describe(each.cells);
        CmCells expected = Imagine(scene, 10);
        Cover(expected, SmHalf::Top);
        // Shows that the decoder recovers, since a black picture would also hide the secret.
        EXPECT_TRUE(IsSame(pictures.back().cells, expected)) << NmTesting::Describe(pictures.back().cells);
    }
}

}  // namespace
