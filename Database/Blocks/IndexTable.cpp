/*
 * Keeps the content of an index file in memory for as long as the table is open, and writes it
 * back once, when the last writer closes. Writers and readers are counted separately but share one
 * header and one vector of entries, so readers see changes that are not saved yet. When both
 * counts reach zero, the content is dropped and the next open reads the file again. The three
 * derived tables change the entries and the totals in the header together. Entries are appended
 * without sorting, and the search by time relies on callers adding them in the order of time.
 */
#include "Database/Blocks/IndexTable.h"

#include <algorithm>
#include <set>
#include <string>
#include <type_traits>

#include "Database/Errors/CodedErrors.h"

using NmError::CmError;
using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmFile::CmFileError;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

// The error class and the name of each kind of index.
template <class Entry>
struct SmKind;

template <>
struct SmKind<SmPrimaryEntry> {
    using CmTableError = CmPrimaryTableError;
    // `Name` stands inside a message and `Title` begins one.
    static constexpr char Name[] = "primary table", Title[] = "Primary table";
};

template <>
struct SmKind<SmSecondaryEntry> {
    using CmTableError = CmSecondaryTableError;
    static constexpr char Name[] = "secondary table", Title[] = "Secondary table";
};

template <>
struct SmKind<SmCompoundEntry> {
    using CmTableError = CmCompoundTableError;
    static constexpr char Name[] = "compound table", Title[] = "Compound table";
};

// Builds a message around the name of the table: "Error opening " and "!" give "Error opening
// primary table!".
template <class Entry>
std::string Describe(const char* before, const char* after) {
    return std::string(before) + SmKind<Entry>::Name + after;
}

}  // namespace

template <class Header, class Entry>
void CmIndexTable<Header, Entry>::Open() try {
    // Only the first writer loads the file. Later ones join it and must keep `mAbandoned`, or a
    // table that one of them gave up could be saved as complete.
    if (mWriters == 0) {
        mFile.Load(mHeader, mEntries, mReaders == 0 ? SmIndexUse::Unused : SmIndexUse::HasReaders);
        mAbandoned = false;
    }
    // Counted only after the load has succeeded, so a failed open needs no matching Close.
    ++mWriters;
} catch (const CmError& cause) {
    using CmTableError = typename SmKind<Entry>::CmTableError;
    // Drops what a failed load may have left behind, unless readers still use the content.
    ForgetIfClosed();
    NM_THROW(CmTableError, Describe<Entry>("Error opening ", "!"), CmTableError::Open, cause);
}

template <class Header, class Entry>
void CmIndexTable<Header, Entry>::OpenReadOnly() try {
    // If the table is open already, the content in memory is at least as new as the file, so it is
    // shared and not read again.
    if (!IsOpen()) mFile.LoadReadOnly(mHeader, mEntries);
    ++mReaders;
} catch (const CmError& cause) {
    using CmTableError = typename SmKind<Entry>::CmTableError;
    ForgetIfClosed();
    NM_THROW(CmTableError, Describe<Entry>("Error opening ", " in read only mode!"), CmTableError::Open, cause);
}

template <class Header, class Entry>
void CmIndexTable<Header, Entry>::OpenReadOnly(Header header, std::vector<Entry> entries) {
    // Overwrites the shared content without a look at the counts, which is why nobody else may
    // have the table open.
    mHeader = header;
    mEntries = std::move(entries);
    ++mReaders;
}

template <class Header, class Entry>
void CmIndexTable<Header, Entry>::Close() {
    // Returns early for a Close without an open and for each writer but the last, so errors in
    // saving reach the last one alone.
    if (mWriters == 0 || --mWriters != 0) return;
    mHeader.count = static_cast<std::uint32_t>(mEntries.size());
    // An abandoned table is not written at all, and the file keeps its "OPEN" mark for a repair to
    // find.
    const bool saved = !mAbandoned && mFile.Save(mHeader, mEntries);
    // Comes before the throw, so the table counts as closed even when saving failed. Remaining
    // readers keep the content.
    ForgetIfClosed();
    if (saved) return;
    const CmError place(NM_LOCATION, mFile.GetFile().GetPath());
    NM_THROW(CmFileError, Describe<Entry>("Error saving ", " file!"), CmFileError::WriteFile, place);
}

template <class Header, class Entry>
void CmIndexTable<Header, Entry>::Abandon() {
    if (mWriters == 0) return;
    --mWriters;
    // Stays set until a first writer has loaded the file again, so it also stops the writers that
    // are still open from saving.
    mAbandoned = true;
    ForgetIfClosed();
}

