#include "Database/SocketServer/RequestHandler.h"

#include <algorithm>
#include <map>
#include <type_traits>

#include "Database/Operations/ClientErrors.h"
#include "Database/Operations/ProtocolVersion.h"
#include "Database/SocketServer/Conversions.h"

using NmError::CmError;
using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

using namespace NmConversions;
using Id = SmRequestId;
using S = ImDirectRequestHandler;

// The failure codes that have a meaning across requests. The others only identify their row of the table.
enum SmFailureCode : std::uint16_t { NoCode = 0, ImportFailed = 16, WriteFailed = 53 };

SmSuccessResponse Success(bool result) { return {result}; }
SmIntegerResponse Integer(auto value) { return {static_cast<std::uint64_t>(value)}; }
std::uint32_t Low32(std::uint64_t value) { return static_cast<std::uint32_t>(value); }
SmArchives Archives(bool include) { return include ? SmArchives::Include : SmArchives::Exclude; }
SmSignTable Signing(bool on) { return on ? SmSignTable::Yes : SmSignTable::No; }
SmRangeSource Source(bool stored) { return stored ? SmRangeSource::Stored : SmRangeSource::Columns; }

// Closing succeeds unless data may have been lost. That is also the case if a stopping server refuses to close, because
// the client would never learn the outcome.
template <class DataLostError>
void ReportOnly(const auto& close) {
    try {
        close();
    } catch (const DataLostError&) {
        throw;
    } catch (const CmRequestError&) {
        throw;
    } catch (const CmError&) {
    }
}

CmResponse CommitRecords(S& session, const SmTableInfoRequest& request) {
    try {
        session.CommitRecordsOfTable(request.table, CmTimeStamp(request.value));
        return SmSuccessResponse{};
    } catch (const CmTableWriteCursorError& error) {
        return SmFailureResponse::Of(WriteFailed, error.GetDescription());
    }
}

CmResponse GetNextChunk(S& session, const SmTableDumpInfoRequest& request) {
    std::unique_ptr<CmChunk> chunk = session.GetNextChunkOfTableDump(request.dump);
    if (!chunk) return SmSuccessResponse{};
    return SmChunkResponse{std::move(chunk)};
}

void PutNextChunk(S& session, const SmTableDumpInfoRequest& request) {
    if (!request.chunk)
        NM_THROW(CmIntegrityError, "Request error: the chunk is empty!", CmIntegrityErrorCode::InvalidInput);
    session.PutNextChunkOfTableDump(request.dump, *request.chunk);
}

// A column that is named several times is read once.
SmRecordsResponse GetRecords(S& session, const SmGetRecordsRequest& request) {
    std::map<CmColumnId, SmRecordResponse> results;
    std::vector<CmColumnId> columns;
    std::vector<SmRecordRequest> slots;
    for (const CmColumnId column : request.columns) {
        const auto [result, isNew] = results.try_emplace(column);
        if (!isNew) continue;
        columns.push_back(column);
        slots.push_back({nullptr, &result->second.previous, &result->second.next});
    }
    session.GetRecords(request.cursor, columns, slots);
    for (std::size_t i = 0; i < columns.size(); ++i) results[columns[i]].record = std::move(slots[i].record);

    SmRecordsResponse response;
    for (const CmColumnId column : request.columns) response.records.push_back(results[column]);
    return response;
}

void AddRecords(S& session, SmAddRecordsRequest& request) {
    std::vector<SmRecordToWrite> records;
    for (SmAddRecordRequest& each : request.records) records.push_back({&each.record, each.state});
    session.AddRecords(request.cursor, records, request.columns);
}

void OpenSticker(S& session, const SmOpenStickerRequest& request) {
    const SmSticker sticker{request.sticker, CmTimeStamp(request.begin), CmTimeStamp(request.end)};
    if (request.createMode == SmOpenStickerRequest::Update) return session.UpdateSticker(request.table, sticker);
    if (request.createMode == SmOpenStickerRequest::Create) return session.CreateSticker(request.table, sticker);
    NM_THROW(CmIntegrityError, "Request error: create mode invalid!", CmIntegrityErrorCode::Unexpected);
}

struct SmRow {
    SmRequestId id;
    std::uint16_t failureCode;
    CmResponse (*serve)(S& session, CmPacketReader& reader, ImPeer& peer, std::uint16_t failureCode);
};

