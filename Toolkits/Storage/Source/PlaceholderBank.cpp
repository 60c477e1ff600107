/*
 * The folder is named by a new GUID and restricted to its owner before any table is created,
 * through a connection that is closed again before the constructor returns.
 */
#include "Toolkits/Storage/Source/PlaceholderBank.h"

#include <filesystem>

#include "Primitives/File/Directory.h"
#include "Primitives/GUID/GUID.h"
#include "Toolkits/Storage/Server/StorageConnection.h"

using namespace NmDatabase;
using NmFile::CmDirectory;

namespace NmToolkit {

CmPlaceholderBank::CmPlaceholderBank(const std::vector<std::string>& tableNames, SmStorageColumn primaryColumn) {
    NmGUID::CmGUID name;
    name.GenerateNew();
    const CmDirectory directory = CmDirectory(CmDirectory::Temporary) + name.GetAsString();
    directory.Make(/*recursive=*/false);
    mPath = directory.GetPath();
    // A constructor that throws gets no destructor call, so the folder has to be deleted here.
    try {
        std::filesystem::permissions(mPath, std::filesystem::perms::owner_all);
        CreateTables(tableNames, primaryColumn);
    } catch (...) {
        Delete();
        throw;
    }
}

void CmPlaceholderBank::CreateTables(const std::vector<std::string>& tableNames, SmStorageColumn primaryColumn) const {
    CmStorageConnection connection;
    connection.AddBank({.path = mPath, .alternateId = {}, .password = {}});
    for (const std::string& name : tableNames) {
        CmClientTable* const table = connection->CreateTable({.name = name, .bankDirectory = mPath});
        for (const char* column : {MediaColumnName, CommitSequenceColumnName, MotionColumnName})
            table->CreateColumn(column);
        // The grid column is added only for a source that plays it; the other three are in each
        // table.
        if (primaryColumn == SmStorageColumn::MotionLevelGrid) table->CreateColumn(MotionLevelGridColumnName);
        connection->CloseTable(table);
    }
    connection.Close();
}

void CmPlaceholderBank::Delete() const {
    // The destructor calls this, so a CmError must not get out, and the constructor's handler has
    // to rethrow its own exception.
    try {
        CmDirectory::RemoveTree(mPath);
    } catch (const NmError::CmError&) {  // What remains holds no data.
    }
}

}  // namespace NmToolkit
