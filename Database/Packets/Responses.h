// The response packets, as plain structures with their layouts (see Codec.h and doc/database-protocol.md).
//
// Threads and failures are as in PacketStream.h.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "Database/Packets/Codec.h"
#include "Database/Packets/RecordPackets.h"

namespace NmDatabase {

// SmFailureResponse cuts to this maximum in Of and passes the same limit to f.Text, so a
// description built by Of stays within it.
inline constexpr SmPacketLimit DescriptionLimit{MaxTextSize, "characters are allowed in error descriptions!"};
inline constexpr SmPacketLimit StringListLimit{MaxPackedTextSize, "characters are allowed in string list responses!"};
inline constexpr SmPacketLimit EventTextLimit{
    MaxPackedTextSize, "characters are allowed in packed 'description + table name + column name' strings!"};
inline constexpr SmPacketLimit ListLimit{MaxListSize,
                                         "list elements are allowed to be packed within a single request / response!"};

struct SmVersionResponse {
    std::uint32_t first = 0;
    std::uint32_t second = 0;

    static constexpr SmResponseId Id = SmResponseId::Version;
    static constexpr SmLayout Layout{8, "version response!"};
    // Both parameters are deduced, so one list of fields serves a constant packet as well as one
    // that is being filled. The numbers of 4 bytes at offsets 0 and 4 make up the 8 bytes that
    // Layout states.
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.first);
        f.Number(4, p.second);
    }
};

struct SmSuccessResponse {
    std::uint64_t value = 0;

    static constexpr SmResponseId Id = SmResponseId::Success;
    static constexpr SmLayout Layout{8, "success response!"};
    static void Fields(auto& p, auto& f) { f.Number(0, p.value); }
};

struct SmFailureResponse {
    // Cuts the description to what a receiver accepts.
    static SmFailureResponse Of(std::uint16_t code, const std::string& description) {
        // A short description passes whole, as substr takes no more characters than there are, and
        // an empty one stays empty.
        return {code, description.substr(0, DescriptionLimit.maximum)};
    }

    std::uint16_t code = 0;
    std::string description{};

    static constexpr SmResponseId Id = SmResponseId::Failure;
    static constexpr SmLayout Layout{8, "failure response!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.code);
        f.Text(2, p.description, DescriptionLimit);
    }
};

struct SmIntegerResponse {
    std::uint64_t first = 0;
    std::uint64_t second = 0;

    static constexpr SmResponseId Id = SmResponseId::Integer;
    static constexpr SmLayout Layout{16, "integer response!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.first);
        f.Number(8, p.second);
    }
};

struct SmTimeStampResponse {
    std::array<std::optional<NmTimeStamp::CmTimeStamp>, 6> times{};

    static constexpr SmResponseId Id = SmResponseId::TimeStamp;
    static constexpr SmLayout Layout{56, "time stamp response!"};
    static void Fields(auto& p, auto& f) {
        // Slot i lies at 8 + 8 * i: times[0] starts at 8 and times[5] at 48, which ends at the 56
        // bytes of the layout. Another time would need a larger layout as well as a larger array.
        for (std::size_t i = 0; i < p.times.size(); ++i) f.OptionalTime(i, 8 + 8 * i, p.times[i]);
    }
};

struct SmStringListResponse {
    // The line feed ends a string and does not merely separate two, so empty strings are kept:
    // adding "a" and then an empty string gives two line feeds, one for each.
    void Add(const std::string& string) { lines.append(string).push_back('\n'); }
    // A string that contained a line feed comes back as two.
    std::vector<std::string> GetStrings() const;

    std::string lines{};  // Each string is followed by a line feed.

    static constexpr SmResponseId Id = SmResponseId::StringList;
    static constexpr SmLayout Layout{8, "string list response!"};
    // The joined text goes out as one block, so the limit counts the strings together with their
    // line feeds.
    static void Fields(auto& p, auto& f) { f.Bytes(0, p.lines, StringListLimit); }
};

struct SmByteArrayResponse {
    std::string bytes{};

    static constexpr SmResponseId Id = SmResponseId::ByteArray;
    static constexpr SmLayout Layout{8, "byte array response!"};
    static void Fields(auto& p, auto& f) { f.Bytes(0, p.bytes, ByteArrayLimit); }
};

struct SmTableResponse {
    std::int32_t table = 0;

    static constexpr SmResponseId Id = SmResponseId::Table;
    static constexpr SmLayout Layout{8, "table response!"};
    static void Fields(auto& p, auto& f) { f.Number(0, p.table); }
};

// The layout equals that of the table and cursor responses, so only Id tells the three apart in a
// stream.
struct SmDumpResponse {
    std::int32_t dump = 0;

