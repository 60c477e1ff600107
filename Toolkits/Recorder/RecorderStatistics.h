// Counts what a recorder receives, watches the sequence numbers of its video, and writes both to the log. The events
// are listed in doc/log-entries.md.
//
// Periods follow the monotonic clock. Not thread-safe.
#pragma once

#include <cstdint>
#include <optional>

#include "Primitives/Thread/Deadline.h"
#include "Toolkits/Framework/Log/LogEventWriter.h"
#include "Toolkits/Recorder/RecordingBuffer.h"

namespace NmToolkit {

// Writes one of the recorder's events. It never throws, because a log that fails must not stop a recording.
void WriteRecorderEvent(CmLogEventWriter& log, const char* id, const char* text,
                        const CmLogEventWriter::Fields& variables = {}) noexcept;

class CmRecorderStatistics {
public:
    // The interval is in milliseconds; 0 or less means no reports. The log must outlive this object.
    CmRecorderStatistics(CmLogEventWriter& log, std::int64_t interval) : mLog(log), mInterval(interval) {}

    void Count(const SmItemReceipt& receipt);
    bool IsReportDue() const { return mInterval > 0 && GetPeriodLength(Now()) >= mInterval; }
    // Writes the report if there is an interval, and begins a new period.
    void ReportStatistics();

private:
    struct SmCounters {
        std::uint64_t videoBytes = 0, audioBytes = 0;
        std::uint32_t video = 0, audio = 0, event = 0, outOfBand = 0, rejected = 0, repeated = 0, total = 0, lost = 0;
    };

    static NmThread::CmDeadline Now() { return NmThread::CmDeadline::ExactlyAfter({}); }
    std::int64_t GetPeriodLength(const NmThread::CmDeadline& end) const {
        return (end - mPeriodBegin).GetMilliseconds();
    }
    void CheckSequence(std::uint16_t number);

    CmLogEventWriter& mLog;
    const std::int64_t mInterval;
    NmThread::CmDeadline mPeriodBegin = Now();
    SmCounters mCounters;

    std::optional<std::uint16_t> mPreviousNumber;
    bool mIsOutOfSequence = false;
    bool mHasReportedNoNumbers = false;
};

}  // namespace NmToolkit
