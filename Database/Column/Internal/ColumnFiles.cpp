#include "Database/Column/Internal/ColumnFiles.h"

#include <algorithm>

namespace NmDatabase {
namespace {

constexpr std::size_t RecentSecondaries = 4;
constexpr std::size_t RecentBlocks = 8;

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
void Forget(std::vector<CmReadOpen<File>>& recent, std::uint32_t number) {
    std::erase_if(recent, [&](const CmReadOpen<File>& each) { return each->GetNumber() == number; });
}

template <class File>
void Remember(std::vector<CmReadOpen<File>>& recent, std::size_t limit, CmReadOpen<File> file) {
    Forget(recent, file->GetNumber());
    if (recent.size() == limit) recent.erase(recent.begin());
    recent.push_back(std::move(file));
}

}  // namespace

void ThrowInconsistency(const std::string& location, const char* message) {
    throw NmError::CmIntegrityError(location, message, NmError::CmIntegrityErrorCode::InvalidState);
}

CmColumnFiles::CmColumnFiles(CmColumnBank& bank, const SmBlockFileSettings& settings)
    : mBank(bank),
      mSettings(settings),
      mPrimary(std::make_shared<CmPrimaryTable>(bank, bank, settings)),
      mCompound(std::make_shared<CmCompoundTable>(bank, bank, settings)) {}

std::shared_ptr<CmSecondaryTable> CmColumnFiles::GetSecondary(std::uint32_t number) {
    return FindOrMake(mSecondaries, number,
                      [&] { return std::make_shared<CmSecondaryTable>(mBank, number, mBank, mSettings); });
}

std::shared_ptr<CmBlock> CmColumnFiles::GetBlock(std::uint32_t number) {
    return FindOrMake(mBlocks, number,
                      [&] { return std::make_shared<CmBlock>(mBank.GetKind(), mBank, number, mSettings, mBank); });
}

CmReadOpen<CmSecondaryTable> CmColumnFiles::ReadSecondary(std::size_t primaryIndex) {
    const std::shared_ptr<CmSecondaryTable> table = GetSecondary(mPrimary->GetEntries()[primaryIndex].secondaryNumber);
    CmReadOpen<CmSecondaryTable> open(table);
    if (table->IsEmpty()) ThrowInconsistency(NM_LOCATION, "Found empty secondary table!");
    if (mReaders != 0) Remember(mRecentSecondaries, RecentSecondaries, CmReadOpen<CmSecondaryTable>(table));
    return open;
}

CmWriteOpen<CmSecondaryTable> CmColumnFiles::WriteSecondary(std::uint32_t number) {
    return CmWriteOpen<CmSecondaryTable>(GetSecondary(number));
}

// A block is cut to its records only if its writer is the last to close it, so the writer's block is never remembered.
CmReadOpen<CmBlock> CmColumnFiles::ReadBlock(const SmCompoundEntry& entry) {
    const std::shared_ptr<CmBlock> block = GetBlock(entry.blockNumber);
    CmReadOpen<CmBlock> open(block, entry.validDataSize);
    if (mReaders != 0 && !block->IsOpenForWriting())
        Remember(mRecentBlocks, RecentBlocks, CmReadOpen<CmBlock>(block, entry.validDataSize));
    return open;
}

CmWriteOpen<CmBlock> CmColumnFiles::WriteBlock(const SmCompoundEntry& entry) {
    Forget(mRecentBlocks, entry.blockNumber);
    return CmWriteOpen<CmBlock>(GetBlock(entry.blockNumber), entry.validDataSize);
}

const SmCompoundEntry& CmColumnFiles::VerifyRecord(const SmSecondaryEntry& record) {
    const SmCompoundEntry* const block = mCompound->FindBlockOf(record);
    if (block == nullptr || !ReadBlock(*block)->HoldsRecord(record))
        ThrowInconsistency(NM_LOCATION, "Index files out of sync!");
    return *block;
}

CmIndexReader::CmIndexReader(CmColumnFiles& files)
    : mFiles(files), mPrimary(files.mPrimary), mCompound(files.mCompound) {
    ++mFiles.mReaders;
}

CmIndexReader::~CmIndexReader() {
    if (--mFiles.mReaders != 0) return;
    mFiles.mRecentSecondaries.clear();
    mFiles.mRecentBlocks.clear();
}

}  // namespace NmDatabase
