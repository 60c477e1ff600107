/*
 * Fetches the token file's path from the environment; secure_getenv also yields null in
 * set-user-ID programs.
 */
#include "Database/SocketServer/TokenFile.h"

#include <stdlib.h>

namespace NmDatabase {

std::string CmTokenFile::GetPathFromEnvironment() {
    const char* const value = ::secure_getenv("OSTRAKIT_DATABASE_TOKENS");
    return value != nullptr ? value : "";
}

}  // namespace NmDatabase
