// The checksum of a cache.xml, which stands behind the document in a comment. Other readers pass over it.
//
// An opening of the bank believes what this file says about the tables without looking at them, so one changed digit
// would hide recordings. doc/database-files.md has the format. Failures throw NmError::CmError.
#pragma once

#include <string_view>

#include "Primitives/File/File.h"

namespace NmDatabase {

// Call it once for a complete file.
void AppendChecksum(const NmFile::CmFile& file);
// Throws if the file has a checksum that does not fit. A file without one is accepted.
void VerifyChecksum(const NmFile::CmFile& file);
// Returns true if the text has the form of a checksum.
bool IsChecksum(std::string_view text);

}  // namespace NmDatabase
