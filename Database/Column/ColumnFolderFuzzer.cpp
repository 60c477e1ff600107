// Any bytes as a column folder, which is opened, walked both ways, trimmed, written to and repaired. Every step may
// fail with a database error. A record that is read must be the one that the cursor points at, and once a full repair
// has succeeded, every record must be readable.
//
// The first byte selects the kind of column. Each file follows as a 16-bit length and its bytes; length 0 omits it.
#include <cstdlib>
#include <functional>

#include "Database/Column/ColumnForTests.h"
#include "Primitives/BitStream/ByteReader.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using namespace NmTesting;

namespace {

constexpr const char* FileNames[] = {"pindex.idx", "cindex.idx", "sindex0.idx", "sindex1.idx",
                                     "block0.blk", "block1.blk", "block2.blk",  "block2.blk,tmp"};

void Check(bool holds) {
    if (!holds) std::abort();
}

bool Try(const std::function<void()>& step) {
    try {
        step();
        return true;
    } catch (const CmDatabaseError&) {
        return false;
    }
}

void Walk(CmTableColumn& column) {
    const CmScopedReadCursor cursor(column, SmVisibility::Committed);
    CmRecord record;
    for (bool more = cursor->MoveFirst(); more; more = cursor->MoveNext()) {
        cursor->GetRecord(record);
        Check(record.GetBeginTime() == cursor->GetTimeSlice().GetBegin());
        Check(record.GetTotalSize() == cursor->GetFileSize());
    }
    for (bool more = cursor->MoveLast(); more; more = cursor->MovePrevious()) cursor->GetPreviousTimeSlice();
    for (std::uint32_t mode = 0; mode <= 4; ++mode) cursor->MoveTo(At(250), SmMoveMode(mode));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const CmSkippedSyncs skippedSyncs;
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    NmBitStream::CmLittleEndianReader reader(std::span(data, size));
    std::uint8_t kind = 0;
    if (!reader.Read(kind)) return 0;
    CmTestColumn::CmFiles files;
    for (const char* name : FileNames) {
        std::uint16_t length = 0;
        std::span<const std::uint8_t> bytes;
        if (!reader.Read(length) || !reader.ReadBytes(length, bytes)) break;
        if (length != 0) files[name].assign(bytes.begin(), bytes.end());
    }

    constexpr const char* Names[] = {MediaColumnName, MotionColumnName, CommitSequenceColumnName};
    CmTestColumn column(Names[kind % std::size(Names)]);
    column.SetFiles(files);
    if (!Try([&] { column.Reopen(); })) return 0;
    const std::function<void()> steps[] = {
        [&] {
            column->RemoveRecordsInTimeSlice(Slice(100, 320), {true, true, false});
        },
        [&] { Walk(*column); },
        [&] { column->ExpandTimeSlice(Slice(-100, 900)); },
        [&] {
            const CmScopedWriteCursor cursor(*column);
            column->BeginBufferingRecords();
            for (int n = 10; n < 16; ++n) Add(*cursor, Numbered(n), {.state = n % 2 == 0});
            column->RemoveOutdatedBufferedRecordsOnMaster(At(1300));
            Walk(*column);
        },
    };
    for (const auto& step : steps) {
        Try(step);
        if (!Try([&] { column->HandleFatalError(); })) return 0;
    }
    if (!Try([&] { column.RepairInFull(); })) return 0;
    Check(Try([&] { Walk(*column); }));
    Check(column.bank->GetSize() == column.bank->GetDirectorySize());
    return 0;
}
