#include "Database/ColumnBank/ColumnBank.h"

#include <utility>

#include "Database/Bank/CountedChange.h"
#include "Database/Errors/DatabaseError.h"
#include "Database/Storage/DatabaseStorage.h"

using NmError::CmError;
using NmFile::CmDirectory;
using NmFile::CmFileError;
using NmThread::CmScopedPlainLock;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

std::uint64_t ToCachedTime(CmTimeStamp time) { return static_cast<std::uint64_t>(time.GetAsMilliseconds()); }

CmTimeStamp FromCachedTime(std::uint64_t time, CmTimeStamp ifMissing = {}) {
    return time == SmColumnInformation::NoTime ? ifMissing : CmTimeStamp(static_cast<std::int64_t>(time));
}

}  // namespace

CmColumnBank::CmColumnBank(ImColumnBankParent& parent, std::string_view name, bool writable)
    : mParent(parent),
      mColumn(NmDatabase::GetStandardColumn(name)),
      mSpelling(name == mColumn.name ? nullptr : std::make_unique<const std::string>(name)),
      mWritable(writable) {}

std::unique_ptr<CmColumnBank> CmColumnBank::CreateNew(ImColumnBankParent& parent, std::string_view name,
                                                      bool writable) {
    std::unique_ptr<CmColumnBank> column(new CmColumnBank(parent, name, writable));
    const CmDirectory directory = column->GetDirectory();
    parent.BeginChange();
    if (!CmDatabaseStorage::CreateDirectoryIfMissing(directory, SmRecursion::NotRecursive))
        NM_THROW(CmError, "Column directory already exist");
    try {
        column->CreateEmptyIndexFiles();
        parent.GetDirectory().Sync();
    } catch (const CmError&) {
        try {
            CmDatabaseStorage::RemoveDirectory(directory, SmRecursion::Recursive);
            column->ReleaseAllSpace();
        } catch (const CmError&) {
            // What remains is an empty column that needs repair.
        }
        throw;
    }
    return column;
}

std::unique_ptr<CmColumnBank> CmColumnBank::CreateAndOpen(ImColumnBankParent& parent, std::string_view name,
                                                          bool writable) {
    try {
        std::unique_ptr<CmColumnBank> column(new CmColumnBank(parent, name, writable));
        const CmDirectory directory = column->GetDirectory();
        column->CreateDirectoryIfMissing();
        std::uint64_t subfolders = 0;
        const std::uint64_t size = CmDatabaseStorage::GetDirectorySize(directory, subfolders);
        if (subfolders != 0) {
            column->ReportEvent(
                SmEventId::CorruptFileSystem, SmSeverity::FatalError,
                "The folder '" + directory.GetPath() +
                    "' contains subfolders. This indicates a corrupt file system. Hard stop required. ");
            NM_THROW(CmDatabaseError, "Corrupt disk structure detected");
        }
        {
            const CmScopedPlainLock lock(column->mLock);
            column->mRecord.Clear();
        }
        column->AllocateSpace(size);
        return column;
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error opening bank!", cause);
    }
}

std::unique_ptr<CmColumnBank> CmColumnBank::CreateFromCache(ImColumnBankParent& parent, bool writable,
                                                            const SmColumnInformation& information) {
    std::unique_ptr<CmColumnBank> column(new CmColumnBank(parent, information.name, writable));
    column->TakeCachedValues(information);
    const CmScopedPlainLock lock(column->mLock);
    column->mRecord.SetSize(information.size);
    return column;
}

void CmColumnBank::CreateDirectoryIfMissing() {
    const CmDirectory directory = GetDirectory();
    if (CmDatabaseStorage::DirectoryExists(directory)) return;
    BeginChange();
    CmDatabaseStorage::CreateDirectory(directory, SmRecursion::NotRecursive);
    mParent.GetDirectory().Sync();
}

bool CmColumnBank::IsNew() const {
    if (GetFile(PrimaryIndexFileName).GetState() != NmFile::SmFileState::Missing) return false;
    const CmDirectory directory = GetDirectory();
    return CmDatabaseStorage::DirectoryExists(directory) && CmDatabaseStorage::CountFiles(directory) == 0;
}

