// The system's part of GUIDs: where their random bytes come from.
#include <sys/random.h>

#include <cerrno>

#include "Primitives/Error/Error.h"
#include "Primitives/GUID/GUID.h"

void NmGUID::CmGUIDOS::Generate(std::uint8_t bytes[16]) {
    // The kernel gives up to 256 bytes whole. While a machine starts it first gathers them, which a signal interrupts.
    ssize_t count;
    do count = getrandom(bytes, 16, 0);
    while (count < 0 && errno == EINTR);
    if (count != 16) NM_THROW(NmError::CmError, "Error generating new GUID!");
}