// An operation without a result is answered with success 0.
template <class Operation, class Request>
CmResponse Serve(S& session, CmPacketReader& reader, ImPeer&, std::uint16_t failureCode) {
    Request request;
    ReadBody(reader, request);
    try {
        if constexpr (std::is_void_v<std::invoke_result_t<Operation, S&, Request&>>) {
            Operation()(session, request);
            return SmSuccessResponse{};
        } else {
            return Operation()(session, request);
        }
    } catch (const CmError& error) {
        return SmFailureResponse::Of(failureCode, error.GetDescription());
    }
}

// This request has no failure response: an error ends the connection.
CmResponse ServeGetEvent(S& session, CmPacketReader& reader, ImPeer& peer, std::uint16_t) {
    SmInfoRequest request;
    ReadBody(reader, request);
    return ToResponse(session.GetEvent(ParseTimeout(request.text), [&peer] { return peer.HasLeft(); }));
}

// CmSecureRequestHandler answers this request and never passes it on.
CmResponse RefuseAuthentication(S&, CmPacketReader&, ImPeer&, std::uint16_t) {
    NM_THROW(CmIntegrityError, "Internal error: unexpected condition!", CmIntegrityErrorCode::Unexpected);
}

template <class Operation, class Result, class Request>
Request RequestOf(Result (Operation::*)(S&, Request&) const);

// The operation is a lambda without captures. The type of its second parameter is the structure of the request.
template <class Operation>
constexpr SmRow Row(SmRequestId id, std::uint16_t failureCode, Operation) {
    return {id, failureCode, Serve<Operation, decltype(RequestOf(&Operation::operator()))>};
}

