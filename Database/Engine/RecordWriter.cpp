#include "Database/Engine/RecordWriter.h"

#include <algorithm>
#include <limits>

#include "Database/ColumnBank/ColumnNames.h"
#include "MediaProcessing/GenericByteData/PacketFormat.h"
#include "Primitives/BitStream/ByteOrder.h"

namespace NmDatabase {
namespace {

bool IsFarOverdue(CmTable& table, const SmTableSplitSettings& settings) {
    constexpr std::uint64_t largestHalf = std::numeric_limits<std::uint64_t>::max() / 2;
    return CmTableSplitter::IsSplitDue(table, std::min(settings.maxSize, largestHalf) * 2, settings.maxTime * 2);
}

// Looks at the type and the length in front of the first packet; see doc/packets.md.
bool BeginsWithPacket(const CmRecord& record) {
    using NmMediaProcessing::SmPacketType;
    constexpr std::size_t lengthOffset = 2, headerSize = 6;
    const auto packet =
        record.GetSubRecords().empty() ? record.GetPayload() : record.GetSubRecords().front().GetPayload();
    if (packet.size() <= headerSize) return false;
    const std::uint32_t type = NmBitStream::Load<std::endian::big, std::uint16_t>(packet.data());
    if (!SmPacketType::IsSingle(type)) return SmPacketType::IsBlock(type) || type == SmPacketType::Multi;
    const auto length = NmBitStream::Load<std::endian::big, std::uint32_t>(packet.data() + lengthOffset);
    return length == 0 || (length > headerSize && length <= packet.size());
}

}  // namespace

CmTableWriteCursor* CmRecordWriter::OpenTableWriteCursor(CmTable& table) {
    const std::string name = table.GetName();
    const std::string message = "Error creating local archive of table '" + name + "' with name ''!";
    return WrapErrors<CmTableError>(NM_LOCATION, message, CmTableError::CreateLocalArchive, [&] {
        TableReservationsScope scope(mContext.reservations);
        mContext.WaitAndReserve(scope, name);
        table.ThrowIfNotActive();
        mSplitter.SplitLiveTable(name);
        mLifeCycle.UpdateTableDatabaseState(table, RecoveryAction::Repair);
        return table.OpenWriteCursorWithSigning();
    });
}

void CmRecordWriter::CloseTableWriteCursor(CmTable& table, CmTableWriteCursor* cursor) {
    CmScopedTableWriteCursor scopedCursor(table, cursor);
    mContext.archiveMap.CommitAgedBufferedArchives(table, mLifeCycle);
    TableReservationsScope scope(mContext.reservations);
    mContext.WaitAndReserve(scope, table.GetName());
    table.ThrowIfNotActive();
    scopedCursor.Close();
    mLifeCycle.SettleRow(table);
}

void CmRecordWriter::AddRecords(SmWriteCheckState& state, CmTable& table, CmTableWriteCursor* cursor,
                                CmColumnNames columns, CmRecordsToWrite records) {
    // The open files of a bank whose disk has been replaced or covered by another still accept records, which nobody
    // would find again.
    const ImStorageBank* const bank = table.GetStorageBank();
    if (bank != nullptr && !bank->IsInPlace())
        NM_THROW(NmError::CmError, "Bank '" + bank->GetPath() + "' is unavailable!");
    const bool checked = CheckDiskSpace(state, table, records);
    if (checked) CheckPackets(state, table, columns, records);
    table.AddRecords(cursor, columns, records, checked ? SmTrim::Yes : SmTrim::No);
    if (checked || state.postponedSplits != 0) SplitIfDue(state, table, checked);
}

bool CmRecordWriter::CheckDiskSpace(SmWriteCheckState& state, CmTable& table, CmRecordsToWrite records) const {
    if (records.empty()) return false;
    const SmTableSplitSettings& settings = mContext.configuration.tableSplit;
    const NmTimeStamp::CmTimeStamp time = records.front().record->GetBeginTime();
    if (time < state.nextCheckTime && !state.nextCheck.IsOver()) return false;
    if (table.GetPrebufferMode() == pre_buffer_mode_t::Memory && table.IsBuffering()) return false;
    state.nextCheckTime = time + settings.periodicCheckInterval;
    state.nextCheck = NmThread::CmDeadline::ExactlyAfter(settings.periodicCheckInterval);
    table.NoteArrival();
    const ImStorageBank* const bank = table.GetStorageBank();
    if (bank != nullptr && bank->GetAvailableDiskSpace() < settings.minimumFreeDisk)
        NM_THROW(CmWriteCursorNoDiskSpaceError, "Not enough disk space available to add record!",
                 CmWriteCursorNoDiskSpaceError::NoDiskSpace);
    return true;
}

// They are stored all the same, because a client may keep data of its own and read it back through the port.
void CmRecordWriter::CheckPackets(SmWriteCheckState& state, const CmTable& table, CmColumnNames columns,
                                  CmRecordsToWrite records) const {
    if (state.areMissingPacketsReported) return;
    for (std::size_t i = 0; i < records.size(); ++i) {
        if (columns[i] != MediaColumnName || BeginsWithPacket(*records[i].record)) continue;
        state.areMissingPacketsReported = true;
        return mContext.events.PostEvent({SmEventId::MediaWithoutPackets,
                                          SmSeverity::Warning,
                                          "The media that a client stores in table '" + table.GetName() +
                                              "' are no media packets, so they cannot be played!",
                                          {},
                                          {},
                                          table.GetName()});
    }
}

// Returns false if the split must be postponed. A split needs the main lock only briefly, but another operation may
// hold it for long, and a write must not wait for that.
bool CmRecordWriter::TryBeginSerialSplit(NmThread::CmCriticalSectionLock& oneAtATime) {
    constexpr int attempts = 3;
    NmThread::CmCriticalSectionLock mainLock(mContext.mainLock, /*lockNow=*/false);
    for (int i = 0; i < attempts; ++i)
        if (mainLock.TryLock()) return oneAtATime.TryLock();
    return false;
}

void CmRecordWriter::SplitIfDue(SmWriteCheckState& state, CmTable& table, bool checked) {
    TableReservationsScope scope(mContext.reservations);
    if (!scope.TryReserveTable(table.GetName())) {
        ++state.postponedSplits;
        return;
    }
    if (!table.IsActive()) return;

    const SmTableSplitSettings& settings = mContext.configuration.tableSplit;
    NmThread::CmCriticalSectionLock oneAtATime(mSerialSplits, /*lockNow=*/false);
    if (!settings.serialize) {
        if (!checked) return;
    } else if (!(checked && IsFarOverdue(table, settings)) && !TryBeginSerialSplit(oneAtATime)) {
        ++state.postponedSplits;
        return;
    }
    state.postponedSplits = 0;
    if (table.GetPrebufferMode() == pre_buffer_mode_t::Disk)
        mContext.archiveMap.CommitAgedBufferedArchives(table, mLifeCycle);
    mSplitter.SplitTableIfNeeded(table);
}

}  // namespace NmDatabase
