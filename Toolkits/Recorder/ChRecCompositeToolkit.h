// The channel recorder: it reads a live source and writes everything, or the stretches around motion, to a sink. See
// doc/toolkits/recorder.md.
//
// The recording thread runs from construction to destruction, and only it uses the source, the sink and the buffer.
// After any exception it reports the cause, writes what is due, disconnects, pauses and connects again.
//
// Threads: the host can only delete the recorder. Failures: only the constructor throws.
#pragma once

#include <Ostrakit/WorkToolkits.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/Thread.h"
#include "Toolkits/Framework/Log/LogEventWriter.h"
#include "Toolkits/Recorder/BufferedLiveSourceToolkit.h"
#include "Toolkits/Recorder/FaultReporter.h"
#include "Toolkits/Recorder/RecordingBuffer.h"

namespace NmToolkit {

class CmRecorderStatistics;

class CmChRecCompositeToolkit : public ImCompositeToolkit, private NmThread::CmThread {
public:
    // Takes the "config" element. If it is null, the recorder is idle. Throws ImConfigurationError, or what creating a
    // nested toolkit throws.
    explicit CmChRecCompositeToolkit(const boost::shared_ptr<NmXerces::CmXmlNodeWrapper>& configuration);
    ~CmChRecCompositeToolkit() override;

    void Break() override {}
    ImToolkit* GetInnerToolkit() override { return this; }

private:
    // What the log has been told during one connection.
    struct SmLoggedState {
        bool isConnected = false;
        bool hasMotion = false;
        int itemsWithoutProperty = 0;  // Rises with each media item. One with Has_Motion makes it negative.
    };

    void ReadConfiguration(const boost::shared_ptr<NmXerces::CmXmlNodeWrapper>& configuration);
    ImLiveSourceToolkit& GetReadSource() const { return mBufferedSource ? *mBufferedSource : *mSource; }

    bool ThreadFunction(void*) override;
    // Returns whether the live stream has started.
    bool Connect();
    // Also writes the entries that have been waiting for the sink.
    void ConnectSink();
    void RecordUntilDisconnected();
    void Receive(CmRecorderStatistics& statistics, SmLoggedState& logged);
    void HandleItem(std::unique_ptr<ImData> item, CmRecorderStatistics& statistics, SmLoggedState& logged);
    void LogChanges(const SmItemReceipt& receipt, SmLoggedState& logged);
    void CheckMotionProperty(const SmItemReceipt& receipt, SmLoggedState& logged);
    void WriteBufferedData();
    void ReportSourceFault() noexcept;
    void WaitBeforeRetry();

    CmLogEventWriter mLog{"chrec"};
    CmFaultReporter mFaults{mLog};
    std::shared_ptr<ImSinkToolkit> mSink;
    std::shared_ptr<ImLiveSourceToolkit> mSource;
    std::unique_ptr<CmBufferedLiveSourceToolkit> mBufferedSource;  // Null without "threaded_queue".
    SmRecordingRules mRules;
    std::int64_t mStatisticsInterval = 0;

    std::optional<CmRecordingBuffer> mBuffer;  // Empty if the recorder is idle.
    bool mSinkNeedsConnection = true;
    std::int64_t mPatience;  // With a silent source, in milliseconds.
    NmThread::CmDeadline mLastItem = NmThread::CmDeadline::Never();
    NmThread::CmDeadline mEarliestRetry;
    NmThread::CmCondition mStop{/*initiallySet=*/false, /*autoReset=*/false};
};

ImToolkit* CreateChRecCompositeToolkit(const std::string& description);

}  // namespace NmToolkit
