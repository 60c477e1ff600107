// The pieces in which a table dump travels: one chunk for each file and one for each property. See
// doc/database-dumps.md for the bytes.
//
// A chunk is a buffer of fixed capacity that is also a stream. Its bytes may come from a peer, so every operation
// checks them. Not thread-safe. Failures: NmError::CmError, and NmFile::CmFileError from the two file operations.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "Database/Configuration/BlockFileSettings.h"
#include "Primitives/Common/Streams.h"
#include "Primitives/File/Directory.h"

namespace NmDatabase {

enum class SmChunkType : std::uint32_t { File = 1, Property = 2 };

class CmChunk : public NmCommon::ImInputOutputStream {
public:
    // The chunk starts empty. Its memory is not touched until it is written.
    explicit CmChunk(std::uint64_t capacity = 0) { Allocate(capacity); }

    std::size_t Read(void* buffer, std::size_t count, std::uint32_t mode = OwnMode) override;
    // Stores only as much as fits.
    std::size_t Write(const void* data, std::size_t count, std::uint32_t mode = OwnMode) override;
    void Flush() override {}

    // Replaces the buffer with an empty one.
    void Allocate(std::uint64_t capacity);
    // For a caller that has filled GetData itself. Rewinds both positions. The size must not exceed the capacity.
    void SetSize(std::uint64_t size);
    std::uint64_t GetSize() const { return mSize; }
    std::uint8_t* GetData() { return mData.get(); }
    const std::uint8_t* GetData() const { return mData.get(); }
    // Throws if the chunk has no known type.
    SmChunkType GetType() const;

private:
    std::unique_ptr<std::uint8_t[]> mData;
    std::uint64_t mCapacity = 0;
    std::uint64_t mSize = 0;
    std::uint64_t mReadPosition = 0;
    std::uint64_t mWritePosition = 0;
};

class CmPropertyChunk {
public:
    static void SetKeyAndValue(CmChunk& chunk, const std::string& key, const std::string& value);
    static std::pair<std::string, std::string> GetKeyAndValue(const CmChunk& chunk);
};

class CmFileChunk {
public:
    // The most components that a file name may have. Much deeper trees could not be removed again.
    static constexpr int MaxDepth = 32;

    // The file is relative to the directory.
    static void ReadFromFile(CmChunk& chunk, const NmFile::CmDirectory& directory, const NmFile::CmFile& file,
                             const SmBlockFileSettings& settings);
    // Refuses a name that could lead out of the directory. Creates missing folders and replaces an existing file. The
    // file is not synced.
    static void WriteToFile(const CmChunk& chunk, const NmFile::CmDirectory& directory,
                            const SmBlockFileSettings& settings);
};

}  // namespace NmDatabase
