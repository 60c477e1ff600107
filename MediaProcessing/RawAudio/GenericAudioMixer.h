// Mixes blocks of equal format and size into their weighted average, truncated toward zero. Because it averages, the
// result never clips, and each of two inputs is half as loud as it was.
//
// The samples must have 8 or 16 bits. The output is replaced, and must not be one of the inputs.
// The mixer has no state. Failures: CmIntegrityError (InvalidState), before the output is touched.
#pragma once

#include <vector>

#include "MediaProcessing/RawAudio/RawAudioData.h"
#include "Primitives/CountedPtr/CountedPtr.h"

namespace NmMediaProcessing {

using CmSharedRawAudio = NmCountedPtr::CmCountedPtr<CmRawAudioData>;

class CmGenericAudioMixer {
public:
    virtual ~CmGenericAudioMixer() = default;

    // Takes one weight from 0 to 1 for each input. If all weights are 0, all output samples are 0.
    void Mix(const std::vector<CmSharedRawAudio>& inputs, const std::vector<double>& weights,
             CmRawAudioData& output) const;
    // Gives all inputs the same weight.
    void Mix(const std::vector<CmSharedRawAudio>& inputs, CmRawAudioData& output) const;
    // Creates the output block if the pointer is null.
    void Mix(const std::vector<CmSharedRawAudio>& inputs, CmSharedRawAudio& output) const;
};

}  // namespace NmMediaProcessing
