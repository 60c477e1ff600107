// A session's operations on tables, their stickers and their columns.
#include <exception>
#include <utility>

#include "Database/Configuration/SerializationHelper.h"
#include "Database/Session/Call.h"

using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

namespace NmDatabase {
namespace {

// A misspelt algorithm must not leave a table unencrypted while its owner believes otherwise.
SmEncryptionRequest MakeEncryptionRequest(const std::string& password, const std::string& algorithmName,
                                          std::uint64_t sizeToEncrypt) {
    const encryption_algorithm_t algorithm = CmSerializationHelper::GetEncryptionAlgorithmFromString(algorithmName);
    const bool known =
        algorithm != encryption_algorithm_t::Disabled || algorithmName.empty() || algorithmName == "disabled";
    if (!known && !password.empty())
        NM_THROW(CmIntegrityError, "Request error: encryption algorithm invalid!", CmIntegrityErrorCode::OutOfRange);
    return {password, algorithm, sizeToEncrypt};
}

}  // namespace

// --- Tables by name ---

bool CmServerClient::TableExists(const std::string& name, SmArchives archives) {
    return Run(THIS_OPERATION, {.name = &name}, [&] { return mDatabase.Public_TableExists(name, archives); });
}

bool CmServerClient::TableHasData(const std::string& name) {
    return Run(THIS_OPERATION, {.name = &name}, [&] { return mDatabase.Public_TableHasData(name); });
}

std::list<std::string> CmServerClient::ListTableNames(const CmDirectory& bank, SmArchives archives) {
    return Run(THIS_OPERATION, {.path = &bank}, [&] { return mDatabase.Public_ListTableNames(bank, archives); });
}

void CmServerClient::DeleteTable(const std::string& name, std::uint16_t options) {
    Run(THIS_OPERATION, {.name = &name}, [&] { mDatabase.Public_DeleteTable(name, options); });
}

void CmServerClient::EncryptTable(const std::string& name, const std::string& password, const std::string& algorithm,
                                  std::uint64_t sizeToEncrypt) {
    Run(THIS_OPERATION, {.name = &name},
        [&] { mDatabase.Public_EncryptTable(name, MakeEncryptionRequest(password, algorithm, sizeToEncrypt)); });
}

void CmServerClient::MoveTableToOtherBank(const std::string& name, const CmDirectory& target,
                                          const std::string& password, const std::string& algorithm,
                                          std::uint64_t sizeToEncrypt, SmSignTable signing) {
    Run(THIS_OPERATION, {.name = &name, .path = &target}, [&] {
        mDatabase.Public_MoveTableToOtherBank(name, target, MakeEncryptionRequest(password, algorithm, sizeToEncrypt),
                                              signing);
    });
}

void CmServerClient::MoveAllTablesToOtherBank(const CmDirectory& source, const CmDirectory& target) {
    const std::string targetPath = target.GetPath();
    Run(THIS_OPERATION, {.other = &targetPath, .path = &source},
        [&] { mDatabase.Public_MoveAllTablesToOtherBank(source, target); });
}

void CmServerClient::SignTable(const std::string& name, SmSignTable signing) {
    Run(THIS_OPERATION, {.name = &name}, [&] { mDatabase.Public_SignTable(name, signing); });
}

void CmServerClient::MakeTableArchiveOfOtherTable(const std::string& name, const std::string& liveName) {
    Run(THIS_OPERATION, {.name = &name, .other = &liveName},
        [&] { mDatabase.Public_MakeTableArchiveOfOtherTable(name, liveName); });
}

std::string CmServerClient::CreateLocalArchiveOfTable(const std::string& name, const std::string& archiveName,
                                                      SmEmptyTest emptyTest) {
    return Run(THIS_OPERATION, {.name = &name, .other = &archiveName},
               [&] { return mDatabase.Public_CreateLocalArchiveOfTable(name, archiveName, emptyTest); });
}

std::list<SmTableDiskUsage> CmServerClient::GetDiskUsageOfTable(const std::string& name) {
    return Run(THIS_OPERATION, {.name = &name}, [&] { return mDatabase.Public_GetDiskUsageOfTable(name); });
}

SmTableConfiguration CmServerClient::GetConfigurationOfTable(const std::string& name) {
    return Run(THIS_OPERATION, {.name = &name}, [&] { return mDatabase.Public_GetConfigurationOfTable(name); });
}

NmTimeStamp::CmTimeStamp CmServerClient::GetEarliestMediaTime(const std::string& name) {
    return Run(THIS_OPERATION, {.name = &name}, [&] { return mDatabase.Public_GetEarliestMediaTime(name); });
}

// --- Stickers ---

void CmServerClient::SetStickers(const CmStickerList& stickers) {
    Run(THIS_OPERATION, {}, [&] { mDatabase.Public_SetStickers(stickers); });
}

void CmServerClient::CreateSticker(const std::string& name, const SmSticker& sticker) {
    Run(THIS_OPERATION, {.name = &name}, [&] { mDatabase.Public_CreateSticker(name, sticker); });
}

void CmServerClient::UpdateSticker(const std::string& name, const SmSticker& sticker) {
    Run(THIS_OPERATION, {.name = &name}, [&] { mDatabase.Public_UpdateSticker(name, sticker); });
}

void CmServerClient::DeleteSticker(const std::string& name, const std::string& stickerId) {
    Run(THIS_OPERATION, {.name = &name, .other = &stickerId}, [&] { mDatabase.Public_DeleteSticker(name, stickerId); });
}

std::int64_t CmServerClient::GetStickerSize(const std::string& name, const std::string& stickerId) {
    return Run(THIS_OPERATION, {.name = &name, .other = &stickerId},
               [&] { return mDatabase.Public_GetStickerSize(name, stickerId); });
}

// --- Open tables ---

CmTable& FindTable(SmCall& call) {
    CmTable& table = *call.open->tables.Find(call.tableId);
    call.table = &table;
    return table;
}

CmTable& CmServerClient::FindTableToRecord(SmCall& call) {
    CmTablePtr& open = call.open->tables.Find(call.tableId);
    if (!open->IsActive()) {
        const CmTablePtr inactive = std::exchange(open, mDatabase.Public_OpenTable(open->GetName()));
        const bool isBuffering = call.open->buffering.contains(call.tableId);
        mDatabase.Public_CloseTable(inactive, isBuffering);
        if (isBuffering) mDatabase.Public_BeginBufferingRecordsOfTable(*open);
    }
    return FindTable(call);
}

CmTableId CmServerClient::OpenTable(SmCreateMode mode, const SmCreateTable& table) {
    const auto open = [&] {
        if (mode == SmCreateMode::Open) return mDatabase.Public_OpenTable(table.name);
        if (mode == SmCreateMode::Play) return mDatabase.Public_OpenTableToPlay(table.name);
        if (mode == SmCreateMode::OpenOrCreate) return mDatabase.Public_CreateTable(table);
        if (mode == SmCreateMode::Create) return mDatabase.Public_CreateTableExclusively(table);
        NM_THROW(CmIntegrityError, "Request error: create mode invalid!", CmIntegrityErrorCode::Unexpected);
    };
    return Run(THIS_OPERATION, {.name = &table.name, .path = &table.bankDirectory},
               [&](SmCall& call) { return call.tableId = call.open->tables.Add(open()); });
}

void CmServerClient::CloseTable(CmTableId table) {
    CmTablePtr closing;  // The failure event still needs the table.
    Run(THIS_OPERATION, {.tableId = table}, [&](SmCall& call) {
        closing = call.open->tables.Take(table);
        const bool endsBuffering = call.open->buffering.erase(table) != 0;
        call.table = closing.get();
        // Everything is closed whatever fails. Lost records matter more than any other failure.
        std::exception_ptr failure;
        const auto attempt = [&](const auto& close) {
            try {
                close();
            } catch (const CmClientTableWriteCursorError&) {
                failure = std::current_exception();
            } catch (...) {
                if (!failure) failure = std::current_exception();
            }
        };
        for (const auto& each :
             call.open->cursors.TakeIf([&](const SmOpenCursor& cursor) { return cursor.tableId == table; }))
            attempt([&] { CloseCursorEntry(each.second); });
        attempt([&] { mDatabase.Public_CloseTable(closing, endsBuffering); });
        if (failure) std::rethrow_exception(failure);
    });
}

std::string CmServerClient::GetDescriptionOfTable(CmTableId table) {
    return Run(THIS_OPERATION, {.tableId = table},
               [&](SmCall& call) { return mDatabase.Public_GetDescriptionOfTable(FindTable(call)); });
}

std::string CmServerClient::GetArchiveSourceOfTable(CmTableId table) {
    return Run(THIS_OPERATION, {.tableId = table},
               [&](SmCall& call) { return mDatabase.Public_GetArchiveSourceOfTable(FindTable(call)); });
}

std::string CmServerClient::GetMetaDataOfTable(CmTableId table, const std::string& key) {
    return Run(THIS_OPERATION, {.tableId = table},
               [&](SmCall& call) { return mDatabase.Public_GetMetaDataOfTable(FindTable(call), key); });
}

void CmServerClient::SetMetaDataOfTable(CmTableId table, const std::string& key, const std::string& value) {
    Run(THIS_OPERATION, {.tableId = table},
        [&](SmCall& call) { mDatabase.Public_SetMetaDataOfTable(FindTable(call), key, value); });
}

CmDataFiles CmServerClient::GetDataFilesOfTable(CmTableId table, const CmTimeSlice& slice) {
    return Run(THIS_OPERATION, {.tableId = table},
               [&](SmCall& call) { return mDatabase.Public_GetDataFilesOfTable(FindTable(call), slice); });
}

void CmServerClient::ClearBufferOfTable(CmTableId table, SmClearBuffer clear) {
    Run(THIS_OPERATION, {.tableId = table},
        [&](SmCall& call) { mDatabase.Public_ClearBufferOfTable(FindTable(call), clear); });
}

void CmServerClient::BeginBufferingRecordsOfTable(CmTableId table) {
    Run(THIS_OPERATION, {.tableId = table}, [&](SmCall& call) {
        mDatabase.Public_BeginBufferingRecordsOfTable(FindTable(call));
        call.open->buffering.insert(table);
    });
}

void CmServerClient::CommitRecordsOfTable(CmTableId table, CmTimeStamp from) {
    Run(THIS_OPERATION, {.tableId = table, .time = &from},
        [&](SmCall& call) { mDatabase.Public_CommitRecordsOfTable(FindTable(call), from); });
}

void CmServerClient::BreakSequenceOfTable(CmTableId table, CmTimeStamp from) {
    Run(THIS_OPERATION, {.tableId = table, .time = &from},
        [&](SmCall& call) { mDatabase.Public_BreakSequenceOfTable(FindTable(call), from); });
}

// --- Columns ---

std::list<std::string> CmServerClient::ListColumnNames(CmTableId table) {
    return Run(THIS_OPERATION, {.tableId = table},
               [&](SmCall& call) { return mDatabase.Public_ListColumnNames(FindTable(call)); });
}

void CmServerClient::CreateTableColumn(CmTableId table, SmCreateColumn mode, const std::string& column) {
    Run(THIS_OPERATION, {.tableId = table, .name = &column},
        [&](SmCall& call) { mDatabase.Public_CreateTableColumn(FindTable(call), column, mode); });
}

SmColumnKind CmServerClient::GetTypeOfColumn(CmTableId table, const std::string& column) {
    return Run(THIS_OPERATION, {.tableId = table, .name = &column},
               [&](SmCall& call) { return mDatabase.Public_GetTypeOfColumn(FindTable(call), column); });
}

bool CmServerClient::GetTimeRangesOfColumn(CmTableId table, const std::string& column, SmRangeSource source,
                                           CmTimeSlices& ranges) {
    return Run(THIS_OPERATION, {.tableId = table, .name = &column}, [&](SmCall& call) {
        return mDatabase.Public_GetTimeRangesOfColumn(FindTable(call), column, source, ranges);
    });
}

bool CmServerClient::GetTimeRangesOfColumnInTimeRange(CmTableId table, const std::string& column, SmRangeSource source,
                                                      const CmTimeSlice& range, CmTimeSlices& ranges) {
    return Run(THIS_OPERATION, {.tableId = table, .name = &column}, [&](SmCall& call) {
        return mDatabase.Public_GetTimeRangesOfColumnInTimeRange(FindTable(call), column, source, range, ranges);
    });
}

bool CmServerClient::GetTimeRangesOfColumnExt(CmTableId table, const std::string& column, CmTimeSlices& ranges,
                                              CmTimeSlices& innerRanges) {
    return Run(THIS_OPERATION, {.tableId = table, .name = &column}, [&](SmCall& call) {
        return mDatabase.Public_GetTimeRangesOfColumnExt(FindTable(call), column, ranges, innerRanges);
    });
}

std::optional<std::vector<SmRecordedTable>> CmServerClient::GetRecordedTables(CmTableId table) {
    return Run(THIS_OPERATION, {.tableId = table},
               [&](SmCall& call) { return mDatabase.Public_GetRecordedTables(FindTable(call)); });
}

std::uint64_t CmServerClient::GetRevisionOfTable(CmTableId table) {
    return Run(THIS_OPERATION, {.tableId = table},
               [&](SmCall& call) { return mDatabase.Public_GetRevisionOfTable(FindTable(call)); });
}

}  // namespace NmDatabase
