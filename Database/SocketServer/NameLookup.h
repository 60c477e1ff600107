// Limits how long a silent name server can delay the calling thread. Other threads are not affected.
#pragma once

namespace NmDatabase {

// From now on, each name server is asked once and gets one second to answer.
void ShortenNameLookups();

}  // namespace NmDatabase
