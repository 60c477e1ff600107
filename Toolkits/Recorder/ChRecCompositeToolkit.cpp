#include "Toolkits/Recorder/ChRecCompositeToolkit.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <memory>
#include <set>
#include <string>
#include <utility>

#include "Primitives/Error/Attempt.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Break/RepeatedBreak.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Factory/NestedToolkit.h"
#include "Toolkits/Framework/Live/DamagedItems.h"
#include "Toolkits/Recorder/RecorderStatistics.h"

namespace NmToolkit {
namespace {

using CmNode = boost::shared_ptr<NmXerces::CmXmlNodeWrapper>;
using CmInvalidConfiguration = CmConfigurationError<ImConfigurationError::Invalid>;
using NmError::Attempt;  // No exception of a source or a sink may end the recording thread.
using NmThread::CmDeadline;

constexpr std::int64_t NoLimit = -1;
// By then, a fork takes a silent connection for dead. Otherwise the next one would be the same.
constexpr std::int64_t ShortestPatience = 70'000, LongestPatience = 300'000;
constexpr char SourceFault[] = "SourceFault";
// Some sources mark only their key frames, or only the video beside sound.
constexpr int ItemsBeforeComplaint = 25, ItemsBetweenProperties = 1000;
constexpr auto RetryPause = NmTimeStamp::CmTimeSpan::FromSeconds(5);

SmRecordingRules ReadRules(const CmNode& element) {
    SmRecordingRules rules;
    if (!element) return rules;
    element->GetAttributeValue("pre_buffer", rules.preBuffer);
    element->GetAttributeValue("post_buffer", rules.postBuffer);
    const bool always = element->SelectSingleNode("on_always") != nullptr;
    const bool onMotion = element->SelectSingleNode("on_has_motion") != nullptr;
    if (always == onMotion)
        throw CmInvalidConfiguration(
            "Exactly one of <on_always/> or <on_has_motion/> MUST be specified inside a <conditional_recording> tag");
    rules.mode = always ? SmRecordingMode::Always : SmRecordingMode::OnMotion;
    return rules;
}

}  // namespace

ImToolkit* CreateChRecCompositeToolkit(const std::string& description) {
    boost::shared_ptr<NmXerces::CmXmlDocumentWrapper> document;
    try {
        document = LoadDescription(description);
    } catch (const NmXerces::CmXmlError&) {
        throw CmInvalidConfiguration();
    }
    auto recorder = std::make_unique<CmChRecCompositeToolkit>(document->SelectSingleNode("/toolkit/config"));
    ReportUnreadSettings(*document);
    return recorder.release();
}

CmChRecCompositeToolkit::CmChRecCompositeToolkit(const CmNode& configuration)
    : mPatience(ShortestPatience), mEarliestRetry(CmDeadline::After(RetryPause)) {
    if (!configuration) return;
    std::unique_ptr<ImToolkitError> cause;
    try {
        ReadConfiguration(configuration);
    } catch (const NmError::CmError& error) {
        // Only the queue comes after the source and the sink, and it is optional.
        cause = std::make_unique<CmInvalidConfiguration>(error.GetDescription());
    }
    if (!cause && (!mSource || !mSink))
        cause = std::make_unique<CmInvalidConfiguration>(mSource ? "The toolkit in <sink> is not a sink."
                                                                 : "The toolkit in <source> is not a live source.");
    if (!mSource || !mSink)
        throw CmInvalidConfiguration("Error reading configuration for <source> and/or <sink> toolkit.",
                                     std::move(cause));
    if (cause) ReportMistake("Channel recorder: " + cause->GetDescription());
    mBuffer.emplace(mRules);
    Run(nullptr);
}

void CmChRecCompositeToolkit::ReadConfiguration(const CmNode& configuration) {
    mLog.ReadLogSinks(configuration);
    if (const CmNode logging = configuration->SelectSingleNode("statistical_logging"))
        logging->GetAttributeValue("interval", mStatisticsInterval);
    const auto source = CreateNestedToolkit(configuration->SelectSingleNode("source/toolkit"));
    const auto sink = CreateNestedToolkit(configuration->SelectSingleNode("sink/toolkit"));
    mRules = ReadRules(configuration->SelectSingleNode("conditional_recording"));
    mSource = std::dynamic_pointer_cast<ImLiveSourceToolkit>(source);
    mSink = std::dynamic_pointer_cast<ImSinkToolkit>(sink);

    std::uint64_t queueSize = 0;
    if (const CmNode queue = configuration->SelectSingleNode("threaded_queue"))
        queue->GetAttributeValue("max_size", queueSize);
    if (queueSize != 0 && mSource) mBufferedSource = std::make_unique<CmBufferedLiveSourceToolkit>(queueSize, *mSource);
}

CmChRecCompositeToolkit::~CmChRecCompositeToolkit() {
    mStop.Set();
    BreakUntil(
        [&] {
            Attempt([&] { GetReadSource().Break(); });
            Attempt([&] { mSink->Break(); });
        },
        [&] { return !IsRunning(/*startedOnly=*/false); });
    Join();
}

bool CmChRecCompositeToolkit::ThreadFunction(void*) {
    SetThreadName("recorder");
    while (!mStop.IsSet())
        if (!Connect() || !Attempt([&] { RecordUntilDisconnected(); })) WaitBeforeRetry();
    // After a write fault, this is the last chance to deliver the other entries.
    if (mSinkNeedsConnection && mBuffer->HasEntries() && Attempt([&] { ConnectSink(); }))
        Attempt([&] { mSink->Disconnect(); });
    return true;
}

void CmChRecCompositeToolkit::ConnectSink() {
    try {
        mSink->Connect(NoLimit);
    } catch (...) {
        if (!mStop.IsSet()) mFaults.ReportException("SinkFault", "The sink cannot be connected");
        throw;
    }
    mFaults.Clear("SinkFault");
    mSinkNeedsConnection = false;
    WriteBufferedData();  // Entries that remain after a write fault need not wait for the source.
}

bool CmChRecCompositeToolkit::Connect() {
    ImLiveSourceToolkit& source = GetReadSource();
    const auto connectSource = [&] {
        std::set<std::string> requested, provided;
        if (mRules.mode == SmRecordingMode::OnMotion) requested.insert(PropertyKeys::HasMotion);
        source.Connect(requested, provided, static_cast<std::uint64_t>(NoLimit));
    };
    if (mSinkNeedsConnection && !Attempt([&] { ConnectSink(); })) return false;
    if (mStop.IsSet() || !Attempt(connectSource, [&] { ReportSourceFault(); })) return false;
    if (!mStop.IsSet() && Attempt([&] { source.StartLiveStream(nullptr); }, [&] { ReportSourceFault(); })) return true;
    Attempt([&] { source.Disconnect(); });
    return false;
}

void CmChRecCompositeToolkit::RecordUntilDisconnected() {
    CmRecorderStatistics statistics(mLog, mStatisticsInterval);
    SmLoggedState logged;
    const bool hasFailed = !Attempt([&] { Receive(statistics, logged); },
                                    [&] {
                                        if (!mSinkNeedsConnection) ReportSourceFault();
                                    });

    // The queue reports an error or a break before its items, and there may never be another connection.
    Attempt([&] {
        while (auto item = mBufferedSource ? mBufferedSource->TakeLeftover() : nullptr) {
            HandleItem(std::move(item), statistics, logged);
            if (!mSinkNeedsConnection) Attempt([&] { WriteBufferedData(); });
        }
    });
    // The open group must not wait for a key frame that may never come.
    Attempt([&] {
        mBuffer->Interrupt();
        if (!mSinkNeedsConnection) WriteBufferedData();
    });
    Attempt([&] { GetReadSource().Disconnect(); });
    if (hasFailed) WaitBeforeRetry();
    if (mStop.IsSet() && !mSinkNeedsConnection) Attempt([&] { mSink->Disconnect(); });

    statistics.ReportStatistics();
    if (logged.isConnected) WriteRecorderEvent(mLog, "Disconnected", "Disconnected");
}

void CmChRecCompositeToolkit::Receive(CmRecorderStatistics& statistics, SmLoggedState& logged) {
    while (!mStop.IsSet()) {
        ImData* data = nullptr;
        // Some cameras stop sending on an open connection, and only a new one has pictures.
        if (AwaitLiveData(GetReadSource(), data, mPatience) != StatusSuccess || data == nullptr)
            throw CmStreamError<ImStreamError::Read>("The source has delivered nothing for " +
                                                     std::to_string(mPatience / 1000) + " seconds");
        // Others rightly send one picture a minute.
        const CmDeadline now = CmDeadline::After({});
        mPatience =
            std::clamp(2 * (now - std::exchange(mLastItem, now)).GetMilliseconds(), ShortestPatience, LongestPatience);
        HandleItem(std::unique_ptr<ImData>(data), statistics, logged);
        WriteBufferedData();
        if (!mStop.IsSet() && statistics.IsReportDue()) statistics.ReportStatistics();
    }
}

void CmChRecCompositeToolkit::HandleItem(std::unique_ptr<ImData> item, CmRecorderStatistics& statistics,
                                         SmLoggedState& logged) {
    const SmItemReceipt receipt = mBuffer->HandleData(std::move(item));
    LogChanges(receipt, logged);
    statistics.Count(receipt);
}

void CmChRecCompositeToolkit::LogChanges(const SmItemReceipt& receipt, SmLoggedState& logged) {
    if (!std::exchange(logged.isConnected, true)) {
        mFaults.Clear(SourceFault);
        WriteRecorderEvent(mLog, "Connected", "Connected");
    }
    if (!receipt.problem.empty())
        mFaults.Report("Rejected", "What the source delivers cannot be recorded", receipt.problem);
    CheckMotionProperty(receipt, logged);
    if (mRules.mode != SmRecordingMode::OnMotion || logged.hasMotion == receipt.hasMotion) return;
    logged.hasMotion = receipt.hasMotion;
    if (receipt.hasMotion)
        WriteRecorderEvent(mLog, "MotionStarted", "Motion started");
    else
        WriteRecorderEvent(mLog, "MotionEnded", "Motion ended");
}

// A fork or a pipe may grant a property that no item has, so the items decide.
void CmChRecCompositeToolkit::CheckMotionProperty(const SmItemReceipt& receipt, SmLoggedState& logged) {
    const bool isMedia = receipt.kind == SmItemReceipt::SmKind::Video || receipt.kind == SmItemReceipt::SmKind::Audio;
    if (mRules.mode != SmRecordingMode::OnMotion || !isMedia) return;
    int& count = logged.itemsWithoutProperty;
    if (receipt.isMotionKnown) {
        if (std::exchange(count, -ItemsBetweenProperties) != -ItemsBetweenProperties) mFaults.Clear("NoMotionProperty");
    } else if (count < ItemsBeforeComplaint && ++count == ItemsBeforeComplaint) {
        mFaults.Report("NoMotionProperty", "Nothing is recorded",
                       "The source does not deliver the property Has_Motion, which <on_has_motion> needs. For video, "
                       "the stage <stream_motion_detection> adds it if it can decode the video. Record sound with "
                       "<on_always>");
    }
}

// After a failure the sink is disconnected, and the next cycle connects it again.
void CmChRecCompositeToolkit::WriteBufferedData() {
    try {
        mBuffer->WriteBufferedData([this](const ImData& entry) { mSink->PutData(&entry); });
    } catch (...) {
        mSinkNeedsConnection = true;
        mFaults.Clear("WriteFault");  // Each of them loses an entry.
        mFaults.ReportException("WriteFault", "Failed to write data");
        Attempt([&] { mSink->Disconnect(); });
        throw;
    }
}

// Call this in an exception handler.
void CmChRecCompositeToolkit::ReportSourceFault() noexcept {
    if (!mStop.IsSet()) mFaults.ReportException(SourceFault, "The source has failed");
}

void CmChRecCompositeToolkit::WaitBeforeRetry() {
    mStop.WaitUntil(mEarliestRetry);
    mEarliestRetry = CmDeadline::After(RetryPause);
}

}  // namespace NmToolkit
