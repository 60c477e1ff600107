#include "Database/StorageBank/DefaultBankPassword.h"

#include <stdlib.h>

namespace NmDatabase {

const std::string& GetDefaultBankPassword() {
    // Never destroyed, because a host may still use its database while static objects are being destroyed.
    static const std::string* const password = [] {
        const char* const value = ::secure_getenv("OSTRAKIT_DEFAULT_BANK_PASSWORD");
        return new std::string(value != nullptr && *value != '\0' ? value : BuiltInBankPassword);
    }();
    return *password;
}

}  // namespace NmDatabase
