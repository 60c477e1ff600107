// The stage "jpeg_encoder". A picture that cannot be encoded gives no item.
#pragma once

#include <cstdint>

#include "MediaProcessing/JPEGEncoder/SimpleJPEGEncoderWrapper.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

namespace NmToolkit {

class CmJPEGEncoder : public CmZKRSourceToolkit {
public:
    using CmZKRSourceToolkit::CmZKRSourceToolkit;

private:
    void Configure() override;
    CmDataPtr Process(CmDataPtr item) override;

    std::uint64_t mQuality = 0;
    bool mNormalizes = true;
    bool mKeepsPixelAspectRatio = true;
    bool mPassesNonBitmaps = false;
    NmMediaProcessing::CmSimpleJPEGEncoderWrapper mEncoder;
    CmMediaDataFactory mFactory;
};

}  // namespace NmToolkit
