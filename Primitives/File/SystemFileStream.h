// An unbuffered file stream. Read and Write use the caller's memory directly, in system calls of at most the configured
// size. Flush waits until the data is on the disk.
#pragma once

#include <string>

#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/FileStreams.h"

namespace NmFile {

class CmSystemFileStreamOS {
public:
    virtual ~CmSystemFileStreamOS() = default;
    // Reads until it has count bytes or reaches the end of the file.
    static std::uint64_t ReadFromFile(int file, void* buffer, std::uint64_t count, const std::string& path,
                                      std::uint64_t maxRead);

protected:
    CmFileHandle mFile;
};

class CmSystemFileStream : public CmSystemFileStreamOS, public ImFileStream {
public:
    CmSystemFileStream(const std::string& path, std::uint32_t openMode, std::uint32_t access,
                       std::uint64_t offlineReadRetries, std::uint64_t preallocation, std::uint64_t maxWrite,
                       std::uint64_t maxRead);

    void Open();
    std::size_t Read(void* buffer, std::size_t count, std::uint32_t mode = OwnMode) override;
    std::size_t Write(const void* data, std::size_t count, std::uint32_t mode = OwnMode) override;
    void Flush() override { CmFileHelpersOS::Flush(mFile.Get(), mPath); }
    void Close() override;
    std::uint64_t GetSize() override { return CmFileHelpersOS::GetSize(mFile.Get(), mPath); }
    void Seek(std::int64_t offset, std::uint32_t origin) override {
        CmFileHelpersOS::Seek(mFile.Get(), mPath, offset, origin);
    }
    std::uint64_t GetStreamOffset() override { return CmFileHelpersOS::GetPosition(mFile.Get(), mPath); }

private:
    const std::string mPath;
    const std::uint32_t mOpenMode;
    const std::uint32_t mAccess;
    const std::uint64_t mPreallocation;
    const std::uint64_t mMaxWrite;
    const std::uint64_t mMaxRead;
};

}  // namespace NmFile
