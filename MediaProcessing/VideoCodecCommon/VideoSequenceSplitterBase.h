// The part of a sequence splitter that does not depend on the codec: it checks the arguments, remembers where the
// next unit starts, and resets the splitter after the last unit and after every failure.
//
// Threads and failures: see ImVideoSequenceSplitter.
#pragma once

#include <cstdint>
#include <span>

#include "MediaProcessing/VideoCodecCommon/VideoSequenceSplitter.h"

namespace NmMediaProcessing {

class CmVideoSequenceSplitterBase : public ImVideoSequenceSplitter {
public:
    bool Split(const std::uint8_t* data, std::uint64_t size, SmSequenceSplitResult& result) final;
    void Reset() final;

private:
    // Describes the unit that begins at `start`, which is 0 for the first unit of a buffer. `result` is cleared.
    virtual bool SplitAt(std::span<const std::uint8_t> bytes, std::uint64_t start, SmSequenceSplitResult& result) = 0;
    virtual void ResetSequence() = 0;

    std::span<const std::uint8_t> mPending;  // Empty unless the last result announced more data.
    std::uint64_t mNextStart = 0;
};

}  // namespace NmMediaProcessing
