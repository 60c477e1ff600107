// The interface of a decoder that returns the picture for any time of a recording.
//
// Not thread-safe. The forms without an SmPictureSearch result throw CmVideoProcessingError instead of returning
// NoMatch or DecodingFailed. Errors of the data access pass through.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/VideoCodecCommon/VideoDataAccess.h"
#include "MediaProcessing/VideoCodecCommon/VideoDecoderConfiguration.h"

namespace NmMediaProcessing {

class CmDxSurface;
class CmImage;

enum class SmPictureSearch : std::uint32_t { NoMatch = 0, Found = 1, DecodingFailed = 2 };

class ImRandomAccessVideoDecoder {
public:
    virtual ~ImRandomAccessVideoDecoder() = default;

    // The output changes only if the picture is found.
    [[nodiscard]] virtual SmPictureSearch GetSurface(const NmTimeStamp::CmTimeStamp& time, TimeMatch match,
                                                     std::shared_ptr<CmDxSurface>& output) = 0;
    virtual std::shared_ptr<CmDxSurface> GetSurface(const NmTimeStamp::CmTimeStamp& time, TimeMatch match) = 0;
    virtual void GetImage(const NmTimeStamp::CmTimeStamp& time, TimeMatch match, CmImage& output) = 0;
    virtual CmImage GetImage(const NmTimeStamp::CmTimeStamp& time, TimeMatch match) = 0;

    // An SmVideoCodec value.
    virtual std::uint32_t GetCodec() const = 0;
    virtual SmDecoderImplementation GetUsedImplementation() const = 0;

    // The data access is not owned. Both setters also reset the decoder.
    virtual void SetDataAccess(ImVideoDataAccess* dataAccess) = 0;
    virtual void SetConfiguration(const SmVideoDecoderConfiguration& configuration) = 0;
    virtual const SmVideoDecoderConfiguration& GetConfiguration() const = 0;
    virtual void Reset() = 0;
};

}  // namespace NmMediaProcessing
