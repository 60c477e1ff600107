// Reading a live source whose items are not all of use: a damaged one costs only itself, and one that a stage cannot
// deliver is no silence. Other read errors can mean that the stream has ended, so whoever meets one connects again or
// restarts the stream.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <string>

#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {

// A source throws this for a live item that cannot be used. Its stream goes on.
class CmDamagedItemError final : public CmStreamError<ImStreamError::Read> {
public:
    explicit CmDamagedItemError(const std::string& details) : CmNumberedToolkitError(details) {}
    ImToolkitError* Clone() const override { return new CmDamagedItemError(*this); }
};

// Calls GetLiveData until it delivers an item or the timeout in milliseconds is over. Sources may return StatusNone
// earlier, for example for sound that a video stage has no use for. A negative timeout means no limit.
std::uint32_t AwaitLiveData(ImLiveSourceToolkit& source, ImData*& data, std::int64_t timeout);

}  // namespace NmToolkit