    static constexpr SmResponseId Id = SmResponseId::Dump;
    static constexpr SmLayout Layout{8, "dump response!"};
    static void Fields(auto& p, auto& f) { f.Number(0, p.dump); }
};

struct SmCursorResponse {
    std::int32_t cursor = 0;

    static constexpr SmResponseId Id = SmResponseId::Cursor;
    static constexpr SmLayout Layout{8, "cursor response!"};
    static void Fields(auto& p, auto& f) { f.Number(0, p.cursor); }
};

struct SmRecordsResponse {
    std::vector<SmRecordResponse> records{};

    static constexpr SmResponseId Id = SmResponseId::Records;
    static constexpr SmLayout Layout{8, "records response!"};
    static void Fields(auto& p, auto& f) { f.List(0, p.records, RecordCountLimit); }
};

struct SmEventResponse {
    // These index texts, and TextCount gives the array its size, so a new text must come before
    // it. The array is handed to PackedTexts as a whole, which makes the order of the names part
    // of the layout.
    enum SmText { Message, BankDirectory, BankText, TableName, TableText, SubjectText, TextCount };

    NmTimeStamp::CmTimeStamp time;
    std::uint32_t eventId = 0;
    std::uint32_t severity = 0;
    std::array<std::string, TextCount> texts{};

    static constexpr SmResponseId Id = SmResponseId::Event;
    static constexpr SmLayout Layout{40, "event response!"};
    static void Fields(auto& p, auto& f) {
        f.Time(0, p.time);
        f.Number(8, p.eventId);
        f.Number(12, p.severity);
        f.PackedTexts(16, p.texts, EventTextLimit);
    }
};

struct SmChunkResponse {
    // The owning pointer makes this response movable but not copyable, and the same then holds for
    // the whole CmResponse variant.
    std::unique_ptr<CmChunk> chunk{};

    static constexpr SmResponseId Id = SmResponseId::Chunk;
    static constexpr SmLayout Layout{8, "chunk response!"};
    static void Fields(auto& p, auto& f) { f.Chunk(0, p.chunk); }
};

struct SmTimeSliceListResponse {
    std::vector<NmTimeStamp::CmTimeSlice> slices{};
    bool includesTable = false;  // The last slice is the table's own, and not an archive's.

    static constexpr SmResponseId Id = SmResponseId::TimeSliceList;
    static constexpr SmLayout Layout{8, "time slice list response!"};
    static void Fields(auto& p, auto& f) {
        f.Slices(0, p.slices);
        f.ByteFlag(4, p.includesTable);
    }
};

struct SmTimeSliceListExtResponse {
    std::vector<NmTimeStamp::CmTimeSlice> slices{};
    std::vector<NmTimeStamp::CmTimeSlice> innerSlices{};
    bool includesTable = false;

    static constexpr SmResponseId Id = SmResponseId::TimeSliceListExt;
    static constexpr SmLayout Layout{12, "time slice list ext response!"};
    // The second list takes the place where SmTimeSliceListResponse has its flag. The flag moves
    // to 8 and the layout grows from 8 to 12 bytes, so neither packet can be read as the other.
    static void Fields(auto& p, auto& f) {
        f.Slices(0, p.slices);
        f.Slices(4, p.innerSlices);
        f.ByteFlag(8, p.includesTable);
    }
};

struct SmDiskUsageResponse {
    std::uint64_t used = 0;
    std::uint64_t available = 0;
    std::uint64_t locked = 0;

    static constexpr SmResponseId Id = SmResponseId::DiskUsage;
    static constexpr SmLayout Layout{24, "disk usage response!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.used);
        f.Number(8, p.available);
        f.Number(16, p.locked);
    }
};

// No request is answered with it.
struct SmConfigurationOfTableResponse {
    std::uint16_t signing = 0;
    std::uint16_t algorithm = 0;
    std::uint32_t sizeToEncrypt = 0;

    static constexpr SmResponseId Id = SmResponseId::ConfigurationOfTable;
    static constexpr SmLayout Layout{8, "configuration of table response!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.signing);
        f.Number(2, p.algorithm);
        f.Number(4, p.sizeToEncrypt);
    }
};

// --- Responses that consist of other responses ---

struct SmBankInfoResponse {
    SmDiskUsageResponse usage{};
    SmStringListResponse bank{};

    static constexpr SmResponseId Id = SmResponseId::BankInfo;
    // The size is 0 because the packet has no fields of its own, only nested responses.
    static constexpr SmLayout Layout{0, "bankinfo response!"};
    // Nested takes no offset, so the order of the calls alone places the parts, and both sides of
    // the protocol must keep to it.
    static void Fields(auto& p, auto& f) {
        f.Nested(p.usage);
        f.Nested(p.bank);
    }
};

