// The conditions under which "conditional_video_decoder" delivers video without decoding it.
//
// The format, size, aspect ratio and orientation are those of an item's first packet, so a group of pictures is never
// joined. Only the aspect ratio requires decoding. Not thread-safe.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <optional>
#include <string>

#include "MediaProcessing/GenericVideo/GenericVideoDecoder.h"
#include "MediaProcessing/StreamAnalyzer/StreamAnalyzer.h"
#include "Toolkits/Processing/Stage/StageSettings.h"

namespace NmToolkit {

// What the stage's settings ask for. An absent value lets everything pass.
struct SmPassConditions {
    SmPassConditions() = default;
    explicit SmPassConditions(CmStageSettings& settings);

    bool testsMask = true;
    std::optional<std::string> format;
    std::optional<std::uint64_t> width, height;
    std::optional<double> pixelAspectRatio;
    bool mustBeStoredAsShown = false;
};

class CmPassConditions {
public:
    CmPassConditions();

    void Set(const SmPassConditions& wanted) { mWanted = wanted; }

    // Returns false if the item or any of its packets has a privacy mask that must be drawn.
    bool PassesMask(const ImData& item, bool removableMasksLifted) const;
    // These test all other conditions.
    bool PassesVideo(const ImData& item);
    bool PassesVideo(const NmMediaProcessing::CmGenericByteData& firstPacket);

private:
    bool PassesSize(const NmMediaProcessing::CmGenericByteData& packet);
    bool PassesAspectRatio(const NmMediaProcessing::CmGenericByteData& packet);

    SmPassConditions mWanted;
    // Some cameras send their parameter sets only once, so later key frames have the size of those before them.
    NmMediaProcessing::CmStreamAnalyzer<NmMediaProcessing::SmVideoSizeKeyFrameAnalysisTraits> mSizeAnalyzer;
    NmMediaProcessing::CmGenericVideoDecoder mProbeDecoder;
};

}  // namespace NmToolkit
