// A buffered file stream based on std::fstream, for many small reads and writes. Write errors are reported by Flush and
// Close. Child processes inherit the open file.
#pragma once

#include <fstream>
#include <string>

#include "Primitives/File/FileStreams.h"

namespace NmFile {

class CmSTLFileStream : public ImFileStream {
public:
    // Only preallocation is used of the last four arguments.
    CmSTLFileStream(const std::string& path, std::uint32_t openMode, std::uint32_t access,
                    std::uint64_t offlineReadRetries, std::uint64_t preallocation, std::uint64_t maxWrite,
                    std::uint64_t maxRead);

    void Open();
    std::size_t Read(void* buffer, std::size_t count, std::uint32_t mode = OwnMode) override;
    std::size_t Write(const void* data, std::size_t count, std::uint32_t mode = OwnMode) override;
    // Passes the buffer to the system, but does not wait for the disk.
    void Flush() override;
    void Close() override;
    std::uint64_t GetSize() override;
    void Seek(std::int64_t offset, std::uint32_t origin) override;
    std::uint64_t GetStreamOffset() override;

private:
    std::ios_base::openmode PrepareFile() const;
    void RequireOpen(const std::string& failure, std::uint32_t code) const;

    const std::string mPath;
    const std::uint32_t mOpenMode;
    const std::uint32_t mAccess;
    std::fstream mFile;
    const std::uint64_t mPreallocation;
};

}  // namespace NmFile