template <class Header, class Entry>
void CmIndexTable<Header, Entry>::CloseReadOnly() {
    if (mReaders == 0) return;
    --mReaders;
    ForgetIfClosed();
}

template <class Header, class Entry>
void CmIndexTable<Header, Entry>::ForgetIfClosed() {
    if (IsOpen()) return;
    mHeader = {};
    // Assigning a new vector frees the memory; `clear` would keep the capacity.
    mEntries = std::vector<Entry>();
}

template <class Header, class Entry>
void CmIndexTable<Header, Entry>::Delete() try {
    if (IsOpen()) {
        const std::string path =
            std::is_same_v<Entry, SmCompoundEntry> ? ": '" + mFile.GetFile().GetPath() + "'" : std::string();
        // Thrown inside the function's try block, so the handler below wraps it and callers get
        // the table's own error class here too.
        NM_THROW(CmError, SmKind<Entry>::Title + (" file" + path) + " must be closed before it can be deleted!");
    }
    mFile.Delete();
} catch (const CmError& cause) {
    using CmTableError = typename SmKind<Entry>::CmTableError;
    NM_THROW(CmTableError, Describe<Entry>("Error deleting ", " file!"), CmTableError::Delete, cause);
}

template <class Header, class Entry>
bool CmIndexTable<Header, Entry>::Verify() const try {
    if (IsOpen())
        NM_THROW(CmIntegrityError,
                 std::string(SmKind<Entry>::Title) + " file must be closed before it can be verified!",
                 CmIntegrityErrorCode::InvalidState);
    return mFile.Verify();
} catch (const CmError& cause) {
    using CmTableError = typename SmKind<Entry>::CmTableError;
    NM_THROW(CmTableError, Describe<Entry>("Error verifying ", " file!"), CmTableError::Verify, cause);
}

template <class Header, class Entry>
std::size_t CmIndexTable<Header, Entry>::Find(CmTimeStamp time) const {
    const std::uint64_t ticks = time.GetTicks();
    // Finds the first entry that begins after `time`. This is a binary search and needs entries
    // sorted by their begin.
    const auto after = std::partition_point(mEntries.begin(), mEntries.end(),
                                            [&](const Entry& entry) { return entry.times.beginTicks <= ticks; });
    const auto index = static_cast<std::size_t>(after - mEntries.begin());
    // The time lies before all entries, so the first is the nearest.
    if (index == 0) return 0;
    const std::uint64_t end = mEntries[index - 1].times.endTicks;
    // With entries 10 to 20 and 30 to 40, time 26 is 4 ticks from the later and 6 from the
    // earlier, so the later wins; at 25 both are 5 away and the earlier stays. `ticks > end` must
    // come first, because the unsigned `ticks - end` would wrap for a time inside the entry.
    const bool nextIsNearer = after != mEntries.end() && ticks > end && after->times.beginTicks - ticks < ticks - end;
    return nextIsNearer ? index : index - 1;
}

template <class Header, class Entry>
void CmIndexTable<Header, Entry>::Append(const Entry& entry) {
    mEntries.push_back(entry);
}

template <class Header, class Entry>
void CmIndexTable<Header, Entry>::Erase(std::size_t index) {
    // Later entries move down by one, so indexes and pointers to them that a caller still holds
    // become wrong.
    mEntries.erase(mEntries.begin() + static_cast<std::ptrdiff_t>(index));
}

template <class Header, class Entry>
std::uint32_t CmIndexTable<Header, Entry>::FindFreeNumber(std::uint32_t Entry::*field,
                                                          const CmNumberTest& isUsable) const {
    // One of the first n + 1 numbers must be free.
    std::vector<bool> used(mEntries.size() + 1);
    // Numbers beyond the vector cannot be among the first n + 1 and are skipped. Entries 0,
    // 4000000000 and 2 give four flags with 0 and 2 set, so the result is 1.
    for (const Entry& entry : mEntries)
        if (entry.*field < used.size()) used[entry.*field] = true;
    auto number = static_cast<std::uint32_t>(std::find(used.begin(), used.end(), false) - used.begin());
    if (!isUsable || isUsable(number)) return number;

    // The flags end at n, but the search for a usable number may go further, so it needs the full
    // set. It starts at the smallest free number, hence the first hit is also the smallest. Some
    // free number has to pass the test, because nothing else ends the loop.
    std::set<std::uint32_t> all;
    for (const Entry& entry : mEntries) all.insert(entry.*field);
    while (all.contains(number) || !isUsable(number)) ++number;
    return number;
}