void CmColumnBank::CreateFirstIndexFiles() {
    try {
        if (!IsNew()) return;
        BeginChange();
        const CmCountedChange primary(*this, GetFile(PrimaryIndexFileName)),
            compound(*this, GetFile(CompoundIndexFileName));
        WriteFirstIndexFiles(GetDirectory());
    } catch (const CmError&) {
        // The first writer makes them.
    }
}

void CmColumnBank::CreateEmptyIndexFiles() {
    BeginChange();
    const CmCountedChange primary(*this, GetFile(PrimaryIndexFileName)),
        compound(*this, GetFile(CompoundIndexFileName));
    WriteFirstIndexFiles(GetDirectory());
    GetDirectory().SyncTree();
}

void CmColumnBank::WriteFirstIndexFiles(const CmDirectory& directory) {
    const auto write = [&directory](const char* name, const auto& header) {
        CmRandomAccessFile file(NmFile::CmFile(directory.GetPath(), name).GetPath(), NmFile::SmOpenMode::CreateNew,
                                NmFile::SmAccess::Write);
        file.WriteAt(0, {{&header, sizeof header}, {ClosedMarker, MarkerSize}});
        file.Close();
    };
    write(CompoundIndexFileName, SmCompoundHeader());
    write(PrimaryIndexFileName, SmPrimaryHeader());
}

void CmColumnBank::DeleteFolder(const CmDirectory& directory) {
    if (!CmDatabaseStorage::DirectoryExists(directory)) return;
    // A link is removed itself; the folder that it leads to stays untouched.
    if (!NmFile::CmFileHelpersOS::IsLink(directory.GetPath())) {
        RetryWithDelay([&] { CmDatabaseStorage::DeleteFileIfExists(directory, PrimaryIndexFileName); });
        directory.Sync();
    }
    CmDatabaseStorage::DeleteDirectoryWithRetry(directory);
    CmDirectory(directory.GetParentPath()).Sync();
}

void CmColumnBank::DeleteFile(const std::string& name) {
    BeginChange();
    const CmCountedChange counted(*this, GetFile(name));
    CmDatabaseStorage::DeleteFileWithRetry(GetFile(name));
    mUnsynced.NoteDeleted(name);
}

CmSpaceAndTime CmColumnBank::GetSpaceAndTime() const {
    const CmScopedPlainLock lock(mLock);
    return mRecord;
}

SmFirstAndLastRecord CmColumnBank::GetFirstAndLastRecord() const {
    const CmScopedPlainLock lock(mLock);
    return {SmFirstAndLastRecord::SmSource::ColumnBank,
            mRecord.HasTimeRange(),
            mOuter.firstMetaData,
            mOuter.lastMetaData,
            {mRecord.GetBegin(), mOuter.firstEnd},
            {mOuter.lastBegin, mRecord.GetEnd()}};
}

void CmColumnBank::SetMetaDataOfFirstRecord(std::uint64_t metaData) {
    const CmScopedPlainLock lock(mLock);
    mOuter.firstMetaData = metaData;
}

void CmColumnBank::SetMetaDataOfLastRecord(std::uint64_t metaData) {
    const CmScopedPlainLock lock(mLock);
    mOuter.lastMetaData = metaData;
}

void CmColumnBank::SetEndTimeOfFirstRecord(CmTimeStamp time) {
    const CmScopedPlainLock lock(mLock);
    mOuter.firstEnd = time;
}

void CmColumnBank::SetBeginTimeOfLastRecord(CmTimeStamp time) {
    const CmScopedPlainLock lock(mLock);
    mOuter.lastBegin = time;
}

