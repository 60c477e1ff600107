/*
 * Tests a fork, which shares one live source or one pipe among several branches. Items go in
 * through a scripted source or through a sink's PutData and come out through the branches, while
 * some tests drive the queue underneath directly. CreateInstance builds the sources that the fork
 * descriptions name, so a test knows them by their description and looks at them through a script
 * object or static counters. Tests about time replace the clock with a manual one and wait until a
 * thread is known to be waiting before they advance it. That order matters, since a clock advanced
 * too early would pass the deadline they mean to hit.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <new>
#include <random>
#include <thread>

#include "Testing/Errors.h"
#include "Testing/HeapUse.h"
#include "Testing/ManualClock.h"
#include "Testing/RecordedSource.h"
#include "Testing/Threads.h"
#include "Toolkits/Dictionary/QTDGenericToolkit.h"
#include "Toolkits/Fork/ForkQueue.h"
#include "Toolkits/Fork/ForksForTests.h"
#include "Toolkits/Fork/ItemsForTests.h"
#include "Toolkits/Fork/ZFORKToolkit.h"
#include "Toolkits/Framework/Data/ImageData.h"
#include "Toolkits/Framework/Data/MediaDataVector.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Live/LiveStreamSelection.h"
#include "Toolkits/Framework/Properties/ItemNotes.h"

using namespace NmTesting;
using namespace NmToolkit;
using CmNames = std::set<std::string>;

namespace {

// A source that is always ready and notes whether two calls ever overlap.
struct CmExclusiveSource : ImLiveSourceToolkit {
    // Static because the fork creates the source from its description and the test holds no
    // pointer to it. The counters are therefore shared by all instances and outlive a test. The
    // two tests that expect no overlaps read the same total.
    static inline std::atomic<int> calls{0}, overlaps{0}, selections{0};

    // The increment returns the number of calls now inside, this one included, so a second thread
    // gets 2 and an overlap is noted. The yield widens the window in which another thread can get
    // in.
    static void Work() {
        if (++calls != 1) ++overlaps;
        std::this_thread::yield();
        --calls;
    }
    // Not counted by Work, because a Break is meant to arrive from another thread while a call is
    // still running.
    void Break() override {}
    void Connect(const CmNames&, CmNames&, std::uint64_t) override { Work(); }
    void ConnectSimple(std::uint64_t) override { Work(); }
    void Disconnect() override { Work(); }
    void UpdateConfigurationList(const ConfigurationList&) override { Work(); }
    void UpdateConfiguration(const std::string&, const std::string&) override { Work(); }
    void StartLiveStream(std::shared_ptr<ImLiveStreamSelection>) override { Work(); }
    // The selection is counted after Work, so a test that sees the counter rise knows that the
    // overlap check for this call is done.
    void UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection>) override {
        Work();
        ++selections;
    }
    void StopLiveStream() override { Work(); }
    // Mixes the three outcomes that a reader has to cope with. Read 96 gives an event, read 95
    // gives success without data, and read 97 throws. The failure is tested first, so read 485, a
    // multiple of both 5 and 97, throws.
    std::uint32_t GetLiveData(ImData*& data, std::int64_t) override {
        Work();
        if (++mReads % 97 == 0) throw std::runtime_error("worn out");
        data = mReads % 5 != 0 ? MakeEvent(mReads).release() : nullptr;
        return StatusSuccess;
    }

    // A plain int is enough as long as the fork keeps its promise not to overlap calls to the
    // source.
    int mReads = 0;
};

// One that never fails.
struct CmChoosingSource : CmExclusiveSource {
    static inline std::atomic<int> reads{0};
    static inline std::atomic<bool> isDefault{false};

    // A null selection counts as not default, because dynamic_cast turns a null pointer into null.
    void UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection> selection) override {
        isDefault = dynamic_cast<CmDefaultStream*>(selection.get()) != nullptr;
    }
    // Has an event ready at every call, so tests can use the count of reads to tell how far the
    // fork's reader has come. It does not go through Work and so notes no overlaps.
    std::uint32_t GetLiveData(ImData*& data, std::int64_t) override {
        data = MakeEvent(++reads).release();
        return StatusSuccess;
    }
};

}  // namespace

// Turns a description into a toolkit that the caller owns and gives back through DeleteInstance.
// Scripted sources are asked first. Otherwise the text after the provider tag decides, 10 being
// the length of that tag, and a prefix is enough because the rest of the description follows it.
// What no other case claims becomes a fork, which is how nested forks are built.
ImToolkit* CreateInstance(const char* description) {
    const std::string text = description;
    if (ImToolkit* const source = CreateScriptedSource(text)) return source;
    const std::string provider = text.substr(text.find("<provider>") + 10);
    if (provider.starts_with("exclusive")) return new CmExclusiveSource;
    if (provider.starts_with("choosing")) return new CmChoosingSource;
    return provider.starts_with("qtd") ? CreateQTDToolkit(text) : CreateZFORKToolkit(text);
}
void DeleteInstance(ImToolkit* toolkit) { delete toolkit; }

namespace {

constexpr char Buffered[] = "<include_buffered_gop/>", Skipping[] = "<on_overflow_skip_to_most_recent_gop/>";

std::string Length(int items) { return "<max_queue_length>" + std::to_string(items) + "</max_queue_length>"; }

// The error type has to be named by the caller. An exception of another type passes through and
// fails the test, while a call that does not throw gives a text that shows up in the failed
// comparison.
template <class Error, class Work>
std::string DetailsOf(Work work) {
    try {
        work();
    } catch (const Error& error) {
        return error.GetDetails();
    }
    return "no error";
}

TEST(Fork, RefusesDescriptionsThatLeadNowhere) {
    const CmSourceScript live, playback(SmSourceKind::Playback);
    const CmNamedFork plain("plain", live.GetDescription());
    const std::string source = live.GetDescription(), pipe = DescribeFork("<pipe/>");
    // Asks for a sink as well as a branch, so that the faults in these cases lie in what the
    // branch node contains.
    const auto branch = [](const std::string& inside) { return "<get_sink/><get_branch>" + inside + "</get_branch>"; };
    const std::pair<std::string, std::string> cases[] = {
        {"", "Configuration error: When <pipe> is not specified one <toolkit> node must be provided in config."},
        {"<pipe/>" + source,
         "Configuration error: When <pipe> is specified no <toolkit> node should be provided in config."},
        {playback.GetDescription(), "Configuration error: Failed to create live source toolkit."},
        {"<pipe/><max_queue_length>many</max_queue_length>", "The value of <max_queue_length> is not a whole number."},
        {branch(pipe + pipe), "Did not find /toolkit/config/get_branch/toolkit node in xml."},
        {branch(source), "Did not find configuration for composite toolkit."},
        {branch(DescribeLookup("plain")), "Composite toolkit does not contain an input source toolkit."},
        {branch(pipe + "<forward_configuration_update key='a' urgent='yes'/>"),
         "Error converting attribute value 'yes' to type bool/NmCommon::bool_t!"}};
    // These faults are found while the toolkit is being created, and the text is compared in full,
    // so a change of wording has to be made here too.
    for (const auto& each : cases)
        EXPECT_EQ(DetailsOf<ImConfigurationError>([&] { CreateZFORKToolkit(DescribeFork(each.first)); }), each.second);
    // A sink with a bad target can still be created. The fault comes out at Connect, and PutData
    // afterwards has to report a missing connection. The targets are nothing, two nodes, a source,
    // and a fork that has a source instead of a pipe.
    for (const std::string& target : {std::string(), pipe + pipe, source, DescribeFork(source)}) {
        const auto sink = Create<ImSinkToolkit>(DescribeFork("<get_sink>" + target + "</get_sink>"));
        EXPECT_THROW(sink->Connect(0), ImConfigurationError);
        EXPECT_THROW(sink->PutData(MakeEvent(1).get()), ImNotConnectedError);
    }
    // The fork registered as "plain" is still in scope and accounts for the one toolkit. The
    // refused descriptions must not leave a source behind.
    EXPECT_EQ(live.CountToolkits() + playback.CountToolkits(), 1);
}

// In `steps`, K is a key frame, d a dependent picture, a audio and e an event; k and v are vectors that begin with a
// key frame and with a dependent picture. The items have the times 1, 2, 3 and so on. '|' starts the branch, '+' starts
// another one, and '<' reads one item. At the end the branch reads the rest. A 'p' marks an item of the preamble,
// and a '!' one that depends on a missed picture.
struct SmQueueCase {
    const char* name;
    // Goes into the pipe's description and so applies to the queue that the branches share.
    const char* settings;
    // Goes to the branch started by '|'. The one started by '+' has no options and is never read.
    const char* options;
    const char* steps;
    const char* expected;
};
// GoogleTest finds this overload by the argument's type and prints the steps of a failed case
// instead of its raw bytes.
void PrintTo(const SmQueueCase& c, std::ostream* out) { *out << c.steps; }
class CmForkQueueRules : public testing::TestWithParam<SmQueueCase> {};

// Plays the steps of a case in one thread, so the result does not depend on timing. A '|' has to
// come before the first '<' and before the end, since reading uses the branch it starts.
TEST_P(CmForkQueueRules, Deliver) {
    const CmNamedFork pipe("pipe", DescribeFork(std::string("<pipe/>") + GetParam().settings));
    const auto sink = pipe.ConnectSink();
    std::shared_ptr<ImLiveSourceToolkit> branch, other;
    std::string received;
    // Appends the item's time and marks to the result and returns false when nothing is waiting,
    // which ends the final loop. A picture of time 4 that follows a loss is written as "4!".
    const auto read = [&] {
        const auto item = TryRead(*branch);
        if (!item) return false;
        EXPECT_NE(item->GetProperty(PropertyKeys::ExportDisallowed), nullptr);
        received += (received.empty() ? "" : " ") + std::to_string(item->GetBeginTimeStamp());
        if (item->GetProperty(PropertyKeys::LivePreamble) != nullptr) received += 'p';
        if (item->GetProperty(FollowsLoss) != nullptr) received += '!';
        return true;
    };
    std::int64_t time = 0;
    for (const char step : std::string(GetParam().steps)) {
        if (step == '|') branch = pipe.StartBranch(GetParam().options);
        if (step == '+') other = pipe.StartBranch();
        if (step == '<') read();
        // Commands do not use up a time. In "K|ddddd" the key frame has time 1 and the first
        // dependent picture has time 2.
        if (!std::isalpha(step)) continue;
        ++time;
        // The second argument of MakePicture is the time of the key frame it belongs to. Giving a
        // picture its own time makes it a key frame, and 0 makes it a dependent one.
        CmItem item = step == 'e'   ? MakeEvent(time)
                      : step == 'a' ? MakeSound(time)
                                    : MakePicture(time, step == 'K' || step == 'k' ? time : 0);
        // Wraps the picture in a vector of one element. The vector takes over ownership and gets
        // the same time, so the expected strings read the same way as for single pictures.
        if (step == 'k' || step == 'v') {
            std::vector<std::unique_ptr<ImMediaData>> elements;
            elements.emplace_back(static_cast<ImMediaData*>(item.release()));
            const NmTimeStamp::CmTimeStamp stamp(time);
            item = std::make_unique<CmMediaDataVector>(std::move(elements), stamp, stamp,
                                                       MakeItemProperties(SmMotion::No));
        }
        sink->PutData(item.get());
    }
    while (read()) {
    }
    EXPECT_EQ(received, GetParam().expected);
}
constexpr char Gop[] = "<buffer_current_gop/>";
// In the first case pictures 2 to 6 follow the start, the default limit of three leaves 4, 5 and
// 6, and 4 is marked because 2 and 3 are gone. In "|Kddeeeeeeeeeee" eleven events follow three
// pictures, and just the oldest, 4, is dropped. With the group buffered, "|KddddKd" is not cut
// while the group grows. Key frame 6 trims the queue to 4, 5 and 6, and 7 then joins as part of
// the new group. A branch that skips gets 6 and 7 instead.
INSTANTIATE_TEST_SUITE_P(
    , CmForkQueueRules,
    testing::Values(SmQueueCase{"ThreeMediaItemsByDefault", "", "", "K|ddddd", "4! 5 6"},
                    SmQueueCase{"TheLimitCanBeSet", "<max_queue_length>4</max_queue_length>", "", "|Kdddd", "2! 3 4 5"},
                    SmQueueCase{"TheNewestItemAlwaysStays", "<max_queue_length>0</max_queue_length>", "", "|Kd", "2!"},
                    SmQueueCase{"TenOtherItemsBeyondTheLimit", "", "", "|Kddeeeeeeeeeee",
                                "1 2 3 5 6 7 8 9 10 11 12 13 14"},
                    SmQueueCase{"AnOldEventIsNotDeliveredAgain", "", "", "|e<Kddddd", "1 5! 6 7"},
                    SmQueueCase{"TheFirstBranchGetsAllThatWasPushed", "", Buffered, "Ked|<<<d", "1p 2p 3p 4"},
                    SmQueueCase{"SoDoesALateBranchIfTheQueueIsLongEnough", "", Buffered, "+Kdd|", "1p 2p 3p"},
                    SmQueueCase{"OrAtTheNextKeyFrame", "", Buffered, "+Kddd|de<Kd", "6 7 8"},
                    SmQueueCase{"ALateBranchBeginsAtTheKeyFrame", Gop, Buffered, "+KdKdedd|d", "3p 4p 5p 6p 7p 8"},
                    SmQueueCase{"SoDoesTheFirstBranchOfAPipe", Gop, Buffered, "KddKdd|dddd", "4p 5p 6p 7 8 9 10"},
                    SmQueueCase{"AVectorIsJudgedByItsFirstElement", Gop, Buffered, "+kvkvvv|", "3p 4p 5p 6p"},
                    SmQueueCase{"AudioStartsAGroup", Gop, Buffered, "+Kdad|", "3p 4p"},
                    SmQueueCase{"ANewGroupEndsThePreamble", Gop, Buffered, "+Kdd|<Kd", "1p 4 5"},
                    SmQueueCase{"AKeyFrameTrimsToTheLimit", Gop, "", "|KddddKd", "4! 5 6 7"},
                    SmQueueCase{"SkippingAfterALoss", Gop, Skipping, "|KddddKd", "6 7"},
                    SmQueueCase{"OldEventsDoNotHideALoss", Gop, Skipping, "|eeeK<<<<dddKd", "1 2 3 4 8 9"},
                    SmQueueCase{"SkippingWaitsForTheNextKeyFrame", "", Skipping, "|KdddddKd", "7 8"},
                    SmQueueCase{"EventsDoNotWaitWithIt", "", Skipping, "|K<dddded", "1 6"},
                    SmQueueCase{"SoundDoesNotHideALoss", "", Skipping, "|Kddadd", "4 5! 6"},
                    SmQueueCase{"NoSkippingWithoutALoss", Gop, Skipping, "|KdKd", "1 2 3 4"}),
    [](const auto& info) { return std::string(info.param.name); });

// The camera sends its parameter sets once, and changes them while the reader is behind.
TEST(Fork, TellsWhichKeyFramesLackTheirParameterSets) {
    // Default settings, under which the queue keeps three pictures, so a fourth push without a
    // read loses the oldest one.
    CmForkQueue queue({});
    CmForkQueue::CmReader reader;
    queue.Join(reader, CmForkQueue::SmJoin::AsFirstReader);
    std::int64_t time = 0;
    // Takes the sets by value, because the picture's bytes are appended to them and the callers
    // use the same vectors again. An empty vector gives a key frame that comes without its sets.
    const auto push = [&](std::vector<std::uint8_t> sets) {
        sets.insert(sets.end(), {0, 0, 1, 0x65, 1, 2});
        ++time;
        queue.Push(MakeItem(MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, sets, time, time)));
    };
    const auto read = [&] {
        std::string marks;
        // The empty time span makes Read return null at once when nothing is left. Waiting would
        // be pointless, as the same thread does the pushing.
        while (const auto item = queue.Read(reader, NmThread::CmDeadline::Within({}), std::atomic<bool>(false)))
            marks += item->GetProperty(FollowsLoss) != nullptr ? '!' : '.';
        return marks;
    };
    const std::vector<std::uint8_t> first{0, 0, 1, 0x67, 1, 0, 0, 1, 0x68, 1},
        second{0, 0, 1, 0x67, 2, 0, 0, 1, 0x68, 2};
    for (const auto& sets : {first, {}, {}}) push(sets);
    EXPECT_EQ(read(), "...");
    // Four pushes drop the one that carries the sets. The reader got the same sets in the round
    // before, so the rest can be decoded and stays unmarked.
    for (const auto& sets : {first, {}, {}, {}}) push(sets);
    EXPECT_EQ(read(), "...") << "The lost ones were the same.";
    // This time the dropped one carried new sets that the reader has never seen, so the three that
    // remain are marked.
    for (const auto& sets : {second, {}, {}, {}}) push(sets);
    EXPECT_EQ(read(), "!!!");
    // The reader still lacks the second sets, so the leading key frame is marked. The next one
    // brings them, and from there on nothing is missing.
    for (const auto& sets : {{}, second, {}}) push(sets);
    EXPECT_EQ(read(), "!..");
}

// Shows that the limit on bytes holds even while a whole group is being buffered. Eight pictures
// of 12,000 bytes make 96,000 and fit into 100,000, while nine would make 108,000. Of 20 pictures
// 13 to 20 remain, so the viewer's first one is 13.
TEST(Fork, KeepsALimitedNumberOfBytes) {
    CmForkQueue queue({.bufferCurrentGOP = true, .maximumSize = 100'000});
    CmForkQueue::CmReader viewer, skipping;
    skipping.skipToMostRecentGOP = true;
    queue.Join(viewer, CmForkQueue::SmJoin::AsFirstReader);
    // A second reader with its own position on the same queue, so one sequence of pushes tests
    // both ways of dealing with a loss.
    queue.Join(skipping, CmForkQueue::SmJoin::BesideOthers);
    const auto read = [&](CmForkQueue::CmReader& reader) {
        return queue.Read(reader, NmThread::CmDeadline::Within({}), std::atomic<bool>(false));
    };
    for (int time = 1; time <= 20; ++time) queue.Push(MakePicture(time, /*keyFrameTime=*/1, SmMotion::No, 0, 12'000));
    EXPECT_EQ(read(viewer)->GetBeginTimeStamp(), 13);
    EXPECT_EQ(read(skipping), nullptr) << "without the key frame, nothing can be decoded";
    // This picture alone is twice the limit. It pushes out 14 to 20, which the viewer had not read
    // yet, but is kept itself.
    queue.Push(MakePicture(21, 21, SmMotion::No, 0, 200'000));
    EXPECT_EQ(read(skipping)->GetBeginTimeStamp(), 21) << "the newest item stays, whatever its size";
    EXPECT_EQ(read(viewer)->GetBeginTimeStamp(), 21);

    std::ignore = queue.Clear();
    // If the 200,000 bytes of the cleared picture were still counted, pushing 31 would drop 30.
    for (const int time : {30, 31}) queue.Push(MakePicture(time, /*keyFrameTime=*/30));
    EXPECT_EQ(read(viewer)->GetBeginTimeStamp(), 30) << "what was cleared no longer counts";
}

// An image of 98,304 bytes counts as 24,576. Four of them make 98,304 and fit into 100,000, while
// a fifth would bring the sum to 122,880. Of 20 images 17 to 20 remain.
TEST(Fork, DecodedPicturesCountAQuarterOfTheirBytes) {
    // The length limit is far above the 20 images, so that the limit on bytes alone decides what
    // is dropped.
    CmForkQueue queue({.maximumLength = 100, .maximumSize = 100'000});
    CmForkQueue::CmReader reader;
    queue.Join(reader, CmForkQueue::SmJoin::AsFirstReader);
    NmMediaProcessing::CmImage image;
    image.Allocate(256, 256, NmMediaProcessing::SmColorFormat::YCbCr420_Planar);  // 98,304 bytes.
    for (int time = 1; time <= 20; ++time) {
        image.GetAttributes().timeStamp = NmTimeStamp::CmTimeStamp(time);
        queue.Push(std::make_unique<CmImageData>(image, CmPropertySet()));
    }
    const auto oldest = queue.Read(reader, NmThread::CmDeadline::Within({}), std::atomic<bool>(false));
    EXPECT_EQ(oldest->GetBeginTimeStamp(), 17);
}

// An event that does not come later than the one before is moved forward by a step, so the second
// 50 becomes 51. A picture keeps its time, here 7, yet the next event gets 53 and not 52, so the
// picture takes up a step as well. An event that is ahead, such as 90, keeps its time.
TEST(Fork, MonotonyStampsOnlyEventsAnew) {
    const CmNamedFork pipe("pipe", DescribeFork("<pipe/><enforce_timestamp_monotony/>"));
    const auto branch = pipe.StartBranch();
    const auto sink = pipe.ConnectSink();
    const std::pair<CmItem, int> cases[] = {
        {MakeEvent(50), 50}, {MakeEvent(50), 51}, {MakePicture(7, 7), 7}, {MakeEvent(9), 53}, {MakeEvent(90), 90}};
    for (const auto& [item, time] : cases) {
        sink->PutData(item.get());
        const auto received = Read(*branch);
        EXPECT_EQ(received->GetBeginTimeStamp(), time);
        EXPECT_NE(received->GetProperty(PropertyKeys::SequenceNumber), nullptr);
    }
}

class ForkOverASource : public testing::Test {
protected:
    // Has to be declared before the fork, whose initializer asks it for its description. It is
    // also destroyed after the fork that uses it.
    CmSourceScript mCamera;
    // The queue is long enough that none of the tests using it lose an item to the limit.
    const CmNamedFork mFork{"camera", DescribeFork(Length(5000) + mCamera.GetDescription())};
};

// Follows one connection shared by two branches through connecting, starting and leaving, and
// checks that the source sees each of these calls once.
TEST_F(ForkOverASource, TheFirstBranchConnectsAndTheLastDisconnects) {
    mCamera.SetProperty(0, PropertyKeys::HasMotion, CmBooleanProperty(true));
    mCamera.SetMask(0, 1, {8, 8});
    auto recorder = mFork.CreateBranch(), viewer = mFork.CreateBranch(Buffered);
    EXPECT_EQ(CodeOf<ImNotConnectedError>([&] { TryRead(*viewer); }), ImNotConnectedError::NotConnected);
    CmNames forRecorder, forViewer;
    recorder->Connect({PropertyKeys::HasMotion, PropertyKeys::LivePreamble}, forRecorder, Patience);
    viewer->Connect({PropertyKeys::PrivacyMask, PropertyKeys::LivePreamble}, forViewer, Patience);
    // The camera is connected once, by the recorder, which did not ask for the mask. The fork
    // therefore has to request more than the first branch wants, or later ones could not get it.
    // The preamble mark is missing here because the fork sets it itself.
    EXPECT_EQ(mCamera.GetRequestedProperties(), (CmNames{PropertyKeys::HasMotion, PropertyKeys::PrivacyMask}));
    // A branch is told just about properties it asked for. The recorder also asked for the
    // preamble mark but does not buffer, so it is not granted.
    EXPECT_EQ(forRecorder, CmNames{PropertyKeys::HasMotion});
    EXPECT_EQ(forViewer, (CmNames{PropertyKeys::PrivacyMask, PropertyKeys::LivePreamble}));
    EXPECT_EQ(CodeOf<ImInvalidOperationError>([&] { TryRead(*viewer); }), ImInvalidOperationError::InPlaybackMode);

    recorder->StartLiveStream(nullptr);
    viewer->StartLiveStream(nullptr);
    recorder.reset();
    // The viewer still streams, so the recorder's departure must not touch the source.
    EXPECT_EQ(mCamera.CountCalls(SmCall::StopLiveStream) + mCamera.CountCalls(SmCall::Disconnect), 0);
    viewer.reset();
    for (const SmCall call : {SmCall::Connect, SmCall::StartLiveStream, SmCall::StopLiveStream, SmCall::Disconnect})
        EXPECT_EQ(mCamera.CountCalls(call), 1);
}

// Four readers check that they get each item in order and without copied pixels, while one branch
// never reads and another reads once per round. A thread that waited for either of these two would
// hang the test.
TEST(Fork, NobodyWaitsForASlowBranchAndMemoryStaysLevel) {
    constexpr int Limit = 20, Rounds = 50, Readers = 4;
    CmSourceScript camera;
    const CmNamedFork fork("camera", DescribeFork(Length(Limit) + camera.GetDescription()));
    const auto idle = fork.StartBranch(), slow = fork.StartBranch();
    std::vector<std::shared_ptr<ImLiveSourceToolkit>> branches;
    for (int i = 0; i < Readers; ++i) branches.push_back(fork.StartBranch());

    // Each image holds a share of one token, so the token's use count tells how many images are
    // still alive.
    struct CmCountedImage : CmImageData {
        using CmImageData::CmImageData;
        std::shared_ptr<int> token;
    };
    const auto token = std::make_shared<int>();
    std::int64_t slowTime = -1;
    for (int round = 0; round < Rounds; ++round) {
        std::vector<NmMediaProcessing::CmImage> images(Limit);
        for (int i = 0; i < Limit; ++i) {
            images[i].Allocate(16, 16, NmMediaProcessing::SmColorFormat::YCbCr420_Planar);
            images[i].GetAttributes().timeStamp = NmTimeStamp::CmTimeStamp(round * Limit + i);
        }
        // The addresses are taken before the items are handed over, so the readers can tell that
        // they get the very same pixels. Numbers run on across rounds: image 3 of round 2 has the
        // time 43.
        std::vector<const std::uint8_t*> pixels;
        std::vector<CmItem> items;
        for (const auto& image : images) {
            auto item = std::make_unique<CmCountedImage>(image, *MakeItemProperties(SmMotion::No));
            item->token = token;
            pixels.push_back(item->GetPlaneData(1));
            items.push_back(std::move(item));
        }
        std::vector<std::jthread> threads;
        // A branch that joins in the middle of a round, reads at most once and leaves must not
        // disturb the others.
        threads.emplace_back([&] { TryRead(*fork.StartBranch(Buffered)); });
        for (const auto& branch : branches)
            threads.emplace_back([&] {
                for (int i = 0; i < Limit; ++i) {
                    const auto item = Read(*branch);
                    EXPECT_EQ(item->GetBeginTimeStamp(), round * Limit + i);
                    EXPECT_EQ(dynamic_cast<ImImage&>(*item).GetPlaneData(1), pixels[i]);
                    EXPECT_NE(item->GetProperty(PropertyKeys::HasMotion), nullptr);
                }
            });
        // A round pushes exactly as many items as the queue holds, so a reader that has not run
        // yet still finds all of them.
        for (CmItem& item : items) camera.PushLive(std::move(item));
        // Clearing the vector joins the threads, so the pushed items have been read by the four
        // branches before the count is taken.
        threads.clear();
        const std::int64_t time = Read(*slow)->GetBeginTimeStamp();
        // The exchange stores the new time and returns the old one. The time has to grow because
        // the queue drops old items although the slow branch has not read them.
        EXPECT_GT(time, std::exchange(slowTime, time));
        // One share is the test's own and 20 belong to the items in the queue. The branch that
        // never reads must not keep more alive.
        EXPECT_LE(token.use_count(), 1 + Limit + 1);  // The reader may still be deleting one item.
    }
    EXPECT_EQ(camera.CountCalls(SmCall::Connect), 1);
    EXPECT_EQ(camera.CountCalls(SmCall::StartLiveStream), 1);
}

// The first branch to ask gets the cause of the failure, and the other learns that its connection
// is over. Both have to disconnect and connect again, which works although the idle branch never
// does so.
TEST_F(ForkOverASource, AFailureReachesOneBranchOfItsCycleAndIdleBranchesHoldNobodyUp) {
    auto idle = mFork.StartBranch();
    const auto first = mFork.StartBranch(), second = mFork.StartBranch(), late = mFork.CreateBranch();
    for (int round = 0; round < 3; ++round) {
        // Connected before the failure but started after it, so this branch finds out when it
        // starts the stream.
        late->ConnectSimple(Patience);
        CmWaitingThread waiting(
            [&] { EXPECT_EQ(DetailsOf<ImStreamError>([&] { Read(*first); }), "Unexpected exception: worn out"); });
        // Makes sure that the read is already waiting when the failure comes.
        waiting.AwaitSleep();
        mCamera.Fail(SmCall::GetLiveData, {.times = 1}, std::make_exception_ptr(std::runtime_error("worn out")));
        waiting.Join();
        EXPECT_TRUE(DetailsOf<ImStreamError>([&] { Read(*second); }).ends_with(": Connection cycle difference"));
        EXPECT_EQ(CodeOf<ImStreamError>([&] { late->StartLiveStream(nullptr); }), ImStreamError::StartLive);
        for (const auto& branch : {first, second}) {
            branch->Disconnect();
            branch->ConnectSimple(Patience);
            branch->StartLiveStream(nullptr);
        }
        late->Disconnect();
        if (round == 2) idle.reset();
        mCamera.PushLive(MakeEvent(round));
        for (const auto& branch : {first, second}) EXPECT_EQ(Read(*branch)->GetBeginTimeStamp(), round);
    }

    // Nobody of the failed cycle has asked when a branch of the next one reads.
    mCamera.Fail(SmCall::GetLiveData, {.times = 1},
                 std::make_exception_ptr(CmAuthorizationError<ImAuthorizationError::InvalidCredentials>()));
    // The three rounds account for three calls. The fourth comes without a branch asking for it,
    // so the fork disconnects a failed source by itself.
    mCamera.AwaitCalls(SmCall::Disconnect, 4);
    const auto fresh = mFork.StartBranch();
    // The new connection must not report the old one's error, which is kept for a branch of the
    // failed cycle, as the next line shows.
    EXPECT_EQ(TryRead(*fresh), nullptr);
    EXPECT_THROW(Read(*second), ImAuthorizationError);
}

// The idle branch still holds the connection that could not be started. The other branch must get
// a new one all the same, hence the second Connect.
TEST_F(ForkOverASource, AConnectionThatCannotBeStartedIsRenewedBesideAnIdleBranch) {
    const auto idle = mFork.CreateBranch(), branch = mFork.CreateBranch();
    idle->ConnectSimple(Patience);
    branch->ConnectSimple(Patience);
    mCamera.Fail(SmCall::StartLiveStream, {.times = 1});
    EXPECT_THROW(branch->StartLiveStream(nullptr), ImStreamError);
    branch->Disconnect();
    branch->ConnectSimple(Patience);
    EXPECT_EQ(mCamera.CountCalls(SmCall::Connect), 2);
}

// A timeout of -1 sets no limit, so just an item or a Break can end these reads. The Break must
// wake its own branch and leave the other one waiting for the item.
TEST(Fork, BreakWakesItsOwnBranchOnASilentPipe) {
    const CmNamedFork pipe("pipe", DescribeFork("<pipe/>"));
    const auto other = pipe.StartBranch(), broken = pipe.StartBranch();
    CmWaitingThread waiting([&] { EXPECT_NE(TryRead(*other, -1), nullptr); });
    waiting.AwaitSleep();
    CmWaitingThread breaking([&] { EXPECT_THROW(TryRead(*broken, -1), ImBreakError); });
    breaking.AwaitSleep();
    broken->Break();
    breaking.Join();
    pipe.ConnectSink()->PutData(MakeEvent(1).get());
    waiting.Join();

    // A Break without a read in progress is kept for the next read and used up by it. The read
    // after that gets the item that was put in for the other branch.
    broken->Break();
    EXPECT_THROW(TryRead(*broken), ImBreakError);
    EXPECT_NE(TryRead(*broken), nullptr);
    // Stopping the stream drops a Break that no read has used up, so the restarted stream does not
    // begin with an error.
    broken->Break();
    broken->StopLiveStream();
    broken->StartLiveStream(nullptr);
    EXPECT_NO_THROW(TryRead(*broken));
}

TEST_F(ForkOverASource, BreakReachesASourceThatForgetsTheFirstOne) {
    const auto branch = mFork.CreateBranch();
    // Breaks the branch from inside the source's own call and then waits for one more Break than
    // was counted before. The handler returns only if the fork passes the Break on while that call
    // is still running.
    mCamera.OnCall([&](SmCall call) {
        if (call != SmCall::Connect && call != SmCall::StartLiveStream) return;
        const int breaks = mCamera.CountCalls(SmCall::Break);
        branch->Break();
        mCamera.AwaitCalls(SmCall::Break, breaks + 1);
    });
    mCamera.Hang(SmCall::Connect);
    EXPECT_THROW(branch->ConnectSimple(-1), ImBreakError);
    // Now Connect succeeds in spite of the Break. The branch still has to report it, since its
    // caller would otherwise never learn of it.
    mCamera.Heal(SmCall::Connect);
    try {
        branch->ConnectSimple(-1);
        ADD_FAILURE() << "The Break was lost";
    } catch (const ImBreakError&) {
    }
    const auto starting = std::async([&] {
        // Without the handler the connection goes through, and the hanging call to start the
        // stream is broken from the test's thread instead.
        mCamera.OnCall(nullptr);
        branch->ConnectSimple(-1);
        mCamera.Hang(SmCall::StartLiveStream);
        EXPECT_THROW(branch->StartLiveStream(nullptr), ImBreakError);
    });
    mCamera.AwaitCalls(SmCall::StartLiveStream, 1);
    branch->Break();
}

// While one branch's attempt hangs, another can run into its own timeout or be broken. When the
// attempt fails, one of the waiting branches connects and the rest share its connection, so two
// calls serve three branches.
TEST_F(ForkOverASource, ABranchWaitsForAnotherOnesAttemptAndThenTriesItself) {
    CmManualClock clock;
    mCamera.SetProperty(0, PropertyKeys::HasMotion, CmBooleanProperty(true));
    mCamera.Hang(SmCall::Connect);
    const auto first = mFork.CreateBranch(), second = mFork.CreateBranch(), third = mFork.CreateBranch();
    std::jthread connecting([&] { EXPECT_THROW(first->ConnectSimple(-1), std::runtime_error); });
    mCamera.AwaitCalls(SmCall::Connect, 1);
    {
        // The thread is joined at the end of the block, so the next block can use the same branch.
        // Until then the advancing clock ends the wait after exactly 700 ms.
        const std::jthread timingOut([&] { EXPECT_THROW(second->ConnectSimple(700), ImNotConnectedError); });
        EXPECT_EQ(clock.AdvanceToNextDeadline().GetMilliseconds(), 700);
    }
    {
        const std::jthread broken([&] { EXPECT_THROW(second->ConnectSimple(700), ImBreakError); });
        clock.AwaitWaiters(1);
        second->Break();
    }
    std::vector<std::jthread> waiting;
    for (const auto& branch : {second, third})
        waiting.emplace_back([branch] {
            CmNames granted;
            branch->Connect({PropertyKeys::HasMotion}, granted, 700);
            EXPECT_EQ(granted, CmNames{PropertyKeys::HasMotion});
        });
    clock.AwaitWaiters(2);
    mCamera.Fail(SmCall::Connect, {.times = 1}, std::make_exception_ptr(std::runtime_error("no toolkit error")));
    waiting.clear();
    EXPECT_EQ(mCamera.CountCalls(SmCall::Connect), 2);
}

// Some sources take a timeout of 0 for no limit.
TEST_F(ForkOverASource, PassesOnATimeoutThatHasNearlyExpired) {
    // The first attempt has its deadline at 700 ms, and the second starts half a millisecond later
    // and waits for it. When the first times out, the second has 0.5 ms left, which has to be
    // rounded up to 1 for the source.
    CmManualClock clock;
    mCamera.Hang(SmCall::Connect);
    const auto connect = [this] { EXPECT_THROW(mFork.CreateBranch()->ConnectSimple(700), ImNotConnectedError); };
    const std::jthread first(connect);
    clock.AwaitWaiters(1);
    clock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(1) / 2);
    const std::jthread second(connect);
    // Waits for both threads, so the second is sure to be queued behind the first when the clock
    // moves.
    clock.AdvanceToNextDeadline(2);
    mCamera.AwaitCalls(SmCall::Connect, 2);
    EXPECT_EQ(clock.AdvanceToNextDeadline().GetMilliseconds(), 1);
}

TEST_F(ForkOverASource, ForwardsTheListedSettingsAndUrgentOnesAtOnce) {
    const CmManualClock clock;  // The reader's timeout never expires.
    const auto branch = mFork.CreateBranch(
        "<forward_configuration_update key='rate'/><forward_configuration_update key='token' urgent='TRUE'/>");
    // Sent before there is a connection, so the values are kept until then. The key that is not
    // listed is dropped, and of the two rates the later one, 3, counts.
    branch->UpdateConfigurationList({{"rate", "1"}, {"other", "2"}, {"rate", "3"}});
    mCamera.Hang(SmCall::Connect, {.times = 1});
    std::jthread connecting([&] { branch->ConnectSimple(-1); });
    mCamera.AwaitCalls(SmCall::Connect, 1);
    // The source has the settings by the time Connect is called, so it can already use them for
    // connecting.
    EXPECT_EQ(mCamera.GetConfigurationUpdates(), (ConfigurationList{{"rate", "3"}}));
    // The first Connect hangs and the clock stands still, so the join below can return just
    // because this urgent update gets the hanging call ended. It comes from a branch that is not
    // connected itself.
    mFork.CreateBranch("<forward_configuration_update key='token' urgent='true'/>")->UpdateConfiguration("token", "a");
    connecting.join();

    branch->StartLiveStream(nullptr);
    mCamera.AwaitCalls(SmCall::GetLiveData, 1);
    branch->UpdateConfiguration("token", "b");
    // A second read begins although the first had no data and no timeout, so the urgent update has
    // cut it short. The branch sees no error from this, as the last line checks.
    mCamera.AwaitCalls(SmCall::GetLiveData, 2);
    EXPECT_EQ(mCamera.GetConfigurationUpdates(), (ConfigurationList{{"rate", "3"}, {"token", "a"}, {"token", "b"}}));
    EXPECT_EQ(TryRead(*branch), nullptr);
}

// The source refuses the rate, so the token "b" from the same list must not stay behind. The later
// list is an update of its own and is applied, and the refusal does not keep the branch from
// connecting.
TEST_F(ForkOverASource, AppliesOrRefusesEachUpdateAsAWhole) {
    const auto branch =
        mFork.CreateBranch("<forward_configuration_update key='rate'/><forward_configuration_update key='token'/>");
    branch->UpdateConfigurationList({{"rate", CmSourceScript::RefusedValue}, {"token", "b"}});
    branch->UpdateConfigurationList({{"token", "a"}});
    branch->ConnectSimple(-1);
    EXPECT_EQ(mCamera.GetConfigurationUpdates(), (ConfigurationList{{"token", "a"}}));
}

// A frozen tile may still show its last picture, which a new mask has to cover.
TEST_F(ForkOverASource, AppliesAnUpdateThatComesWhileTheLastBranchLeaves) {
    // The other branch is never connected, so the viewer is the last one to leave.
    const auto viewer = mFork.StartBranch(), other = mFork.CreateBranch("<forward_configuration_update key='mask'/>");
    std::size_t updates = 0;
    for (const SmCall call : {SmCall::StopLiveStream, SmCall::Disconnect}) {
        mCamera.Hang(call);
        std::jthread leaving([&] { call == SmCall::Disconnect ? viewer->Disconnect() : viewer->StopLiveStream(); });
        mCamera.AwaitCalls(call, 1);
        // Has to return while the source still hangs, because the call that heals it comes after.
        // Once the viewer has left, the update must have reached the source, which makes one
        // update after the first pass and two after the second.
        other->UpdateConfiguration("mask", "1x1;1");
        mCamera.Heal(call);
        leaving.join();
        EXPECT_EQ(mCamera.GetConfigurationUpdates().size(), ++updates);
    }
}

TEST(Fork, ASelectionReachesTheSourceBetweenTwoReads) {
    const CmNamedFork fork("camera", DescribeFork(Describe("source", "exclusive", "")));
    // The counter is static and may have been raised by another test, so it starts again at zero.
    // The source fails at every 97th read, and the outer loop then goes on with a new branch.
    for (CmExclusiveSource::selections = 0; CmExclusiveSource::selections == 0;) {
        try {
            const auto branch = fork.StartBranch();
            branch->UpdateLiveStreamSelection(nullptr);
            while (CmExclusiveSource::selections == 0) Read(*branch);
        } catch (const ImStreamError&) {
        }
    }
    EXPECT_EQ(CmExclusiveSource::overlaps, 0);
}

TEST(Fork, OnlyABranchThatStreamsAloneChoosesTheStream) {
    const CmNamedFork fork("camera", DescribeFork(Describe("source", "choosing", "")));
    const auto tile = fork.CreateBranch();
    tile->ConnectSimple(Patience);
    const auto small = std::make_shared<CmAdaptiveStreamingByResolution>(320, 180);
    // Reads an item in each pass, so the loop moves on with the source until the selection has
    // arrived there.
    const auto awaitStream = [&](bool isDefault) {
        while (CmChoosingSource::isDefault != isDefault) Read(*tile);
    };
    tile->StartLiveStream(small);
    auto recorder = fork.StartBranch();
    awaitStream(/*isDefault=*/true);
    // Two branches stream now, so this wish must not reach the source. Waiting for two further
    // reads gives a wrongly passed selection time to show up before the check.
    tile->UpdateLiveStreamSelection(small);
    for (const int reads = CmChoosingSource::reads; CmChoosingSource::reads < reads + 2;) Read(*tile);
    EXPECT_TRUE(CmChoosingSource::isDefault);
    recorder.reset();
    // The tile is alone again and its choice counts once more.
    tile->UpdateLiveStreamSelection(small);
    awaitStream(/*isDefault=*/false);
}

TEST_F(ForkOverASource, ABranchThatLeavesAfterLongSilenceEndsTheConnection) {
    CmManualClock clock;
    const auto recorder = mFork.StartBranch(), idle = mFork.CreateBranch();
    // Lets a tile leave after some seconds of silence. The clock moves on only when the reader is
    // waiting again, and its timeout then gives the fork the chance to end the connection.
    const auto leaveAfter = [&](int seconds) {
        const auto tile = mFork.StartBranch();
        clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(seconds));
        clock.AwaitWaiters(1);
        tile->Disconnect();
        clock.AdvanceToNextDeadline();  // The reader's timeout.
    };
    // After 15 seconds of silence a tile's departure changes nothing, and the recorder goes on
    // receiving events. After 65 seconds the connection is taken for dead and the recorder gets an
    // error.
    for (int time = 1; time <= 3; ++time) {
        leaveAfter(15);
        clock.AwaitWaiters(1);
        mCamera.PushLive(MakeEvent(time));
        EXPECT_EQ(Read(*recorder)->GetBeginTimeStamp(), time);
    }
    leaveAfter(65);
    EXPECT_THROW(Read(*recorder), ImStreamError);
    EXPECT_EQ(mCamera.CountCalls(SmCall::Connect), 1);

    // The idle branch makes the second connection and the recorder joins it. After 65 more seconds
    // the recorder's departure ends that one too, although the idle branch is still connected, so
    // the recorder's return makes the third.
    idle->ConnectSimple(Patience);
    for (int connections = 2; connections <= 3; ++connections) {
        recorder->Disconnect();
        recorder->ConnectSimple(Patience);
        recorder->StartLiveStream(nullptr);
        EXPECT_EQ(mCamera.CountCalls(SmCall::Connect), connections);
        clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(65));
    }
}

