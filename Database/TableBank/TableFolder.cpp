// The operations of CmTableBank on marker files and on the folder as a whole.
#include "Database/TableBank/TableBank.h"

#include <list>
#include <set>

#include "Database/Bank/BankFiles.h"
#include "Database/Bank/ConfigurationSerializer.h"
#include "Database/Storage/DatabaseStorage.h"
#include "Primitives/Error/Attempt.h"

using NmError::Attempt;
using NmError::CmError;
using NmFile::CmDirectory;
using NmFile::CmFile;
using NmThread::CmScopedPlainLock;

namespace NmDatabase {
namespace {

// A marker counts in any letter case, so a folder can hold several.
std::list<CmFile> FindMarkers(const CmDirectory& directory, std::string_view marker) {
    std::list<CmFile> files;
    std::list<CmDirectory> none;
    if (CmDatabaseStorage::DirectoryExists(directory))
        directory.ListFilter(files, none, [marker](const std::string& name, bool isDirectory) {
            return !isDirectory && NmCommon::EqualsNoCase(name, marker);
        });
    return files;
}

// Gives the marker the one spelling that the storage layer knows.
void NormalizeMarker(const CmDirectory& directory, const char* marker) {
    for (const CmFile& file : FindMarkers(directory, marker))
        if (file.GetName() != marker) file.MoveReplacing(CmFile(directory.GetPath(), marker));
}

void MarkForDeletion(const CmDirectory& directory) {
    try {
        NormalizeMarker(directory, TemporaryFileName);
        if (CmDatabaseStorage::FileExists(directory, TemporaryFileName)) return;
        // Tables are deleted when the disk is full. Unlike a new file, a rename needs no room.
        const CmFile configuration(directory.GetPath(), ConfigFileName);
        if (!configuration.IsRegular()) return CmDatabaseStorage::MarkTemporary(directory);
        RetryWithDelay([&] { configuration.MoveReplacing(CmFile(directory.GetPath(), TemporaryFileName)); });
    } catch (const CmError&) {
        // Freeing the space matters more than the marker.
    }
}

void DeleteAllButMarker(const CmDirectory& directory) {
    std::list<CmFile> files;
    std::list<CmDirectory> subfolders;
    directory.List(files, subfolders);
    for (const CmDirectory& subfolder : subfolders) CmDatabaseStorage::DeleteDirectoryWithRetry(subfolder);
    for (const CmFile& file : files)
        if (!CmTableBank::IsTemporaryFileName(file.GetName())) CmDatabaseStorage::DeleteFileWithRetry(file);
    try {
        // After a power cut, some file systems could otherwise bring the rest back without the marker.
        directory.Sync();
    } catch (const CmError&) {
        // Freeing the space matters more.
    }
}

}  // namespace

bool CmTableBank::IsTemporaryFileName(std::string_view name) { return NmCommon::EqualsNoCase(name, TemporaryFileName); }

bool CmTableBank::IsRepairFileName(std::string_view name) { return NmCommon::EqualsNoCase(name, RepairFileName); }

void CmTableBank::MarkTemporary() {
    const CmScopedPlainLock lock(mFileLock);
    BeginChange();
    CmDatabaseStorage::MarkTemporary(GetDirectory());
}

bool CmTableBank::IsTemporary() const { return !FindMarkers(GetDirectory(), TemporaryFileName).empty(); }

void CmTableBank::UnmarkTemporary() {
    const CmScopedPlainLock lock(mFileLock);
    BeginChange();
    NormalizeMarker(GetDirectory(), TemporaryFileName);
    CmDatabaseStorage::UnmarkTemporary(GetDirectory());
}

void CmTableBank::MarkForRepair() {
    const std::string source = GetArchiveSource();
    const CmScopedPlainLock lock(mFileLock);
    BeginChange();
    RemoveSpecialFile(CmFile(GetPath(), RepairFileName));
    CmDatabaseStorage::WriteRepairFile(GetDirectory(), source.empty() ? mName : source);
}

void CmTableBank::UnmarkRepair() {
    const CmScopedPlainLock lock(mFileLock);
    BeginChange();
    NormalizeMarker(GetDirectory(), RepairFileName);
    CmDatabaseStorage::DeleteRepairFile(GetDirectory());
}

void CmTableBank::ResetToTemporary() {
    const CmDirectory directory = GetDirectory();
    const CmScopedPlainLock lock(mFileLock);
    BeginChange();
    ReleaseEverything();
    if (NmFile::CmFileHelpersOS::IsLink(directory.GetPath())) {
        DeleteTableFolder(directory);
        CmDatabaseStorage::CreateDirectoryWithRetry(directory);
    }
    // Once the marker is on the disk, nothing else in the folder counts.
    CmDatabaseStorage::MarkTemporary(directory);
    DeleteAllButMarker(directory);
}

void CmTableBank::CreateEmptyFolders(const SmTableBankCacheInformation& information, const CmDirectory& bankDirectory) {
    CheckTableName(information.name);
    std::set<const SmStandardColumn*> columns;
    for (const SmColumnInformation& column : information.columns)
        if (!columns.insert(&GetStandardColumn(column.name)).second)
            NM_THROW(CmError, "Column directory already exist");

    const CmDirectory directory = bankDirectory + information.name;
    CmDatabaseStorage::CreateDirectoryWithRetry(directory);
    for (const SmColumnInformation& column : information.columns)
        CmDatabaseStorage::CreateDirectory(directory + column.name, SmRecursion::NotRecursive);
}

void CmTableBank::CreateTableFolder(const SmTableBankCacheInformation& information, const CmDirectory& bankDirectory) {
    CreateEmptyFolders(information, bankDirectory);
    const CmDirectory directory = bankDirectory + information.name;
    BankConfigurationHelper::WriteConfigFile(directory, [&](const CmFile& file) {
        ConfigurationSerializer::WriteTableConfigFile(file, information.configuration);
    });
    // A folder that has other files but no configuration would count as damaged.
    for (const SmColumnInformation& column : information.columns)
        CmColumnBank::WriteFirstIndexFiles(directory + column.name);
    bankDirectory.Sync();
}

void CmTableBank::DeleteTableFolder(const CmDirectory& directory) {
    if (!CmDatabaseStorage::DirectoryExists(directory)) return;
    // A link is removed itself; the folder that it leads to stays untouched.
    if (NmFile::CmFileHelpersOS::IsLink(directory.GetPath()))
        return CmDatabaseStorage::DeleteDirectoryWithRetry(directory);
    MarkForDeletion(directory);
    // If the catalogue's disk has lost its last writes, the next start may load the table without opening its folder.
    // It looks into a folder whose name it does not know.
    const CmDirectory renamed(directory.GetPath() + std::string(DeletionSuffix));
    const bool isRenamed = Attempt([&] { directory.Move(renamed); });
    const CmDirectory& rest = isRenamed ? renamed : directory;
    Attempt([&] { rest.Sync(); });
    if (isRenamed) Attempt([&] { CmDirectory(rest.GetParentPath()).Sync(); });
    try {
        DeleteAllButMarker(rest);
        // This is not synced. If a power cut brings the folder back, its marker comes back too.
        CmDatabaseStorage::DeleteDirectoryWithRetry(rest);
    } catch (const CmError&) {
        // Whoever repeats the deletion looks for the table's own name.
        if (isRenamed) Attempt([&] { renamed.Move(directory); });
        throw;
    }
}

}  // namespace NmDatabase
