// A histogram grid that is accepted must answer for every cell and serialize to the same bytes.
#include <algorithm>

#include "MediaProcessing/MotionDetection/MotionHistogramGrid.h"
#include "Primitives/Error/Error.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    NmMediaProcessing::CmMotionHistogramGrid grid;
    try {
        grid.Deserialize({data, size});
    } catch (const NmError::CmIntegrityError&) {
        return 0;
    }
    for (std::uint32_t row = 0; row < grid.GetGridHeight(); ++row)
        for (std::uint32_t column = 0; column < grid.GetGridWidth(); ++column) grid.GetHistogram(column, row);
    const std::vector<std::uint8_t> bytes = grid.Serialize();
    if (bytes.size() > size || !std::equal(bytes.begin(), bytes.end(), data)) __builtin_trap();
    return 0;
}