// The other branch keeps the pipe streaming while the recorder is away. The recorder asks for
// buffered items, so without a memory of what it has read it would get event 1 again in the second
// round.
TEST(Fork, ABranchThatReturnsToAPipeGetsNoEventTwice) {
    const CmNamedFork pipe("pipe", DescribeFork("<pipe/>"));
    const auto other = pipe.StartBranch(), recorder = pipe.StartBranch(Buffered);
    const auto sink = pipe.ConnectSink();
    for (const int time : {1, 2}) {
        sink->PutData(MakeEvent(time).get());
        EXPECT_EQ(Read(*recorder)->GetBeginTimeStamp(), time);
        recorder->StopLiveStream();
        recorder->StartLiveStream(nullptr);
    }
}

TEST_F(ForkOverASource, ABranchThatReturnsAtOnceGetsTheNewConnection) {
    CmManualClock clock;
    const auto recorder = mFork.StartBranch(), tile = mFork.StartBranch();
    clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(65));
    clock.AwaitWaiters(1);
    recorder->Disconnect();
    {
        // Connecting has to wait until the old connection is gone, which takes a timeout of the
        // reader. The clock is therefore advanced from a second thread.
        const std::jthread reader([&] { clock.AdvanceToNextDeadline(); });
        recorder->ConnectSimple(Patience);
    }
    ASSERT_EQ(mCamera.CountCalls(SmCall::Connect), 2);
    recorder->StartLiveStream(nullptr);
    // The tile still belongs to the old connection and must not slip into the new one unnoticed.
    EXPECT_THROW(Read(*tile), ImStreamError);
    mCamera.PushLive(MakeEvent(1));
    EXPECT_EQ(Read(*recorder)->GetBeginTimeStamp(), 1);
}

