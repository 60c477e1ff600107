// The block file operations of CmColumnBank.
#include "Database/ColumnBank/ColumnBank.h"

#include "Database/Bank/CountedChange.h"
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

CmRandomAccessFile CmColumnBank::OpenBlockFileForReading(std::uint32_t block,
                                                         const SmBlockFileSettings& settings) const {
    return Open(GetBlockFile(block), SmOpenMode::OpenExisting, SmAccess::Read, GetKind(), settings);
}

CmRandomAccessFile CmColumnBank::CreateBlockFile(std::uint32_t block, const SmBlockFileSettings& settings) {
    mUnsynced.NoteNewBlock(GetBlockFileName(block));
    return LendBlockFile(SmOpenMode::CreateNew, block, settings);
}

CmRandomAccessFile CmColumnBank::OpenBlockFileForWriting(std::uint32_t block, const SmBlockFileSettings& settings) {
    return LendBlockFile(SmOpenMode::OpenExisting, block, settings);
}

CmRandomAccessFile CmColumnBank::LendBlockFile(std::uint32_t openMode, std::uint32_t block,
                                               const SmBlockFileSettings& settings) {
    BeginChange();
    CmRandomAccessFile file = Open(GetBlockFile(block), openMode, SmAccess::ReadWrite, GetKind(), settings);
    const std::uint64_t size = file.GetSize();
    const std::uint64_t precreateSize =
        settings.precreateBlockFiles ? GetKindSettings(GetKind(), settings).precreateSize : 0;
    if (size < precreateSize) {
        file.SetSize(precreateSize);
        AllocateSpace(precreateSize - size);
    }
    mUnsynced.NoteLent(GetBlockFileName(block));
    return file;
}

void CmColumnBank::FinishWriting(const CmRandomAccessFile& file, std::uint32_t block) {
    mUnsynced.NoteWritten(GetBlockFileName(block));
    file.StartWriteBack();
}

void CmColumnBank::FinishWriting(const CmRandomAccessFile& file, std::uint32_t block, std::uint32_t usedBytes,
                                 const SmBlockFileSettings& settings) {
    try {
        const std::uint64_t size = file.GetSize();
        if (settings.truncateBlockFiles && size > usedBytes) {
            BeginChange();
            file.SetSize(usedBytes);
            ReleaseSpace(size - usedBytes);
        }
    } catch (const CmError&) {
        // The unused tail stays in the file and stays counted.
    }
    FinishWriting(file, block);
}

void CmColumnBank::ReturnBlockFile(CmRandomAccessFile& file, std::uint32_t block, std::uint32_t usedBytes,
                                   const SmBlockFileSettings& settings) {
    FinishWriting(file, block, usedBytes, settings);
    try {
        file.Close();
    } catch (const CmError&) {
        mUnsynced.NoteLostWrite();
    }
}

void CmColumnBank::TruncateBlockFile(std::uint32_t block, std::uint32_t size) {
    const CmFile file = GetBlockFile(block);
    const CmCountedChange counted(*this, file);
    BeginChange();
    mUnsynced.NoteWritten(GetBlockFileName(block));
    RetryWithDelay([&] { file.Truncate(size); });
}

CmRandomAccessFile CmColumnBank::CreateTemporaryBlockFile(std::uint32_t block, const SmBlockFileSettings& settings) {
    BeginChange();
    mUnsynced.NoteNamesChanged();
    return Open(GetFile(GetBlockFileName(block) + TemporaryBlockSuffix), SmOpenMode::CreateNew, SmAccess::Write,
                GetKind(), settings);
}

void CmColumnBank::ReplaceBlockFileWithTemporary(std::uint32_t block) {
    const std::string name = GetBlockFileName(block);
    const CmCountedChange counted(*this, GetBlockFile(block));
    BeginChange();
    try {
        if (mUnsynced.IsNewBlock(name)) {
            RetryWithDelay([&] { GetFile(name + TemporaryBlockSuffix).MoveReplacing(GetFile(name)); });
            mUnsynced.NoteWritten(name);
            mUnsynced.NoteNamesChanged();
        } else {
            CmDatabaseStorage::ReplaceFile(GetDirectory(), name + TemporaryBlockSuffix, name);
        }
    } catch (const CmError&) {
        // If only the last sync failed, the file has been replaced.
        mUnsynced.NoteNamesChanged();
        throw;
    }
}

}  // namespace NmDatabase