SmColumnInformation CmColumnBank::GetCacheInformation() const {
    SmColumnInformation information;
    information.name = GetName();
    const CmScopedPlainLock lock(mLock);
    information.timesValid = mRecord.HasTimeRange();
    information.size = mRecord.GetUsed();
    information.metaDataFirstRecord = mOuter.firstMetaData;
    information.metaDataLastRecord = mOuter.lastMetaData;
    information.beginTime = ToCachedTime(mRecord.GetBegin());
    information.endTime = ToCachedTime(mRecord.GetEnd());
    information.beginTimeLastRecord = ToCachedTime(mOuter.lastBegin);
    information.endTimeFirstRecord = ToCachedTime(mOuter.firstEnd);
    return information;
}

bool CmColumnBank::TakeCachedValues(const SmColumnInformation& information) {
    const bool hasRange =
        information.beginTime != SmColumnInformation::NoTime && information.endTime != SmColumnInformation::NoTime;
    const CmTimeSlice range(FromCachedTime(information.beginTime), FromCachedTime(information.endTime));
    const CmScopedPlainLock lock(mLock);
    mOuter = {information.metaDataFirstRecord, information.metaDataLastRecord,
              FromCachedTime(information.endTimeFirstRecord, mOuter.firstEnd),
              FromCachedTime(information.beginTimeLastRecord, mOuter.lastBegin)};
    if (hasRange) mRecord.Extend(range);
    return hasRange;
}

void CmColumnBank::ApplyCacheInformation(const SmColumnInformation& information) {
    if (TakeCachedValues(information)) mParent.OnTimeSliceExtended(GetTimeSlice());
}

CmColumnBank::SmOuterRecords CmColumnBank::ExchangeOuterRecords(const SmOuterRecords& records) {
    const CmScopedPlainLock lock(mLock);
    return std::exchange(mOuter, records);
}

void CmColumnBank::ExchangeState(CmColumnBank& other) {
    const CmSpaceAndTime ours = GetSpaceAndTime(), theirs = other.GetSpaceAndTime();
    ReleaseSpace(ours.GetUsed());
    other.ReleaseSpace(theirs.GetUsed());
    AllocateSpace(theirs.GetUsed());
    other.AllocateSpace(ours.GetUsed());
    ClearTimeSlice();
    other.ClearTimeSlice();
    if (theirs.HasTimeRange()) AddTimeSlice(theirs.GetRange());
    if (ours.HasTimeRange()) other.AddTimeSlice(ours.GetRange());
    // Two steps, so that the two locks are never held together.
    const SmOuterRecords ourRecords = ExchangeOuterRecords({});
    ExchangeOuterRecords(other.ExchangeOuterRecords(ourRecords));
    std::swap(mUnsynced, other.mUnsynced);
}

void CmColumnBank::AllocateSpace(std::uint64_t bytes) {
    if (bytes == 0) return;
    {
        const CmScopedPlainLock lock(mLock);
        mRecord.AddAllocated(bytes);
    }
    mParent.OnSpaceAllocated(bytes);
}

void CmColumnBank::ReleaseSpace(std::uint64_t bytes) {
    if (bytes == 0) return;
    {
        const CmScopedPlainLock lock(mLock);
        mRecord.AddReleased(bytes);
    }
    mParent.OnSpaceReleased(bytes);
}

void CmColumnBank::AddTimeSlice(const CmTimeSlice& slice) {
    {
        const CmScopedPlainLock lock(mLock);
        mRecord.Extend(slice);
    }
    mParent.OnTimeSliceExtended(slice);
}

void CmColumnBank::RemoveTimeSlice(const CmTimeSlice& slice) {
    {
        const CmScopedPlainLock lock(mLock);
        mRecord.Cut(slice);
    }
    mParent.OnTimeSliceChanged();
}

void CmColumnBank::SetTimeSlice(const CmTimeSlice& slice) {
    {
        const CmScopedPlainLock lock(mLock);
        mRecord.SetRange(slice);
    }
    mParent.OnTimeSliceChanged();
}

void CmColumnBank::ClearTimeSlice() {
    {
        const CmScopedPlainLock lock(mLock);
        mRecord.ClearRange();
    }
    mParent.OnTimeSliceChanged();
}

}  // namespace NmDatabase
