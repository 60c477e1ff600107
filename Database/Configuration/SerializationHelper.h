// Converts the enumerations of the settings to and from the names that the XML files store. Names are case-sensitive.
//
// Thread-safe. An unknown signing algorithm throws NmError::CmError; an unknown password selection, prebuffer mode or
// FIPS state throws NmError::CmIntegrityError. The other conversions fall back to a default.
#pragma once

#include <string_view>

#include "Database/Configuration/Enumerations.h"

namespace NmDatabase {

class CmSerializationHelper {
public:
    // Also accepts "true" (MD5) and "false" from files that predate the choice of algorithm.
    static signing_algorithm_t ConvertSigningAlgorithmFromString(std::string_view name);
    // For format 1.1, where `enabled` means MD5 whatever the name is, and the name may be empty.
    static signing_algorithm_t ConvertSigningAlgorithmFromString(bool enabled, std::string_view name);
    static const char* ConvertSigningAlgorithmToCString(signing_algorithm_t algorithm);

    // The cipher of a table: "AES" or "DES". Everything else means that the table is not encrypted.
    static encryption_algorithm_t GetEncryptionAlgorithmFromString(std::string_view name);
    static const char* GetEncryptionAlgorithmName(encryption_algorithm_t algorithm);
    // The cipher of a bank's passwords: "AES-256", or "DES-EDE2" for every other value.
    static const char* GetPasswordEncryptionAlgorithmName(encryption_algorithm_t algorithm);

    static password_selection_t GetPasswordSelection(std::string_view name);

    static const char* GetPreBufferModeAsCString(pre_buffer_mode_t mode);
    // Also accepts "true" (disk) and "false" from files that predate buffering in memory.
    static pre_buffer_mode_t GetPreBufferModeFromString(std::string_view name);

    // "1" is compliant, "0" is not compliant, and the empty string is undetermined.
    static tablepasswordsfipsstate_t GetTablePasswordsFIPSstate(std::string_view name);
    static const char* GetTablePasswordsFIPSstateName(tablepasswordsfipsstate_t state);
};

}  // namespace NmDatabase
