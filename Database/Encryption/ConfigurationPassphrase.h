// The passphrase that protects the passwords in configuration files. Thread-safe.
#pragma once

#include <string>

namespace NmDatabase {

// Existing configurations were written with this value, so it must not change.
inline constexpr char DefaultConfigurationPassphrase[] = "Tq7mVw3p#Lo9xN2d&Gh5uRb8%Ke4yJc1";

// Returns OSTRAKIT_CONFIGURATION_PASSPHRASE as it was at the first call, or the default if it is unset or empty.
const std::string& GetConfigurationPassphrase();

}  // namespace NmDatabase
