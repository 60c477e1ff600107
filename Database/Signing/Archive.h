// Signatures as text archives of Boost.Serialization without the archive header. The grammar is in
// doc/database-signing.md.
//
// The library writes the archives. It does not read them, because it trusts every length and object reference that it
// finds; a bounded reader of our own does that. Kept samples hold both to the same bytes.
//
// Thread-safe. A malformed archive throws CmArchiveError. A key or time stamp that cannot be loaded throws
// NmError::CmError.
#pragma once

#include <cstdint>
#include <span>
#include <stdexcept>
#include <string>

#include "Database/Signing/Signature.h"

namespace NmDatabase {

// The class version of signatures and their certificates. Version 2 added the hashing algorithm.
inline constexpr unsigned ArchiveClassVersion = 2;

class CmArchiveError : public std::runtime_error {
public:
    using runtime_error::runtime_error;
};

// Throws CmArchiveError if the signature has more than CmSignature::MaxSources sources.
std::string WriteArchive(const CmSignature& signature);
CmSignature ReadSignatureArchive(std::span<const std::uint8_t> bytes);

}  // namespace NmDatabase