struct SmFilesystemDiskUsageResponse {
    SmIntegerResponse databaseAndAvailable{};
    SmIntegerResponse locked{};
    SmIntegerResponse usedAndTotal{};
    SmStringListResponse root{};

    static constexpr SmResponseId Id = SmResponseId::FilesystemDiskUsage;
    static constexpr SmLayout Layout{0, "filesystem disk usage response!"};
    // The first three parts have the same type. If two of them changed places on one side only,
    // nothing in their layout would show it and the numbers would be mixed up.
    static void Fields(auto& p, auto& f) {
        f.Nested(p.databaseAndAvailable);
        f.Nested(p.locked);
        f.Nested(p.usedAndTotal);
        f.Nested(p.root);
    }
};

struct SmBankStatusResponse {
    // The values are single bits, so one number can state several at once: Reserved with HasError
    // is 2 + 8 = 10. The underlying type is that of the numbers in SmIntegerResponse, which
    // carries the status.
    enum SmStatus : std::uint64_t { Opening = 1, Reserved = 2, Available = 4, HasError = 8, AttemptEnded = 16 };

    SmIntegerResponse status{};
    SmStringListResponse pathAndAlternateId{};  // Followed by its problems, if the request asks for them.

    static constexpr SmResponseId Id = SmResponseId::BankStatus;
    static constexpr SmLayout Layout{0, "bank status response!"};
    static void Fields(auto& p, auto& f) {
        f.Nested(p.status);
        f.Nested(p.pathAndAlternateId);
    }
};

// An element of a list is a packet with a header of its own, whose id decides: Empty means a
// missing element, Element::Id is followed by the body, and anything else is malformed.
template <class Element>
void ReadElement(CmPacketReader& reader, std::optional<Element>& element) {
    const SmResponseId id{reader.ReadHeader()};
    // The optional is not reset here, so it must arrive without a value for the element to count
    // as missing.
    if (id == SmResponseId::Empty) return;
    if (id != Element::Id)
        reader.ThrowMalformed(NM_LOCATION,
                              "Expected to receive an empty or non-empty list response, but something else arrived!");
    ReadBody(reader, element.emplace());
}

// A missing element is still written, as an Empty header without a body, so the list keeps its
// length and the other elements keep their places.
template <class Element>
void WriteElement(CmPacketWriter& writer, const std::optional<Element>& element) {
    if (element) return WritePacket(writer, Element::Id, *element);
    writer.WriteHead(static_cast<std::uint16_t>(SmResponseId::Empty), {});
}

// The list has an id besides that of its elements: a BankInfoList packet holds packets that are
// either BankInfo or Empty.
template <class Element, SmResponseId ListId>
struct SmListResponse {
    std::vector<std::optional<Element>> elements{};

    static constexpr SmResponseId Id = ListId;
    static constexpr SmLayout Layout{8, "list response!"};
    static void Fields(auto& p, auto& f) { f.List(0, p.elements, ListLimit); }
};

using SmBankInfoListResponse = SmListResponse<SmBankInfoResponse, SmResponseId::BankInfoList>;
using SmFilesystemDiskUsageListResponse =
    SmListResponse<SmFilesystemDiskUsageResponse, SmResponseId::FilesystemDiskUsageList>;
using SmStringListListResponse = SmListResponse<SmStringListResponse, SmResponseId::StringListList>;
using SmBankStatusListResponse = SmListResponse<SmBankStatusResponse, SmResponseId::BankStatusList>;

// The responses that can stand alone.
using CmResponse = std::variant<SmVersionResponse, SmSuccessResponse, SmFailureResponse, SmIntegerResponse,
                                SmTimeStampResponse, SmStringListResponse, SmByteArrayResponse, SmTableResponse,
                                SmDumpResponse, SmCursorResponse, SmRecordsResponse, SmEventResponse, SmChunkResponse,
                                SmTimeSliceListResponse, SmTimeSliceListExtResponse, SmDiskUsageResponse,
                                SmConfigurationOfTableResponse, SmBankInfoListResponse,
                                SmFilesystemDiskUsageListResponse, SmStringListListResponse, SmBankStatusListResponse>;

// A bank info, a filesystem disk usage and a bank status have no alternative of their own in the
// result, only their lists do.
CmResponse ReadResponse(NmCommon::ImInputStream& stream);
// Does not flush the stream.
void WriteResponse(const CmResponse& response, NmCommon::ImOutputStream& stream);

}  // namespace NmDatabase
