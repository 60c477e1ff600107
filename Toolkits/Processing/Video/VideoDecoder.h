// The stage "video_decoder", which turns coded video into pictures.
//
// Live, it feeds each packet to a decoder. In playback, a move decodes the picture at the new position, and GetData
// masks and delivers it as often as it is asked.
//
// The playback decoder and the search for neighbours share one cache, and the decoder reads ahead. Neither of them
// relies on the cache's position; every request names its time.
#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <optional>
#include <vector>

#include "MediaProcessing/GenericVideo/RandomAccessVideoDecoder.h"
#include "Toolkits/Framework/Playback/VideoReader.h"
#include "Toolkits/Processing/Video/VideoDecoderBase.h"

namespace NmToolkit {

class CmVideoDecoder : public CmVideoDecoderBase {
public:
    explicit CmVideoDecoder(const SmStageDefinition& definition);

protected:
    enum class SmLiveRoute { Decode, Pass, Drop };
    // Includes both ends.
    struct SmTimeRange {
        std::int64_t begin = std::numeric_limits<std::int64_t>::min();
        std::int64_t end = std::numeric_limits<std::int64_t>::max();
    };

    CmPropertyNames PrepareConnect(const CmPropertyNames& requested) override;
    CmCommit ReadSettings() override;
    std::uint32_t Move(const SmMove& move) final;
    std::uint32_t Fetch(CmDataPtr& item) override;
    void ResetLive() override;

    // Decides what happens to a live item. One that has to wait for the decoder to drain is asked about again.
    virtual SmLiveRoute ChooseRoute(const ImData& /*item*/) { return SmLiveRoute::Decode; }
    // Exists if the source supports playback.
    CmVideoReader& Reader() { return *mReader; }
    // Everything that is known by its time may be from another recording of the same time.
    virtual void LeaveRecording();
    // Every move ends here. Returns false, and keeps the position, if there is nowhere to go.
    virtual bool Seek(std::int64_t time, MoveToMode mode) { return ShowImageAt(time, mode, {}); }
    virtual std::optional<std::int64_t> GetPosition() const { return mPictureTime; }

    // Makes the picture that the mode selects the current one, if it lies in the range. Modes that have a direction
    // continue past pictures that cannot be decoded.
    bool ShowImageAt(std::int64_t time, MoveToMode mode, const SmTimeRange& range);
    // Tells an export that it will lack the packet at that time.
    void NoteUndecodable(std::int64_t time);
    // Gives up on the data at that time. Returns true if the move may continue with the data after it. Throws
    // ImBreakError if a break is pending, because the search could go through a whole recording.
    [[nodiscard]] bool Skip(std::int64_t time, MoveToMode mode);

private:
    void ApplyDecoderConfiguration(const SmConfiguration& configuration) override;
    void PrepareUpdate() override;
    void ReplaceHeldMasks(const ImProperty& mask) override;
    void SetMaskDrawnLater(const CmSharedMaskGrid& mask) override {
        mPlaybackDecoder.SetMaskDrawnLater(mask);
        mLiveDecoder.SetMaskDrawnLater(mask);
        CmVideoDecoderBase::SetMaskDrawnLater(mask);  // The source may have decoded the video before.
    }
    void StartLive(const std::shared_ptr<ImLiveStreamSelection>& selection) override;
    void StopLive() override;
    std::uint32_t Pull(CmDataPtr& item, CmLiveTimeout& timeout) override;

    // Shows the last picture up to the time that can be decoded.
    bool SeekLast(std::int64_t end);
    bool MoveByRecord(const SmMove& move, std::int64_t position);
    // Shows the next or the previous picture.
    bool Step(const SmMove& step, std::int64_t position);
    // Continues where the source leaves a recording in which nothing more can be decoded. `neighbour` receives the
    // record at which the last recording was entered.
    bool SeekInNeighbours(bool isForward, CmRecordPtr& neighbour);
    std::optional<std::int64_t> FindPictureTime(std::int64_t time, MoveToMode mode);
    bool DecodePicture(std::int64_t time);

    // These are steps for Repeat.
    std::optional<std::uint32_t> RouteItem(CmDataPtr& item);
    std::optional<std::uint32_t> FeedPacket(CmDataPtr& item);
    std::optional<std::uint32_t> Drain(CmDataPtr& item);
    std::optional<std::uint32_t> DeliverPicture(CmDataPtr& item, NmMediaProcessing::CmImage& image);
    void SetPendingItem(CmDataPtr item);
    void FinishPacket();

    std::int64_t mSearchEnd = std::numeric_limits<std::int64_t>::max();  // Forward moves skip nothing from here on.
    std::optional<CmVideoReader> mReader;                                // Exists if the source supports playback.
    NmMediaProcessing::CmRandomAccessVideoDecoder mPlaybackDecoder;
    std::optional<std::int64_t> mPictureTime;
    NmMediaProcessing::CmImage mPicture;  // As it was decoded. If it is empty, GetData decodes it again.
    SmOrigin mPictureOrigin;

    NmMediaProcessing::CmGenericVideoDecoder mLiveDecoder;
    std::shared_ptr<const ImData> mPendingItem;  // The item that is being fed.
    std::vector<const ImData*> mPendingPackets;  // All of it.
    std::size_t mNextPacket = 0;
    NmMediaProcessing::CmSharedNotes mNotes;  // The notes of the next packet, once a part of it has been fed.
    bool mHasFed = false;                     // The live decoder may hold pictures.
    CmDataPtr mWaitingItem;                   // An item that passes coded once those pictures are out.
};

}  // namespace NmToolkit
