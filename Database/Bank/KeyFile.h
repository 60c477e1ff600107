// Creates files that will hold keys.
#pragma once

#include "Primitives/File/File.h"

namespace NmDatabase {

// Creates an empty file with the rights of the file that it replaces or copies. If that does not exist yet, the new
// file is for its owner alone. The group gets what the folder gives it if the folder is closed to other users, because
// then the host shares it on purpose. Throws NmError::CmSystemError.
void CreateKeyFile(const NmFile::CmFile& file, const NmFile::CmFile& original);

}  // namespace NmDatabase
