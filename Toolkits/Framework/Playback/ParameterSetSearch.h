// Completes the key frames of cameras that send their parameter sets only once, so that decoding can start at each of
// them.
//
// The parameter sets are searched for in the records before the key frame, and then at the beginning of its sequence,
// where the camera was connected. What was found, or not, is remembered.
//
// Not thread-safe. Failures: the toolkit errors of the source.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <optional>
#include <vector>

#include "MediaProcessing/GenericByteData/GenericByteData.h"

namespace NmToolkit {

class CmParameterSetSearch {
public:
    // If a recorded picture is a key frame that lacks its parameter sets, finds them, which moves the source, and makes
    // a packet that begins with them. Returns false, and leaves `packet` alone, for any other picture.
    [[nodiscard]] bool Complete(const ImMediaData& picture, ImPlaybackSourceToolkit& source,
                                NmMediaProcessing::CmGenericByteData& packet);
    // Must be called when the recording may have changed.
    void Reset() { mLast.reset(); }

private:
    using CmBytes = std::vector<std::uint8_t>;
    // The sets that apply to all key frames from `begin` to `end`. They are empty if there are none.
    struct SmResult {
        std::int64_t begin, end;
        CmBytes sets;
    };

    const CmBytes& Find(std::int64_t keyTime, ImPlaybackSourceToolkit& source);
    // Returns nothing if no record near the key frame has any.
    std::optional<SmResult> FindBackward(std::int64_t keyTime, ImPlaybackSourceToolkit& source) const;
    static std::optional<SmResult> FindAtBeginOfSequence(std::int64_t keyTime, ImPlaybackSourceToolkit& source);

    std::optional<SmResult> mLast;
};

}  // namespace NmToolkit
