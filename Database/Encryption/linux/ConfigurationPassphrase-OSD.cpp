#include "Database/Encryption/ConfigurationPassphrase.h"

#include <stdlib.h>

namespace NmDatabase {

const std::string& GetConfigurationPassphrase() {
    // Never destroyed, because a host may close its database while static objects are being destroyed.
    static const std::string* const passphrase = [] {
        const char* const value = ::secure_getenv("OSTRAKIT_CONFIGURATION_PASSPHRASE");
        return new std::string(value != nullptr && *value != '\0' ? value : DefaultConfigurationPassphrase);
    }();
    return *passphrase;
}

}  // namespace NmDatabase
