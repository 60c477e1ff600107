// The stage "synthetic_live", which plays a recording as a live stream. Its source stays in playback mode.
//
// The pace follows the monotonic clock, and the times that it writes into items follow the time of day at which each
// round began. The source moves on only when the next item is needed, so an error or a break loses nothing.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>

#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

namespace NmToolkit {

class CmSyntheticLive : public CmZKRSourceToolkit {
public:
    using CmZKRSourceToolkit::CmZKRSourceToolkit;

    void Connect(const CmPropertyNames& requested, CmPropertyNames& provided, std::uint64_t timeout) override;
    void UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection>) override {}

private:
    // What the source must do before the next record can be read.
    enum class SmState { Restart, Read, Advance, AtEnd };
    // Ties the first item of a round to the two clocks.
    struct SmRound {
        std::int64_t firstTime;
        std::int64_t lastTime;  // Of the last item that was delivered.
        std::int64_t wallTime;
        NmThread::CmDeadline due;
    };

    CmCommit ReadSettings() override;
    void PrepareUpdate() override;
    void ChooseProperties(const CmPropertyNames& kept) override;
    void StartLive(const std::shared_ptr<ImLiveStreamSelection>&) override {}
    void StopLive() override {}
    void ResetLive() override;
    std::uint32_t Pull(CmDataPtr& item, CmLiveTimeout& timeout) override;

    // Makes sure that the first of mItems is the next one to deliver.
    void FindNextItem();
    void MoveSource();
    void ReadRecord();
    CmDataPtr Stamp(CmDataPtr item, const NmThread::CmDeadline& due);
    CmDataPtr StampPacket(const ImData& item, const NmThread::CmDeadline& due, const NmTimeStamp::CmTimeStamp& time,
                          CmPropertySet properties);

    struct SmOptions {
        std::int64_t startTime = 0, endTime = 0;
        bool repeats = true;
        bool realTime = true;
        std::uint64_t exceptionInterval = 0;
    };

    SmOptions mOptions;
    CmPropertyNames mKeptProperties;

    SmState mState = SmState::Restart;
    std::deque<CmDataPtr> mItems;  // What is left of the current record.
    std::size_t mTakenFromRecord = 0;
    std::optional<SmRound> mRound;
    NmTimeStamp::CmTimeStamp mKeyFrameTime;
    std::optional<NmThread::CmDeadline> mAudioEnd;
    std::uint64_t mDeliveredCount = 0;
};

}  // namespace NmToolkit
