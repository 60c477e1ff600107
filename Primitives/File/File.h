// A file named by its path, and what can be done with it: look, copy, move, delete, open as a stream.
//
// The object holds nothing but the path: it may name something that does not exist, and every operation looks at the
// disk afresh. Paths are UTF-8; backslash and slash both separate components. Files compare by path, ignoring case,
// the shorter path first; whether two paths are the same file on disk never goes by text.
//
// Threads: a plain value. Failures: CmFileError (codes in FileError.h) over the step that failed.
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
    // Implicit, so that whatever takes a file also takes the text of its path.
    CmFile(const std::string& path) : CmFileOS(path) {}
    CmFile(const std::string& directoryPath, const std::string& name);

    std::string GetPath() const { return mPath; }
    std::string GetName() const;
    // Without the last dot and what follows it.
    std::string GetNameWithoutExtension() const;
    std::string GetDirectoryPath() const;
    // The text after the last dot of the whole path: a dot in a directory's name counts.
    std::string GetExtension() const;
    bool operator==(const CmFile& other) const;
    bool operator<(const CmFile& other) const;

    // Returns one of SmFileState.
    int GetState() const { return GetStateOfFile(mPath); }
    static int GetStateOfFile(const std::string& path);
    // State 1 also stands for pipes and devices, whose reader may wait for ever, and for links that lead nowhere.
    bool IsRegular() const;
    std::uint64_t GetSize() const { return GetSizeOfFile(mPath); }
    static std::uint64_t GetSizeOfFile(const std::string& path);
    // When it was last written, to the millisecond.
    NmTimeStamp::CmTimeStamp GetTimeStamp() const;

    // Copying keeps the access rights and the time of the last write. A file is never copied onto itself, nor from or
    // onto a pipe or device.
    void Copy(const CmFile& target, bool overwrite) const;
    // Fails when anything exists at the target.
    void Move(const CmFile& target) const;
    // Renames the file over the target in one atomic step. Both must be on the same file system. Nothing is synced: to
    // survive a power cut, call Sync before the move and CmDirectory::Sync after it.
    void MoveReplacing(const CmFile& target) const;
    // Returns when the content of the file is on the disk. Its name needs CmDirectory::Sync.
    void Sync() const;
    // Overwrites the content so many times first. A link is removed itself, and nothing is overwritten through it.
    // A file that nobody may write is refused.
    void Delete(std::uint64_t overwritePasses = 0) const;
    // Overwrites everything from the offset on with changing patterns, each pass reaching the disk.
    void Overwrite(std::uint64_t offset, std::uint64_t passes) const;
    // Creates it when missing, and sets its times to now.
    void Touch() const;
    // Sets its length. What is cut off is overwritten first; what is added is zero and has its place on the disk.
    void Truncate(std::uint64_t newSize, std::uint64_t overwritePasses = 0) const;
    // One rule for all members of the file's group: allowing adds the rights named, denying takes them away.
    void ModifyAccessRights(bool allow, bool read, bool write, bool execute) const;

    // How a stream is opened and tuned. 0 means none, and for the most bytes of one system call no limit.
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
        std::uint64_t preallocation;  // opening for writing makes the file exactly this long
        std::uint64_t maxWrite;
        std::uint64_t maxRead;
    };
    // The meaning of the two values depends on the direction: make these by name.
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

    // Streams over the file; openMode is one of SmOpenMode. An unknown implementation gives a null pointer.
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
    // Opens a standard stream, trying again every 200 ms up to `retries` more times. Failure shows in its state only.
    void OpenOutputStream(std::ofstream& stream, std::ios_base::openmode mode, std::int32_t retries) const;
};

// Gives the group of the object at the path (allow), or takes from it, the rights 4 read, 2 write and 1 execute. Throws
// CmSystemError.
void AddAceToObjectsSecurityDescriptor(const std::string& path, std::uint32_t rights, bool allow);

// One file of a listing.
struct SmFileInfo {
    CmFile file;
    std::uint64_t size = 0;
    NmTimeStamp::CmTimeStamp lastWrite;
};

}  // namespace NmFile