// Two recorders wait equally long for a camera, and some drivers take seconds to stop a dead one.
TEST_F(ForkOverASource, ABranchThatReturnsWhileTheLastOneLeavesGetsTheNewConnection) {
    CmManualClock clock;
    const auto first = mFork.StartBranch(), last = mFork.StartBranch();
    clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(65));
    clock.AwaitWaiters(1);
    // Holds the source in its stop call for a second of manual time, so that the first branch
    // returns in the middle of it.
    mCamera.Delay(SmCall::StopLiveStream, 1000, {.times = 1});
    first->Disconnect();
    const std::jthread other([&] { last->Disconnect(); });
    mCamera.AwaitCalls(SmCall::StopLiveStream, 1);
    // The first branch may have to wait for the delayed stop, so another thread moves the clock.
    // Joining the connection that is being stopped would leave the count at 1.
    const std::jthread driver([&] { clock.AdvanceToNextDeadline(); });
    first->ConnectSimple(Patience);
    first->StartLiveStream(nullptr);
    EXPECT_EQ(mCamera.CountCalls(SmCall::Connect), 2);
}

TEST_F(ForkOverASource, ANewConnectionMayBeSilentForAsLong) {
    CmManualClock clock;
    auto first = mFork.StartBranch();
    mCamera.PushLive(MakeEvent(1));
    Read(*first);
    first.reset();
    // By the time the tile leaves, the last event is 64 + 2 = 66 seconds old, but the new
    // connection has been silent for just 2. Silence has to be measured from the start of the
    // connection, or it would be ended at once.
    clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(64));
    const auto recorder = mFork.StartBranch();
    auto tile = mFork.StartBranch();
    clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(2));
    clock.AwaitWaiters(1);
    tile.reset();
    clock.AdvanceToNextDeadline();
    // The reader waits again after its timeout, so it has not given up the connection.
    clock.AwaitWaiters(1);
    mCamera.PushLive(MakeEvent(2));
    EXPECT_EQ(Read(*recorder)->GetBeginTimeStamp(), 2);
}

