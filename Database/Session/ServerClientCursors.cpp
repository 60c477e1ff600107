// A session's operations on cursors and dumps.
#include "Database/Session/Call.h"
#include "Primitives/Common/Strings.h"

using NmError::CmError;
using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;

namespace NmDatabase {
namespace {

constexpr SmFailureEvent OpenReadCursorFailure{SmEventId::OpenTableReadCursorFailed,
                                               "Opening table read cursor ({id}) failed!\n\n"};
constexpr SmFailureEvent OpenArchiveCursorFailure{SmEventId::OpenTableReadCursorFailed,
                                                  "Opening archive table read cursor ({id}) failed!\n\n"};
constexpr SmFailureEvent OpenWriteCursorFailure{SmEventId::OpenTableWriteCursorFailed,
                                                "Opening table write cursor ({id}) failed!\n\n"};
constexpr SmFailureEvent OpenDumpReaderFailure{SmEventId::OpenDumpReaderFailed,
                                               "Opening dump reader for table '{name}' failed!\n\n"};
constexpr SmFailureEvent OpenDumpWriterFailure{SmEventId::OpenDumpWriterFailed,
                                               "Opening dump writer for table '{name}' failed!\n\n"};

constexpr char InvalidAccessMode[] = "Request error: access mode invalid!";

// These look up the call's identifier. Those for cursors also note the table in the call if they succeed.
SmOpenCursor& FindCursor(SmCall& call) {
    SmOpenCursor& cursor = call.open->cursors.Find(call.id);
    call.table = cursor.table.get();
    return cursor;
}

SmOpenCursor& FindTableWriteCursor(SmCall& call, const char* refusal) {
    SmOpenCursor& cursor = call.open->cursors.Find(call.id);
    if (cursor.writer == nullptr) NM_THROW(CmIntegrityError, refusal, CmIntegrityErrorCode::InvalidState);
    call.table = cursor.table.get();
    return cursor;
}

CmDumpReader& FindDumpReader(SmCall& call, const char* refusal) {
    const SmOpenDump& entry = call.open->dumps.Find(call.id);
    if (!entry.reader) NM_THROW(CmIntegrityError, refusal, CmIntegrityErrorCode::InvalidState);
    return *entry.reader;
}

}  // namespace

// --- Opening and closing cursors ---

CmCursorId CmServerClient::OpenCursor(SmCursorKind kind, CmTableId table, const SmRecordedSpan& recorded) {
    return Run(THIS_OPERATION, {.tableId = table}, [&](SmCall& call) {
        call.id = call.open->cursors.GetNextIdentifier();
        SmOpenCursor cursor{.tableId = table};
        switch (kind) {
            case SmCursorKind::TableRead:
                call.event = &OpenReadCursorFailure;
                cursor.reader = mDatabase.Public_OpenTableReadCursor(FindTable(call));
                break;
            case SmCursorKind::ArchiveRead:
                call.event = &OpenArchiveCursorFailure;
                cursor.reader = mDatabase.Public_OpenArchiveTableReadCursor(FindTable(call), recorded);
                cursor.recorded = recorded;
                cursor.columns = FindTable(call).GetColumnNames();
                break;
            case SmCursorKind::RecordingWrite:
                call.event = &OpenWriteCursorFailure;
                cursor.writer = mDatabase.Public_OpenTableWriteCursor(FindTableToRecord(call));
                break;
            case SmCursorKind::DirectWrite:
                cursor.writer = mDatabase.Public_OpenDirectTableWriteCursor(FindTable(call));
                cursor.writeState.isOnePiece = true;
                break;
            default:
                NM_THROW(CmIntegrityError, InvalidAccessMode, CmIntegrityErrorCode::Unexpected);
        }
        cursor.table = call.open->tables.Find(table);
        return call.open->cursors.Add(std::move(cursor));
    });
}

void CmServerClient::CloseCursorEntry(const SmOpenCursor& cursor) {
    if (cursor.reader != nullptr) return mDatabase.Public_CloseTableReadCursor(*cursor.table, cursor.reader);
    try {
        mDatabase.Public_CloseTableWriteCursor(*cursor.table, cursor.writer);
    } catch (const CmError& cause) {
        NM_THROW(CmClientTableWriteCursorError, "Error closing table write cursor!",
                 CmClientTableWriteCursorError::Close, cause);
    }
}

void CmServerClient::CloseCursor(CmCursorId cursor) {
    Run(THIS_OPERATION, {.id = cursor}, [&](SmCall& call) {
        FindCursor(call);
        CloseCursorEntry(call.open->cursors.Take(cursor));
    });
}

// --- Reading ---

void CmServerClient::FollowTable(SmOpenCursor& cursor, CmTablePtr& open) {
    if (!open->IsActive())
        mDatabase.Public_CloseTable(std::exchange(open, mDatabase.Public_OpenTable(open->GetName())));
    if (open->GetColumnNames() != cursor.columns) return;
    SmRecordedSpan recorded = *cursor.recorded;
    recorded.start = cursor.reader->GetPlace();
    NmInterface::ImTableReadCursor* const reader = mDatabase.Public_OpenArchiveTableReadCursor(*open, recorded);
    mDatabase.Public_CloseTableReadCursor(*cursor.table, std::exchange(cursor.reader, reader));
    cursor.table = open;
}

NmInterface::ImTableReadCursor& CmServerClient::FindTableReadCursor(SmCall& call) {
    SmOpenCursor& cursor = call.open->cursors.Find(call.id);
    if (cursor.reader == nullptr)
        NM_THROW(CmIntegrityError, "Request error: cursor is neither a read cursor or a table read cursor!",
                 CmIntegrityErrorCode::InvalidState);
    // If that fails, the old cursor says why it cannot be used.
    if (cursor.recorded && !cursor.table->IsActive())
        NmError::Attempt([&] { FollowTable(cursor, call.open->tables.Find(cursor.tableId)); });
    call.table = cursor.table.get();
    return *cursor.reader;
}

// Like FindTableReadCursor, but also notes the table of a write cursor, which it then refuses.
NmInterface::ImTableReadCursor& CmServerClient::FindTableReadCursorForQuery(SmCall& call) {
    FindCursor(call);
    return FindTableReadCursor(call);
}

NmTimeStamp::CmTimeStamp CmServerClient::GetCurrentTimeStampOfTableReadCursor(CmCursorId cursor) {
    return Run(THIS_OPERATION, {.id = cursor},
               [&](SmCall& call) { return FindTableReadCursorForQuery(call).GetCurrentTimeStamp(); });
}

NmInterface::SmCursorPlace CmServerClient::GetPlaceOfTableReadCursor(CmCursorId cursor) {
    return Run(THIS_OPERATION, {.id = cursor},
               [&](SmCall& call) { return FindTableReadCursorForQuery(call).GetPlace(); });
}

CmColumnId CmServerClient::GetColumnIdOfTableReadCursor(CmCursorId cursor, const std::string& column) {
    return Run(THIS_OPERATION, {.id = cursor, .name = &column},
               [&](SmCall& call) { return FindTableReadCursorForQuery(call).GetColumnId(column); });
}

SmColumnKind CmServerClient::GetColumnTypeByIdOfTableReadCursor(CmCursorId cursor, CmColumnId column) {
    return Run(THIS_OPERATION, {.id = cursor, .column = column},
               [&](SmCall& call) { return FindTableReadCursorForQuery(call).GetColumnType(column); });
}

std::list<std::string> CmServerClient::GetColumnNamesByTypeOfTheTableReadCursor(CmCursorId cursor, SmColumnKind kind) {
    return Run(THIS_OPERATION, {.id = cursor}, [&](SmCall& call) {
        std::list<std::string> names;
        FindTableReadCursorForQuery(call).GetColumnNamesOfType(kind, names);
        return names;
    });
}

bool CmServerClient::MoveFirst(CmCursorId cursor, CmColumnId column) {
    return Run(THIS_OPERATION, {.id = cursor, .column = column},
               [&](SmCall& call) { return FindTableReadCursor(call).MoveFirst(column); });
}

bool CmServerClient::MoveLast(CmCursorId cursor, CmColumnId column) {
    return Run(THIS_OPERATION, {.id = cursor, .column = column},
               [&](SmCall& call) { return FindTableReadCursor(call).MoveLast(column); });
}

bool CmServerClient::MovePrevious(CmCursorId cursor, CmColumnId column) {
    return Run(THIS_OPERATION, {.id = cursor, .column = column},
               [&](SmCall& call) { return FindTableReadCursor(call).MovePrevious(column); });
}

bool CmServerClient::MoveNext(CmCursorId cursor, CmColumnId column) {
    return Run(THIS_OPERATION, {.id = cursor, .column = column},
               [&](SmCall& call) { return FindTableReadCursor(call).MoveNext(column); });
}

bool CmServerClient::MoveTo(CmCursorId cursor, CmColumnId column, CmTimeStamp time, SmMoveMode mode) {
    return Run(THIS_OPERATION, {.id = cursor, .column = column, .time = &time},
               [&](SmCall& call) { return FindTableReadCursor(call).MoveTo(column, time, mode); });
}

NmTimeStamp::CmTimeSlice CmServerClient::GetTimeSliceOfCursor(CmCursorId cursor, CmColumnId column) {
    return Run(THIS_OPERATION, {.id = cursor, .column = column},
               [&](SmCall& call) { return FindTableReadCursor(call).GetTimeSlice(column); });
}

std::uint32_t CmServerClient::GetNumberOfSubRecordsOfCursor(CmCursorId cursor, CmColumnId column) {
    return Run(THIS_OPERATION, {.id = cursor, .column = column},
               [&](SmCall& call) { return FindTableReadCursor(call).GetNumberOfSubRecords(column); });
}

void CmServerClient::GetRecords(CmCursorId cursor, std::span<const CmColumnId> columns,
                                std::span<SmRecordRequest> requests) {
    Run(THIS_OPERATION, {.id = cursor}, [&](SmCall& call) {
        NmInterface::ImTableReadCursor& reader = FindTableReadCursor(call);
        if (columns.size() != requests.size())
            NM_THROW(CmIntegrityError, "Request error: column ids and record array sizes must match!",
                     CmIntegrityErrorCode::InvalidState);
        reader.GetRecords(columns, requests);
    });
}

// --- Writing ---

CmColumnId CmServerClient::GetColumnIdOfTableWriteCursor(CmCursorId cursor, const std::string& column) {
    return Run(THIS_OPERATION, {.id = cursor, .name = &column}, [&](SmCall& call) {
        FindCursor(call);
        SmOpenCursor& entry = FindTableWriteCursor(call, "Request error: mismatched cursor id specified!");
        auto found = entry.columnIds.find(column);
        if (found == entry.columnIds.end()) {
            entry.columnNames.push_back(
                mDatabase.Public_GetColumnIdOfTableWriteCursor(*entry.table, entry.writer, column));
            found = entry.columnIds.emplace(column, static_cast<CmColumnId>(entry.columnNames.size() - 1)).first;
        }
        return call.column = found->second;
    });
}

void CmServerClient::AddRecords(CmCursorId cursor, CmRecordsToWrite records, std::span<const CmColumnId> columns) {
    Run(THIS_OPERATION, {.id = cursor}, [&](SmCall& call) {
        SmOpenCursor& entry =
            FindTableWriteCursor(call, "Request error: did not get a table write cursor as expected!");
        entry.batchColumns.resize(columns.size());
        for (std::size_t i = 0; i < columns.size(); ++i) {
            if (columns[i] >= entry.columnNames.size())
                NM_THROW(CmIntegrityError, "Request error: column id of table write cursor does not exist!",
                         CmIntegrityErrorCode::InvalidState);
            entry.batchColumns[i] = entry.columnNames[columns[i]];
        }
        entry.writeState.isBuffering = call.open->buffering.contains(entry.tableId);
        mDatabase.Public_AddRecords(entry.writeState, *entry.table, entry.writer, entry.batchColumns, records);
    });
}

// --- Dumps ---

CmDumpId CmServerClient::OpenTableDump(SmDumpAccess access, const std::string& name) {
    return Run(THIS_OPERATION, {.name = &name}, [&](SmCall& call) {
        SmOpenDump dump{.tableName = name};
        if (access == SmDumpAccess::Read) {
            call.event = &OpenDumpReaderFailure;
            dump.reader = mDatabase.Public_OpenTableDumpReader(name);
        } else if (access == SmDumpAccess::Write) {
            call.event = &OpenDumpWriterFailure;
            dump.writer = mDatabase.Public_OpenTableDumpWriter(name);
            call.open->imports.insert(name);
        } else {
            NM_THROW(CmIntegrityError, InvalidAccessMode, CmIntegrityErrorCode::Unexpected);
        }
        return call.id = call.open->dumps.Add(std::move(dump));
    });
}

void CmServerClient::CloseTableDump(CmDumpId dump, const std::string& option) {
    Run(THIS_OPERATION, {.id = dump}, [&](SmCall& call) {
        const SmOpenDump entry = call.open->dumps.Take(dump);
        if (entry.reader) return mDatabase.Public_CloseTableDumpReader(entry.tableName, entry.reader.get());
        call.open->imports.erase(entry.tableName);
        if (NmCommon::EqualsNoCase(option, DiscardDumpOption))
            return mDatabase.Public_CloseTableDumpWriter(entry.tableName, entry.writer.get(), SmImport::Discard, {});
        try {
            mDatabase.Public_CloseTableDumpWriter(entry.tableName, entry.writer.get(), SmImport::Commit, option);
        } catch (const CmError& cause) {
            NM_THROW(CmClientTableDumpWriterError, "Error closing table dump writer!",
                     CmClientTableDumpWriterError::Commit, cause);
        }
    });
}

std::uint64_t CmServerClient::GetNumberOfChunksInTableDump(CmDumpId dump) {
    return Run(THIS_OPERATION, {.id = dump}, [&](SmCall& call) {
        return mDatabase.Public_GetNumberOfChunksInTableDump(
            FindDumpReader(call, "Request error: getting number of chunks is only possible for table dump readers!"));
    });
}

std::unique_ptr<CmChunk> CmServerClient::GetNextChunkOfTableDump(CmDumpId dump) {
    return Run(THIS_OPERATION, {.id = dump}, [&](SmCall& call) {
        CmDumpReader& reader =
            FindDumpReader(call, "Request error: getting next chunk is only possible for table dump readers!");
        auto chunk = std::make_unique<CmChunk>();
        if (!mDatabase.Public_GetNextChunkOfTableDump(reader, *chunk)) chunk.reset();
        return chunk;
    });
}

void CmServerClient::PutNextChunkOfTableDump(CmDumpId dump, const CmChunk& chunk) {
    Run(THIS_OPERATION, {.id = dump}, [&](SmCall& call) {
        const SmOpenDump& entry = call.open->dumps.Find(dump);
        if (!entry.writer)
            NM_THROW(CmIntegrityError, "Request error: putting next chunk is only possible for table dump writers!",
                     CmIntegrityErrorCode::InvalidState);
        mDatabase.Public_PutNextChunkOfTableDump(*entry.writer, chunk);
    });
}

}  // namespace NmDatabase
