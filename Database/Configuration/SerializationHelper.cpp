/*
 * Translates by comparing one value or name after the other and returning at the first match; what
 * matches nothing either throws or becomes a default. The methods keep no state. The readers
 * accept more spellings than the writers produce, so reading a name and writing it back can change
 * it.
 */
#include "Database/Configuration/SerializationHelper.h"

#include <string>

#include "Primitives/Error/Error.h"

using NmError::CmError;
using NmError::CmIntegrityError;

namespace NmDatabase {

constexpr auto InvalidState = NmError::CmIntegrityErrorCode::InvalidState;

signing_algorithm_t CmSerializationHelper::ConvertSigningAlgorithmFromString(std::string_view name) {
    if (name == "SHA2") return signing_algorithm_t::Sha2;
    // A stored "true" comes back as "MD5" when the result is written again.
    if (name == "MD5" || name == "true") return signing_algorithm_t::Md5;
    if (name == "none" || name == "false") return signing_algorithm_t::None;
    NM_THROW(CmError, "An unknown hashing algorithm string name is used!");
}

signing_algorithm_t CmSerializationHelper::ConvertSigningAlgorithmFromString(bool enabled, std::string_view name) {
    // The name is not looked at in this case, so an unknown name throws only if `enabled` is
    // false.
    if (enabled) return signing_algorithm_t::Md5;
    // The empty name must be caught here, because the other overload throws on it.
    return name.empty() ? signing_algorithm_t::None : ConvertSigningAlgorithmFromString(name);
}

const char* CmSerializationHelper::ConvertSigningAlgorithmToCString(signing_algorithm_t algorithm) {
    if (algorithm == signing_algorithm_t::Sha2) return "SHA2";
    if (algorithm == signing_algorithm_t::Md5) return "MD5";
    if (algorithm == signing_algorithm_t::None) return "none";
    NM_THROW(CmError, "An unknown hashing algorithm type is used!");
}

encryption_algorithm_t CmSerializationHelper::GetEncryptionAlgorithmFromString(std::string_view name) {
    if (name == "AES") return encryption_algorithm_t::Aes;
    if (name == "DES") return encryption_algorithm_t::Des;
    // No error is raised for "aes" or "AES-256": both give Disabled. The names from
    // GetPasswordEncryptionAlgorithmName therefore cannot be read back with this method.
    return encryption_algorithm_t::Disabled;
}

const char* CmSerializationHelper::GetEncryptionAlgorithmName(encryption_algorithm_t algorithm) {
    if (algorithm == encryption_algorithm_t::Aes) return "AES";
    if (algorithm == encryption_algorithm_t::Des) return "DES";
    return "disabled";
}

const char* CmSerializationHelper::GetPasswordEncryptionAlgorithmName(encryption_algorithm_t algorithm) {
    return algorithm == encryption_algorithm_t::Aes ? "AES-256" : "DES-EDE2";
}

password_selection_t CmSerializationHelper::GetPasswordSelection(std::string_view name) {
    // The empty name is accepted as well, although the message below lists only the three words.
    if (name.empty() || name == "undefined") return password_selection_t::Undefined;
    if (name == "password_a") return password_selection_t::PasswordA;
    if (name == "password_b") return password_selection_t::PasswordB;
    NM_THROW(CmIntegrityError,
             "Illegal password selection string ('" + std::string(name) +
                 "'). Only 'password_a', 'password_b' and 'undefined' are allowed!",
             InvalidState);
}

const char* CmSerializationHelper::GetPreBufferModeAsCString(pre_buffer_mode_t mode) {
    if (mode == pre_buffer_mode_t::Disk) return "disk";
    if (mode == pre_buffer_mode_t::Memory) return "memory";
    // Does not throw, unlike the reader below: a value that is neither Disk nor Memory is written
    // as "disabled".
    return "disabled";
}

pre_buffer_mode_t CmSerializationHelper::GetPreBufferModeFromString(std::string_view name) {
    if (name == "disabled" || name == "false") return pre_buffer_mode_t::Disabled;
    if (name == "disk" || name == "true") return pre_buffer_mode_t::Disk;
    if (name == "memory") return pre_buffer_mode_t::Memory;
    // The empty name ends up here too, unlike in GetPasswordSelection.
    NM_THROW(CmIntegrityError,
             "Illegal buffering type found ('" + std::string(name) +
                 "'). Only 'disabled', 'false', 'disk', 'true', and 'memory' are allowed!",
             InvalidState);
}

tablepasswordsfipsstate_t CmSerializationHelper::GetTablePasswordsFIPSstate(std::string_view name) {
    if (name.empty()) return tablepasswordsfipsstate_t::Undetermined;
    if (name == "1") return tablepasswordsfipsstate_t::Compliant;
    if (name == "0") return tablepasswordsfipsstate_t::NotCompliant;
    NM_THROW(CmIntegrityError, "Illegal tablepasswordsfipsstate_t ('" + std::string(name) + "').", InvalidState);
}

const char* CmSerializationHelper::GetTablePasswordsFIPSstateName(tablepasswordsfipsstate_t state) {
    // The empty string stands for Undetermined in both directions, so writing and reading keep the
    // state.
    if (state == tablepasswordsfipsstate_t::Undetermined) return "";
    if (state == tablepasswordsfipsstate_t::Compliant) return "1";
    if (state == tablepasswordsfipsstate_t::NotCompliant) return "0";
    // Such a value has no name, so the message shows its number.
    NM_THROW(CmIntegrityError,
             "Illegal tablepasswordsfipsstate_t ('" + std::to_string(static_cast<std::uint32_t>(state)) + "').",
             InvalidState);
}

}  // namespace NmDatabase