// Its source may have failed because there is no memory, and the reader thread must not throw.
TEST(Fork, FailsWithoutAllocatingAnything) {
    CmForkQueue queue({.maximumLength = 500});
    for (int time = 0; time < 500; ++time) queue.Push(MakePicture(time, time));
    // Created before the measurement, because making the exception may itself use the heap.
    const auto error = std::make_exception_ptr(std::bad_alloc());
    const std::int64_t before = GetHeapUse();
    // The pictures are handed back instead of being deleted inside, so the heap use stays the same
    // in both directions. All 500 are there because the limit is 500 as well.
    const CmForkQueue::SmCleared cleared = queue.Fail(error);
    EXPECT_EQ(GetHeapUse(), before);
    EXPECT_EQ(cleared.media.size(), 500u);
}

// Four threads make random calls on branches of a fork that is added to and removed from the
// dictionary as they go. The test passes if nothing hangs or crashes, no calls to the source
// overlap and no source is left over.
TEST(Fork, SurvivesRandomCallsFromSeveralThreads) {
    CmSourceScript camera;
    const std::string forks[] = {DescribeFork(camera.GetDescription()), DescribeFork("<pipe/>"),
                                 DescribeFork(Gop + Describe("source", "exclusive", ""))};
    for (const std::string& fork : forks) {
        const std::string description =
            DescribeFork("<get_branch>" + DescribeLookup("any") + Buffered +
                         "<forward_configuration_update key='a' urgent='true'/></get_branch>");
        std::vector<std::jthread> threads;
        for (unsigned seed = 0; seed < 4; ++seed)
            threads.emplace_back([&, seed] {
                // This generator treats a seed of 0 like 1, so adding 1 gives the four threads
                // different sequences.
                std::minstd_rand random(seed + 1);
                const auto dictionary = CreateDictionary();
                std::shared_ptr<ImLiveSourceToolkit> branch;
                // Assigning a new thread joins the one before. It holds its own share of the
                // branch, so a Break can still be running when the branch is dropped here.
                std::jthread breaker;
                const std::function<void()> steps[] = {
                    [&] { branch->ConnectSimple(Patience); },
                    [&] { branch->ConnectSimple(Patience), branch->StartLiveStream(nullptr); },
                    [&] { branch->StartLiveStream(nullptr); },
                    [&] { TryRead(*branch, 1); },
                    [&] { branch->StopLiveStream(); },
                    [&] { branch->Disconnect(); },
                    [&] { branch->UpdateConfiguration("a", "b"), branch->UpdateLiveStreamSelection(nullptr); },
                    [&] { breaker = std::jthread([branch] { branch->Break(); }); },
                    [&] { camera.PushLive(MakeEvent(1)); },
                    [&] { camera.Fail(static_cast<SmCall>(random() % 5), {.times = 1}); },
                    [&] { branch.reset(), dictionary->Remove("any"); }};
                // Refusals by the toolkit are expected with calls in random order. An exception of
                // another type would leave the thread and end the program.
                for (int i = 0; i < 1500; ++i) {
                    try {
                        if (branch)
                            steps[random() % std::size(steps)]();
                        else if (random() % 2 == 0)
                            dictionary->Add("any", fork);
                        else
                            branch = Create<ImLiveSourceToolkit>(description);
                    } catch (const ImToolkitError&) {
                    }
                }
            });
        threads.clear();
        // Only a name that is not registered may fail to be removed now.
        CodeOf<ImInvalidArgumentError>([] { CreateDictionary()->Remove("any"); });
    }
    EXPECT_EQ(camera.CountToolkits(), 0);
    EXPECT_EQ(CmExclusiveSource::overlaps, 0);
}

}  // namespace
