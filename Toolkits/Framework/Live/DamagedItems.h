// Reading a live source some of whose items cannot be used: a damaged item costs only itself, and an item that a stage
// cannot deliver does not count as silence. Other read errors can mean that the stream has ended, so the caller then
// connects again or restarts the stream.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <string>

#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {

// A source throws this for a live item that cannot be used. Its stream continues.
class CmDamagedItemError final : public CmStreamError<ImStreamError::Read> {
public:
    explicit CmDamagedItemError(const std::string& details) : CmNumberedToolkitError(details) {}
    ImToolkitError* Clone() const override { return new CmDamagedItemError(*this); }
};

// Calls GetLiveData until it delivers an item or the timeout in milliseconds is over. Sources may return StatusNone
// earlier, for example for sound that a video stage has no use for. A negative timeout means no limit.
std::uint32_t AwaitLiveData(ImLiveSourceToolkit& source, ImData*& data, std::int64_t timeout);

}  // namespace NmToolkit
