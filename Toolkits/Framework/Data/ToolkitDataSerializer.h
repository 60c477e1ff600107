// Data objects as records: how an indexer sends what it indexes to a search server, and how the server answers. A
// record travels as one chunk of an HTTP message. The bytes are told in doc/toolkit-data-record.md.
//
// To write, ask for the size, allocate it and pass a cursor, which moves behind what was written. To read, pass a
// cursor and the end of the received bytes: nothing beyond it is read, and no length is believed before it was
// compared.
//
// Threads: any; the data must not change meanwhile. Failures: false or size 0 for what cannot be sent or read; a record
// that reports an error throws CmStreamError<ImStreamError::Read> with its text. Reading also throws what
// CmLiveStatusData and CmTimeStamp throw for a status or a time that is none. Writing throws std::logic_error for a
// privacy mask among the properties and std::bad_alloc for an event without text.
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

    // Properties that the data does not have are left out. Images and vectors cannot be sent.
    static std::uint64_t GetSerializedToolkitDataSize(const ImData& data, const Names& properties);
    [[nodiscard]] static bool SerializeToolkitData(const ImData& data, const Names& properties, std::uint8_t*& cursor);
    // True with null data for a record whose packet is damaged.
    [[nodiscard]] static bool DeserializeToolkitData(const std::uint8_t*& cursor, const std::uint8_t* end,
                                                     std::unique_ptr<ImData>& data);

    static std::uint64_t GetToolkitDataChunkSize(std::uint64_t recordSize);
    [[nodiscard]] static bool WriteToolkitDataChunk(const ImData& data, const Names& properties,
                                                    std::uint64_t recordSize, std::uint8_t*& cursor);
    static std::uint64_t GetErrorChunkSize(const std::string& prefix, const ImToolkitError& error);
    static void WriteErrorChunk(const std::string& prefix, const ImToolkitError& error, std::uint8_t*& cursor);

    // "a;b;", or "." for none.
    static std::string JoinPropertyNames(const Names& names);
    [[nodiscard]] static bool SplitPropertyNames(const std::string& text, Names& names);
};

}  // namespace NmToolkit
