// A file path, with operations to inspect, copy, move, sync, delete and open the file.
//
// The object holds only the path. The file need not exist, and nothing is cached. Paths are UTF-8, and both slash and
// backslash are separators. Files are compared by path, ignoring case, and the shorter path comes first. Checks for the
// same file on disk never rely on that comparison.
//
// This is a value type. Failures: CmFileError, with the failed step as its cause.
#pragma once

#include <cstdint>
#include <ios>
#include <iosfwd>
#include <string>

#include "Primitives/CountedPtr/CountedPtr.h"
#include "Primitives/File/FileError.h"
#include "Primitives/File/FileStreams.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmFile {

// What CmFile::GetState finds at a path.
struct SmFileState {
    enum : int { Missing = 0, File = 1, Directory = 2 };
};

// The two implementations of file streams.
struct SmStreamImplementation {
    enum : std::uint32_t {
        Standard = 0,  // The standard library's buffered stream.
        System = 1,    // Unbuffered system calls.
    };
};

class CmFileOS {
public:
    CmFileOS() = default;
    explicit CmFileOS(const std::string& path) : mPath(path) {}
    CmFileOS(const CmFileOS&) = default;
    CmFileOS& operator=(const CmFileOS&) = default;
    virtual ~CmFileOS() = default;

protected:
    std::string mPath;
};

class CmFile : public CmFileOS {
public:
    CmFile() = default;
    // Implicit, so that a path string can be passed wherever a file is expected.
    CmFile(const std::string& path) : CmFileOS(path) {}
    CmFile(const std::string& directoryPath, const std::string& name);

    std::string GetPath() const { return mPath; }
    std::string GetName() const;
    // Returns the name up to its last dot.
    std::string GetNameWithoutExtension() const;
    std::string GetDirectoryPath() const;
    // Returns everything after the last dot of the whole path, even if that dot is in a directory name.
    std::string GetExtension() const;
    bool operator==(const CmFile& other) const;
    bool operator<(const CmFile& other) const;

    // Returns one of SmFileState.
    int GetState() const { return GetStateOfFile(mPath); }
    static int GetStateOfFile(const std::string& path);
    // Returns true only for a regular file. SmFileState::File also covers dangling links, and pipes and devices, which
    // can block a reader forever.
    bool IsRegular() const;
    std::uint64_t GetSize() const { return GetSizeOfFile(mPath); }
    static std::uint64_t GetSizeOfFile(const std::string& path);
    // Returns the modification time, truncated to milliseconds.
    NmTimeStamp::CmTimeStamp GetTimeStamp() const;

    // The copy keeps the permissions and the modification time. Throws if both are the same file, or if either is a
    // pipe or a device.
    void Copy(const CmFile& target, bool overwrite) const;
    // Throws if anything exists at the target.
    void Move(const CmFile& target) const;
    // Renames the file over the target in one atomic step. Both must be on the same file system. Nothing is synced: to
    // survive a power cut, call Sync before the move and CmDirectory::Sync after it.
    void MoveReplacing(const CmFile& target) const;
    // Returns when the content of the file is on the disk. Its name needs CmDirectory::Sync.
    void Sync() const;
    // Overwrites the content overwritePasses times and then deletes the file. For a link, only the link is removed and
    // nothing is overwritten. Throws if the file has no write permission for anyone.
    void Delete(std::uint64_t overwritePasses = 0) const;
    // Overwrites everything from the offset to the end with changing patterns. Each pass is written through to the
    // disk.
    void Overwrite(std::uint64_t offset, std::uint64_t passes) const;
    // Creates the file if it is missing, and sets its times to the current time.
    void Touch() const;
    // Sets the file's size. Removed bytes are overwritten overwritePasses times first. Added bytes are zero and are
    // allocated on the disk.
    void Truncate(std::uint64_t newSize, std::uint64_t overwritePasses = 0) const;
    // Adds the selected permissions to the file's group if allow is true, and removes them otherwise.
    void ModifyAccessRights(bool allow, bool read, bool write, bool execute) const;

    // Options for opening a stream. A value of 0 turns an option off; for maxWrite and maxRead, which limit the bytes
    // of one system call, it means no limit.
    struct SmFileStreamOptions {
        SmFileStreamOptions(std::uint32_t implementationKind, std::uint32_t accessKind, std::uint64_t retries = 0,
                            std::uint64_t preallocate = 0, std::uint64_t maximumWrite = 0,
                            std::uint64_t maximumRead = 0)
            : implementation(implementationKind),
              access(accessKind),
              offlineReadRetries(retries),
              preallocation(preallocate),
              maxWrite(maximumWrite),
              maxRead(maximumRead) {}
        std::uint32_t implementation;  // SmStreamImplementation
        std::uint32_t access;          // SmAccess
        std::uint64_t offlineReadRetries;
        std::uint64_t preallocation;  // Opening for writing sets the file to exactly this size.
        std::uint64_t maxWrite;
        std::uint64_t maxRead;
    };
    // The meaning of the two values depends on the direction, so create this with ForInput or ForOutput.
    struct SmStreamOptions {
        SmStreamOptions(std::uint32_t implementationKind, std::uint64_t firstValue, std::uint64_t secondValue)
            : implementation(implementationKind), first(firstValue), second(secondValue) {}
        static SmStreamOptions ForInput(std::uint64_t offlineReadRetries = 0, std::uint64_t maxRead = 0) {
            return SmStreamOptions(SmStreamImplementation::System, offlineReadRetries, maxRead);
        }
        static SmStreamOptions ForOutput(std::uint64_t preallocation = 0, std::uint64_t maxWrite = 0) {
            return SmStreamOptions(SmStreamImplementation::System, preallocation, maxWrite);
        }
        std::uint32_t implementation;
        std::uint64_t first;
        std::uint64_t second;
    };

    // These open a stream. openMode is one of SmOpenMode. They return null for an unknown implementation.
    NmCountedPtr::CmCountedPtrTSFast<ImFileStream> OpenFileStream(std::uint32_t openMode,
                                                                  const SmFileStreamOptions& options) const;
    NmCountedPtr::CmCountedPtrTSFast<ImInputFileStream> OpenInputFileStream(const SmStreamOptions& options) const;
    NmCountedPtr::CmCountedPtrTSFast<ImInputFileStream> OpenInputFileStream() const {
        return OpenInputFileStream(SmStreamOptions::ForInput());
    }
    NmCountedPtr::CmCountedPtrTSFast<ImOutputFileStream> OpenOutputFileStream(std::uint32_t openMode,
                                                                              const SmStreamOptions& options) const;
    NmCountedPtr::CmCountedPtrTSFast<ImOutputFileStream> OpenOutputFileStream(std::uint32_t openMode) const {
        return OpenOutputFileStream(openMode, SmStreamOptions::ForOutput());
    }
    // Opens a standard stream, and retries up to `retries` times at intervals of 200 ms. A failure only sets the
    // stream's state.
    void OpenOutputStream(std::ofstream& stream, std::ios_base::openmode mode, std::int32_t retries) const;
};

// Adds permissions to the group of the file or directory if allow is true, and removes them otherwise. The rights are
// the usual bits: 4 read, 2 write, 1 execute. Throws CmSystemError.
void AddAceToObjectsSecurityDescriptor(const std::string& path, std::uint32_t rights, bool allow);

// One file of a listing.
struct SmFileInfo {
    CmFile file;
    std::uint64_t size = 0;
    NmTimeStamp::CmTimeStamp lastWrite;
};

}  // namespace NmFile
