// The random bytes of new GUIDs.
#include <sys/random.h>

#include <cerrno>

#include "Primitives/Error/Error.h"
#include "Primitives/GUID/GUID.h"

void NmGUID::CmGUIDOS::Generate(std::uint8_t bytes[16]) {
    // Reads of up to 256 bytes are never short. A signal can only interrupt the call while the kernel still gathers
    // entropy after booting.
    ssize_t count;
    do count = getrandom(bytes, 16, 0);
    while (count < 0 && errno == EINTR);
    if (count != 16) NM_THROW(NmError::CmError, "Error generating new GUID!");
}
