/*
 * Matches folder names against camera names, so that a camera's tables are found without opening
 * them. IsTableOf holds the rule, and both searches list folders and pass each name through it.
 * FindTablesOf looks directly in the bank, while FindUnrepairableTablesOf looks one level deeper
 * in the folder beside it.
 */
#include "Database/Recovery/CameraFolders.h"

#include <algorithm>

#include "Database/Bank/BankFiles.h"
#include "Database/Recovery/RepairNames.h"
#include "Database/Storage/DatabaseStorage.h"
#include "Primitives/Common/Strings.h"
#include "Primitives/Error/Attempt.h"

using NmFile::CmDirectory;

namespace NmDatabase {
namespace {

constexpr std::string_view InfixesBeforeTime[] = {"_LOCAL_", CopyInfix, "_REPAIR_"};

// Without the time, the live table "Gate_LOCAL_2" would count as an archive of "Gate".
bool IsTableOfCamera(std::string_view name, const std::string& camera) {
    if (NmCommon::EqualsNoCase(name, camera) || IsSplitName(name, camera)) return true;
    // This test must come before remove_prefix, because a name shorter than the camera's fails
    // here. For the camera "Gate", "Gate_ARCHIVE_2024-03-03_14-05-09" leaves "_ARCHIVE_" and a
    // time, which counts. "Gate2" leaves "2", which does not.
    if (!NmCommon::EqualsNoCase(name.substr(0, camera.size()), camera)) return false;
    name.remove_prefix(camera.size());
    return std::ranges::any_of(InfixesBeforeTime, [name](std::string_view infix) {
        return NmCommon::EqualsNoCase(name.substr(0, infix.size()), infix) && BeginsWithTime(name.substr(infix.size()));
    });
}

std::list<CmDirectory> ListFolders(const CmDirectory& parent) {
    std::list<CmDirectory> folders;
    // If listing throws, the list declared outside is still empty and is what the callers get.
    NmError::Attempt([&] { folders = CmDatabaseStorage::ListDirectories(parent); });
    return folders;
}

}  // namespace

bool IsTableOf(const CmCameras& cameras, std::string_view name) {
    return std::ranges::any_of(cameras, [name](const std::string& camera) { return IsTableOfCamera(name, camera); });
}

std::set<std::string> FindTablesOf(const CmCameras& cameras, const CmDirectory& bank) {
    std::set<std::string> paths;
    for (const CmDirectory& each : ListFolders(bank))
        // A deletion begins with the configuration.
        if (IsTableOf(cameras, each.GetName()) && CmDatabaseStorage::FileExists(each, ConfigFileName))
            paths.insert(each.GetPath());
    return paths;
}

std::set<std::string> FindUnrepairableTablesOf(const CmCameras& cameras, const CmDirectory& bank) {
    std::set<std::string> paths;
    // The folders in between are named after the time of the move.
    for (const CmDirectory& moved : ListFolders(bank.GetPath() + UnrepairableFolderSuffix))
        for (const CmDirectory& each : ListFolders(moved))
            if (IsTableOf(cameras, each.GetName())) paths.insert(each.GetPath());
    return paths;
}

}  // namespace NmDatabase
