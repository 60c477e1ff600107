#include "Database/Dump/Dump.h"

#include <set>
#include <utility>

#include "Database/Bank/BankFiles.h"
#include "Database/Errors/CodedErrors.h"
#include "Database/Storage/DatabaseStorage.h"
#include "Primitives/File/FileHelpers.h"

namespace NmDatabase {
namespace {

using NmError::CmError;
using NmFile::CmDirectory;
using NmFile::CmFile;
using CmLock = NmThread::CmScopedCriticalSectionLock;

std::vector<CmFile> ListRelativeFiles(const CmDirectory& root) {
    std::vector<CmFile> files;
    const std::size_t rootLength = root.GetPath().size();
    NmFile::CmFileHelpers::Enumerate(root.GetPath(), /*recursive=*/true,
                                     [&](const auto& folder, const auto& name, auto, bool isDirectory) {
                                         if (isDirectory || std::string_view(name) == ConfigCopyFileName) return true;
                                         const std::string path = CmFile(folder, name).GetPath();
                                         files.emplace_back(path.substr(path.find_first_not_of("/\\", rootLength)));
                                         return true;
                                     });
    return files;
}

// Keeps the file that marks the table as temporary. If a crash interrupts the removal, the remaining files are then
// deleted at the next start instead of being loaded as a table.
void RemoveAllButMarker(const CmDirectory& directory) {
    std::map<std::string, std::uint64_t> files;
    std::set<std::string> folders;
    directory.Index(files, folders);
    files.erase(TemporaryFileName);
    for (const auto& file : files) CmFile(directory.GetPath(), file.first).Delete();
    for (const std::string& folder : folders) (directory + folder).Remove(/*recursive=*/true);
}

}  // namespace

void CmDumpReader::Open(const CmDirectory& directory, const CmDumpProperties& properties) {
    const CmLock lock(mLock);
    try {
        if (mOpen) NM_THROW(CmDumpReaderError, "Dump reader is already open!", CmDumpReaderError::AlreadyOpen);
        mDirectory = directory;
        mProperties.assign(properties.begin(), properties.end());
        mFiles = ListRelativeFiles(directory);
        mNextChunk = 0;
        mOpen = true;
    } catch (const CmError& error) {
        NM_THROW(CmDumpReaderError, "Error opening dump reader!", CmDumpReaderError::Open, error);
    }
}

bool CmDumpReader::GetNextChunk(CmChunk& chunk) {
    const CmLock lock(mLock);
    try {
        if (!mActive) NM_THROW(CmDumpReaderError, "Dump reader has been deactiavted!", CmDumpReaderError::Deactivated);
        if (!mOpen) NM_THROW(CmDumpReaderError, "Dump reader has not been opened!", CmDumpReaderError::NotOpen);
        if (mNextChunk == GetNumberOfChunks()) return false;
        if (mNextChunk < mFiles.size()) {
            CmFileChunk::ReadFromFile(chunk, mDirectory, mFiles[mNextChunk], mSettings);
        } else {
            const auto& [key, value] = mProperties[mNextChunk - mFiles.size()];
            CmPropertyChunk::SetKeyAndValue(chunk, key, value);
        }
        ++mNextChunk;
        return true;
    } catch (const CmError& error) {
        mActive = false;
        NM_THROW(CmDumpReaderError, "Error getting next chunk of dump!", CmDumpReaderError::TransferChunk, error);
    }
}

std::uint64_t CmDumpReader::GetNumberOfChunks() const {
    const CmLock lock(mLock);
    return mFiles.size() + mProperties.size();
}

void CmDumpReader::Close() {
    const CmLock lock(mLock);
    mOpen = false;
}

void CmDumpReader::Deactivate() {
    const CmLock lock(mLock);
    mActive = false;
}

void CmDumpWriter::Open(const CmDirectory& directory) {
    const CmLock lock(mLock);
    try {
        if (mOpen) NM_THROW(CmDumpWriterError, "Dump writer is already open!", CmDumpWriterError::AlreadyOpen);
        mDirectory = directory;
        mProperties.clear();
        mOpen = true;
    } catch (const CmError& error) {
        NM_THROW(CmDumpWriterError, "Error opening dump writer!", CmDumpWriterError::Open, error);
    }
}

void CmDumpWriter::PutNextChunk(const CmChunk& chunk) {
    const CmLock lock(mLock);
    try {
        if (!mActive) NM_THROW(CmDumpWriterError, "Dump writer has been deactivated!", CmDumpWriterError::Deactivated);
        if (!mOpen) NM_THROW(CmDumpWriterError, "Dump writer has not been opened!", CmDumpWriterError::NotOpen);
        Store(chunk);
    } catch (const CmError& error) {
        Abandon();
        NM_THROW(CmDumpWriterError, "Error putting next chunk of dump!", CmDumpWriterError::TransferChunk, error);
    } catch (const std::bad_alloc&) {
        mActive = false;
        throw;
    }
}

void CmDumpWriter::Store(const CmChunk& chunk) {
    if (chunk.GetType() == SmChunkType::Property) {
        auto [key, value] = CmPropertyChunk::GetKeyAndValue(chunk);
        mProperties.insert_or_assign(std::move(key), std::move(value));
        return;
    }
    // If the disk has been unmounted, WriteToFile would create the folder again below the empty mount point.
    if (!CmDatabaseStorage::DirectoryExists(mDirectory))
        NM_THROW(NmFile::CmFileError, "The dump directory '" + mDirectory.GetPath() + "' does not exist!",
                 NmFile::CmFileError::WrongKind);
    CmFileChunk::WriteToFile(chunk, mDirectory, mSettings);
}

// Does nothing if Deactivate was called before. The folder may then already belong to a new table of the same name.
void CmDumpWriter::Abandon() {
    if (!std::exchange(mActive, false) || !mOpen) return;
    try {
        RemoveAllButMarker(mDirectory);
    } catch (const CmError&) {
    }
}

std::string CmDumpWriter::GetProperty(const std::string& key, const std::string& defaultValue) const {
    const CmLock lock(mLock);
    const auto found = mProperties.find(key);
    return found != mProperties.end() ? found->second : defaultValue;
}

bool CmDumpWriter::IsOpen() const {
    const CmLock lock(mLock);
    return mOpen;
}

bool CmDumpWriter::IsActive() const {
    const CmLock lock(mLock);
    return mActive;
}

void CmDumpWriter::Close() {
    const CmLock lock(mLock);
    mOpen = false;
}

void CmDumpWriter::Deactivate() {
    const CmLock lock(mLock);
    mActive = false;
}

}  // namespace NmDatabase
