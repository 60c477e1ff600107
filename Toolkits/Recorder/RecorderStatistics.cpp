/*
 * Turns the receipts of a recorder into counters for one period and into log entries about gaps in
 * the sequence numbers of the video. Count passes the numbers of pictures that are not repeated to
 * CheckSequence, which logs a change between in and out of sequence, not each gap.
 * ReportStatistics writes the counters and clears them, while the sequence state carries over into
 * the next period.
 */
#include "Toolkits/Recorder/RecorderStatistics.h"

#include <string>
#include <utility>

namespace NmToolkit {

void WriteRecorderEvent(CmLogEventWriter& log, const char* id, const char* text,
                        const CmLogEventWriter::Fields& variables) noexcept {
    try {
        log.WriteLogEvent(id, text, "ToolkitMessage", variables);
    } catch (...) {
    }
}

void CmRecorderStatistics::Count(const SmItemReceipt& receipt) {
    using SmKind = SmItemReceipt::SmKind;
    ++mCounters.total;
    if (receipt.isRejected) ++mCounters.rejected;
    if (receipt.isRepeated) ++mCounters.repeated;
    switch (receipt.kind) {
        case SmKind::Video:
            ++mCounters.video;
            mCounters.videoBytes += receipt.packetLength;
            // A repeated picture has an old number: 90 after 100 would count as 65525 lost
            // packets.
            if (!receipt.isRepeated) CheckSequence(receipt.sequenceNumber);
            break;
        case SmKind::Audio:
            ++mCounters.audio;
            mCounters.audioBytes += receipt.packetLength;
            break;
        case SmKind::Event:
            ++mCounters.event;
            break;
        case SmKind::OutOfBand:
            ++mCounters.outOfBand;
            break;
        case SmKind::Unusable:
            break;
    }
}

void CmRecorderStatistics::CheckSequence(std::uint16_t number) {
    const std::optional<std::uint16_t> previous = std::exchange(mPreviousNumber, number);
    if (!previous) return;
    // The cast wraps modulo 65536: 0 after 65535 gives 0, 5 after 1 gives 3, and a second 5 gives
    // 65535.
    const auto missing = static_cast<std::uint16_t>(number - 1 - *previous);
    // Two zeros in a row are taken for a stream without numbers. Otherwise, each further picture
    // of it would add 65535 to the losses.
    if (*previous == 0 && number == 0) {
        if (!std::exchange(mHasReportedNoNumbers, true))
            WriteRecorderEvent(mLog, "NoSequenceNo",
                               "Stream seems to have no packet sequence numbers (media overflow cannot be detected)");
    } else if (missing == 0) {
        if (std::exchange(mIsOutOfSequence, false))
            WriteRecorderEvent(mLog, "InSequence", "Stream back in sequence (no media overflow)");
    } else {
        mCounters.lost += missing;
        if (!std::exchange(mIsOutOfSequence, true))
            WriteRecorderEvent(mLog, "OutOfSequence", "Stream out of sequence detected (probably media overflow)");
    }
}

void CmRecorderStatistics::ReportStatistics() {
    using std::to_string;
    const NmThread::CmDeadline now = Now();
    // The reported interval is the measured length of the period, which is shorter than mInterval
    // if the report is written early. Without an interval, the counters are still cleared.
    if (mInterval > 0)
        WriteRecorderEvent(mLog, "ChannelRecorderReport", "Channel recorder report",
                           {{"interval", to_string(GetPeriodLength(now))},
                            {"video", to_string(mCounters.video)},
                            {"video_bytes", to_string(mCounters.videoBytes)},
                            {"audio", to_string(mCounters.audio)},
                            {"audio_bytes", to_string(mCounters.audioBytes)},
                            {"event", to_string(mCounters.event)},
                            {"out_of_band", to_string(mCounters.outOfBand)},
                            {"rejected", to_string(mCounters.rejected)},
                            {"repeated", to_string(mCounters.repeated)},
                            {"total", to_string(mCounters.total)},
                            {"lost", to_string(mCounters.lost)}});
    mPeriodBegin = now;
    mCounters = {};
}

}  // namespace NmToolkit
