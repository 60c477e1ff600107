// The software decoder for MxPEG. It delivers nothing until the first key frame, and holds no pictures back.
//
// Not thread-safe. Failures: as ImVideoDecoder and CmMxPEGImageBackEnd.
#pragma once

#include "MediaProcessing/SoftwareCodec/MxPEGImageBackEnd.h"
#include "MediaProcessing/SoftwareCodec/SoftwareVideoDecoder.h"
#include "MediaProcessing/VideoDecoderBase/ChunkProgress.h"

namespace NmMediaProcessing {

class CmVideoDecoderMxPEG final : public CmSoftwareVideoDecoder {
public:
    void Reset() override;
    void SetConfiguration(const SmVideoDecoderConfiguration& configuration) override;

private:
    bool DecodeImage(const std::uint8_t* data, std::uint64_t size, const SmFrameInfo& input, CmImage& image,
                     SmVideoDecodingResult& status) override;

    NmPlatform::CmMxPEGKit mKit;
    CmMxPEGImageBackEnd mBackEnd;
    CmChunkProgress mProgress;
    // Tiles never move, so after a loss there is nothing to erase unless the mask has changed since the key frame.
    std::shared_ptr<const NmPlatform::SmHiddenCells> mHidden;
    bool mFollowsLoss = false;
};

}  // namespace NmMediaProcessing
