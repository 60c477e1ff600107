#include "Database/SocketServer/NameLookup.h"

#include <resolv.h>

namespace NmDatabase {

void ShortenNameLookups() {
    if (res_init() != 0) return;
    // glibc has a resolver state for each thread, and keeps one that was changed.
    _res.retrans = 1;
    _res.retry = 1;
}

}  // namespace NmDatabase
