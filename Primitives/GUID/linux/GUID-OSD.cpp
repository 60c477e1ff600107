// The system's part of GUIDs: where their random bytes come from.
#include <sys/random.h>

#include "Primitives/Error/Error.h"
#include "Primitives/GUID/GUID.h"

void NmGUID::CmGUIDOS::Generate(std::uint8_t bytes[16]) {
    // The kernel gives up to 256 bytes whole, also when a signal comes.
    if (getrandom(bytes, 16, 0) != 16) NM_THROW(NmError::CmError, "Error generating new GUID!");
}
