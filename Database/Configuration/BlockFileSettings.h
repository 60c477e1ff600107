// How columns use the disk: when they start a new block file, how much they preallocate, and how much one system call
// transfers. A plain value that the server reads from its "disk_utilization" section; banks never store it.
#pragma once

#include <cstdint>

namespace NmDatabase {

// The most bytes that one system call reads or writes; 0 means no limit.
struct SmBufferSizes {
    bool operator==(const SmBufferSizes&) const = default;

    std::uint64_t read = 0;
    std::uint64_t write = 0;
};

struct SmBlockFileSettings {
    static constexpr std::uint32_t AsManyFileHandlesAsAllowed = 0;

    // What a server uses for the keys that its configuration document leaves out.
    static constexpr SmBlockFileSettings GetServerDefaults() {
        SmBlockFileSettings settings;
        settings.maxRecordsInBlockFile = 16777216;
        settings.precreateSizeSequence = 65536;
        settings.precreateSizeSignature = 4194304;
        settings.reservedFileHandles = AsManyFileHandlesAsAllowed;
        return settings;
    }
    bool operator==(const SmBlockFileSettings&) const = default;

    std::uint64_t maxBytesInBlockFile = 16777216;
    std::uint64_t maxRecordsInBlockFile = 2000;
    bool truncateBlockFiles = true;
    bool precreateBlockFiles = true;
    std::uint64_t precreateSizeRegular = 16777216;
    std::uint64_t precreateSizeSequence = 16777216;
    std::uint64_t precreateSizeSignature = 16777216;
    std::uint32_t reservedFileHandles = 512;
    SmBufferSizes mediaBlockFiles;
    SmBufferSizes sequenceBlockFiles;
    SmBufferSizes signatureBlockFiles;
    SmBufferSizes indexFiles;
    SmBufferSizes chunkFiles;
};

}  // namespace NmDatabase
