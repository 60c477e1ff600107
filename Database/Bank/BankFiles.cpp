/*
 * Decides which names a table may have in a bank folder, and offers small helpers for hashing
 * names, completing paths, handling files and classifying errors. CheckTableName turns a refusal
 * by IsValidTableName into an exception. The functions share no state that changes.
 */
#include "Database/Bank/BankFiles.h"

#include <algorithm>
#include <filesystem>

#include "Database/Errors/DatabaseError.h"
#include "Primitives/Common/TextEncoding.h"
#include "Primitives/Error/Attempt.h"
#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/PathText.h"
#include "Primitives/File/VolumeName.h"

using NmError::CmError;

namespace NmDatabase {
namespace {

// The names that are taken in a bank folder, besides the obsolete ones. The last two are short-lived probes.
constexpr std::string_view ReservedNames[] = {".",
                                              "..",
                                              LostAndFoundName,
                                              ConfigFileName,
                                              TemporaryConfigFileName,
                                              ConfigCopyFileName,
                                              CacheFileName,
                                              CorruptCacheFileName,
                                              SyncKeyFileName,
                                              DisplayNameFileName,
                                              IdentityCheckFileName,
                                              OwnerFileName,
                                              StickerFileName,
                                              TemporaryStickerFileName,
                                              CorruptStickerFileName,
                                              StickerCopyFileName,
                                              NoStickersFileName,
                                              "bankchk.txt",
                                              "__testing_writable__"};

bool IsPrintableUtf8(const std::string& text) {
    // Decoding replaces invalid sequences, so they do not survive the round trip.
    const std::wstring characters = NmCommon::Utf8ToWide(text);
    if (NmCommon::WideToUtf8(characters) != text) return false;
    // The C1 control characters, and the two code points that cache.xml could not hold.
    return std::none_of(characters.begin(), characters.end(),
                        [](wchar_t c) { return (c >= 0x80 && c <= 0x9F) || c == 0xFFFE || c == 0xFFFF; });
}

}  // namespace

bool IsValidTableName(std::string_view name) {
    // This also refuses an empty name, in which nothing is found either.
    if (name.find_first_not_of(' ') == std::string_view::npos) return false;
    bool isAscii = true;
    // The bytes have to be unsigned. As negative values, those from 0x80 on would count as control
    // characters, and every name with an umlaut would be refused. Both kinds of slash are
    // excluded, so a name can't lead into another folder.
    for (const unsigned char c : name) {
        if (c < ' ' || c == 0x7F || c == '/' || c == '\\') return false;
        isAscii &= c < 0x80;
    }
    if (!isAscii) return IsPrintableUtf8(std::string(name));
    // Case is ignored, so "Config.XML" is refused just like "config.xml". Comparing the sizes
    // first avoids most of the caseless comparisons.
    const auto matches = [name](std::string_view other) {
        return name.size() == other.size() && NmCommon::EqualsNoCase(name, other);
    };
    return std::none_of(std::begin(ReservedNames), std::end(ReservedNames), matches) &&
           std::none_of(std::begin(ObsoleteFileNames), std::end(ObsoleteFileNames), matches);
}

void CheckTableName(std::string_view name) {
    if (!IsValidTableName(name)) NM_THROW(CmDatabaseError, "'" + std::string(name) + "' is not a valid table name!");
}

std::size_t SmTableNameHash::operator()(std::string_view name) const {
    // FNV-1a. Setting bit 5 makes both cases of a letter equal.
    std::uint64_t hash = 0xCBF29CE484222325;
    // For example, 'A' (0x41) and 'a' (0x61) both enter as 0x61. Some other pairs, such as '[' and
    // '{', coincide as well, which costs only a collision, since a hash table still compares the
    // names. The product wraps around at 64 bits, as the algorithm intends.
    for (const unsigned char c : name) hash = (hash ^ (c | 0x20u)) * 0x100000001B3;
    return hash;
}

std::string MakeAbsolutePath(const std::string& path) {
    // A path that starts with a separator is returned unchanged, without normalizing it. Others
    // are completed with the current directory, so the result depends on when this is called.
    if (path.empty() || path.find_first_of(NmFile::Separators) == 0) return path;
    std::error_code error;
    const std::filesystem::path absolute = std::filesystem::absolute(NmFile::SystemPath(path), error);
    return error ? path : absolute.string();
}

std::string DescribeMissingDisk(const NmFile::CmDirectory& bank) {
    // The folder itself may be gone along with its disk, so the search climbs to the nearest
    // ancestor that exists. If only "/mnt" is left of "/mnt/disk/bank", the volume of "/mnt" is
    // named. The climb ends at the root at the latest.
    std::filesystem::path place = NmFile::SystemPath(bank.GetPath());
    std::error_code ignored;
    while (!std::filesystem::exists(place, ignored) && place.has_relative_path()) place = place.parent_path();
    // This stays in the message if the volume can't be determined.
    std::string mount = "/";
    NmError::Attempt([&] {
        mount = NmCommon::WideToUtf8(NmFile::VolNameFind::WrapGetVolumePathName(NmCommon::Utf8ToWide(place.string())));
    });
    return "Its disk is missing, or another one has been mounted there. The path is now on the file system that is "
           "mounted at '" +
           mount + "'. To use a new disk, remove the bank and add it again.";
}

// Anything but a regular file counts as 0, so sizes can be added up without checking first what is
// there.
std::uint64_t GetSizeIfPresent(const NmFile::CmFile& file) { return file.IsRegular() ? file.GetSize() : 0; }

// Writers call this before they use a fixed name. Opening a named pipe, for example, could block
// instead of creating a file. A regular file is left as it is.
void RemoveSpecialFile(const NmFile::CmFile& file) {
    if (file.GetState() == NmFile::SmFileState::File && !file.IsRegular()) file.Delete();
}

// Both functions look through the causes as well, so they still recognize an error after it has
// been wrapped in a more general one.
bool IsSystemFailure(const CmError& error) { return NmError::FindCause<NmError::CmSystemError>(error) != nullptr; }

bool IsCryptographicFailure(const CmError& error) { return NmError::FindCause<CryptographicError>(error) != nullptr; }

}  // namespace NmDatabase
