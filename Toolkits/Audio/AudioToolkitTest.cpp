/*
 * Tests audio delivery in three layers: the prebuffer and the package info on their own, the
 * playback mode stepped by hand, and the whole toolkit with its worker thread. A scripted source
 * stands at one end, supplying records, live packets, faults and hangs, and a listener at the
 * other records what the host would receive. Time comes from a manual clock, so a test moves it
 * explicitly and can expect exact deadlines. Faults and hooks are set up before the call that is
 * to meet them, and tests with a worker thread wait for a report, a package or a source call
 * before they go on.
 */
#include "Toolkits/Audio/AudioToolkit.h"

#include <Ostrakit/Ostrakit.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <random>
#include <thread>

#include "MediaProcessing/GenericByteData/PacketsForTests.h"
#include "Testing/Errors.h"
#include "Testing/FailingMemory.h"
#include "Testing/ImageServer/Recordings.h"
#include "Testing/ManualClock.h"
#include "Testing/RecordedSource.h"
#include "Testing/Resources.h"
#include "Testing/ToolkitPage.h"
#include "Toolkits/Audio/AudioPackageInfo.h"
#include "Toolkits/Audio/ListenerForTests.h"
#include "Toolkits/Framework/Data/EventData.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

using namespace NmTesting;
using namespace NmToolkit;
using NmThread::CmDeadline;
using NmTimeStamp::CmTimeSpan;

// Only a description that starts with exactly this text, double quotes included, yields an audio
// toolkit. Anything else is handed to the scripted source.
ImToolkit* CreateInstance(const char* description) {
    if (std::string_view(description).starts_with("<toolkit type=\"audio\"")) return new CmAudioToolkit(description);
    return CreateScriptedSource(description);
}
void DeleteInstance(ImToolkit* toolkit) { delete toolkit; }

namespace {

constexpr std::int64_t Start = ClipBeginTime;
using Times = std::vector<std::int64_t>;

// All times in these tests are milliseconds after Start.
SmClipPacket MakePacket(std::int64_t time, std::uint32_t duration = 100) {
    // The time is given twice, in the packet's own bytes and beside them, and the two must agree:
    // the tests compare deliveries by the second one.
    return {MakeFakeAudioPacket(Start + time, duration), NmMediaProcessing::SmPacketLength::AudioHeader, Start + time};
}

CmClip MakeClip(const Times& times, std::uint32_t duration = 100) {
    CmClip clip;
    for (const std::int64_t time : times) clip.push_back(MakePacket(time, duration));
    return clip;
}

std::shared_ptr<ImData> ToData(const std::vector<std::uint8_t>& bytes) {
    return CmMediaDataFactory().CreateSingleMediaData(bytes.data(), bytes.size(), {}, nullptr);
}

// Identifies the delivered packages by their payloads.
Times Identify(const CmListener::Packages& packages, const CmClip& clip) {
    // A package whose payload is not in the clip becomes -1, so a damaged or foreign package fails
    // the comparison instead of vanishing. With equal payloads the first packet would win, so
    // packets of a clip need distinct ones.
    Times times;
    for (const auto& package : packages) {
        const auto found = std::ranges::find_if(clip, [&](const SmClipPacket& packet) {
            return std::ranges::equal(packet.GetPayload(), std::span(package->GetData(), package->GetDataSize()));
        });
        times.push_back(found == clip.end() ? -1 : found->time - Start);
    }
    return times;
}

TEST(AudioPrebuffer, HoldsUntilFilledAndAgainAfterAGap) {
    // Each entry of released is the number of packages that come out after the packet at the same
    // index was added. In "Fills", four packets of 100 ms reach the 400 ms, so the fourth releases
    // all four and the fifth passes straight through. In "ReleaseStopsAtAGap", the packet at 500
    // follows a sound that ended at 200: it frees the two before it, though they fill only 200 of
    // 300 ms, and is itself held until 700 completes another 300 ms.
    const struct {
        const char* name;
        std::int64_t prebufferTime;
        Times times;
        std::vector<std::size_t> released;
    } cases[] = {{"Fills", 400, {0, 100, 200, 300, 400}, {0, 0, 0, 4, 1}},
                 {"ZeroStillHoldsOne", 0, {0, 100, 200}, {0, 2, 1}},
                 {"OneMillisecondIsNoGap", 0, {0, 100, 201}, {0, 2, 1}},
                 {"TwoMillisecondsAre", 0, {0, 100, 202, 302}, {0, 2, 0, 2}},
                 {"OverlapPasses", 0, {0, 100, 150}, {0, 2, 1}},
                 {"ReleaseStopsAtAGap", 300, {0, 100, 500, 600, 700}, {0, 0, 2, 0, 3}}};
    for (const auto& c : cases) {
        CmAudioPrebuffer prebuffer(c.prebufferTime);
        std::vector<std::size_t> released;
        for (const std::int64_t time : c.times) {
            prebuffer.Add(ToData(MakePacket(time).bytes));
            released.push_back(prebuffer.TakeReleasable().size());
        }
        EXPECT_EQ(released, c.released) << c.name;
    }
    // Packets without samples add no playing time, yet they must not be held without end. Three of
    // them are enough for a prebuffer time of 3.
    CmAudioPrebuffer prebuffer(3);
    for (int i = 0; i < 3; ++i) prebuffer.Add(ToData(NmMediaProcessing::AudioPacket(/*samples=*/0, 8000)));
    EXPECT_EQ(prebuffer.TakeReleasable().size(), 3u);
}

TEST(AudioPackageInfo, DescribesOnlyAudio) {
    const CmAudioPackageInfo audio(ToData(NmMediaProcessing::AudioPacket(2, 44100, {7, 8, 9})));
    // The size of 3 and the first byte 7 belong to the payload alone, so the package info must not
    // expose the header.
    EXPECT_EQ(std::tuple(audio.GetCodecName(), audio.GetChannels(), audio.GetSamplingRate(), audio.GetBitsPerSample(),
                         audio.GetDataSize(), *audio.GetData()),
              std::tuple("PCM", 2u, 44100u, 16u, 3u, 7));
    const CmAudioPackageInfo video(ToData(NmMediaProcessing::VideoPacket(10, 0, 1)));
    // Asked twice, because a failed first query must not leave anything behind that lets the
    // second one succeed.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(CodeOf<NmError::CmIntegrityError>([&] { video.GetChannels(); }), 1u);
}

// Drives the playback mode on the test's thread, so that the clock moves only between its steps.
class AudioPlayback : public testing::Test {
protected:
    AudioPlayback() { source.Connect(); }

