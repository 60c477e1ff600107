// The master password of banks that were created without one. Thread-safe.
#pragma once

#include <string>

namespace NmDatabase {

// Such banks can be opened only as long as this value stays the same.
inline constexpr char BuiltInBankPassword[] = "wu5hQed?T=pmvy";

// Returns the environment variable OSTRAKIT_DEFAULT_BANK_PASSWORD, or the built-in password if that is missing or
// empty. The variable is read once.
const std::string& GetDefaultBankPassword();

inline std::string OrDefaultBankPassword(const std::string& password) {
    return password.empty() ? GetDefaultBankPassword() : password;
}

}  // namespace NmDatabase
