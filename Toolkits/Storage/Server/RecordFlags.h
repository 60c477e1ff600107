// The bits that an export sets in the flags of a media record. See doc/database-export.md.
#pragma once

#include <cstdint>

namespace NmToolkit {

struct SmMediaRecordFlags {
    enum : std::uint64_t { Exported = 1, ExportDisallowed = 2 };
};

}  // namespace NmToolkit
