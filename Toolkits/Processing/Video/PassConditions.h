// The conditions under which "conditional_video_decoder" delivers video without decoding it.
//
// The format, size and aspect ratio are those of an item's first packet, so a group of pictures is never joined. Only
// the aspect ratio requires decoding. Not thread-safe.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <optional>
#include <string>

#include "MediaProcessing/GenericVideo/GenericVideoDecoder.h"
#include "Toolkits/Processing/Stage/StageSettings.h"

namespace NmToolkit {

class CmPassConditions {
public:
    CmPassConditions();

    void Configure(CmStageSettings& settings);

    // Returns false if the item or any of its packets has a privacy mask that must be drawn.
    bool PassesMask(const ImData& item, bool removableMasksLifted) const;
    // Tests all other conditions.
    bool PassesVideo(const ImData& item);

private:
    bool PassesSize(const NmMediaProcessing::CmGenericByteData& packet) const;
    bool PassesAspectRatio(const NmMediaProcessing::CmGenericByteData& packet);

    bool mTestsMask = true;
    // An absent value lets everything pass.
    std::optional<std::string> mFormat;
    std::optional<std::uint64_t> mWidth, mHeight;
    std::optional<double> mPixelAspectRatio;
    NmMediaProcessing::CmGenericVideoDecoder mProbeDecoder;
};

}  // namespace NmToolkit
