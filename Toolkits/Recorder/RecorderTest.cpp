/*
 * Runs whole recorders between a scripted source and two named forks, one for the recording and
 * one for the log, and checks what comes out of both. Recorders are built from descriptions, and
 * CreateInstance maps the provider in a description to a toolkit. Most timing goes through a
 * manual clock, so a test first waits until the recorder has reached a known point and then
 * advances the time. The log is read in order, so an unexpected entry makes the next expectation
 * fail. The last tests drive the buffered source directly, without a recorder.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "Testing/Errors.h"
#include "Testing/ImageServer/StandInImageServer.h"
#include "Testing/ManualClock.h"
#include "Testing/RecordedSource.h"
#include "Toolkits/Fork/ForksForTests.h"
#include "Toolkits/Fork/ItemsForTests.h"
#include "Toolkits/Framework/Data/ImageData.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Recorder/BufferedLiveSourceToolkit.h"
#include "Toolkits/ToolkitCreators.h"

using namespace NmTesting;
using namespace NmToolkit;
using NmTimeStamp::CmTimeSpan;

namespace {

// Forwards to the pipe "recording", and throws when the test says so.
struct CmFailingSink : ImSinkToolkit {
    // Static, because the sink is created from a description and a test has no access to the
    // object. The values outlive a test, so each test that uses this sink sets the ones it depends
    // on before it creates the recorder.
    static inline std::atomic<int> failures{0}, connects{0};
    static inline std::function<void()> beforePut;

    void Break() override {}
    void Connect(std::int64_t timeout) override {
        ++connects;
        mInner->Connect(timeout);
    }
    // Throws after the inner sink is disconnected, so each test with this sink also covers a
    // recorder whose sink fails while it is being closed.
    void Disconnect() override {
        mInner->Disconnect();
        throw std::runtime_error("cannot disconnect");
    }
    void Start() override {}
    void Stop() override {}
    void PutData(const ImData* data) override {
        if (beforePut) beforePut();
        // Each call counts down, also below zero, so a test assigns the number of failures and
        // does not add to it. A failing call drops its data before the pipe sees it.
        if (failures-- > 0) throw std::runtime_error("full");
        mInner->PutData(data);
    }

    const std::shared_ptr<ImSinkToolkit> mInner =
        Create<ImSinkToolkit>(DescribeFork("<get_sink>" + DescribeLookup("recording") + "</get_sink>"));
};

}  // namespace

ImToolkit* CreateInstance(const char* description) {
    const std::string text = description;
    // Comes first because a scripted source is recognized by its whole description; a null result
    // means that the text describes something else.
    if (ImToolkit* const source = CreateScriptedSource(text)) return source;
    // The first provider in the text decides, so the outer toolkit has to name its own before
    // those of nested toolkits. The 10 is the length of the tag.
    const std::string provider = text.substr(text.find("<provider>") + 10);
    if (provider.starts_with("failing")) return new CmFailingSink;
    if (provider.starts_with("is")) return CreateImageServerSourceToolkit(text);
    if (provider.starts_with("chrec")) return CreateChRecCompositeToolkit(text);
    return provider.starts_with("qtd") ? CreateQTDToolkit(text) : CreateZFORKToolkit(text);
}
void DeleteInstance(ImToolkit* toolkit) { delete toolkit; }

namespace {

constexpr char OnMotion[] = "<conditional_recording><on_has_motion/></conditional_recording>";
constexpr char Queued[] = "<threaded_queue max_size='100'/>";
constexpr char Reports[] = "<statistical_logging interval='60000'/>";

std::string DescribeRecorder(const std::string& source, const std::string& sink, const std::string& settings = {}) {
    return Describe("generic", "chrec", "<source>" + source + "</source><sink>" + sink + "</sink>" + settings);
}

// Waits in real time, also while the library's clock stands still.
CmItem Await(ImLiveSourceToolkit& branch) {
    // The read below has no timeout of its own, so this thread breaks the branch once the patience
    // is used up. The predicate is always false, which leaves the timeout and the stop request as
    // the ways out of the wait. When the read returns, the destructor of the thread requests the
    // stop and joins, so the branch is not touched afterwards.
    const std::jthread watchdog([&](std::stop_token stop) {
        std::mutex mutex;
        std::unique_lock lock(mutex);
        std::condition_variable_any().wait_for(lock, stop, std::chrono::milliseconds(Patience), [] { return false; });
        if (!stop.stop_requested()) branch.Break();
    });
    return TryRead(branch, -1);
}

// The two pipes of one recorder, each with a started branch.
struct SmOutputs {
    explicit SmOutputs(const std::string& name) : recording(name, pipe), log(name + " log", pipe) {}

    std::shared_ptr<ImToolkit> Record(const std::string& source, const std::string& settings = {},
                                      const std::string& sink = {}) const {
        // Without a sink of its own, the recorder writes to the pipe of this object. The log goes
        // to the second pipe in either case.
        return Create<ImToolkit>(DescribeRecorder(source, sink.empty() ? recording.DescribeSink() : sink,
                                                  settings + "<log_sink>" + log.DescribeSink() + "</log_sink>"));
    }
    // Returns the ids of the next log entries, with the counts of a report. Faults of the source are passed over.
    std::string AwaitLog(int entries) const {
        std::string text;
        for (int i = 0; i < entries; ++i) {
            CmItem entry = Await(*logBranch);
            while (GetLogField(*entry, "message_id") == "SourceFault") entry = Await(*logBranch);
            text += (i > 0 ? " " : "") + GetLogField(*entry, "message_id");
            // Counts that are missing or zero are left out, and the others follow in the order of
            // this list, so expected texts have to use the same order: a report with two pictures
            // and no sound has no audio part.
            for (const char* name : {"interval", "video", "video_bytes", "audio", "audio_bytes", "event", "out_of_band",
                                     "rejected", "total", "lost"})
                if (const std::string value = GetLogField(*entry, name); !value.empty() && value != "0")
                    text += std::string(",") + name + "=" + value;
        }
        return text;
    }
    // Takes exactly one entry and, unlike AwaitLog, does not pass over faults of the source. A
    // test that expects such a fault has to read it with this method, because AwaitLog would
    // swallow it.
    std::string AwaitFault() const {
        const CmItem entry = Await(*logBranch);
        return GetLogField(*entry, "message_id") + ": " + GetLogField(*entry, "error");
    }
    std::vector<std::int64_t> AwaitTimes() const {
        std::vector<std::int64_t> times;
        // The cast to a reference throws if the next item is not a vector, so an event in the
        // wrong place fails the test.
        const CmItem vector = Await(*branch);
        for (const ImMediaData* element : dynamic_cast<ImMediaDataVector&>(*vector).GetMediaDataVector())
            times.push_back(element->GetBeginTimeStamp());
        return times;
    }

    // Members are initialized in the order of their declaration: the constructor hands this text
    // to both forks, and the branches are started on the finished forks. The order must stay as it
    // is.
    const std::string pipe = DescribeFork("<pipe/><max_queue_length>1000</max_queue_length>");
    const CmNamedFork recording, log;
    const std::shared_ptr<ImLiveSourceToolkit> branch = recording.StartBranch(), logBranch = log.StartBranch();
};

using CmTimes = std::vector<std::int64_t>;

class Recorder : public testing::Test {
protected:
    // Declared first, so the clock is there before the camera and the pipes and is destroyed after
    // them.
    CmManualClock mClock;
    CmSourceScript mCamera;
    const SmOutputs mOut{"recording"};
};

TEST_F(Recorder, ReadsItsConfiguration) {
    const std::string source = mCamera.GetDescription(), sink = mOut.recording.DescribeSink();
    const std::string unusable = "Error reading configuration for <source> and/or <sink> toolkit.";
    const std::string ambiguous =
        "Exactly one of <on_always/> or <on_has_motion/> MUST be specified inside a <conditional_recording> tag";
    // The second text is either the details of the expected error or "created". Malformed XML
    // gives an error without details. A recorder is refused as the source of another one even with
    // a queue. An unreadable queue size is tolerated, while an unreadable interval or pre-buffer
    // is not.
    const std::pair<std::string, std::string> cases[] = {
        {"<toolkit/>", "created"},
        {"<toolkit", ""},
        {DescribeRecorder(source, ""), "A nested <toolkit> element is missing."},
        {DescribeRecorder(source, source), unusable},
        {DescribeRecorder(DescribeRecorder(source, sink), sink, Queued), unusable},
        {DescribeRecorder(source, sink, "<statistical_logging interval='x'/>"), unusable},
        {DescribeRecorder(source, sink, "<conditional_recording pre_buffer='x'/>"), unusable},
        {DescribeRecorder(source, sink, "<conditional_recording/>"), ambiguous},
        {DescribeRecorder(source, sink, "<conditional_recording><on_always/><on_has_motion/></conditional_recording>"),
         ambiguous},
        {DescribeRecorder(source, sink, "<threaded_queue max_size='x'/>"), "created"}};
    for (const auto& [description, expected] : cases) {
        try {
            delete CreateChRecCompositeToolkit(description);
            EXPECT_EQ("created", expected) << description;
        } catch (const ImConfigurationError& error) {
            EXPECT_EQ(error.GetDetails(), expected) << description;
        }
        // Also holds after an error, so a source that was already created must be released when
        // the rest of the configuration is refused.
        EXPECT_EQ(mCamera.CountToolkits(), 0);
    }
}

TEST_F(Recorder, CopiesNoPayloadAndKeepsEveryProperty) {
    const CmNamedFork fork("camera", DescribeFork(mCamera.GetDescription()));
    CmItem picture = MakePicture(10, 10);
    // The addresses are taken before the picture is moved into the script. Comparing them with
    // those in the recording shows that the very same bytes and property came through the fork,
    // the queue and the recorder, since a copy would have equal contents at another address.
    const std::uint8_t* const bytes = picture->GetDataPointer();
    const ImProperty* const property = picture->GetProperty(PropertyKeys::ExportDisallowed);
    mCamera.PushLive(std::move(picture));
    auto recorder = mOut.Record(fork.DescribeBranch(), Queued);
    // Makes sure that the recorder is at work before it is deleted.
    EXPECT_EQ(mOut.AwaitLog(1), "Connected");
    recorder.reset();  // This writes the open group.

    const CmItem vector = Await(*mOut.branch);
    const ImMediaData& element = *dynamic_cast<ImMediaDataVector&>(*vector).GetMediaDataVector().at(0);
    EXPECT_EQ(vector->GetDataPointer(), nullptr);
    EXPECT_EQ(element.GetDataPointer(), bytes);
    EXPECT_EQ(element.GetProperty(PropertyKeys::ExportDisallowed), property);
    EXPECT_EQ(mOut.AwaitLog(1), "Disconnected");
}

TEST_F(Recorder, CountsAndReportsOnTheMonotonicClock) {
    struct CmStatus : ImOutOfBandData {
        std::int64_t GetBeginTimeStamp() const override { return 0; }
        std::int64_t GetEndTimeStamp() const override { return 0; }
        std::uint64_t GetDataSize() const override { return 0; }
        const std::uint8_t* GetDataPointer() const override { return nullptr; }
        const ImProperty* GetProperty(const std::string&) const override { return nullptr; }
        ImData* Clone() const override { return new CmStatus; }
    };
    mCamera.PushLive(MakeSound(1));
    mCamera.PushLive(MakeEvent(2));
    mCamera.PushLive(std::make_unique<CmStatus>());
    mCamera.PushLive(MakeItem(MakeMetadataPacket("text", 3)));
    std::int64_t time = 9;  // The first picture comes before the key frame.
    // The losses are 0 for 65535 to 0 and for 0 to 1, 3 for 1 to 5, 65535 for the second 5, and 0
    // for 5 to 6, which is 65538 in all. The second 5 causes no further entry because the stream
    // is already out of sequence, and 6 brings it back.
    for (const std::uint16_t number : {65535, 0, 1, 5, 5, 6})
        mCamera.PushLive(MakePicture(time++, 10, SmMotion::No, number));
    const auto recorder = mOut.Record(mCamera.GetDescription(), Reports);
    EXPECT_EQ(mOut.AwaitLog(4), "Connected Rejected OutOfSequence InSequence");  // The metadata was rejected.
    EXPECT_TRUE(mCamera.GetRequestedProperties().empty());
    EXPECT_EQ(mOut.AwaitTimes(), CmTimes{1});
    EXPECT_EQ(Await(*mOut.branch)->GetBeginTimeStamp(), 2);

    // Sets the wall clock to another time in the middle of the period. The report below must still
    // give 60000 ms.
    mClock.SetWallTime(NmTimeStamp::CmTimeStamp(0));
    // Two steps of 30 seconds make up the interval of 60, so no report is due at the first event.
    // That event ends the open group, and its pictures therefore come out before it.
    for (const int time : {20, 21}) {
        mClock.Advance(CmTimeSpan::FromSeconds(30));
        mCamera.PushLive(MakeEvent(time));
        if (time == 20) {
            EXPECT_EQ(mOut.AwaitTimes(), (CmTimes{10, 11, 12, 13, 14}));
        }
        EXPECT_EQ(Await(*mOut.branch)->GetBeginTimeStamp(), time);
    }
    // The event that makes the report due is already counted: 6 pictures, 1 sound, 3 events, 1
    // status and 1 metadata packet give 12. The rejected ones are the metadata and the picture at
    // 9, which is still part of the video count.
    EXPECT_EQ(mOut.AwaitLog(1), "ChannelRecorderReport,interval=60000,video=6,video_bytes=" +
                                    std::to_string(6 * MakePicture(1, 1)->GetDataSize()) +
                                    ",audio=1,audio_bytes=" + std::to_string(MakeSound(1)->GetDataSize()) +
                                    ",event=3,out_of_band=1,rejected=2,total=12,lost=65538");
}

TEST_F(Recorder, ConnectsAgainIfTheSourceIsSilent) {
    for (const char* settings : {"", Queued}) {
        CmSourceScript camera;
        camera.PushLive(MakePicture(10, 10));
        const auto recorder = mOut.Record(camera.GetDescription(), settings);
        EXPECT_EQ(mOut.AwaitLog(1), "Connected");
        // The clock returns how far it moved, so this checks the length of the timeout without
        // waiting for it.
        EXPECT_EQ(mClock.AdvanceToNextDeadline().GetSeconds(), 70);
        EXPECT_EQ(mOut.AwaitFault(),
                  "SourceFault: Error reading from stream! : The source has delivered nothing for 70 seconds");
        EXPECT_EQ(mOut.AwaitTimes(), CmTimes{10});
        // The second connection must have been tried before the next picture is pushed; otherwise
        // the first one might still deliver it.
        camera.AwaitCalls(SmCall::Connect, 2);
        EXPECT_EQ(mOut.AwaitLog(1), "Disconnected");
        // The next picture comes 70 seconds after the last one, so the source may be a slow one.
        camera.PushLive(MakePicture(20, 20));
        EXPECT_EQ(mOut.AwaitLog(1), "Connected");
        // Twice the first timeout, because the recorder has now seen a gap of 70 seconds between
        // two pictures.
        EXPECT_EQ(mClock.AdvanceToNextDeadline().GetSeconds(), 140);
        EXPECT_EQ(mOut.AwaitTimes(), CmTimes{20});
        EXPECT_EQ(mOut.AwaitLog(1), "Disconnected");
    }
}

TEST_F(Recorder, SurvivesAnyExceptionOfTheSourceAndRetriesEveryFiveSeconds) {
    const auto error = std::make_exception_ptr(std::runtime_error("no toolkit error"));
    mCamera.Fail(SmCall::Connect, {.times = 1}, error);
    mCamera.Fail(SmCall::StartLiveStream, {.times = 1}, error);
    mCamera.Fail(SmCall::Disconnect, {}, error);
    // The third attempt delivers two pictures and then throws an int, which no handler for
    // std::exception would catch. Together with the failures above, each of the first three
    // attempts ends at a different call, and the fourth one delivers the sound.
    mCamera.Fail(SmCall::GetLiveData, {.after = 2, .times = 1}, std::make_exception_ptr(42));
    mCamera.PushLive(MakePicture(10, 10, SmMotion::Yes));
    mCamera.PushLive(MakePicture(20, 10));
    mCamera.PushLive(MakeSound(30));
    const auto recorder = mOut.Record(mCamera.GetDescription(), OnMotion);
    for (int attempts = 1; attempts <= 3; ++attempts) {
        // The recorder has to be in its pause before the calls are counted and the clock moves;
        // otherwise the attempt might still be running.
        mClock.AwaitWaiters(1);
        EXPECT_EQ(mCamera.CountCalls(SmCall::Connect), attempts);
        if (attempts == 3) {
            EXPECT_EQ(mOut.AwaitTimes(), (CmTimes{10, 20}));
        }
        EXPECT_EQ(mClock.AdvanceToNextDeadline().GetMilliseconds(), 5000);
    }
    EXPECT_EQ(mOut.AwaitLog(6), "Connected MotionStarted MotionEnded NoSequenceNo Disconnected Connected");
    EXPECT_EQ(mOut.AwaitTimes(), CmTimes{30});
    EXPECT_EQ(mCamera.GetRequestedProperties(), std::set<std::string>{PropertyKeys::HasMotion});
}

TEST_F(Recorder, ReportsEachCauseOfAFaultOnce) {
    const auto fail = [&](SmCall call, const char* cause) {
        mCamera.Fail(call, {}, std::make_exception_ptr(std::runtime_error(cause)));
    };
    fail(SmCall::Connect, "unreachable");
    const auto recorder = mOut.Record(mCamera.GetDescription(), OnMotion);
    EXPECT_EQ(mOut.AwaitFault(), "SourceFault: unreachable");
    // Three more attempts fail for the same reason. If one of them were logged again, AwaitFault
    // would read that entry below instead of the new cause.
    for (int i = 0; i < 3; ++i) mClock.AdvanceToNextDeadline();
    fail(SmCall::Connect, "no such stage");
    mClock.AdvanceToNextDeadline();
    EXPECT_EQ(mOut.AwaitFault(), "SourceFault: no such stage");

    // These packets have no properties, so the recorder cannot tell whether there is motion. All
    // 30 may cause a single entry, since the next one read after it must be the rejected picture.
    const CmItem sound = MakeSound(1);
    for (int i = 0; i < 30; ++i)
        mCamera.PushLive(
            CmMediaDataFactory().CreateSingleMediaData(sound->GetDataPointer(), sound->GetDataSize(), {}, nullptr));
    // The script is changed while the recorder pauses, so that no attempt sees half of the change.
    mClock.AwaitWaiters(1);
    mCamera.Heal(SmCall::Connect);
    mClock.AdvanceToNextDeadline();
    EXPECT_EQ(mOut.AwaitLog(1), "Connected");
    EXPECT_THAT(mOut.AwaitFault(), testing::HasSubstr("NoMotionProperty: The source does not deliver"));

    mCamera.PushLive(std::make_unique<CmImageData>(NmMediaProcessing::CmImage(), CmPropertySet()));
    EXPECT_THAT(mOut.AwaitFault(), testing::HasSubstr("Rejected: The source delivers decoded pictures"));
}

TEST_F(Recorder, AWriteFaultLosesOneEntryAndReconnectsBothSides) {
    CmFailingSink::failures = 1;
    CmFailingSink::connects = 0;
    mCamera.PushLive(MakeSound(1));
    mCamera.PushLive(MakeSound(2, SmMotion::Yes));
    const auto recorder = mOut.Record(mCamera.GetDescription(), OnMotion, Describe("generic", "failing", ""));
    EXPECT_EQ(mOut.AwaitLog(3), "Connected MotionStarted WriteFault");
    mClock.AdvanceToNextDeadline();
    // The first sound went down with the failed write. The second one is recorded after the pause.
    EXPECT_EQ(mOut.AwaitTimes(), CmTimes{2});
    mCamera.AwaitCalls(SmCall::Connect, 2);
    // One connection at the start and one after the fault, although the source itself did not
    // fail.
    EXPECT_EQ(CmFailingSink::connects, 2);
}

// The clock stands still, so there is no second connection that could deliver the rest.
TEST_F(Recorder, WritesWhatItsQueueHoldsWhenTheSourceOrTheSinkFailsOrItIsDeleted) {
    // Fewer than the 100 items that the queue can hold, so the source is never held up by a full
    // queue.
    constexpr int Items = 50;
    enum class SmCase { SourceFails, SinkFailsOnce, IsDeleted };
    for (const SmCase each : {SmCase::SourceFails, SmCase::SinkFailsOnce, SmCase::IsDeleted}) {
        SCOPED_TRACE(static_cast<int>(each));
        CmFailingSink::failures = each == SmCase::SinkFailsOnce ? 1 : 0;
        CmSourceScript camera;
        for (int time = 1; time <= Items; ++time) camera.PushLive(MakeSound(time));
        if (each == SmCase::SourceFails) camera.Fail(SmCall::GetLiveData, {.after = Items});
        // The sink holds the recorder up until the queue is filled, and is slow afterwards.
        CmFailingSink::beforePut = [&] {
            // The request after the last item shows that all 50 have been taken from the camera.
            // Until then, the first write blocks, and the pause of a millisecond afterwards leaves
            // most items in the queue when the failure or the deletion happens.
            camera.AwaitCalls(SmCall::GetLiveData, Items + 1);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        };
        auto recorder = mOut.Record(camera.GetDescription(), Queued, Describe("generic", "failing", ""));
        // In the deletion case, this keeps the recorder alive until the queue holds everything. In
        // the other two, the disconnection of the source marks the end of the attempt.
        camera.AwaitCalls(SmCall::GetLiveData, Items + 1);
        if (each == SmCase::IsDeleted)
            recorder.reset();
        else
            camera.AwaitCalls(SmCall::Disconnect, 1);
        if (each == SmCase::SinkFailsOnce) recorder.reset();
        // After the failed write, the first time to come out is 2; in the other cases it is 1.
        // Each must end at 50 without a gap.
        int time = each == SmCase::SinkFailsOnce ? 1 : 0;  // A failed write loses its entry.
        while (const CmItem vector = TryRead(*mOut.branch)) EXPECT_EQ(vector->GetBeginTimeStamp(), ++time);
        EXPECT_EQ(time, Items);
    }
    // The function refers to the camera of the last round, which no longer exists here.
    CmFailingSink::beforePut = nullptr;
}

// The clock stands still, so a deletion that waited for a timeout or a pause would never end.
TEST_F(Recorder, CanBeDeletedAtAnyMoment) {
    const CmNamedFork fork("camera", DescribeFork(mCamera.GetDescription()));
    for (const std::string& source : {mCamera.GetDescription(), fork.DescribeBranch()})
        for (const char* settings : {"", Queued})
            for (const SmCall call : {SmCall::Connect, SmCall::StartLiveStream, SmCall::GetLiveData}) {
                mCamera.Hang(call);
                // Each recorder is destroyed at the end of its own statement, so these ten
                // deletions hit whatever stage the start has reached.
                for (int i = 0; i < 10; ++i) mOut.Record(source, settings);
                // The first round deletes recorders while the call hangs, the second after it has
                // failed and they may be pausing. The order of deletion also changes: second
                // before first, then first before second.
                for (int inPause = 0; inPause < 2; ++inPause) {
                    if (inPause) mCamera.Fail(call);
                    // The calls add up over all rounds, so the wait below needs the number from
                    // before the two recorders were created.
                    const int calls = mCamera.CountCalls(call);
                    auto first = mOut.Record(source, settings), second = mOut.Record(source, settings);
                    mCamera.AwaitCalls(call, calls + 1);
                    (inPause ? first : second).reset();
                }
                // Without this, the next call in the list would not be reached, because an earlier
                // one would still fail.
                mCamera.Heal(call);
            }
    // The one that is left belongs to the fork, which is still alive. All sources that the
    // recorders created for themselves are gone.
    EXPECT_EQ(mCamera.CountToolkits(), 1);
}

TEST_F(Recorder, TwoRecordersComeBackWithTheServerBesideAnIdleBranch) {
    CmStandInImageServer server;
    const std::string id = server.AddDevice({.liveStart = SmLiveStart::NextAddedRecord});
    // Atomic, because the script of the server and the test use them from different threads.
    std::atomic<bool> isDead{false};
    std::atomic<int> refused{0};
    server.SetScript([&](const SmServerRequest& request, const std::string& answer, ImServerConnection& connection) {
        if (!isDead) return void(connection.Send(answer));
        connection.Close();
        if (request.method != "connect") return;
        ++refused;
        refused.notify_all();
    });
    const CmNamedFork fork("camera", DescribeFork("<buffer_current_gop/>" + server.GetDescription(id)));
    // Started but not read, so the fork has a consumer that takes nothing while the two recorders
    // come back.
    const auto idle = fork.StartBranch();
    const auto control = fork.CreateBranch("<forward_configuration_update key='token' urgent='true'/>");
    const SmOutputs secondOut("second");
    const std::string source = fork.DescribeBranch("<include_buffered_gop/>"),
                      settings = std::string(OnMotion) + Reports;
    const auto first = mOut.Record(source, settings), second = secondOut.Record(source, settings + Queued);

    for (int round = 1; round <= 4; ++round) {
        SCOPED_TRACE(round);
        server.WaitForRequest("live", round);
        // Each round is 100 seconds later than the one before, so its pictures cannot be taken for
        // a repetition.
        const std::int64_t time = round * 100'000;
        const std::vector packets{MakeFakeVideoPacket(time, time), MakeFakeVideoPacket(time + 40, time)};
        server.AddRecord(id, {.time = time, .packets = packets, .motion = "01"});
        for (const SmOutputs* out : {&mOut, &secondOut})
            EXPECT_EQ(out->AwaitLog(3), "Connected MotionStarted NoSequenceNo");

        // The server dies at the next request, which a new token provokes.
        mClock.Advance(CmTimeSpan::FromSeconds(5));
        // Set before the token changes, because the new token leads to the request that has to
        // find the server dead.
        isDead = true;
        server.SetToken("token" + std::to_string(round));
        control->UpdateConfiguration("token", "token" + std::to_string(round));
        for (const SmOutputs* out : {&mOut, &secondOut}) {
            EXPECT_EQ(out->AwaitTimes(), (CmTimes{time, time + 40}));
            // The period of 60 seconds is not over. The report comes early, at the disconnection,
            // and gives the 5 seconds that have passed.
            EXPECT_EQ(out->AwaitLog(2), "ChannelRecorderReport,interval=5000,video=2,video_bytes=" +
                                            std::to_string(2 * packets[0].size()) + ",total=2 Disconnected");
        }
        // Waits for two refused connections per round. The wait returns once the number differs
        // from the one just read, so a refusal between the reading and the waiting is not missed.
        for (int count = refused; count < 2 * round; count = refused) refused.wait(count);
        isDead = false;
        // Ends the pause before the next attempt. The server has to be back by then, or that
        // attempt would be refused as well.
        mClock.Advance(CmTimeSpan::FromSeconds(5));
    }
}

class BufferedLiveSource : public testing::Test {
protected:
    void Start() {
        mBuffered.ConnectSimple(0);
        mBuffered.StartLiveStream(nullptr);
    }

    CmSourceScript mCamera;
    const std::unique_ptr<ImSourceToolkit> mSource = mCamera.CreateSource();
    // Holds up to two items and refers to the source above, so it is declared after it and
    // destroyed first.
    CmBufferedLiveSourceToolkit mBuffered{2, dynamic_cast<ImLiveSourceToolkit&>(*mSource)};
};

TEST_F(BufferedLiveSource, ReadsAheadUntilItIsFullAndKeepsItsItemsOverARestart) {
    EXPECT_THROW(TryRead(mBuffered), ImBreakError);
    for (int time = 1; time <= 6; ++time) mCamera.PushLive(MakeEvent(time));
    Start();
    // Two items fill the buffer, and a third is requested ahead. The count is still 3 after the
    // stop, although six items were there to be read.
    mCamera.AwaitCalls(SmCall::GetLiveData, 3);
    mBuffered.Break();
    EXPECT_THROW(TryRead(mBuffered), ImBreakError);
    mBuffered.StopLiveStream();
    EXPECT_EQ(mCamera.CountCalls(SmCall::GetLiveData), 3);
    mBuffered.StartLiveStream(nullptr);
    // Starting a running stream stops it first: one stop comes from the explicit call and the
    // second from here. The two buffered items survive both restarts.
    mBuffered.StartLiveStream(nullptr);
    EXPECT_EQ(mCamera.CountCalls(SmCall::StopLiveStream), 2);
    for (int time = 1; time <= 2; ++time) EXPECT_EQ(Read(mBuffered)->GetBeginTimeStamp(), time);
}

TEST_F(BufferedLiveSource, ReportsAnErrorOnceAndWithItsClass) {
    mCamera.Fail(SmCall::GetLiveData, {.times = 1},
                 std::make_exception_ptr(CmAuthorizationError<ImAuthorizationError::InvalidCredentials>()));
    Start();
    // The error arises on the reading thread and has to arrive here with its own class. The next
    // read finds an empty buffer and returns null instead of throwing again.
    EXPECT_THROW(TryRead(mBuffered, -1), ImAuthorizationError);
    EXPECT_EQ(TryRead(mBuffered), nullptr);

    // A stream that cannot be stopped must not keep the source from being disconnected.
    mCamera.Fail(SmCall::StopLiveStream);
    mBuffered.Disconnect();
    EXPECT_EQ(mCamera.CountCalls(SmCall::Disconnect), 1);
}

}  // namespace
