// The stage "key_frames_only_video_decoder", which decodes each key frame by itself and ignores the other pictures.
//
// In playback its position is a record of the source. Records that continue a group of pictures are passed over. Any
// other record without a key frame gives an empty picture.
#pragma once

#include <cstdint>
#include <optional>

#include "Toolkits/Framework/Playback/VideoReader.h"
#include "Toolkits/Processing/Video/VideoDecoderBase.h"

namespace NmToolkit {

class CmKeyFramesOnlyVideoDecoder : public CmVideoDecoderBase {
public:
    explicit CmKeyFramesOnlyVideoDecoder(const SmStageDefinition& definition);

private:
    struct SmPicture {
        NmMediaProcessing::CmImage image;
        SmOrigin origin;
        NmMediaProcessing::SmDecoderImplementation implementation = NmMediaProcessing::SmDecoderImplementation::None;
    };

    void ApplyDecoderConfiguration(const SmConfiguration& configuration) override {
        mDecoder.SetConfiguration(configuration);
    }
    void SetMaskDrawnLater(const CmSharedMaskGrid& mask) override {
        mDecoder.SetMaskDrawnLater(mask);
        CmVideoDecoderBase::SetMaskDrawnLater(mask);
    }
    CmPropertyNames PrepareConnect(const CmPropertyNames& requested) override;
    void PrepareUpdate() override;
    std::uint32_t Move(const SmMove& move) override;
    std::uint32_t Fetch(CmDataPtr& item) override;
    void ResetLive() override { mDecoder.Reset(); }
    std::uint32_t Pull(CmDataPtr& item, CmLiveTimeout& timeout) override;

    // Goes on to a record that begins a group of pictures.
    std::uint32_t MoveToGroup(const SmMove& move);
    std::uint32_t MoveToRecord(const SmMove& move);
    std::uint32_t MoveToNearest(std::int64_t time);
    // Returns the time of the next or previous record that can be a position.
    std::optional<std::int64_t> FindNeighbour(std::int64_t time, MoveToMode mode);
    // Returns nothing if the decoder threw an error.
    std::optional<SmPicture> Decode(const CmRecordPtr& item, NmMediaProcessing::CmGenericByteData& firstPacket);
    std::optional<SmPicture> DecodeRecord(const CmRecordPtr& record);

    NmMediaProcessing::CmGenericVideoDecoder mDecoder;
    std::optional<CmVideoReader> mReader;  // Exists if the source supports playback.
    std::int64_t mTime = 0;                // Of the current record.
};

}  // namespace NmToolkit
