/*
 * Locates the first NAL unit of a buffer with the shared Annex B scan and reports its range.
 */
#include "MediaProcessing/VideoCodecH264/VideoUnitStreamSplitterH264.h"

#include "MediaProcessing/VideoCodecCommon/StartCode.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

bool CmVideoUnitStreamSplitterH264::FindNALUnit(const std::uint8_t* data, std::uint64_t size,
                                                SmNALUnitPosition& position) {
    position = {};
    if (data == nullptr || size == 0)
        NM_THROW(NmError::CmIntegrityError,
                 "Invalid source data for finding H.264 video unit (NULL and/or zero-length)",
                 NmError::CmIntegrityErrorCode::InvalidInput);
    const SmAnnexBUnit unit = FindAnnexBUnit({data, size}, 0);
    // A unit that reaches the end of the buffer may still grow, so it is not complete.
    position = {unit.size != 0 && unit.offset + unit.size < size, unit.offset, unit.size};
    // True even if no unit was found; a size of zero tells.
    return true;
}

}  // namespace NmMediaProcessing
