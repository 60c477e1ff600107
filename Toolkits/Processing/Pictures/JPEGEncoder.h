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
    CmCommit ReadSettings() override;
    CmDataPtr Process(CmDataPtr item) override;

    struct SmOptions {
        // The 0 lasts only until the first commit, which brings 75 if the setting is missing.
        // ReadSettings refuses values above 100.
        std::uint64_t quality = 0;
        bool normalizes = true;
        bool keepsPixelAspectRatio = true;
        // If true, Process hands items other than pictures on unchanged. Otherwise it refuses
        // them.
        bool passesNonBitmaps = false;
    };

    SmOptions mOptions;
    NmMediaProcessing::CmSimpleJPEGEncoderWrapper mEncoder;
    CmMediaDataFactory mFactory;
};

}  // namespace NmToolkit
