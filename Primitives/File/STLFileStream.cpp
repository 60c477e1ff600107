/*
 * Implements a file stream on one std::fstream, turning its error flags into CmFileError. The
 * constructor just stores the settings; Open must come before any reading, writing or seeking, and
 * first lets PrepareFile turn the open mode and access into stream flags. Reading and writing
 * share one position, so Seek moves both. A failed operation leaves the stream in its error state,
 * which makes later calls throw until Seek clears it.
 */
#include "Primitives/File/STLFileStream.h"

#include "Primitives/File/File.h"
#include "Primitives/File/FileHelpersOS.h"

namespace NmFile {

CmSTLFileStream::CmSTLFileStream(const std::string& path, std::uint32_t openMode, std::uint32_t access,
                                 std::uint64_t /*offlineReadRetries*/, std::uint64_t preallocation,
                                 std::uint64_t /*maxWrite*/, std::uint64_t /*maxRead*/)
    : mPath(path), mOpenMode(openMode), mAccess(access), mPreallocation(preallocation) {}

void CmSTLFileStream::Open() {
    const std::ios_base::openmode flags = PrepareFile();
    // Fails if the stream is already open, because std::fstream does not open a second file over
    // the first.
    mFile.open(SystemPath(mPath), flags | std::ios_base::binary);
    if (!mFile) NM_THROW(CmFileError, "Failed to open file '" + mPath + "'!", CmFileError::OpenFile);
    const bool writes = mAccess == SmAccess::Write || mAccess == SmAccess::ReadWrite;
    // Has to follow the opening, since the trunc flag would throw away space that was reserved
    // earlier.
    if (mPreallocation != 0 && writes) CmFile(mPath).Truncate(mPreallocation);
}

// Returns the flags for opening the file. Creates a missing file first if the flags could only create it by also
// truncating an existing one.
std::ios_base::openmode CmSTLFileStream::PrepareFile() const {
    // Linux can open a directory for reading, so a directory is refused here and not left to the
    // first read.
    const int state = CmFile::GetStateOfFile(mPath);
    if (state == SmFileState::Directory || (state == SmFileState::Missing && mOpenMode == SmOpenMode::OpenExisting))
        NM_THROW(CmFileError, "Failed to open file '" + mPath + "'!", CmFileError::OpenFile);
    const bool empties = mOpenMode == SmOpenMode::CreateOrReplace || mOpenMode == SmOpenMode::EmptyExisting;
    const std::ios_base::openmode trunc = empties ? std::ios_base::trunc : std::ios_base::openmode{};
    // Without the out flag the stream cannot create a file, so a missing one makes Open throw. It
    // also throws if trunc is set, as std::fstream does not accept in and trunc without out.
    if (mAccess != SmAccess::Write && mAccess != SmAccess::ReadWrite) return std::ios_base::in | trunc;
    if (state == SmFileState::File && mOpenMode == SmOpenMode::CreateNew)
        NM_THROW(CmFileError, "Failed to open file '" + mPath + "'. File already exists!", CmFileError::OpenFile);
    // The in and out flags without trunc need an existing file. The handle is closed at once
    // because the stream opens the file again by its path.
    if (state == SmFileState::Missing && !empties)
        CmFileHandle(CmFileHelpersOS::Open(mPath, mOpenMode, SmAccess::Write, 0)).Close();
    return std::ios_base::in | std::ios_base::out | trunc;
}

// Returns fewer bytes than requested at the end of the file: with 10 bytes left, a request for 16
// returns 10 and the next one returns 0.
std::size_t CmSTLFileStream::Read(void* buffer, std::size_t count, std::uint32_t /*mode*/) {
    RequireOpen("Failed to read from file '", CmFileError::ReadFile);
    mFile.read(static_cast<char*>(buffer), static_cast<std::streamsize>(count));
    const auto bytes = static_cast<std::size_t>(mFile.gcount());
    // Reaching the end of the file is not a failure, and must not make the next call fail.
    if (mFile.eof())
        mFile.clear();
    else if (!mFile)
        NM_THROW(CmFileError, "Failed to read from file '" + mPath + "'!", CmFileError::ReadFile);
    return bytes;
}

// Success can mean that the data has reached the buffer alone. The system may refuse it later, in
// another Write, a Seek, Flush or Close.
std::size_t CmSTLFileStream::Write(const void* data, std::size_t count, std::uint32_t /*mode*/) {
    RequireOpen("Failed to write to file '", CmFileError::WriteFile);
    if (!mFile.write(static_cast<const char*>(data), static_cast<std::streamsize>(count)))
        NM_THROW(CmFileError, "Failed to write to file '" + mPath + "'!", CmFileError::WriteFile);
    return count;
}

void CmSTLFileStream::Flush() {
    if (!mFile.is_open()) NM_THROW(CmFileError, "Failed to write to file '" + mPath + "'!", CmFileError::WriteFile);
    if (!mFile.flush()) NM_THROW(CmFileError, "Failed to flush buffers to file '" + mPath + "'!", CmFileError::Flush);
}

void CmSTLFileStream::Close() {
    // Closes through the buffer object, whose result tells whether this call failed. The stream's
    // own close would just set a flag that an earlier error may have set already.
    if (mFile.is_open() && mFile.rdbuf()->close() == nullptr)
        NM_THROW(CmFileError, "Failed to write to file '" + mPath + "'!", CmFileError::WriteFile);
}

void CmSTLFileStream::Seek(std::int64_t offset, std::uint32_t origin) {
    RequireOpen("Failed to seek file position in '", CmFileError::Seek);
    // Any origin other than Current and End counts from the beginning.
    const std::ios_base::seekdir from = origin == SmSeekOrigin::Current ? std::ios_base::cur
                                        : origin == SmSeekOrigin::End   ? std::ios_base::end
                                                                        : std::ios_base::beg;
    // Without this, seekg would fail after an earlier error and the stream could not be used
    // again.
    mFile.clear();
    if (!mFile.seekg(offset, from))
        NM_THROW(CmFileError, "Failed to seek file position in '" + mPath + "'!", CmFileError::Seek);
}

// Measures by seeking to the end and back, so the position is unchanged on success. The seek
// writes out buffered data first, which is why the size includes it.
std::uint64_t CmSTLFileStream::GetSize() {
    RequireOpen("Failed to get file length of '", CmFileError::GetFileSize);
    const std::streamoff position = mFile.tellg();
    const std::streamoff size = mFile.seekg(0, std::ios_base::end).tellg();
    if (position == -1 || size == -1 || !mFile.seekg(position))
        NM_THROW(CmFileError, "Failed to get file length of '" + mPath + "'!", CmFileError::GetFileSize);
    return static_cast<std::uint64_t>(size);
}

// Gives the position as the caller sees it, which differs from that of the system while data is
// buffered.
std::uint64_t CmSTLFileStream::GetStreamOffset() {
    RequireOpen("Failed to get file pointer position of '", CmFileError::GetPosition);
    const std::streamoff position = mFile.tellg();
    if (position == -1)
        NM_THROW(CmFileError, "Failed to get file pointer position of '" + mPath + "'!", CmFileError::GetPosition);
    return static_cast<std::uint64_t>(position);
}

// The failure text must end with an opening quote, because the path and the closing quote are
// appended here.
void CmSTLFileStream::RequireOpen(const std::string& failure, std::uint32_t code) const {
    if (!mFile.is_open()) NM_THROW(CmFileError, failure + mPath + "'! File has not been opened!", code);
}

}  // namespace NmFile
