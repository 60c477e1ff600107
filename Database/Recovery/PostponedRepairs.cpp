/*
 * Saves the folders that wait for repair as lines of text and merges them into a list again.
 * Reading consumes the file, so each list is taken over once.
 */
#include "Database/Recovery/PostponedRepairs.h"

#include <sstream>
#include <string>

#include "Database/Bank/BankFiles.h"
#include "Database/Storage/DatabaseStorage.h"
#include "Primitives/File/FileHelpers.h"

using NmFile::CmDirectory;
using NmFile::CmFile;

namespace NmDatabase {

std::uint64_t WritePostponedRepairs(const CmDirectory& bankDirectory, const std::set<CmDirectory>& directories) {
    std::string text;
    for (const CmDirectory& directory : directories) text += directory.GetPath() + '\n';
    const CmFile file(bankDirectory.GetPath(), PostponedRepairsFileName);
    RemoveSpecialFile(file);
    NmFile::CmFileHelpers::SaveFile(file, text);
    return text.size();
}

void ReadPostponedRepairs(const CmDirectory& bankDirectory, std::list<CmDirectory>& directories) {
    const CmFile file(bankDirectory.GetPath(), PostponedRepairsFileName);
    if (!CmDatabaseStorage::FileExists(file)) return;
    // The set starts with the caller's folders, so neither they nor a repeated line are appended
    // twice.
    std::set<CmDirectory> known(directories.begin(), directories.end());
    std::istringstream lines(CmDatabaseStorage::ReadFile(file));
    for (std::string line; std::getline(lines, line);) {
        // Without a separator, find_last_of returns npos, and npos + 1 is 0, so the whole line is
        // the name.
        const std::string name = line.substr(line.find_last_of("/\\") + 1);
        if (IsValidTableName(name) && known.insert(bankDirectory + name).second)
            directories.push_back(bankDirectory + name);
    }
    // The deletion comes last, so an exception while reading leaves the file in place.
    CmDatabaseStorage::DeleteFileWithRetry(file);
}

}  // namespace NmDatabase
