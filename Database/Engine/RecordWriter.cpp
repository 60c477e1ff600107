#include "Database/Engine/RecordWriter.h"

#include <algorithm>
#include <limits>
#include <map>
#include <utility>

#include "Database/ColumnBank/ColumnNames.h"
#include "MediaProcessing/GenericByteData/PacketFormat.h"
#include "Primitives/BitStream/ByteOrder.h"
#include "Primitives/Common/Strings.h"

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

bool IsFarOverdue(CmTable& table, std::uint64_t maximumSize, CmTimeSpan longestSpan) {
    constexpr std::uint64_t largestHalf = std::numeric_limits<std::uint64_t>::max() / 2;
    return CmTableSplitter::IsSplitDue(table, std::min(maximumSize, largestHalf) * 2, longestSpan * 2);
}

CmTimeSlice GetSlice(CmRecordsToWrite records) {
    CmTimeSlice slice;
    for (const SmRecordToWrite& each : records) slice = slice.Unite(each.record->GetTimeSlice());
    return slice;
}

bool HasMedia(CmColumnNames columns) {
    return std::any_of(columns.begin(), columns.end(),
                       [](const std::string& name) { return NmCommon::EqualsNoCase(name, MediaColumnName); });
}

std::vector<std::string> FindRunningStates(CmTable& table) {
    std::vector<std::string> names;
    for (const std::string& name : table.GetColumnNames()) {
        const CmScopedColumn column(table, table.OpenTableColumn(name));
        const CmTimeSlice latest = column->GetLatestRawTimeSlice();
        if (column->GetType() == SmColumnKind::State && latest.IsValid() && latest.IsEmpty()) names.push_back(name);
    }
    return names;
}

constexpr std::int32_t LongestPieceInDays = 100'000;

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
        // The clock may have been set back since the last writer has ended its sequences.
        mSplitter.SplitForWriter(table);
        if (!table.HasWriteCursor()) table.RemoveInheritedSequences();
        mLifeCycle.UpdateTableDatabaseState(table, RecoveryAction::Repair);
        {
            const NmThread::CmScopedCriticalSectionLock lock(mWrittenLock);
            mWritten.insert(mContext.tables.FindTable(name));
        }
        return table.OpenWriteCursorWithSigning();
    });
}

