// Reads the description of a still-image export. Thread-safe. Failures: ImInvalidArgumentError.
#pragma once

#include <string>

#include "Primitives/File/Directory.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmToolkit {

inline constexpr char CodecNamePath[] = "/toolkit/config/codec_name";

struct SmStillImageExportConfiguration {
    static SmStillImageExportConfiguration ReadConfiguration(const std::string& description);

    bool removableMasksLifted = false;
    std::string source;  // The description of the inner toolkit.
    std::string codecName;
    std::string timeZone = "local";
    NmTimeStamp::CmTimeSlice span;
    NmFile::CmDirectory directory;
};

}  // namespace NmToolkit
