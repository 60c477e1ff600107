// Estimates the payload of an export from the first 10 seconds of every 30, and writes nothing.
//
// Failures: those of the reader, and NmError::CmError from signing.
#pragma once

#include <cstdint>

#include "Toolkits/Storage/Export/ExportReader.h"
#include "Toolkits/Storage/Export/ExportSettings.h"

namespace NmToolkit {

// Connects the reader and returns the size in bytes. A cancelled estimate covers only what has been sampled.
std::uint64_t EstimateExportSize(CmExportReader& reader, const SmStorageExportSettings& settings,
                                 const SmRunControl& control);

}  // namespace NmToolkit