void CmRecordWriter::SignPausedRecordings(SmLateBanks late) {
    std::map<NmFile::CmDirectory, std::vector<CmTablePtr>> tables;
    {
        const NmThread::CmScopedCriticalSectionLock lock(mWrittenLock);
        std::erase_if(mWritten, [&](const std::weak_ptr<CmTable>& each) {
            const CmTablePtr table = each.lock();
            const bool isWritten = table && table->HasWriteCursor();
            if (isWritten) tables[table->GetParentPath()].push_back(table);
            return !isWritten;
        });
    }
    for (const auto& [bank, written] : tables)
        (void)mSignings.Start(bank, [written = written] {
            for (const CmTablePtr& table : written) table->CommitSignatureInPause();
        });
    if (late == SmLateBanks::WaitFor) mSignings.WaitForAll();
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

// The client would send a record again that is stored. So a split that fails is only reported, once for each cursor.
template <class Split>
void CmRecordWriter::TrySplit(SmWriteCheckState& state, CmTable& table, const Split& split) {
    try {
        split();
    } catch (const NmError::CmError& error) {
        if (!std::exchange(state.isFailedSplitReported, true))
            table.PostEvent(SmEventId::CreateLocalArchiveFailed, SmSeverity::Error,
                            "The table '" + table.GetName() + "' cannot be split! " + error.GetDescription());
    }
}

void CmRecordWriter::AddRecords(SmWriteCheckState& state, CmTable& table, CmTableWriteCursor* cursor,
                                CmColumnNames columns, CmRecordsToWrite records) {
    // The open files of a bank whose disk has been replaced or covered by another still accept records, which nobody
    // would find again.
    const ImStorageBank* const bank = table.GetStorageBank();
    if (bank != nullptr && !bank->IsInPlace())
        NM_THROW(NmError::CmError, "Bank '" + bank->GetPath() + "' is unavailable!");
    // The recorder that waits for an event may have lost its power. If this is the only one, a client without a cursor
    // tells the table when to wait.
    if (!state.isBuffering && table.GetNumberOfWriters() > 1 && table.IsBuffering() && HasMedia(columns))
        table.EndBuffering();
    TrySplit(state, table, [&] { SplitIfStretched(state, table, records); });
    const bool checked = CheckDiskSpace(state, table, records);
    if (checked) CheckPackets(state, table, columns, records);
    table.AddRecords(cursor, columns, records, checked ? SmTrim::Yes : SmTrim::No);
    if (checked || state.postponedSplits != 0) TrySplit(state, table, [&] { SplitIfDue(state, table, checked); });
}

CmTimeSpan CmRecordWriter::GetLongestSpan(const SmWriteCheckState& state) const {
    const bool isUnlimited = state.isOnePiece && mContext.configuration.tableSplit.maxTime == CmTimeSpan();
    return isUnlimited ? CmTimeSpan::FromDays(LongestPieceInDays) : mSplitter.GetLongestSpan();
}

// While records only wait in memory, the table can be split anyway: they will not belong to what it holds.
void CmRecordWriter::SplitIfStretched(SmWriteCheckState& state, CmTable& table, CmRecordsToWrite records) {
    const CmTimeSlice added = GetSlice(records);
    const bool fits = state.fitting.Contains(added.GetBegin()) && state.fitting.Contains(added.GetEnd());
    if (!added.IsValid() || (fits && !state.nextCheck.IsOver())) return;
    const CmTimeSlice stored = table.GetStoredTimeSlice();
    CmTimeSlice all = stored.Unite(added);
    const CmTimeSpan longest = GetLongestSpan(state), pause = CmTimeSpan::FromTicks(longest.GetTicks() / 4);
    // A table that only grows is split by the next periodic check.
    const bool isStretched = all.GetEnd() > all.GetBegin() + longest &&
                             (added.GetBegin() > stored.GetEnd() + pause || stored.GetBegin() > added.GetEnd() + pause);
    const bool isOld = table.GetNotedArrival() + longest + pause < CmTimeStamp(NmTimeStamp::SmStampKind::Now);
    if (stored.IsValid() && (isStretched || isOld)) {
        TableReservationsScope scope(mContext.reservations);
        // A table that is only old can wait for the next check. A record from another time must not enter it.
        if (isStretched)
            mContext.WaitAndReserve(scope, table.GetName());
        else if (!scope.TryReserveTable(table.GetName()))
            return;
        if (!table.IsActive()) return;
        if (isStretched) {
            const std::vector<std::string> running = FindRunningStates(table);
            if (mSplitter.SplitLiveTable(table.GetName(), SmContinuity::EndSequences).empty()) {
                table.DiscardBufferedRecords();
                table.RemoveInheritedSequences();
            }
            // Motion that is under way begins again, because the recorder does not know of the split.
            const CmTimeStamp begin = added.GetBegin();
            for (const std::string& name : running)
                CmScopedColumn(table, table.OpenTableColumn(name))
                    ->AddMarkerRecord(begin, static_cast<std::uint64_t>(begin.GetAsMilliseconds()));
        } else {
            mSplitter.SplitLiveTable(table.GetName());
        }
        all = added;
    }
    state.fitting = {all.GetEnd() - longest, all.GetBegin() + longest};
}

bool CmRecordWriter::CheckDiskSpace(SmWriteCheckState& state, CmTable& table, CmRecordsToWrite records) const {
    if (records.empty()) return false;
    const SmTableSplitSettings& settings = mContext.configuration.tableSplit;
    const CmTimeStamp time = records.front().record->GetBeginTime();
    if (time < state.nextCheckTime && !state.nextCheck.IsOver()) return false;
    if (table.GetPrebufferMode() == pre_buffer_mode_t::Memory && table.IsBuffering()) return false;
    state.nextCheckTime = time + settings.periodicCheckInterval;
    state.nextCheck = NmThread::CmDeadline::ExactlyAfter(settings.periodicCheckInterval);
    const ImStorageBank* const bank = table.GetStorageBank();
    if (bank != nullptr && bank->GetAvailableDiskSpace() < settings.minimumFreeDisk)
        NM_THROW(CmWriteCursorNoDiskSpaceError, "Not enough disk space available to add record!",
                 CmWriteCursorNoDiskSpaceError::NoDiskSpace);
    // Buffered records usually get their place and arrival when they are committed. If those of the table are old, it
    // gets new ones now: after a power cut, a repair recovers the records, and retention would delete them at once.
    if (!table.IsBuffering() || table.IsOlderThan(CmTimeSpan::FromMinutes(60))) mContext.archiveMap.NoteArrival(table);
    return true;
}

// They are stored anyway, because a client may keep data of its own and read it back through the port.
void CmRecordWriter::CheckPackets(SmWriteCheckState& state, const CmTable& table, CmColumnNames columns,
                                  CmRecordsToWrite records) const {
    if (state.areMissingPacketsReported) return;
    for (std::size_t i = 0; i < records.size(); ++i) {
        if (!NmCommon::EqualsNoCase(columns[i], MediaColumnName) || BeginsWithPacket(*records[i].record)) continue;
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
    } else if (!(checked && IsFarOverdue(table, mSplitter.GetLargestSize(table), GetLongestSpan(state))) &&
               !TryBeginSerialSplit(oneAtATime)) {
        ++state.postponedSplits;
        return;
    }
    state.postponedSplits = 0;
    if (table.GetPrebufferMode() == pre_buffer_mode_t::Disk)
        mContext.archiveMap.CommitAgedBufferedArchives(table, mLifeCycle);
    mSplitter.SplitTableIfNeeded(table, GetLongestSpan(state));
}

}  // namespace NmDatabase
