// The names of a bank's files, and the check that every table name passes before it becomes a folder.
// doc/database-bank-folder.md describes the files. All functions are thread-safe.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "Primitives/Common/Strings.h"
#include "Primitives/Error/Error.h"
#include "Primitives/File/Directory.h"
#include "Primitives/File/File.h"

namespace NmDatabase {

inline constexpr char ConfigFileName[] = "config.xml";
inline constexpr char TemporaryConfigFileName[] = "config.xml.tmp";
inline constexpr char ConfigCopyFileName[] = "config_copy.xml";
inline constexpr char CacheFileName[] = "cache.xml";
inline constexpr char CorruptCacheFileName[] = "cache.xml,corrupt";
inline constexpr char SyncKeyFileName[] = "synckey";
inline constexpr char DisplayNameFileName[] = "desktop.ini";
inline constexpr char IdentityCheckFileName[] = "identitycheck.txt";
inline constexpr char OwnerFileName[] = "bank_owner.txt";
inline constexpr char StickerFileName[] = "stickers.xml";
inline constexpr char TemporaryStickerFileName[] = "stickers.xml.tmp";
inline constexpr char CorruptStickerFileName[] = "stickers.xml,corrupt";
inline constexpr char StickerCopyFileName[] = "stickers_copy.xml";
inline constexpr char NoStickersFileName[] = "no_stickers.txt";
inline constexpr char LostAndFoundName[] = "lost+found";
// A table's folder gets this suffix while it is being deleted. It is short because the longest names of archives have
// 250 bytes.
inline constexpr std::string_view DeletionSuffix = ".del";
inline constexpr const char* ObsoleteFileNames[] = {"archives_cache.xml", "archives_cache.xml,corrupt",
                                                    "config.backup.xml", "postponed_repairs.txt"};

// Returns false for an empty or blank name, "." and "..", a name with a slash, a backslash, a control character or
// invalid UTF-8, and for "lost+found" and the names of the bank's own files in any letter case.
[[nodiscard]] bool IsValidTableName(std::string_view name);
// Throws CmDatabaseError unless the name is valid.
void CheckTableName(std::string_view name);

// For hash containers of table names, which compare without regard to the case of ASCII letters.
struct SmTableNameHash {
    // Not noexcept, because the standard library would then not store the hashes, and read other names at each look-up.
    std::size_t operator()(std::string_view name) const;
};
struct SmTableNameEqual {
    bool operator()(std::string_view a, std::string_view b) const { return NmCommon::EqualsNoCase(a, b); }
};

// Completes a relative path with the current working directory, which the host may change later. An empty path stays
// empty.
std::string MakeAbsolutePath(const std::string& path);
// Says why a folder without the bank's files cannot be the bank, and where it is now, so that another disk in the place
// of the missing one gives another text.
std::string DescribeMissingDisk(const NmFile::CmDirectory& bank);
// Returns 0 unless the file is a regular file.
std::uint64_t GetSizeIfPresent(const NmFile::CmFile& file);
// Call this before opening a file for writing, which would wait forever on a pipe. It deletes anything at the path that
// is neither a regular file nor a directory.
void RemoveSpecialFile(const NmFile::CmFile& file);

// Returns true if a system call failed somewhere in the chain, for example for lack of rights or descriptors. Such an
// error says nothing about the data on the disk and may go away.
bool IsSystemFailure(const NmError::CmError& error);
// Returns true if the chain contains a CryptographicError.
bool IsCryptographicFailure(const NmError::CmError& error);

}  // namespace NmDatabase
