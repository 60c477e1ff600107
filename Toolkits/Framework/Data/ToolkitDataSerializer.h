// Serializes data objects as records, which an indexer sends to a search server and the server sends back as results.
// Each record is one chunk of an HTTP message. doc/toolkit-data-record.md describes the format.
//
// To write, get the size, allocate that much, and pass a cursor, which is advanced past the record. To read, pass a
// cursor and the end of the received bytes. Every length is checked, so nothing beyond the end is read.
//
// Thread-safe, provided that the data does not change meanwhile.
//
// Failures: the functions return false or size 0 for data that cannot be written or read. Reading an error record
// throws ImStreamError with its text. Reading an invalid status or time throws what CmLiveStatusData or CmTimeStamp
// throws. Writing throws std::logic_error for a privacy mask property, and std::bad_alloc for an event without text.
#pragma once

#include <Ostrakit/Data.h>
#include <Ostrakit/ToolkitError.h>

#include <cstdint>
#include <memory>
#include <set>
#include <string>

namespace NmToolkit {

struct CmToolkitDataSerializer {
    using Names = std::set<std::string>;

    static std::uint64_t GetSerializedPropertySize(const std::string& name, const ImProperty& property);
    [[nodiscard]] static bool SerializeProperty(const std::string& name, const ImProperty& property,
                                                std::uint8_t*& cursor);
    [[nodiscard]] static bool DeserializeProperty(const std::uint8_t*& cursor, const std::uint8_t* end,
                                                  std::string& name, std::unique_ptr<ImProperty>& property);

    // Properties that the data does not have are omitted. Images and vectors cannot be serialized.
    static std::uint64_t GetSerializedToolkitDataSize(const ImData& data, const Names& properties);
    [[nodiscard]] static bool SerializeToolkitData(const ImData& data, const Names& properties, std::uint8_t*& cursor);
    // If the record's packet is damaged, this returns true and sets data to null.
    [[nodiscard]] static bool DeserializeToolkitData(const std::uint8_t*& cursor, const std::uint8_t* end,
                                                     std::unique_ptr<ImData>& data);

    static std::uint64_t GetToolkitDataChunkSize(std::uint64_t recordSize);
    [[nodiscard]] static bool WriteToolkitDataChunk(const ImData& data, const Names& properties,
                                                    std::uint64_t recordSize, std::uint8_t*& cursor);
    static std::uint64_t GetErrorChunkSize(const std::string& prefix, const ImToolkitError& error);
    static void WriteErrorChunk(const std::string& prefix, const ImToolkitError& error, std::uint8_t*& cursor);

    // Returns "a;b;", or "." if there are no names.
    static std::string JoinPropertyNames(const Names& names);
    [[nodiscard]] static bool SplitPropertyNames(const std::string& text, Names& names);
};

}  // namespace NmToolkit
