// The enumerations of bank and table settings. Their numbers are stored in files and sent to peers, so they never
// change. SerializationHelper.h converts them to and from their stored names.
#pragma once

#include <cstdint>

#include "Database/Encryption/Algorithms.h"

namespace NmDatabase {

// The generation of a configuration or cache file.
enum class BankConfigurationVersion : std::uint32_t { V11 = 11, V12 = 12 };

namespace NmInterface {
// Where a table keeps records that have not been committed yet.
enum class pre_buffer_mode_t : std::uint32_t { Disabled = 0, Disk = 1, Memory = 2 };
}  // namespace NmInterface
using NmInterface::pre_buffer_mode_t;

enum class password_selection_t : std::uint32_t { Undefined = 0, PasswordA = 1, PasswordB = 2 };

// Whether all table passwords of a bank are protected with FIPS-approved algorithms.
enum class tablepasswordsfipsstate_t : std::uint32_t { Undetermined = 0, Compliant = 1, NotCompliant = 2 };

}  // namespace NmDatabase
