/*
 * Hands out the index tables and blocks of one column, sharing one object per file among all who
 * use it, and checks them against each other as they are read. While a CmIndexReader exists,
 * ReadSecondary and ReadBlock also keep the files read last open, so that moving back and forth
 * does not reopen them. Remember holds a whole set of indexes open in memory until Forget.
 */
#include "Database/Column/Internal/ColumnFiles.h"

#include <algorithm>

namespace NmDatabase {
namespace {

constexpr std::size_t RecentSecondaries = 4;
constexpr std::size_t RecentBlocks = 8;

// Two objects for one file would not know of each other's readers and writers, so a live one is
// handed out again. The weak pointers keep nothing open, and expired ones are swept out before a
// new file joins the list.
template <class File, class Make>
std::shared_ptr<File> FindOrMake(std::vector<std::weak_ptr<File>>& files, std::uint32_t number, const Make& make) {
    for (const std::weak_ptr<File>& each : files)
        if (std::shared_ptr<File> file = each.lock(); file && file->GetNumber() == number) return file;
    std::erase_if(files, [](const std::weak_ptr<File>& each) { return each.expired(); });
    std::shared_ptr<File> file = make();
    files.push_back(file);
    return file;
}

template <class File>
void Drop(std::vector<CmReadOpen<File>>& recent, std::uint32_t number) {
    std::erase_if(recent, [&](const CmReadOpen<File>& each) { return each->GetNumber() == number; });
}

// The list runs from the least to the most recently read file. With limit 4 and files 1, 2, 3, 4,
// reading 2 gives 1, 3, 4, 2, and then reading 5 pushes out 1.
template <class File>
void Keep(std::vector<CmReadOpen<File>>& recent, std::size_t limit, CmReadOpen<File> file) {
    Drop(recent, file->GetNumber());
    if (recent.size() == limit) recent.erase(recent.begin());
    recent.push_back(std::move(file));
}

}  // namespace

// Times may touch but not overlap: [0,40] and [40,80] pass, [0,40] and [30,80] do not. A record
// without length passes, because a running sequence is stored that way, but one without bytes
// fails.
bool AreInOrder(const std::vector<SmSecondaryEntry>& records) {
    std::uint64_t previousEnd = 0;
    for (const SmSecondaryEntry& record : records) {
        const bool isRecord = record.times.beginTicks <= record.times.endTicks && record.beginOffset < record.endOffset;
        if (!isRecord || record.times.beginTicks < previousEnd) return false;
        previousEnd = record.times.endTicks;
    }
    return true;
}

CmColumnFiles::CmColumnFiles(CmColumnBank& bank, const SmBlockFileSettings& settings)
    : mBank(bank),
      mSettings(settings),
      mPrimary(std::make_shared<CmPrimaryTable>(bank, settings)),
      mCompound(std::make_shared<CmCompoundTable>(bank, settings)) {}

// Throws an error class that IsIndexDamage counts as damage, so RunAndRepair may answer it with a
// repair.
void CmColumnFiles::ThrowInconsistency(const std::string& location, const char* message) const {
    const NmError::CmError place(location, mBank.GetPath());
    throw NmError::CmIntegrityError(location, message, NmError::CmIntegrityErrorCode::InvalidState, place);
}

std::shared_ptr<CmSecondaryTable> CmColumnFiles::GetSecondary(std::uint32_t number) {
    return FindOrMake(mSecondaries, number,
                      [&] { return std::make_shared<CmSecondaryTable>(mBank, number, mSettings); });
}

std::shared_ptr<CmBlock> CmColumnFiles::GetBlock(std::uint32_t number) {
    return FindOrMake(mBlocks, number, [&] { return std::make_shared<CmBlock>(mBank, number, mSettings); });
}

std::uint64_t CmColumnFiles::GetUnusedSize() const {
    std::uint64_t size = 0;
    for (const std::weak_ptr<CmBlock>& each : mBlocks)
        if (const std::shared_ptr<CmBlock> block = each.lock()) size += block->GetUnusedSize();
    return size;
}

CmReadOpen<CmSecondaryTable> CmColumnFiles::ReadSecondary(std::size_t primaryIndex) {
    const SmPrimaryEntry& entry = mPrimary->GetEntries()[primaryIndex];
    const std::shared_ptr<CmSecondaryTable> table = GetSecondary(entry.secondaryNumber);
    // Asked before the table is opened below. The walk through all records is done only when it
    // was not open yet, while its two ends are compared on every read.
    const bool wasLoaded = table->IsOpen();
    CmReadOpen<CmSecondaryTable> open(table);
    const std::vector<SmSecondaryEntry>& records = table->GetEntries();
    if (records.empty()) ThrowInconsistency(NM_LOCATION, "Found empty secondary table!");
    if (!wasLoaded && !AreInOrder(records)) ThrowInconsistency(NM_LOCATION, "Found records that are out of order!");
    if (records.front().times.beginTicks != entry.times.beginTicks ||
        records.back().times.endTicks != entry.times.endTicks)
        ThrowInconsistency(NM_LOCATION, "Primary table and secondary table out of sync!");
    if (mReaders != 0) Keep(mRecentSecondaries, RecentSecondaries, CmReadOpen<CmSecondaryTable>(table));
    return open;
}

CmWriteOpen<CmSecondaryTable> CmColumnFiles::WriteSecondary(std::uint32_t number) {
    return CmWriteOpen<CmSecondaryTable>(GetSecondary(number));
}

// A block is cut to its records only if its writer is the last to close it, so the writer's block is never remembered.
CmReadOpen<CmBlock> CmColumnFiles::ReadBlock(std::uint32_t number) {
    const std::shared_ptr<CmBlock> block = GetBlock(number);
    CmReadOpen<CmBlock> open(block);
    if (mReaders != 0 && !block->IsOpenForWriting()) Keep(mRecentBlocks, RecentBlocks, CmReadOpen<CmBlock>(block));
    return open;
}

CmWriteOpen<CmBlock> CmColumnFiles::WriteBlock(const SmCompoundEntry& entry) {
    // A remembered reader could outlast the writer, and then the block would not be cut.
    Drop(mRecentBlocks, entry.blockNumber);
    return CmWriteOpen<CmBlock>(GetBlock(entry.blockNumber), entry.validDataSize);
}

const SmCompoundEntry& CmColumnFiles::VerifyRecord(const SmSecondaryEntry& record) {
    const SmCompoundEntry* const block = mCompound->FindBlockOf(record);
    // The file is looked for before it is read, so its absence counts as an inconsistency too. Of
    // the header checks, only a result of Differs is rejected.
    if (block == nullptr || !mBank.BlockFileExists(record.blockNumber) ||
        ReadBlock(record.blockNumber)->Check(record) == SmEntryCheck::Differs)
        ThrowInconsistency(NM_LOCATION, "Index files out of sync!");
    return *block;
}

void CmColumnFiles::Remember(SmIndexes indexes) {
    Forget();
    // Counted before the vector is moved away.
    const auto tables = static_cast<std::uint32_t>(indexes.primary.size());
    mRememberedPrimary =
        CmReadOpen<CmPrimaryTable>(mPrimary, SmPrimaryHeader{indexes.recordCount, tables}, std::move(indexes.primary));
    mRememberedCompound = CmReadOpen<CmCompoundTable>(mCompound, SmCompoundHeader(), std::move(indexes.compound));
    for (auto& [number, entries] : indexes.secondaries)
        mRememberedSecondaries.emplace_back(GetSecondary(number), SmSecondaryHeader(), std::move(entries));
}

void CmColumnFiles::Forget() {
    mRememberedPrimary = {};
    mRememberedCompound = {};
    mRememberedSecondaries.clear();
}

// Both tables open before the count goes up. If one cannot be opened, the constructor throws, the
// destructor does not run, and the count stays right.
CmIndexReader::CmIndexReader(CmColumnFiles& files)
    : mFiles(files), mPrimary(files.mPrimary), mCompound(files.mCompound) {
    ++mFiles.mReaders;
}

CmIndexReader::~CmIndexReader() {
    // Readers can overlap, and only the last to leave lets the recent files go.
    if (--mFiles.mReaders != 0) return;
    mFiles.mRecentSecondaries.clear();
    mFiles.mRecentBlocks.clear();
}

}  // namespace NmDatabase
