// Turns AAC packets into Matroska blocks, each of which holds one frame without its ADTS header.
//
// Thread-safe. Any bytes are accepted.
#pragma once

#include <cstdint>
#include <vector>

#include "Toolkits/Export/Matroska/MatroskaEmitter.h"

namespace NmToolkit {

// Appends a block for each frame, the first at `time`. A payload that is not a run of whole ADTS frames becomes one
// block as it is. The blocks point into the payload.
void AppendAACBlocks(CmByteSpan payload, std::int64_t time, std::vector<SmBlock>& blocks);

}  // namespace NmToolkit