// clang-format off
constexpr SmRow Rows[] = {
    Row(Id::Version, NoCode, [](S&, SmVersionRequest&) {
        return SmVersionResponse{ProtocolVersion.first, ProtocolVersion.second};
    }),
    Row(Id::StartListeningForEvents, 88, [](S& s, SmInfoRequest& r) {
        s.StartListeningForEvents(Low32(r.value), ParseEventIds(r.text));
        return Integer(0);
    }),
    Row(Id::StopListeningForEvents, 89, [](S& s, SmInfoRequest&) { s.StopListeningForEvents(); }),
    {Id::GetEvent, NoCode, ServeGetEvent},
    Row(Id::ListBanks, 3, [](S& s, SmInfoRequest&) { return ToStringList(s.ListBanks()); }),
    Row(Id::AddBank, 4, [](S& s, SmAddBankRequest& r) { s.AddBank(ToBankInfo(r)); }),
    Row(Id::RemoveBank, 5, [](S& s, SmRemoveBankRequest& r) {
        s.RemoveBank(r.bank, r.deleteFiles ? SmBankFiles::Delete : SmBankFiles::Keep);
    }),
    Row(Id::GetDiskUsageOfBank, 7, [](S& s, SmByteArrayRequest& r) {
        const SmBankDiskUsage usage = s.GetDiskUsageOfBank(r.bytes);
        return SmDiskUsageResponse{usage.used, usage.available, usage.locked};
    }),
    Row(Id::GetArchiveInfo, 9, [](S& s, SmInfoRequest&) { return SmByteArrayResponse{s.GetArchiveInfo()}; }),
    Row(Id::ApplyConfiguration, 10, [](S& s, SmByteArrayRequest& r) { s.ApplyConfiguration(r.bytes); }),
    Row(Id::ListTableNames, 11, [](S& s, SmListTableNamesRequest& r) {
        return ToStringList(s.ListTableNames(r.bank, Archives(r.withArchives)));
    }),
    Row(Id::OpenTable, 17, [](S& s, SmOpenTableRequest& r) {
        return SmTableResponse{s.OpenTable(SmCreateMode{r.createMode}, {r.name, r.bank, r.description, r.group,
            SmColumnSet{r.columnSet}, r.deviceType})};
    }),
    Row(Id::CloseTable, WriteFailed, [](S& s, SmCloseTableRequest& r) {
        ReportOnly<CmClientTableWriteCursorError>([&] { s.CloseTable(r.table); });
    }),
    Row(Id::DeleteTable, 18, [](S& s, SmDeleteTableRequest& r) { s.DeleteTable(r.name, r.options); }),
    Row(Id::OpenTableDump, 13, [](S& s, SmOpenTableDumpRequest& r) {
        return SmDumpResponse{s.OpenTableDump(SmDumpAccess{r.accessMode}, r.name)};
    }),
    Row(Id::CloseTableDump, ImportFailed, [](S& s, SmCloseTableDumpRequest& r) {
        ReportOnly<CmClientTableDumpWriterError>([&] { s.CloseTableDump(r.dump, r.option); });
    }),
    Row(Id::GetNumberOfChunksInTableDump, 14, [](S& s, SmTableDumpInfoRequest& r) {
        return Integer(s.GetNumberOfChunksInTableDump(r.dump));
    }),
    Row(Id::GetNextChunkOfTableDump, 15, [](S& s, SmTableDumpInfoRequest& r) { return GetNextChunk(s, r); }),
    Row(Id::PutNextChunkOfTableDump, ImportFailed, [](S& s, SmTableDumpInfoRequest& r) { PutNextChunk(s, r); }),
    Row(Id::ListColumnNames, 24, [](S& s, SmTableInfoRequest& r) { return ToStringList(s.ListColumnNames(r.table)); }),
    Row(Id::GetDescriptionOfTable, 19, [](S& s, SmTableInfoRequest& r) {
        return ToStringList(s.GetDescriptionOfTable(r.table));
    }),
    Row(Id::GetDiskUsageOfTable, 20, [](S& s, SmInfoRequest& r) { return ToResponse(s.GetDiskUsageOfTable(r.text)); }),
    Row(Id::GetArchiveSourceOfTable, 21, [](S& s, SmTableInfoRequest& r) {
        return ToStringList(s.GetArchiveSourceOfTable(r.table));
    }),
    Row(Id::GetMetaDataOfTable, 22, [](S& s, SmGetMetaDataOfTableRequest& r) {
        return ToStringList(s.GetMetaDataOfTable(r.table, r.key));
    }),
    Row(Id::SetMetaDataOfTable, 23, [](S& s, SmSetMetaDataOfTableRequest& r) {
        s.SetMetaDataOfTable(r.table, r.key, r.value);
    }),
    Row(Id::BeginBufferingRecordsOfTable, 47, [](S& s, SmTableInfoRequest& r) {
        s.BeginBufferingRecordsOfTable(r.table);
    }),
    Row(Id::CommitRecordsOfTable, 48, [](S& s, SmTableInfoRequest& r) { return CommitRecords(s, r); }),
    Row(Id::OpenCursor, 33, [](S& s, SmOpenCursorRequest& r) {
        return SmCursorResponse{s.OpenCursor(SmCursorKind{r.kind}, r.table)};
    }),
    Row(Id::CloseCursor, WriteFailed, [](S& s, SmCloseCursorRequest& r) {
        ReportOnly<CmClientTableWriteCursorError>([&] { s.CloseCursor(r.cursor); });
    }),
    Row(Id::GetCurrentTimeStampOfTableReadCursor, 34, [](S& s, SmCursorInfoRequest& r) {
        return SmTimeStampResponse{{s.GetCurrentTimeStampOfTableReadCursor(r.cursor)}};
    }),
    Row(Id::GetColumnIdOfTableReadCursor, 35, [](S& s, SmCursorInfoRequest& r) {
        return Integer(s.GetColumnIdOfTableReadCursor(r.cursor, r.text));
    }),
    Row(Id::GetColumnIdOfTableWriteCursor, 36, [](S& s, SmCursorInfoRequest& r) {
        return Integer(s.GetColumnIdOfTableWriteCursor(r.cursor, r.text));
    }),
    Row(Id::GetNumberOfSubRecordsOfCursor, 44, [](S& s, SmCursorInfoRequest& r) {
        return Integer(s.GetNumberOfSubRecordsOfCursor(r.cursor, Low32(r.value)));
    }),
    Row(Id::MoveFirst, 37, [](S& s, SmMoveFirstRequest& r) { return Success(s.MoveFirst(r.cursor, r.column)); }),
    Row(Id::MoveLast, 38, [](S& s, SmMoveLastRequest& r) { return Success(s.MoveLast(r.cursor, r.column)); }),
    Row(Id::MovePrevious, 39, [](S& s, SmMovePreviousRequest& r) {
        return Success(s.MovePrevious(r.cursor, r.column));
    }),
    Row(Id::MoveNext, 40, [](S& s, SmMoveNextRequest& r) { return Success(s.MoveNext(r.cursor, r.column)); }),
    Row(Id::MoveTo, 41, [](S& s, SmMoveToRequest& r) {
        return Success(s.MoveTo(r.cursor, r.column, CmTimeStamp(r.time), SmMoveMode{r.mode}));
    }),
    Row(Id::GetTimeSliceOfCursor, 42, [](S& s, SmCursorInfoRequest& r) {
        const CmTimeSlice slice = s.GetTimeSliceOfCursor(r.cursor, Low32(r.value));
        return SmTimeStampResponse{{slice.GetBegin(), slice.GetEnd()}};
    }),
    Row(Id::GetRecords, 46, [](S& s, SmGetRecordsRequest& r) { return GetRecords(s, r); }),
    Row(Id::AddRecords, WriteFailed, [](S& s, SmAddRecordsRequest& r) { AddRecords(s, r); }),
    Row(Id::VerifyDirectoryAsBank, 55, [](S& s, SmVerifyDirectoryAsBankRequest& r) {
        return Success(s.VerifyDirectoryAsBank(r.directory, r.probe ? SmProbe::Yes : SmProbe::No));
    }),
    Row(Id::ListDirectories, 56, [](S& s, SmInfoRequest& r) { return ToStringList(s.ListDirectories(r.text)); }),
    Row(Id::SetMasterPasswordOfBank, 58, [](S& s, SmSetMasterPasswordOfBankRequest& r) {
        s.SetMasterPasswordOfBank(r.bank, r.password);
    }),
    Row(Id::MoveTableToOtherBank, 59, [](S& s, SmMoveTableToOtherBankRequest& r) {
        s.MoveTableToOtherBank(r.name, r.targetBank, r.password, r.algorithm, r.sizeToEncrypt, Signing(r.signing));
    }),
    Row(Id::MoveAllTablesToOtherBank, 60, [](S& s, SmMoveAllTablesToOtherBankRequest& r) {
        s.MoveAllTablesToOtherBank(r.sourceBank, r.targetBank);
    }),
    Row(Id::EncryptTable, 61, [](S& s, SmEncryptTableRequest& r) {
        s.EncryptTable(r.name, r.password, r.algorithm, r.sizeToEncrypt);
    }),
    Row(Id::GetRepairInfo, 62, [](S& s, SmInfoRequest&) { return SmByteArrayResponse{s.GetRepairInfo()}; }),
    Row(Id::TriggerArchivingOfBank, 63, [](S& s, SmByteArrayRequest& r) { s.TriggerArchivingOfBank(r.bytes); }),
    Row(Id::MakeDirectory, 64, [](S& s, SmInfoRequest& r) { s.MakeDirectory(r.text); }),
    Row(Id::ListFilesystemDiskUsage, 65, [](S& s, SmInfoRequest&) { return ToResponse(s.ListFilesystemDiskUsage()); }),
    Row(Id::MakeTableArchiveOfOtherTable, 66, [](S& s, SmMakeTableArchiveOfOtherTableRequest& r) {
        s.MakeTableArchiveOfOtherTable(r.archiveName, r.liveName);
    }),
    Row(Id::SignTable, 67, [](S& s, SmSignTableRequest& r) { s.SignTable(r.name, Signing(r.signing)); }),
    Row(Id::VerifyDirectoryExistence, 68, [](S& s, SmVerifyDirectoryExistenceRequest& r) {
        return Success(s.VerifyDirectoryExistence(r.directory));
    }),
    Row(Id::VerifyDirectoryAsNewBank, 55, [](S& s, SmVerifyDirectoryAsNewBankRequest& r) {
        return Success(s.VerifyDirectoryAsNewBank(r.directory));
    }),
    Row(Id::GetTimeRangesOfColumn, 69, [](S& s, SmColumnTimeRangesRequest& r) {
        SmTimeSliceListResponse list;
        list.includesTable = s.GetTimeRangesOfColumn(r.table, r.column, Source(r.stored), list.slices);
        return list;
    }),
    Row(Id::GetTimeRangesOfColumnExt, 69, [](S& s, SmColumnTimeRangesRequest& r) {
        SmTimeSliceListExtResponse list;
        list.includesTable = s.GetTimeRangesOfColumnExt(r.table, r.column, list.slices, list.innerSlices);
        return list;
    }),
    Row(Id::GetTimeRangesOfColumnInTimeRange, 69, [](S& s, SmColumnTimeRangesInTimeRangeRequest& r) {
        SmTimeSliceListResponse list;
        list.includesTable = s.GetTimeRangesOfColumnInTimeRange(r.table, r.column, Source(r.stored), ToSlice(r.begin,
            r.end), list.slices);
        return list;
    }),
    Row(Id::HasTables, 70, [](S& s, SmInfoRequest& r) { return Integer(s.Client_HasTables(r.text)); }),
    Row(Id::CreateLocalArchiveOfTable, 72, [](S& s, SmCreateLocalArchiveOfTableRequest& r) {
        return ToStringList(s.CreateLocalArchiveOfTable(r.name, r.archiveName, SmEmptyTest::AskBank));
    }),
    Row(Id::ClearBufferOfTable, 73, [](S& s, SmTableInfoRequest& r) {
        s.ClearBufferOfTable(r.table, r.value == 1 ? SmClearBuffer::KeepNewest : SmClearBuffer::Everything);
    }),
    Row(Id::GetDataFilesOfTable, 74, [](S& s, SmTableInfoRequest& r) {
        return ToResponse(s.GetDataFilesOfTable(r.table, ToSlice(r.value, r.secondValue)));
    }),
    Row(Id::OpenSticker, 76, [](S& s, SmOpenStickerRequest& r) { OpenSticker(s, r); }),
    Row(Id::DeleteSticker, 77, [](S& s, SmDeleteStickerRequest& r) { s.DeleteSticker(r.table, r.sticker); }),
    Row(Id::TableHasData, 82, [](S& s, SmInfoRequest& r) { return Integer(s.TableHasData(r.text)); }),
    Row(Id::ListBankStatus, 83, [](S& s, SmInfoRequest& r) {
        return ToResponse(s.ListBankStatus(), r.value == 1 ? SmProblems::Include : SmProblems::LeaveOut);
    }),
    Row(Id::BankHasData, 71, [](S& s, SmInfoRequest& r) { return Integer(s.BankHasData(r.text)); }),
    Row(Id::GetAuthenticationMethods, NoCode, [](S&, SmInfoRequest&) { return Integer(0); }),
    Row(Id::GetColumnTypeByIdOfTableReadCursor, 35, [](S& s, SmCursorInfoRequest& r) {
        return Integer(s.GetColumnTypeByIdOfTableReadCursor(r.cursor, Low32(r.value)));
    }),
    Row(Id::GetColumnNamesByTypeOfTheTableReadCursor, 35, [](S& s, SmCursorInfoRequest& r) {
        return ToStringList(s.GetColumnNamesByTypeOfTheTableReadCursor(r.cursor, SmColumnKind{Low32(r.value)}));
    }),
    Row(Id::TableExists, 86, [](S& s, SmInfoRequest& r) {
        return Integer(s.TableExists(r.text, Archives(r.value != 0)));
    }),
    Row(Id::BreakSequenceOfTable, 87, [](S& s, SmTableInfoRequest& r) {
        s.BreakSequenceOfTable(r.table, CmTimeStamp(r.value));
    }),
    Row(Id::GetTypeOfColumn, 27, [](S& s, SmGetColumnTypeRequest& r) {
        return Integer(s.GetTypeOfColumn(r.table, r.column));
    }),
    Row(Id::CreateTableColumn, 90, [](S& s, SmCreateColumnRequest& r) {
        s.CreateTableColumn(r.table, r.exclusive ? SmCreateColumn::Exclusively : SmCreateColumn::OrOpen, r.column);
    }),
    Row(Id::GetEarliestMediaTime, 81, [](S& s, SmInfoRequest& r) {
        return SmTimeStampResponse{{s.GetEarliestMediaTime(r.text)}};
    }),
    Row(Id::ServerStopping, 91, [](S& s, SmInfoRequest&) { s.ServerStopping(); }),
    Row(Id::IsBankMasterPasswordValid, 86, [](S& s, SmInfoRequest& r) {
        const auto [bankPath, password] = SplitLine(r.text);
        return Integer(s.IsBankMasterPasswordValid(password, bankPath));
    }),
    Row(Id::SetStickers, 79, [](S& s, SmSetStickersRequest& r) { s.SetStickers(ToStickerList(r)); }),
    Row(Id::GetStickerSize, 78, [](S& s, SmGetStickerSizeRequest& r) {
        return Integer(s.GetStickerSize(r.table, r.sticker));
    }),
    {Id::Authenticate, NoCode, RefuseAuthentication},
};
// clang-format on
static_assert(std::ranges::is_sorted(Rows, {}, &SmRow::id));

const SmRow& RequestFromId(SmRequestId id) {
    const SmRow* const row = std::ranges::lower_bound(Rows, id, {}, &SmRow::id);
    if (row == std::end(Rows) || row->id != id)
        NM_THROW(CmRequestError, "Received request header with unknown identification!", CmRequestError::Malformed);
    return *row;
}

}  // namespace

void CmRequestHandler::CheckRequestId(SmRequestId id) { RequestFromId(id); }

CmResponse CmRequestHandler::HandleRequest(SmRequestId id, CmPacketReader& reader, ImPeer& peer) {
    const SmRow& row = RequestFromId(id);
    return row.serve(*mSession, reader, peer, row.failureCode);
}

}  // namespace NmDatabase
