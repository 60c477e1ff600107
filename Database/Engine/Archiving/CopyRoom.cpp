/*
 * Holds back disk space for an archive copy before it starts, and gives it back piece by piece as
 * the copy advances. The constructor loops: it measures the destination's volume afresh, tries to
 * reserve the archive's full size, and if that fails asks the archiver to make room and waits
 * before measuring again. It ends with a reservation or throws. Progress reports then go through
 * the object, which shrinks the reservation and passes the caller's cancel decision on.
 */
#include "Database/Engine/Archiving/CopyRoom.h"

#include <algorithm>

#include "Primitives/Thread/Thread.h"

namespace NmDatabase {
namespace {

constexpr std::uint32_t ShortestPause = 20, LongestPause = 1000;  // milliseconds

bool IsRecordedTo(const CmTableManager& tables, const std::vector<SmBankDiskSpace>& banks) {
    return std::ranges::any_of(banks, [&](const SmBankDiskSpace& each) {
        return std::ranges::any_of(tables.GetTablesInDirectory(each.bank->GetDirectory(), SmArchives::Exclude),
                                   [](const CmTablePtr& table) { return table->HasWriteCursor(); });
    });
}

}  // namespace

std::vector<SmBankDiskSpace> AskDisk(const CmBankManager& manager, const ImStorageBank& bank) {
    std::vector<SmBankDiskSpace> banks = manager.GetBanks();
    const auto own = std::ranges::find(banks, &bank, &SmBankDiskSpace::bank);
    if (own == banks.end()) NM_THROW(NmError::CmError, "Bank '" + bank.GetPath() + "' is unavailable!");
    // Callers rely on the destination bank being first; the steps below also take the volume name
    // from there.
    std::iter_swap(banks.begin(), own);
    banks.front().availableSpace = bank.GetAvailableDiskSpace();
    for (SmBankDiskSpace& each : banks)
        if (each.volumeName == banks.front().volumeName)
            Attempt([&] { each.availableSpace = each.bank->GetAvailableDiskSpace(); });
    SeparateQuotas(banks);
    // The name is captured by value because erasing shifts the elements. The first bank matches
    // its own volume, so the result is never empty.
    std::erase_if(banks, [volume = banks.front().volumeName](const auto& each) { return each.volumeName != volume; });
    for (SmBankDiskSpace& each : banks) each.sizeOfFile = CmDatabaseStorage::GetSizeOfFile(bank.GetDirectory());
    return banks;
}

CmCopyRoom::CmCopyRoom(CmEngineContext& context, CmDatabaseArchiver& retention, const NmFile::CmDirectory& destination,
                       const CmTable& archive, ImArchiveProgressCallback& progress, bool isForSpace)
    : mRetention(retention), mProgress(progress), mBytes(archive.GetSize()) {
    const ImStorageBank& bank = context.banks.FindExistingBank(destination);
    // Some file systems free the space of deleted files only after a minute.
    for (std::uint32_t pause = ShortestPause;; pause = std::min(2 * pause, LongestPause)) {
        const std::vector<SmBankDiskSpace> banks = AskDisk(context.banks, bank);
        const SmBankDiskSpace& disk = banks.front();
        const auto reserve = [&](std::uint64_t spare) {
            return retention.ReserveRoom(disk.volumeName, disk.availableSpace, mBytes, spare);
        };
        mVolume = disk.volumeName;
        if (reserve(retention.GetDeleteLimit(bank))) break;
        const bool isDeleting = context.stickers.AreStickersInitialized();
        const bool isSameDisk = std::ranges::count(banks, archive.GetStorageBank(), &SmBankDiskSpace::bank) != 0;
        // Without initialized stickers nothing is deleted, so the first failed reservation leads
        // straight to the fallback or the exception.
        if (!isDeleting || !retention.MakeRoom(banks, mBytes, isForSpace && !isSameDisk)) {
            // The next check would delete the copy, unless its source frees as much there. Cameras are refused below
            // the other limit, so that space is not for archives.
            if ((!isDeleting || isSameDisk) &&
                reserve(IsRecordedTo(context.tables, banks) ? context.configuration.tableSplit.minimumFreeDisk : 0))
                break;
            NM_THROW(NmError::CmError, "The disk of bank '" + bank.GetPath() +
                                           "' is full, and not enough can be deleted to make room for the archive.");
        }
        // Reporting zero while waiting lets the caller cancel before any byte is copied.
        if (!progress.OnProgress(0)) NM_THROW(NmError::CmError, "Archiving cancelled");
        NmThread::CmThread::Sleep(pause);
    }
    mReserved = mBytes;
}

bool CmCopyRoom::OnProgress(double percent) {
    constexpr double complete = 100;
    const auto left =
        static_cast<std::uint64_t>(static_cast<double>(mBytes) * (1 - std::clamp(percent, 0.0, complete) / complete));
    // The reservation only shrinks: of 1000 bytes, 25 percent leaves 750 and returns 250; a later
    // 20 percent gives 800 and returns nothing.
    if (left < mReserved) {
        mRetention.ReturnRoom(mVolume, mReserved - left);
        mReserved = left;
    }
    return mProgress.OnProgress(percent);
}

}  // namespace NmDatabase
