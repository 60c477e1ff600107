// Keeps a group of pictures (GOP) within a number of frames, a number of bytes and a time span, and declares the error
// that describes every refusal of the stream collector.
//
// Not thread-safe. A refusal returns false and sets the last error; it does not throw.
#pragma once

#include <cstdint>

#include "MediaProcessing/GenericByteData/GenericByteDataBlock.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

struct SmVideoStreamCollectorErrorCode {
    enum : std::uint32_t { DataRefused = 1, ByteLimit = 2, TimeSpanLimit = 3, FrameLimit = 4, TimeWarp = 5 };
};
using CmVideoStreamCollectorError = NmError::CmGenericError<SmVideoStreamCollectorErrorCode, NmError::CmError>;

class CmDynamicVideoGOPLimits {
public:
    // A negative span throws CmIntegrityError with code 2.
    CmDynamicVideoGOPLimits(std::uint64_t maximumFrames, std::uint64_t maximumBytes,
                            NmTimeStamp::CmTimeSpan maximumSpan);

    std::uint64_t GetMaximumFrames() const { return mMaximumFrames; }
    std::uint64_t GetMaximumBytes() const { return mMaximumBytes; }
    NmTimeStamp::CmTimeSpan GetMaximumSpan() const { return mMaximumSpan; }

private:
    std::uint64_t mMaximumFrames;
    std::uint64_t mMaximumBytes;
    NmTimeStamp::CmTimeSpan mMaximumSpan;
};

// The most that the header of a video block can describe.
class CmVideoBlockGOPLimits : public CmDynamicVideoGOPLimits {
public:
    CmVideoBlockGOPLimits() : CmDynamicVideoGOPLimits(0xFFFF, 0xFFFFFFFF, NmTimeStamp::CmTimeSpan::FromDays(1001)) {}
};

class CmVideoGOPLimiter : public NmError::CmLastError<CmVideoStreamCollectorError> {
public:
    explicit CmVideoGOPLimiter(const CmDynamicVideoGOPLimits& limits) : mLimits(limits) {}

    // Counts one more frame of the open group, if it fits.
    [[nodiscard]] bool UpdateAndCheckLimits(std::uint64_t frameBytes, const NmTimeStamp::CmTimeStamp& frameTime);
    // Checks a complete group without counting it.
    [[nodiscard]] bool CheckBlockLimits(const CmGenericVideoByteDataBlock& block) {
        return CheckBlockLimits(block, block.GetPayloadLength());
    }
    // The same for a header that stands for a payload which is stored elsewhere.
    [[nodiscard]] bool CheckBlockLimits(const CmGenericVideoByteDataBlock& header, std::uint64_t payloadLength);
    // Also clears the last error.
    void ResetCounts();

    std::uint64_t GetFrameCount() const { return mFrameCount; }

private:
    bool Judge(bool tooManyFrames, bool tooManyBytes, bool tooLong);

    const CmDynamicVideoGOPLimits mLimits;
    std::uint64_t mFrameCount = 0;
    std::uint64_t mByteCount = 0;
    NmTimeStamp::CmTimeStamp mFirstTime;
};

}  // namespace NmMediaProcessing
