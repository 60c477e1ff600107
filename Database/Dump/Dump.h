// The two ends of a table dump. A reader turns a table's folder into chunks, and a writer fills a folder from them. See
// doc/database-dumps.md.
//
// After a chunk has failed, or after Deactivate, every further chunk fails.
//
// Thread-safe: each call holds the object's lock from start to end. Failures: CmDumpReaderError and CmDumpWriterError.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "Database/Chunks/Chunk.h"
#include "Database/Table/TableDump.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

using CmDumpProperties = std::map<std::string, std::string>;

class CmDumpReader final : public ImDumpReader {
public:
    explicit CmDumpReader(const SmBlockFileSettings& settings) : mSettings(settings) {}

    // Lists the files now, and reads each when its chunk is requested.
    void Open(const NmFile::CmDirectory& directory, const CmDumpProperties& properties);
    void Open(const NmFile::CmDirectory& directory, const std::string& key, const std::string& value) override {
        Open(directory, CmDumpProperties{{key, value}});
    }
    // Delivers the files and then the properties. Returns false, and leaves the chunk alone, after the last one.
    [[nodiscard]] bool GetNextChunk(CmChunk& chunk);
    std::uint64_t GetNumberOfChunks() const;
    void Close() override;
    void Deactivate() override;

private:
    const SmBlockFileSettings mSettings;
    mutable NmThread::CmCriticalSection mLock{"Database::DumpReader"};
    bool mOpen NM_GUARDED_BY(mLock) = false;
    bool mActive NM_GUARDED_BY(mLock) = true;
    NmFile::CmDirectory mDirectory NM_GUARDED_BY(mLock);
    std::vector<NmFile::CmFile> mFiles NM_GUARDED_BY(mLock);  // Relative to the directory.
    std::vector<std::pair<std::string, std::string>> mProperties NM_GUARDED_BY(mLock);
    std::size_t mNextChunk NM_GUARDED_BY(mLock) = 0;
};

class CmDumpWriter final : public ImDumpWriter {
public:
    explicit CmDumpWriter(const SmBlockFileSettings& settings) : mSettings(settings) {}

    // The directory must exist.
    void Open(const NmFile::CmDirectory& directory) override;
    // A failure empties the directory, except for its "temporary.txt".
    void PutNextChunk(const CmChunk& chunk);
    std::string GetProperty(const std::string& key, const std::string& defaultValue) const;
    bool IsOpen() const;
    // Returns false once a chunk has failed or the writer was deactivated. Such a dump must not be committed.
    bool IsActive() const;
    void Close() override;
    void Deactivate() override;

private:
    void Store(const CmChunk& chunk) NM_REQUIRES(mLock);
    void Abandon() NM_REQUIRES(mLock);

    const SmBlockFileSettings mSettings;
    mutable NmThread::CmCriticalSection mLock{"Database::DumpWriter"};
    bool mOpen NM_GUARDED_BY(mLock) = false;
    bool mActive NM_GUARDED_BY(mLock) = true;
    NmFile::CmDirectory mDirectory NM_GUARDED_BY(mLock);
    CmDumpProperties mProperties NM_GUARDED_BY(mLock);
};

// Makes a CmDumpReader or a CmDumpWriter.
class CmDumpFactory final : public ImDumpFactory {
public:
    std::shared_ptr<ImDumpReader> MakeDumpReader(const SmBlockFileSettings& settings) override {
        return std::make_shared<CmDumpReader>(settings);
    }
    std::shared_ptr<ImDumpWriter> MakeDumpWriter(const SmBlockFileSettings& settings) override {
        return std::make_shared<CmDumpWriter>(settings);
    }
};

}  // namespace NmDatabase