    // Runs the steps that are due within that time, and returns when each package was delivered.
    Times Play(std::int64_t milliseconds) {
        // The first step runs at once, even in Play(0), and delivers a package left ready by an
        // earlier call regardless of its due time. A deadline after the end, or one that never
        // comes, ends the loop. The clock is then moved to the end, so that successive calls add
        // up exactly.
        const CmDeadline begin = CmDeadline::ExactlyAfter({}), end = begin + CmTimeSpan::FromMilliseconds(milliseconds);
        Times deliveries;
        for (CmDeadline due = begin; due <= end;) {
            clock.Advance(due.GetRemaining());
            const std::size_t before = listener->GetPackages().size();
            due = mode.Process();
            if (listener->GetPackages().size() != before)
                deliveries.push_back((CmDeadline::ExactlyAfter({}) - begin).GetMilliseconds());
        }
        clock.Advance(end.GetRemaining());
        return deliveries;
    }

    // The order of these members matters: the source is built from the script, and the mode from
    // the source and the listener. Destruction in reverse order keeps each alive for as long as
    // something refers to it.
    CmManualClock clock;
    CmSourceScript script;
    CmSourceToolkitWrapper source{script.GetDescription()};
    const std::shared_ptr<CmListener> listener = std::make_shared<CmListener>();
    CmAudioToolkitPlaybackMode mode{source, listener};
};

class AudioPlaybackOfRecords : public AudioPlayback, public testing::WithParamInterface<int> {};

TEST_P(AudioPlaybackOfRecords, DeliversEveryPacketFromThePositionOnce) {
    // The gaps after 300 and 800 test positions at which nothing was recorded.
    const Times times = {0, 100, 200, 300, 700, 800, 5000, 5100};
    const CmClip clip = MakeClip(times);
    script.AddRecords(clip, GetParam());
    // Pairs a position with the index of the first packet to be heard. Position 299 still lies
    // within the packet at 200, 400 lies in a gap and leads to 700, 900 is just past the end of
    // the packet at 800, and 5200 is past everything.
    const std::pair<std::int64_t, std::size_t> firstPackets[] = {{-500, 0}, {0, 0},   {100, 1},  {299, 2},
                                                                 {400, 4},  {900, 6}, {5100, 7}, {5200, 8}};
    for (const auto& [position, first] : firstPackets) {
        const std::size_t before = listener->GetPackages().size();
        ASSERT_TRUE(mode.Move(Start + position, 1));
        // Ends at 5700 for each position, which is also far enough from the next one that Move
        // does not take it for the playback already running.
        Play(5700 - position);
        const Times heard = Identify(listener->GetPackages(), clip);
        EXPECT_EQ(Times(heard.begin() + before, heard.end()), Times(times.begin() + first, times.end())) << position;
    }
}
// With 8 packets in a record, all of them, gaps included, come from a single record. With 1, each
// packet needs the next record.
INSTANTIATE_TEST_SUITE_P(PacketsPerRecord, AudioPlaybackOfRecords, testing::Values(1, 3, 8));

TEST_F(AudioPlayback, DeliversContinuousSoundAheadOfTime) {
    script.AddRecords(MakeClip({0, 1000, 3000, 5001}, 1000), 2);
    // The expected times are those of normal pace, so the speed must not compress the sound. The
    // wall clock that jumps on the next line must not shift the deadlines either.
    mode.Move(Start, /*speed=*/2);
    clock.SetWallTime(NmTimeStamp::CmTimeStamp());
    // Only the packet at 1000 continues the sound before it and comes 10 ms early. Those at 3000
    // and 5001 follow gaps and keep their own times.
    EXPECT_EQ(Play(5100), (Times{0, 990, 3000, 5001}));
}

struct SmStampCase {
    const char* name;
    int packets;  // Of 100 ms each.
    std::int64_t (*timeOf)(int packet);
};
// GoogleTest finds this overload by the argument's type and prints the name instead of the raw
// bytes of the struct.
void PrintTo(const SmStampCase& c, std::ostream* out) { *out << c.name; }
class AudioPlaybackOfStamps : public AudioPlayback, public testing::WithParamInterface<SmStampCase> {};

TEST_P(AudioPlaybackOfStamps, StaysWithThem) {
    Times times;
    for (int i = 0; i < GetParam().packets; ++i) times.push_back(GetParam().timeOf(i));
    script.AddRecords(MakeClip(times), 10);
    mode.Move(Start, 1);
    const Times deliveries = Play(times.back() + 100);
    ASSERT_EQ(deliveries.size(), times.size());
    // The tolerance of 50 ms covers the 40 ms that sound may deviate from its stamps and the 10 ms
    // by which it is delivered early.
    for (std::size_t i = 0; i < times.size(); ++i) ASSERT_NEAR(deliveries[i], times[i], 50) << "packet " << i;
}
// The packets last 100 ms each. In the second case, packet 48 is stamped 4800 and packet 49 is
// stamped 5000, which leaves a gap of one packet. The slow and fast clocks differ by 0.2 ms a
// packet, which adds up to about 180 ms over 900 packets, so durations alone would not stay within
// the tolerance. The jitter is at most 29 ms and must not be taken for gaps.
INSTANTIATE_TEST_SUITE_P(
    , AudioPlaybackOfStamps,
    testing::Values(SmStampCase{"OnePacketASecond", 20, [](int i) { return std::int64_t{i} * 1000; }},
                    SmStampCase{"EveryFiftiethIsMissing", 880, [](int i) { return std::int64_t{i + i / 49} * 100; }},
                    SmStampCase{"SlowClock", 900, [](int i) { return std::int64_t{i} * 1002 / 10; }},
                    SmStampCase{"FastClock", 900, [](int i) { return std::int64_t{i} * 998 / 10; }},
                    SmStampCase{"Jitter", 900, [](int i) { return std::int64_t{i} * 100 + i * 7 % 30; }}),
    [](const auto& info) { return std::string(info.param.name); });

TEST_F(AudioPlayback, FollowsAGrowingRecording) {
    const Times times = {0, 5, 10, 15};
    const CmClip clip = MakeClip(times, 5);
    mode.Move(Start, 1);
    for (const SmClipPacket& packet : clip) {
        const int moves = script.CountCalls(SmCall::Move);
        Play(10'000);
        // At the end of the recording the mode looks for more once a second, which makes about a
        // dozen steps in 10 seconds. The bound allows 13 steps with two moves each and would catch
        // a mode that asks without pausing.
        EXPECT_LE(script.CountCalls(SmCall::Move) - moves, 2 * 13);
        script.AddRecord({packet});
    }
    Play(1000);
    EXPECT_EQ(Identify(listener->GetPackages(), clip), times);
}

// If a clock was ahead for a while, the source's next record is not the next one in time. Here it becomes so by a
// record that is added too late for the step.
TEST_F(AudioPlayback, DeliversWhatWasRecordedAfterAClockWasAhead) {
    const Times times = {0, 5000, 60'000};
    const CmClip clip = MakeClip(times);
    script.AddRecord({clip[0]});
    script.AddRecord({clip[2]});
    // The hook adds the middle record during the first read. When 60'000 turns up after the sound
    // that ended at 100, it is more than two seconds away, so the mode moves the source back to
    // 100 and finds 5000 there.
    script.OnCall([&](SmCall call) {
        if (call == SmCall::GetData && script.CountCalls(call) == 1) script.AddRecord({clip[1]});
    });
    mode.Move(Start, 1);
    Play(61'000);
    EXPECT_EQ(Identify(listener->GetPackages(), clip), times);
}

TEST_F(AudioPlayback, SkipsWhatASlowSourceDeliversTooLate) {
    Times times;
    for (int i = 0; i < 200; ++i) times.push_back(i * 100);
    const CmClip clip = MakeClip(times);
    script.AddRecords(clip, 10);
    mode.Move(Start, 1);
    // Delivers the packet at 0 and leaves the one at 100 ready, due at 90.
    Play(0);
    clock.Advance(CmTimeSpan::FromMilliseconds(1500));
    Play(0);  // Catches up.
    clock.Advance(CmTimeSpan::FromSeconds(10));
    Play(100);
    // The delay of 1500 ms is below the limit of two seconds, so the packets up to 1500 are caught
    // up and 1600 is left ready. It is delivered first after the jump to 11'500. The packet at
    // 1700 is then almost ten seconds late, and playback goes on at 11'500.
    Times expected(times.begin(), times.begin() + 17);  // One package was ready before the clock moved.
    expected.insert(expected.end(), {11500, 11600});
    EXPECT_EQ(Identify(listener->GetPackages(), clip), expected);

    clock.Advance(CmTimeSpan::FromSeconds(20));
    Play(100);  // Nothing is recorded at that time, so the rest is heard after all.
    // The packet at 11'700 was ready. The next one is too late, but a move to the present at
    // 31'600 finds nothing, so the mode returns to 11'800 and plays to the end without further
    // skips.
    expected.insert(expected.end(), times.begin() + 117, times.end());
    EXPECT_EQ(Identify(listener->GetPackages(), clip), expected);
}

TEST_F(AudioPlayback, RepositionsOnlyWhenTheRequestDiffers) {
    const CmClip clip = MakeClip({0, 100, 200, 300, 400, 500, 600, 700});
    script.AddRecords(clip, 4);
    EXPECT_TRUE(mode.Move(Start, 1));
    clock.Advance(CmTimeSpan::FromMilliseconds(100));
    // The request is 300 ms after the start while 100 ms have passed, a difference of exactly the
    // 200 ms that are tolerated. One millisecond more, as below, repositions.
    EXPECT_FALSE(mode.Move(Start + 300, 2));
    script.Fail(SmCall::Move);  // The next position must not need a move of the source.
    EXPECT_TRUE(mode.Move(Start + 301, 1));
    Play(0);
    // The packet at 300 contains the position 301 and is therefore due at once. The one at 400 is
    // due 89 ms later, outside Play(0).
    EXPECT_EQ(Identify(listener->GetPackages(), clip), Times{300});
    EXPECT_TRUE(mode.Move(Start + 301, 0));
    // Speed 0 pauses: there is nothing to do until the next Move.
    EXPECT_TRUE(mode.Process().IsNever());
}

TEST_F(AudioPlayback, ReportsAMoveThatFailsForGood) {
    script.AddRecords(MakeClip({0, 100}));
    // Move itself ignores the failure. The first step then resumes the source, which tries the
    // move again, so a single fault costs no sound.
    script.Fail(SmCall::Move, {.times = 1});
    mode.Move(Start, 1);
    EXPECT_EQ(Play(50).size(), 1u);
    script.Fail(SmCall::Move);
    mode.Move(Start + 9000, 1);
    EXPECT_THROW(mode.Process(), ImNotConnectedError);
}

// The config is inserted as it is, so that a test can nest a whole toolkit description or pass
// malformed values.
std::string Describe(const std::string& config) {
    return "<toolkit type=\"audio\"><provider>aud</provider><config>" + config + "</config></toolkit>";
}

class AudioToolkit : public testing::Test {
protected:
    void Create(const std::string& description) {
        toolkit = std::make_unique<CmAudioToolkit>(description);
        // Attached before anything can connect, so that the first report is not missed.
        listener->Attach(*toolkit);
    }
    void Connect() {
        Create(Describe(script.GetDescription()));
        toolkit->Connect();
        ASSERT_EQ(listener->TakeStates(2), "1 2");
    }
    void ExpectRetry(const std::string& states) {
        // The next deadline must be the retry, 5000 ms away. Moving the clock there starts the
        // attempt whose reports are then awaited.
        EXPECT_EQ(clock.AdvanceToNextDeadline().GetMilliseconds(), 5000);
        EXPECT_EQ(listener->TakeStates(2), states);
    }

    // The toolkit is declared last and so destroyed first, while the clock, the script and the
    // listener that its thread uses still exist.
    CmManualClock clock;
    CmSourceScript script;
    const std::shared_ptr<CmListener> listener = std::make_shared<CmListener>();
    std::unique_ptr<CmAudioToolkit> toolkit;
};

TEST_F(AudioToolkit, RefusesBadDescriptions) {
    EXPECT_THROW(Create(Describe("<prebuffer_time/>")), ImConfigurationError);
    EXPECT_THROW(Create(Describe("<prebuffer_time>x</prebuffer_time>")), NmError::CmError);
    EXPECT_THROW(Create(Describe("<toolkit type='source'/>")), ImFileError);
    // An audio toolkit is not accepted as the source of another one.
    EXPECT_THROW(Create(Describe(Describe(""))), ImInvalidArgumentError);
}

TEST_F(AudioToolkit, ReportsModesThatTheSourceLacks) {
    Create(Describe(""));
    EXPECT_THROW(toolkit->DoLive(), ImNotConnectedError);
    // Unlike DoLive, this does not throw before Connect, and it leaves no report.
    toolkit->DoPlayback(Start, 1);
    toolkit->Connect();
    toolkit->Connect();
    toolkit->DoLive();
    toolkit->DoPlayback(Start, 1);
    toolkit->Disconnect();
    // The second Connect adds nothing. The two modes that are missing are reported as reasons 1
    // and 2 of the connected state, so the connection itself stays up.
    EXPECT_EQ(listener->TakeStates(5), "1 2 2/1 2/2 0");
    toolkit->Break();
    toolkit->Connect();
    toolkit->StopLive();
    EXPECT_THROW(toolkit->Disconnect(), NmThread::CmThreadError);
}

TEST_F(AudioToolkit, DeliversLiveAudioBehindThePrebufferOfItsPage) {
    std::string description = ReadDescriptionFromPage("audio.md");
    // The search starts at 1 to pass over the outer element. The first closing tag, 10 characters
    // long, is then that of the inner toolkit, which the scripted source replaces.
    const std::size_t inner = description.find("<toolkit", 1);
    description.replace(inner, description.find("</toolkit>") + 10 - inner, script.GetDescription());
    Create(description);
    // The list is refused as a whole: the valid token comes first but must not reach the source,
    // as the check of the updates shows.
    EXPECT_THROW(toolkit->UpdateConfigurationList({{"token", "refused"}, {"prebuffer", "3x"}}), ImInvalidArgumentError);
    toolkit->UpdateConfigurationList({{"PreBuffer", "300"}, {"token", "new"}});
    EXPECT_EQ(script.GetConfigurationUpdates(), (ConfigurationList{{"token", "new"}}));

    // A second of silence drops the first two packets.
    const CmClip clip = MakeClip({0, 100, 200, 300, 400});
    // These two packets fill 200 of the 300 ms, so they are still held when the source runs dry.
    script.PushLive({clip[0], clip[1]});
    script.PushLive(std::make_unique<CmEventData>("event", NmTimeStamp::CmTimeStamp(), nullptr));
    toolkit->Connect();
    toolkit->DoLive();
    // Three calls return the two packets and the event, and the fourth finds nothing. By then the
    // event has been handled, so its count can be read without waiting.
    script.AwaitCalls(SmCall::GetLiveData, 4);
    EXPECT_EQ(listener->CountOutOfBand(), 1);
    EXPECT_EQ(clock.AdvanceToNextDeadline().GetMilliseconds(), 1000);
    // Once the thread waits again, it has found the source empty a second time. Without this, the
    // new packets might be read at once and the next deadline would not be a second away.
    clock.AwaitWaiters(1);
    script.PushLive({clip[2], clip[3], clip[4]});
    EXPECT_EQ(clock.AdvanceToNextDeadline().GetMilliseconds(), 1000);
    const CmListener::Packages packages = listener->AwaitPackages(3);
    toolkit.reset();
    EXPECT_EQ(Identify(packages, clip), (Times{200, 300, 400}));
}

TEST_F(AudioToolkit, RetriesOnlyAnUnreachableSourceAndOnlyUntilDisconnect) {
    Create(Describe(script.GetDescription()));
    // Refused credentials and an unknown exception end in state 3 without a retry. Only the last
    // failure leads to state 5, which is why it comes last: its retry is examined after the loop.
    const std::pair<std::exception_ptr, const char*> failures[] = {
        {std::make_exception_ptr(CmAuthorizationError<ImAuthorizationError::InvalidCredentials>()), "1 3/4"},
        {std::make_exception_ptr(42), "1 3"},
        {std::make_exception_ptr(CmNotConnectedError<ImNotConnectedError::ConnectFailed>()), "1 5"}};
    for (const auto& [error, states] : failures) {
        script.Fail(SmCall::Connect, {}, error);
        toolkit->Connect();
        EXPECT_EQ(listener->TakeStates(2), states);
    }
    ExpectRetry("1 5");
    toolkit->Disconnect();
    EXPECT_EQ(listener->TakeStates(1), "0");
    clock.Advance(CmTimeSpan::FromMinutes(1));
    toolkit->Disconnect();  // A retry that is due would run before this.
    EXPECT_EQ(listener->TakeStates(1), "0");
}

TEST_F(AudioToolkit, ReconnectsAfterEveryKindOfStreamFailure) {
    Connect();
    script.AddRecords(MakeClip({0}));
    // The fault is set first, since DoLive may reach the source before it returns.
    const auto failLive = [&](SmCall call, std::exception_ptr error) {
        script.Fail(call, {.times = 1}, error);
        toolkit->DoLive();
    };
    const std::function<void()> failures[] = {
        [&] { failLive(SmCall::StartLiveStream, nullptr); },
        [&] { failLive(SmCall::GetLiveData, std::make_exception_ptr(CmStreamError<ImStreamError::Read>())); },
        [&] { failLive(SmCall::GetLiveData, std::make_exception_ptr(42)); },
        [&] { toolkit->DoPlayback(UINT64_MAX, 1); },
        [&] {
            // A break error thrown by the host must count as a failed delivery and not as a break
            // of the source.
            listener->OnAudio([] { throw CmBreakError<ImBreakError::Requested>(); });
            toolkit->DoPlayback(Start, 1);
        },
        [&] {
            // This comes last because it leaves the toolkit without an audio handler. Attach
            // restores it after the loop.
            toolkit->SetAudioHandler(nullptr);
            toolkit->DoLive();
        }};
    for (const auto& fail : failures) {
        SCOPED_TRACE(&fail - failures);
        fail();
        ASSERT_EQ(listener->TakeStates(1), "4");
        ExpectRetry("1 2");
    }
    listener->Attach(*toolkit);
    const auto loseConnection = [&] {
        failLive(SmCall::GetLiveData,
                 std::make_exception_ptr(CmNotConnectedError<ImNotConnectedError::NotConnected>()));
    };
    loseConnection();
    // The first loss of the connection is repaired at once, without moving the clock. Further
    // losses in a row wait for the 5 seconds.
    EXPECT_EQ(listener->TakeStates(3), "0 1 2");
    for (int i = 0; i < 2; ++i) {
        loseConnection();
        EXPECT_EQ(listener->TakeStates(1), "0");
        ExpectRetry("1 2");
    }
}

// Being local to a thread, this starves only the thread that runs the state handler, while the
// test's own thread can still allocate. Constant initialization lets the allocation hook read it
// at any time.
constinit thread_local bool isStarving = false;
std::atomic<int> failedAllocations{0};

TEST(AudioToolkitWithoutMemory, ReconnectsOnceThereIsSome) {
    if (!CanAllocationsFail()) GTEST_SKIP() << "The sanitizers have their own operator new";
    struct CmStarvingHandler : ImAudioStateHandler {
        void OnStateChanged(AudioState state, AudioStateReason) override {
            if (state == AudioState::StreamFailed) isStarving = true;
        }
    };
    // The count rises only for allocations that fail, since the second operand is not evaluated
    // otherwise.
    allocationFails = [] { return isStarving && ++failedAllocations > 0; };
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    CmSourceScript script;
    const auto listener = std::make_shared<CmListener>();
    CmAudioToolkit toolkit(Describe(script.GetDescription()));
    listener->Attach(toolkit);
    toolkit.SetStateHandler(std::make_shared<CmStarvingHandler>());
    script.Fail(SmCall::StartLiveStream, {.times = 1}, std::make_exception_ptr(std::bad_alloc()));
    toolkit.Connect();
    toolkit.DoLive();
    while (failedAllocations < 5) std::this_thread::yield();
    // The listener is put in place before memory returns, so that it sees the reconnection from
    // its first report. The flag stays set on the toolkit's thread, and removing the hook is what
    // ends the shortage.
    toolkit.SetStateHandler(listener);
    allocationFails = nullptr;
    EXPECT_EQ(clock.AdvanceToNextDeadline().GetMilliseconds(), 5000);
    EXPECT_EQ(listener->TakeStates(2), "1 2");
}

TEST_F(AudioToolkit, AStateHandlerThatThrowsFailsOnlyThatAttempt) {
    struct CmThrowingHandler : ImAudioStateHandler {
        CmThrowingHandler(ImAudioStateHandler& next, AudioState from) : next(next), from(from) {}
        void OnStateChanged(AudioState state, AudioStateReason reason) override {
            next.OnStateChanged(state, reason);
            // Throws after the report was recorded, and also for the later state 3, so the report
            // of the failure must cope with a handler that throws as well.
            if (state >= from) throw 42;
        }
        ImAudioStateHandler& next;
        AudioState from;
    };
    Create(Describe(script.GetDescription()));
    toolkit->SetStateHandler(std::make_shared<CmThrowingHandler>(*listener, AudioState::Connecting));
    toolkit->Connect();
    EXPECT_EQ(listener->TakeStates(2), "1 3");
    toolkit->SetStateHandler(std::make_shared<CmThrowingHandler>(*listener, AudioState::Connected));
    toolkit->Connect();
    EXPECT_EQ(listener->TakeStates(3), "1 2 3");
    listener->Attach(*toolkit);
    toolkit->Connect();
    EXPECT_EQ(listener->TakeStates(2), "1 2");
}

TEST_F(AudioToolkit, SwitchesModesWithoutWaitingForAStep) {
    // The second packet is ten hours after the first. The clock stands still here, so the playback
    // thread would wait for it forever unless DoLive interrupts the wait.
    const CmClip clip = MakeClip({0, 36'000'000, 50'000'000, 50'000'100});
    script.AddRecords({clip[0], clip[1]});
    script.PushLive({clip[2], clip[3]});
    Connect();
    toolkit->DoPlayback(Start, 1);
    toolkit->StopLive();
    listener->AwaitPackages(1);
    // Called during a delivery, so StopLive must not wait for the step that is running. Both
    // packages of that step are still delivered.
    listener->OnAudio([&] { toolkit->StopLive(); });
    toolkit->DoLive();
    listener->AwaitPackages(3);
    script.AwaitCalls(SmCall::StopLiveStream, 1);
    toolkit->DoPlayback(Start, 1);  // If live audio went on, this would wait for the source's timeout.
    EXPECT_EQ(Identify(listener->AwaitPackages(4), clip), (Times{0, 50'000'000, 50'000'100, 0}));
    // One call for each of the two live packets and none after StopLive.
    EXPECT_EQ(script.CountCalls(SmCall::GetLiveData), 2);
    toolkit.reset();
}

TEST_F(AudioToolkit, BreakInAHandlerStopsTheDelivery) {
    script.PushLive(MakeClip({0, 100, 200}));
    Connect();
    // Captures the plain pointer, because the unique_ptr no longer holds it while reset destroys
    // the toolkit.
    listener->OnAudio([raw = toolkit.get()] { raw->Break(); });
    toolkit->DoLive();
    listener->AwaitPackages(1);
    toolkit.reset();
    // The second live packet releases two packages at once. The break comes during the first, so
    // the second must be withheld. Counting after the deletion rules out a late delivery.
    EXPECT_EQ(listener->GetPackages().size(), 1u);
}

TEST_F(AudioToolkit, DeletionInterruptsASourceThatHangs) {
    script.AddRecords(MakeClip({0}));
    for (const SmCall call : {SmCall::Connect, SmCall::StartLiveStream, SmCall::Move, SmCall::GetData}) {
        const int before = script.CountCalls(call);
        script.Hang(call);
        Create(Describe(script.GetDescription()));
        toolkit->Connect();
        call == SmCall::StartLiveStream ? toolkit->DoLive() : toolkit->DoPlayback(Start, 1);
        // Waits until the thread is inside the call that hangs. Otherwise the deletion might come
        // too early to interrupt anything. The counts go on across the rounds, hence the
        // difference.
        script.AwaitCalls(call, before + 1);
        toolkit.reset();
        EXPECT_EQ(script.CountToolkits(), 0);
        script.Heal(call);
    }
}

TEST_F(AudioToolkit, SurvivesRandomCallsAndFaults) {
    const CmClip clip = MakeClip({0, 100, 200, 300, 400, 2000, 2100});
    script.AddRecords(clip, 2);
    const std::exception_ptr errors[] = {
        nullptr, std::make_exception_ptr(42), std::make_exception_ptr(std::bad_alloc()),
        std::make_exception_ptr(NmError::CmError("here", "failed")),
        std::make_exception_ptr(CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>("name"))};
    const auto act = [&](unsigned seed) {
        std::mt19937 random(seed);
        for (int i = 0; i < 60; ++i) {
            // The remainder keeps the choice below Break, so no fault is ever set for Break
            // itself.
            const auto call = static_cast<SmCall>(random() % static_cast<int>(SmCall::Break));
            // One of 11 actions is drawn, and the last one breaks the toolkit once in 30 times.
            // That is 1 in 330 steps, so with 120 steps a round, roughly three rounds in ten
            // include a break.
            const std::function<void()> actions[] = {
                [&] { toolkit->Connect(); },
                [&] { random() % 3 == 0 ? toolkit->Disconnect() : toolkit->Connect(); },
                [&] { toolkit->DoLive(); },
                [&] { toolkit->StopLive(); },
                [&] { toolkit->DoPlayback(Start + random() % 2500, random() % 3); },
                [&] { toolkit->UpdateConfiguration("", std::to_string(random() % 300)); },
                [&] { listener->Attach(*toolkit); },
                [&] { script.PushLive(clip); },
                [&] { script.Fail(call, {.times = 1}, errors[random() % std::size(errors)]); },
                [&] { random() % 4 == 0 ? script.Hang(call, {.times = 1}) : script.Delay(call, 50, {.times = 1}); },
                [&] { random() % 30 == 0 ? toolkit->Break() : script.Heal(call); }};
            // These two are expected: live audio without a connection, and calls after a break.
            // Any other exception ends the test, and on the second thread the whole process.
            try {
                actions[random() % std::size(actions)]();
            } catch (const ImNotConnectedError&) {
            } catch (const NmThread::CmThreadError&) {
            }
            clock.Advance(CmTimeSpan::FromMilliseconds(random() % 700));
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 400));  // Only varies the interleaving.
        }
    };
    std::thread([] {}).join();  // A sanitizer starts a thread of its own along with the first one.
    const auto threads = CountThreads();
    for (unsigned round = 0; round < 40; ++round) {
        Create(Describe(script.GetDescription()));
        // Two threads use the same toolkit and script at once. The seeds differ for each thread
        // and round, such as 6 and 7 in round 3, and each repeats its own sequence of random
        // numbers in every run.
        std::thread other(act, 2 * round);
        act(2 * round + 1);
        other.join();
        toolkit.reset();
        ASSERT_EQ(script.CountToolkits(), 0);
    }
    // A thread that has been joined can stay in the list for a moment.
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (CountThreads() > threads && std::chrono::steady_clock::now() < deadline) std::this_thread::yield();
    EXPECT_LE(CountThreads(), threads);
}

}  // namespace