// The member functions are defined in this file alone, so other files can link only against the
// kinds listed here. A new kind also needs its own `SmKind`.
template class CmIndexTable<SmPrimaryHeader, SmPrimaryEntry>;
template class CmIndexTable<SmSecondaryHeader, SmSecondaryEntry>;
template class CmIndexTable<SmCompoundHeader, SmCompoundEntry>;

CmTimeSlice CmPrimaryTable::GetTimeSlice() const {
    // Takes the ends from the first and last entry without comparing the others, which relies on
    // their order in time.
    return IsEmpty() ? CmTimeSlice() : CmTimeSlice(mEntries.front().times.GetBegin(), mEntries.back().times.GetEnd());
}

std::uint32_t CmPrimaryTable::AddEntry(const CmTimeSlice& slice) {
    const std::uint32_t number = FindFreeNumber(&SmPrimaryEntry::secondaryNumber);
    AddEntryWithNumber(slice, 0, number);
    return number;
}

void CmPrimaryTable::AddEntryWithNumber(const CmTimeSlice& slice, std::uint32_t records, std::uint32_t number) {
    Append({number, SmIndexTimes::Of(slice)});
    // `records` is for entries whose table already has content; AddEntry passes 0 and lets
    // AddRecord count.
    mHeader.recordCount += records;
}

void CmPrimaryTable::AddRecord(const CmTimeSlice& slice) {
    // Needs an entry to exist. Only the end moves, since the begin was set when the entry was
    // added.
    mEntries.back().times.SetEnd(slice.GetEnd());
    ++mHeader.recordCount;
}

void CmPrimaryTable::UpdateEntry(std::size_t index, const CmTimeSlice& slice, std::uint32_t removedRecords) {
    // The total is reduced in both cases, so a caller that erases an entry must pass all the
    // records it still counted.
    mHeader.recordCount -= removedRecords;
    if (slice.IsValid())
        SetTimeSlice(index, slice);
    else
        Erase(index);
}

// The count in the header is out of date until Close sets it.
void CmSecondaryTable::ReplaceEntries(std::vector<SmSecondaryEntry> entries) { mEntries = std::move(entries); }

const SmCompoundEntry* CmCompoundTable::FindBlockOf(const SmSecondaryEntry& record) const {
    if (IsEmpty()) return nullptr;
    // A guess by time that is usually right and saves the walk over all blocks. The block number
    // decides, because times can touch or be wrong.
    const SmCompoundEntry& likely = mEntries[Find(record.times.GetBegin())];
    if (likely.blockNumber == record.blockNumber) return &likely;
    const auto found = std::find_if(mEntries.begin(), mEntries.end(), [&](const SmCompoundEntry& entry) {
        return entry.blockNumber == record.blockNumber;
    });
    // The pointer leads into the vector, so it is valid only until an entry is added or erased.
    return found == mEntries.end() ? nullptr : &*found;
}

std::uint32_t CmCompoundTable::AddBlock(const CmTimeSlice& slice, const CmNumberTest& isUsable) {
    const std::uint32_t number = FindFreeNumber(&SmCompoundEntry::blockNumber, isUsable);
    AddBlockWithNumber(number, slice, 0);
    return number;
}

void CmCompoundTable::AddBlockWithNumber(std::uint32_t number, const CmTimeSlice& slice, std::uint32_t validDataSize) {
    Append({number, validDataSize, SmIndexTimes::Of(slice)});
}

void CmCompoundTable::AddRecord(const SmSecondaryEntry& record) {
    mEntries.back().times.SetEnd(record.times.GetEnd());
    // Records are appended, so the end of the newest one is the size of the data in the block. The
    // last entry must be the block that got the record; its number is not compared.
    mEntries.back().validDataSize = record.endOffset;
}

void CmCompoundTable::UpdateBlock(const SmCompoundEntry& entry, std::uint32_t validDataSize, const CmTimeSlice& slice) {
    // Works out the index from the address, so `entry` must be a reference into this table and not
    // a copy.
    const auto index = static_cast<std::size_t>(&entry - mEntries.data());
    if (!slice.IsValid()) return Erase(index);
    mEntries[index].validDataSize = validDataSize;
    SetTimeSlice(index, slice);
}

}  // namespace NmDatabase
