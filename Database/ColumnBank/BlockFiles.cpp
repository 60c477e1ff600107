// The block file operations of CmColumnBank.
#include "Database/ColumnBank/ColumnBank.h"

#include "Database/Storage/DatabaseStorage.h"

using NmError::CmError;
using NmFile::CmFile;
using NmFile::CmFileError;
using NmFile::CmRandomAccessFile;
using NmFile::SmAccess;
using NmFile::SmOpenMode;

namespace NmDatabase {
namespace {

struct SmKindSettings {
    std::uint64_t precreateSize;
    SmBufferSizes limits;
};

SmKindSettings GetKindSettings(SmColumnKind kind, const SmBlockFileSettings& settings) {
    switch (kind) {
        case SmColumnKind::State:
        case SmColumnKind::CommitSequence:
            return {settings.precreateSizeSequence, settings.sequenceBlockFiles};
        case SmColumnKind::Signature:
            return {settings.precreateSizeSignature, settings.signatureBlockFiles};
        default:
            return {settings.precreateSizeRegular, settings.mediaBlockFiles};
    }
}

CmRandomAccessFile Open(const CmFile& path, std::uint32_t openMode, std::uint32_t access, SmColumnKind kind,
                        const SmBlockFileSettings& settings) {
    // Opening a named pipe would block until another process opens it too. A missing file is opened anyway, because the
    // system's error is more precise.
    if (!path.IsRegular() && path.GetState() != NmFile::SmFileState::Missing)
        NM_THROW(CmFileError, "'" + path.GetPath() + "' exist but is not a regular file!", CmFileError::WrongKind);
    CmRandomAccessFile file(path.GetPath(), openMode, access);
    const SmBufferSizes limits = GetKindSettings(kind, settings).limits;
    file.SetTransferLimits(limits.read, limits.write);
    return file;
}

}  // namespace

std::uint64_t ImBlockFileStorage::GetPrecreateSize(SmColumnKind kind, const SmBlockFileSettings& settings) {
    return settings.precreateBlockFiles ? GetKindSettings(kind, settings).precreateSize : 0;
}

CmRandomAccessFile CmColumnBank::OpenBlockFileForReading(SmColumnKind kind, std::uint32_t block,
                                                         const SmBlockFileSettings& settings) const {
    return Open(GetBlockFile(block), SmOpenMode::OpenExisting, SmAccess::Read, kind, settings);
}

CmRandomAccessFile CmColumnBank::CreateBlockFile(SmColumnKind kind, std::uint32_t block,
                                                 const SmBlockFileSettings& settings, IFileSpace& allocator) {
    mUnsynced.NoteNamesChanged();
    return LendBlockFile(SmOpenMode::CreateNew, kind, block, settings, allocator);
}

CmRandomAccessFile CmColumnBank::OpenBlockFileForWriting(SmColumnKind kind, std::uint32_t block,
                                                         const SmBlockFileSettings& settings, IFileSpace& allocator) {
    return LendBlockFile(SmOpenMode::OpenExisting, kind, block, settings, allocator);
}

CmRandomAccessFile CmColumnBank::LendBlockFile(std::uint32_t openMode, SmColumnKind kind, std::uint32_t block,
                                               const SmBlockFileSettings& settings, IFileSpace& allocator) {
    BeginChange();
    CmRandomAccessFile file = Open(GetBlockFile(block), openMode, SmAccess::ReadWrite, kind, settings);
    const std::uint64_t size = file.GetSize(), precreateSize = GetPrecreateSize(kind, settings);
    if (size < precreateSize) {
        file.SetSize(precreateSize);
        allocator.AllocateSpace(precreateSize - size);
    }
    mUnsynced.NoteLent(GetBlockFileName(block));
    return file;
}

void CmColumnBank::FinishWriting(const CmRandomAccessFile& file, std::uint32_t block) {
    mUnsynced.NoteWritten(GetBlockFileName(block));
    file.StartWriteBack();
}

void CmColumnBank::ReturnBlockFile(CmRandomAccessFile& file, std::uint32_t block, std::uint32_t usedBytes,
                                   const SmBlockFileSettings& settings, IFileSpace& allocator) {
    try {
        const std::uint64_t size = file.GetSize();
        if (settings.truncateBlockFiles && size > usedBytes) {
            BeginChange();
            file.SetSize(usedBytes);
            allocator.ReleaseSpace(size - usedBytes);
        }
    } catch (const CmError&) {
        // The unused tail stays in the file and stays counted.
    }
    FinishWriting(file, block);
    try {
        file.Close();
    } catch (const CmError&) {
        mUnsynced.NoteLostWrite();
    }
}

void CmColumnBank::TruncateBlockFile(std::uint32_t block, std::uint32_t size, IFileSpace& allocator) {
    const CmFile file = GetBlockFile(block);
    const std::uint64_t oldSize = file.GetSize();
    BeginChange();
    mUnsynced.NoteWritten(GetBlockFileName(block));
    RetryWithDelay([&] { file.Truncate(size); });
    allocator.ReportResize(oldSize, size);
}

void CmColumnBank::DeleteBlockFile(std::uint32_t block, IFileSpace& allocator) {
    const std::uint64_t size = GetBlockFileSize(block);
    DeleteFile(GetBlockFileName(block));
    allocator.ReleaseSpace(size);
}

CmRandomAccessFile CmColumnBank::CreateTemporaryBlockFile(SmColumnKind kind, std::uint32_t block,
                                                          const SmBlockFileSettings& settings) {
    BeginChange();
    mUnsynced.NoteNamesChanged();
    return Open(GetFile(GetBlockFileName(block) + TemporaryBlockSuffix), SmOpenMode::CreateNew, SmAccess::Write, kind,
                settings);
}

void CmColumnBank::ReplaceBlockFileWithTemporary(std::uint32_t block, std::uint64_t newSize, IFileSpace& allocator) {
    const std::string name = GetBlockFileName(block);
    const std::uint64_t oldSize = GetBlockFileSize(block);
    BeginChange();
    try {
        CmDatabaseStorage::ReplaceFile(GetDirectory(), name + TemporaryBlockSuffix, name);
    } catch (const CmError&) {
        // If only the last sync failed, the file has been replaced.
        mUnsynced.NoteNamesChanged();
        allocator.ReportResize(oldSize, GetBlockFileSize(block));
        throw;
    }
    allocator.ReportResize(oldSize, newSize);
}

}  // namespace NmDatabase
