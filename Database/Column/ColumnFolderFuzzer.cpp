// The first byte selects one of two tests.
//
// Below 128, it is the kind of a column whose folder holds any bytes. Each file follows as a 16-bit length and its
// bytes; length 0 omits it. The column is opened, walked both ways, trimmed, written to and repaired. Every step may
// fail with a database error, but once a full repair has succeeded, every record must be readable.
//
// From 128 on, a good column is damaged: the index files in any way, and one record in its block file. It is played,
// keeps recording, and is read back after a restart. Nothing may fail, and all other records must be there. Each damage
// is a byte for the file, a byte for the offset, and a byte that the content is combined with.
#include <algorithm>
#include <cstdlib>
#include <functional>
#include <iterator>

#include "Database/Column/ColumnForTests.h"
#include "Primitives/BitStream/ByteReader.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using namespace NmTesting;

namespace {

constexpr const char* FileNames[] = {"pindex.idx", "cindex.idx", "sindex0.idx", "sindex1.idx",
                                     "block0.blk", "block1.blk", "block2.blk",  "block2.blk,tmp"};

// New records begin a little later, because a damaged time can make the last old one longer.
constexpr int FirstNew = 2000;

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
    for (bool more = cursor->MoveFirst(); more; more = cursor->MoveNext()) cursor->GetRecord(record);
    for (bool more = cursor->MoveLast(); more; more = cursor->MovePrevious()) cursor->GetPreviousTimeSlice();
    for (std::uint32_t mode = 0; mode <= 4; ++mode) cursor->MoveTo(At(250), SmMoveMode(mode));
}

void CheckRecords(CmTestColumn& column, int damaged, int endOfNew) {
    CmTestRecords found;
    const CmScopedReadCursor cursor(*column, SmVisibility::Committed);
    for (bool more = cursor->MoveFirst(); more; more = cursor->MoveNext()) Try([&] { found.push_back(Read(*cursor)); });
    for (int n = 0; n != endOfNew; n = n == 7 ? FirstNew : n + 1)
        Check(n == damaged || std::count(found.begin(), found.end(), Numbered(n)) == 1);
}

// Records 0 to 7 lie in three blocks and take 40 bytes each.
void DamageAndRecordOn(NmBitStream::CmLittleEndianReader& reader) {
    static const CmTestColumn::CmFiles intact = [] {
        CmTestColumn column;
        column.Write(Numbered(0, 8));
        column.SplitSecondaries(4);
        column.Stop();
        return column.GetFiles();
    }();
    CmTestColumn::CmFiles files = intact;
    int damaged = -1;
    std::uint8_t file = 0, offset = 0, mask = 0;
    while (reader.Read(file) && reader.Read(offset) && reader.Read(mask)) {
        std::string& bytes = std::next(files.begin(), file % static_cast<int>(files.size()))->second;
        const bool isIndex = file % files.size() >= 3;
        const int record = static_cast<int>(file % files.size()) * 3 + offset % 120 / 40;
        if (offset % 120u >= bytes.size() || (!isIndex && damaged != -1 && damaged != record)) continue;
        if (!isIndex) damaged = record;
        bytes[isIndex ? offset % bytes.size() : offset % 120] ^= static_cast<char>(mask);
    }
    CmTestColumn column;
    column.SetFiles(files);
    column.Reopen();
    CheckRecords(column, damaged, FirstNew);
    column.Write(Numbered(FirstNew, FirstNew + 2));
    CheckRecords(column, damaged, FirstNew + 2);
    column.Reopen();
    CheckRecords(column, damaged, FirstNew + 2);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const CmSkippedSyncs skippedSyncs;
    CmManualClock clock(SmSleeps::AdvanceTheClock);
    clock.SetWallTime(At(1000));
    NmBitStream::CmLittleEndianReader reader(std::span(data, size));
    std::uint8_t kind = 0;
    if (!reader.Read(kind)) return 0;
    if (kind >= 128) {
        DamageAndRecordOn(reader);
        return 0;
    }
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
