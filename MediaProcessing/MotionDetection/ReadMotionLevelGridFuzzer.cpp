// Motion grids come from peers and stored files.
#include "MediaProcessing/MotionDetection/MlgQueryDetails.h"
#include "Primitives/Error/Error.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    try {
        NmMediaProcessing::CmMlgQueryDetails query(data, size);
        // A refusal with CmIntegrityError is a normal result. An accepted grid must have exactly
        // as many cells as its dimensions say, or the run crashes.
        if (query.GetCellValues().size() != query.GetGridWidth() * query.GetGridHeight()) __builtin_trap();
    } catch (const NmError::CmIntegrityError&) {
    }
    return 0;
}
