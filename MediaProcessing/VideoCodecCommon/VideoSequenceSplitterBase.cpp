/*
 * Walks through a buffer one unit per call and leaves the codec's part to SplitAt. When a result
 * announces more data, the buffer's address and size and the next start are kept for the following
 * call. Other outcomes, exceptions included, clear that state.
 */
#include "MediaProcessing/VideoCodecCommon/VideoSequenceSplitterBase.h"

#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

bool CmVideoSequenceSplitterBase::Split(const std::uint8_t* data, std::uint64_t size, SmSequenceSplitResult& result) {
    result = {};
    bool found = false;
    try {
        if (data == nullptr || size == 0)
            NM_THROW(NmError::CmIntegrityError, "Invalid source data for splitting (NULL and/or zero-length)",
                     NmError::CmIntegrityErrorCode::OutOfRange);
        if (!mPending.empty() && (data != mPending.data() || size != mPending.size()))
            NM_THROW(NmError::CmIntegrityError, "Invalid source data parameters for re-use by sequence splitter",
                     NmError::CmIntegrityErrorCode::InvalidInput);
        found = SplitAt({data, size}, mNextStart, result);
    } catch (...) {
        Reset();
        throw;
    }
    // A failed SplitAt may have set moreData already; clearing it here keeps the buffer from
    // staying pending.
    if (!found) result = {};
    if (result.moreData) {
        mPending = {data, size};
        mNextStart = result.offset + result.length;
    } else {
        Reset();
    }
    return found;
}

void CmVideoSequenceSplitterBase::Reset() {
    mPending = {};
    mNextStart = 0;
    ResetSequence();
}

}  // namespace NmMediaProcessing
