/*
 * Compares requests and responses with literal bytes in both directions, and checks that malformed
 * packets are refused at the right point with the right messages. Small helpers compose the bytes:
 * Number and Header give the basic pieces, and Record and AddRecords build on them.
 * ReadRequestBody and BodyOf run the real reader and writer, and ExpectBody and ExpectResponse
 * join them into round trips. The refusals are rows of one table that drives a single
 * parameterized test, so a new case needs only a new row.
 */
#include <gmock/gmock.h>

#include <functional>

#include "Database/Packets/Requests.h"
#include "Database/Packets/Responses.h"
#include "Database/Packets/StreamsForTests.h"
#include "Testing/Text.h"

namespace NmDatabase {
namespace {

using NmError::CmError;
using NmTesting::FromHex;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;
using testing::ElementsAre;

// GoogleTest makes the row's name part of the test's name, so it must be unique and consist of
// letters, digits and underscores.
const auto RowName = [](const auto& info) { return std::string(info.param.name); };

// Most significant byte first. Number(258, 2) shifts by 8 and then by 0, which gives 01 02. The
// size may be 8 at most, and higher bytes of a value that does not fit are dropped.
std::string Number(std::uint64_t value, int size) {
    std::string bytes;
    while (size-- > 0) bytes += static_cast<char>(value >> 8 * size);
    return bytes;
}
// Two bytes of id and six zeros, which make PacketHeaderSize.
std::string Header(int id) { return Number(id, 2) + Number(0, 6); }
CmTimeSlice Slice(std::int64_t begin, std::int64_t end) { return {CmTimeStamp(begin), CmTimeStamp(end)}; }
std::string PayloadOf(const CmRecord& record) { return {record.GetPayload().begin(), record.GetPayload().end()}; }

// Takes a body without its header, as ReadBody expects. Pieces of 3 bytes cut through the numbers,
// so the reader must put them together from several reads. Bytes left over mean that a length or
// an element was missed. If ReadBody throws, the error reaches the caller before that expectation
// runs.
template <class Request>
Request ReadRequestBody(const std::string& body) {
    CmStringInput input(body, 3);
    CmPacketReader reader(input, SmPacketKind::Request);
    Request request;
    ReadBody(reader, request);
    EXPECT_TRUE(input.rest.empty());
    return request;
}

// Returns what follows the header. The id is arbitrary, since WriteRequest takes it apart from the
// structure; Authenticate is 117, hence the 0075 in the header.
template <class Request>
std::string BodyOf(const Request& request) {
    CmStringOutput output;
    WriteRequest(SmRequestId::Authenticate, request, output);
    EXPECT_EQ(output.bytes.substr(0, PacketHeaderSize), FromHex("0075 000000000000"));
    return output.bytes.substr(PacketHeaderSize);
}

// Writing must give the bytes, and so must reading them and writing the result. Comparing bytes
// spares the structures an equality operator, and a field that is read from the wrong place shows
// up in the second comparison.
template <class Request>
void ExpectBody(const Request& request, const char* hex) {
    EXPECT_EQ(BodyOf(request), FromHex(hex)) << Request::Layout.name;
    EXPECT_EQ(BodyOf(ReadRequestBody<Request>(FromHex(hex))), FromHex(hex)) << Request::Layout.name;
}

TEST(Requests, HaveTheDocumentedBytes) {
    ExpectBody(SmVersionRequest{}, "");
    // The value needs more than 32 bits, with different halves, so losing or swapping one of them
    // would be visible.
    ExpectBody(SmInfoRequest{.value = 0x100000002, .text = "abc"}, "0000000100000002 0003 000000000000 'abc'");
    // The table comes last in the block although it is the first member: the offsets decide, not
    // the order of declaration.
    ExpectBody(SmTableInfoRequest{.table = 3, .value = -1, .secondValue = 2},
               "FFFFFFFFFFFFFFFF 0000000000000002 00000003 00000000");
    // The length of the password comes after the two numbers 4 and 5, apart from the other two
    // lengths, while the texts themselves follow each other at the end.
    ExpectBody(SmAddBankRequest{"p", "id", "pwd", SmAddBankRequest::OpenInBackground, 5, true},
               "0001 0002 0004 0005 0003 0001 00000000 'p' 'id' 'pwd'");
    ExpectBody(SmDeleteTableRequest{.name = "t", .options = 7}, "0001 0007 0000 't'");
    ExpectBody(SmSetMetaDataOfTableRequest{3, "k", "vw"}, "00000003 00000001 00000002 00000000 'k' 'vw'");
    ExpectBody(SmColumnTimeRangesRequest{3, "cd", true}, "00000003 0002 0001 'cd'");
    ExpectBody(SmGetRecordsRequest{3, {4, 5}}, "00000003 00000002 00000004 00000005");
    ExpectBody(SmOpenStickerRequest{.createMode = 1, .table = "tab", .sticker = "st", .begin = 4, .end = 5},
               "0000000000000004 0000000000000005 0001 0002 0003 0000 'tab' 'st'");
    // Each group is a block of 8 bytes with the number of stickers and the length of the name,
    // then the name, then its stickers. A sticker is a block of 24 bytes followed by its text. The
    // second group has no stickers, so its name ends the packet.
    ExpectBody(SmSetStickersRequest{{{"tab", {{"st", 4, 5}}}, {"u", {}}}},
               "00000002 00000000  00000001 00000003 'tab'  0000000000000004 0000000000000005 0002 000000000000 'st'"
               "00000000 00000001 'u'");
}

// The word 0100 is 256: not zero, but with an empty low byte. It counts as true for the column
// request and as false for the time ranges, where HaveTheDocumentedBytes shows 0001 as true.
TEST(Requests, FlagsAreAnyNonZeroWordExceptInTimeRanges) {
    EXPECT_TRUE(ReadRequestBody<SmCreateColumnRequest>(FromHex("00000000 0100 0000")).exclusive);
    EXPECT_FALSE(ReadRequestBody<SmColumnTimeRangesRequest>(FromHex("00000000 0000 0100")).stored);
}

// The writer does not apply the limits of the reader, so the last line fails for another reason:
// 65536 does not fit a 16-bit length. WritePacket turns that integrity error into a
// CmRequestError.
TEST(Requests, TextsOfTheMaximumSizeAreAccepted) {
    const std::string limited(16384, 'x'), unlimited(65535, 'y');
    EXPECT_EQ(ReadRequestBody<SmRemoveBankRequest>(BodyOf(SmRemoveBankRequest{limited})).bank, limited);
    EXPECT_EQ(ReadRequestBody<SmAddBankRequest>(BodyOf(SmAddBankRequest{unlimited})).path, unlimited);
    EXPECT_THROW(BodyOf(SmAddBankRequest{unlimited + "y"}), CmRequestError);
}

// The header and the block of a record packet.
std::string Record(std::uint64_t time, std::uint32_t size, std::uint32_t subRecords, int state = 0) {
    // The time serves as both begin and end, and 9 is the value of the flags. The block has 40
    // bytes, so a record takes 48 with its header. What follows is up to the caller: the data, or
    // as many sub-records as announced.
    return Header(47) + Number(time, 8) + Number(time, 8) + Number(9, 8) + Number(0, 4) + Number(size, 4) +
           Number(subRecords, 4) + Number(state, 2) + Number(0, 2);
}
// The start of a request to add records, up to its first record.
std::string AddRecords(std::uint32_t count) {
    // A block of 16 bytes, then a 4-byte zero for each record, which comes before the first record
    // itself.
    return Number(0, 4) + Number(count, 4) + Number(0, 8) + std::string(4 * count, '\0');
}
std::string Repeat(const std::string& bytes, int count) {
    std::string all;
    while (count-- > 0) all += bytes;
    return all;
}

// The outer record announces 100 bytes of room, but its parts need only 67: two headers of 32
// bytes and 3 bytes of data. Neither the spare 33 bytes nor the announced time 77 may remain in
// the serialized record, which must equal one built directly from the parts.
TEST(RecordPackets, SubRecordsAreBuiltInPlace) {
    const auto request = ReadRequestBody<SmAddRecordsRequest>(AddRecords(2) + Record(77, 100, 2, 1) + Record(10, 1, 0) +
                                                              "a" + Record(20, 2, 0) + "bb" + Record(30, 0, 0));
    const SmRecordData parts[] = {{CmTimeStamp(10), CmTimeStamp(10), 9, 1, "a"},
                                  {CmTimeStamp(20), CmTimeStamp(20), 9, 2, "bb"}};
    CmRecord expected(parts);
    // The outer record was sent with flags of its own, which are set here separately from those of
    // the parts.
    expected.SetFlags(9);
    ASSERT_EQ(request.records.size(), 2u);
    EXPECT_THAT(std::vector(expected.GetSerialized().begin(), expected.GetSerialized().end()),
                testing::ElementsAreArray(request.records[0].record.GetSerialized()));
    EXPECT_TRUE(request.records[0].state);
    // A record with neither data nor sub-records keeps the time from its block.
    EXPECT_EQ(request.records[1].record.GetTimeSlice(), Slice(30, 30));
    EXPECT_FALSE(request.records[1].state);
}

// Level 1 has one sub-record, and the payload of that one holds levels 3 to 8 still serialized:
// six headers of 32 bytes and the final byte, 193 in all. The outer levels announce the time 0, so
// the slice of 10 must come from the innermost record.
TEST(RecordPackets, EightLevelsBecomeTwo) {
    const auto request =
        ReadRequestBody<SmAddRecordsRequest>(AddRecords(1) + Repeat(Record(0, 1000, 1), 7) + Record(10, 1, 0) + "a");
    const std::vector<CmRecord>& subRecords = request.records.at(0).record.GetSubRecords();
    ASSERT_EQ(subRecords.size(), 1u);
    EXPECT_EQ(subRecords[0].GetTimeSlice(), Slice(10, 10));
    EXPECT_EQ(subRecords[0].GetDataSize(), 6 * SmRecordHeader::Size + 1);
    EXPECT_EQ(PayloadOf(subRecords[0]).back(), 'a');
}

// The copy is read from the expected bytes and not from those just written, so an error in writing
// does not carry over into the check of reading.
void ExpectResponse(const CmResponse& response, const std::string& bytes) {
    CmStringOutput written, copied;
    WriteResponse(response, written);
    EXPECT_EQ(written.bytes, bytes);
    CmStringInput input(bytes, 3);
    WriteResponse(ReadResponse(input), copied);
    EXPECT_EQ(copied.bytes, bytes);
}

TEST(Responses, HaveTheDocumentedBytes) {
    ExpectResponse(SmFailureResponse{85, "no"}, Header(3) + FromHex("0055 0002 00000000 'no'"));
    // The second time is present but 0. Only its flag byte tells it from the absent times, whose
    // places are zero as well.
    ExpectResponse(SmTimeStampResponse{{CmTimeStamp(4), CmTimeStamp(0)}},
                   Header(5) + FromHex("0101000000000000 0000000000000004") + std::string(40, '\0'));
    // Six lengths stand in the block, and the texts follow without separators; empty ones leave
    // only a zero length.
    ExpectResponse(SmEventResponse{CmTimeStamp(4), 1010, 2, {"m", "", "", "tt", "", "sss"}},
                   Header(13) + FromHex("0000000000000004 000003F2 00000002"
                                        "00000001 00000000 00000000 00000002 00000000 00000003 'mttsss'"));
    // The first two numbers count bytes, not slices: one slice of two 8-byte times gives 16.
    ExpectResponse(
        SmTimeSliceListExtResponse{{Slice(1, 2)}, {Slice(3, 4)}, true},
        Header(20) + FromHex("00000010 00000010 01000000") + Number(1, 8) + Number(2, 8) + Number(3, 8) + Number(4, 8));
    // The absent element is a bare Empty header. The bank info has no block of its own: it
    // consists of a complete disk usage response and a complete string list, each with its header.
    // The 2 in that list counts the bytes of "b" and its line feed.
    ExpectResponse(SmBankInfoListResponse{{std::nullopt, SmBankInfoResponse{{1, 2, 3}, {"b\n"}}}},
                   Header(16) + FromHex("00000002 00000000") + Header(0) + Header(15) + Header(22) + Number(1, 8) +
                       Number(2, 8) + Number(3, 8) + Header(6) + FromHex("00000002 00000000 'b' 0A"));

    // The second part goes back in time, so it is not read back.
    const SmRecordData parts[] = {{CmTimeStamp(10), CmTimeStamp(11), 9, 1, "a"},
                                  {CmTimeStamp(9), CmTimeStamp(11), 9, 1, "b"}};
    const auto record = std::make_shared<CmRecord>(parts);
    // The response below is expected to hold only the first part, so the sub-records must be
    // parsed before it is written.
    record->ParseSubRecords();
    const auto slice = [](int begin, int end) { return Number(begin, 8) + Number(end, 8); };
    // The first element has no record and becomes an Empty header. The size 0x21 is 33, a header
    // of 32 bytes and one byte of data, and so leaves out the dropped part. The sub-record has no
    // neighbouring slices, which is sent as a begin of 1 and an end of 0.
    ExpectResponse(
        SmRecordsResponse{{{}, {record, Slice(2, 3), Slice(14, 15)}}},
        Header(12) + FromHex("00000002 00000000") + Header(0) +                                                       //
            Header(11) + slice(10, 11) + slice(2, 3) + slice(14, 15) + Number(0, 8) + FromHex("00000021 00000001") +  //
            Header(11) + slice(10, 11) + slice(1, 0) + slice(1, 0) + Number(9, 8) + FromHex("00000001 00000000 'a'"));
}

// A line feed ends each string in the list, so one inside an added string makes two of it, while
// an empty string still counts as one.
TEST(Responses, ALineFeedSplitsAString) {
    SmStringListResponse list;
    list.Add("");
    list.Add("a\nb");
    EXPECT_THAT(list.GetStrings(), ElementsAre("", "a", "b"));
}

// One packet that must be refused. The bytes come from a function, so they are built only when
// their test runs; the row with 65535 sub-records takes about 3 MB. The inner message may be just
// the beginning of the real one.
struct SmRefusal {
    const char* name;
    void (*read)(const std::string&);
    std::function<std::string()> bytes;
    const char* outerMessage;
    const char* innerMessage;
};
// GoogleTest finds this by the type of its argument and prints the name instead of the raw bytes
// of the row. It must stay in the namespace of SmRefusal.
void PrintTo(const SmRefusal& row, std::ostream* out) { *out << row.name; }
class CmRefusedPacket : public testing::TestWithParam<SmRefusal> {};

// Drops the result, so that all request types fit the one function pointer in SmRefusal. The body
// has no header, whereas AsResponse needs one.
template <class Request>
void As(const std::string& body) {
    ReadRequestBody<Request>(body);
}
void AsResponse(const std::string& bytes) {
    CmStringInput input(bytes);
    ReadResponse(input);
}

// The bytes end where the packet must be refused. Reading on would give another message.
TEST_P(CmRefusedPacket, FailsBeforeReadingOn) {
    try {
        GetParam().read(GetParam().bytes());
        FAIL();
    } catch (const CmError& error) {
        // The classes have separate GetErrorCode functions, so the right one must be found first.
        // The last cast is to a reference and throws for any other class, which fails the test.
        const auto codeOf = [](const CmError& each) {
            if (const auto* own = dynamic_cast<const CmResponseError*>(&each)) return own->GetErrorCode();
            if (const auto* own = dynamic_cast<const NmError::CmIntegrityError*>(&each)) return own->GetErrorCode();
            return dynamic_cast<const CmRequestError&>(each).GetErrorCode();
        };
        // The deepest cause is the limit or rule that was violated; the errors around it only name
        // the packet.
        const CmError* inner = &error;
        while (inner->GetNestedError() != nullptr) inner = inner->GetNestedError();
        EXPECT_EQ(error.GetMessage(), GetParam().outerMessage);
        // Response errors are compared with the request constants too, so Receive and Malformed
        // must have the same numbers in both classes.
        EXPECT_EQ(codeOf(error), CmRequestError::Receive);
        ASSERT_THAT(inner->GetMessage(), testing::StartsWith(GetParam().innerMessage));
        EXPECT_EQ(codeOf(*inner), CmRequestError::Malformed);
    }
}

constexpr char AddRecordsFailed[] = "Error receiving add records request!";
constexpr char SetStickersFailed[] = "Error receiving set sticker request!";
constexpr char TooLarge[] = "No more than 1073741824 bytes are allowed in a single request!";

// Most sizes are one above their limit: 4001 is 16385, 00010001 is 65537 and 00001389 is 5001.
// SubRecordOneByteTooBig offers 66 bytes where two headers and 3 bytes of data need 67. In
// LongNameForManyStickers the body has under 500 KB, but the name counts for each sticker: 16385
// times 65535 is 1073790975, above the limit of 1073741824. EventLengthsThatWouldWrap has two
// lengths whose 32-bit sum would be 0.
const SmRefusal Refusals[] = {
    {"LongText", As<SmRemoveBankRequest>, [] { return FromHex("0000 0000 4001 0000"); },
     "Error receiving remove bank request!", "No more than 16384 characters are allowed in bank directory names!"},
    {"LongByteArray", As<SmByteArrayRequest>, [] { return FromHex("01000001 00000000"); },
     "Error receiving byte array request!", "No more than 16777216 characters are allowed in byte arrays!"},
    {"LargeChunk", As<SmTableDumpInfoRequest>, [] { return FromHex("00000000 04000001 0000000000000000"); },
     "Error receiving table dump info request!", "No more than 67108864 bytes are allowed in chunks!"},
    {"ManyColumns", As<SmGetRecordsRequest>, [] { return FromHex("00000000 00010001"); },
     "Error receiving get records request!", "No more than 65536 records are allowed to be packed"},
    {"LargeRecord", As<SmAddRecordsRequest>, [] { return AddRecords(1) + Record(0, MaxRecordSize + 1, 0); },
     AddRecordsFailed, "No record larger than 67108864 bytes is allowed!"},
    {"ManySubRecords", As<SmAddRecordsRequest>, [] { return AddRecords(1) + Record(0, 100, 65537); }, AddRecordsFailed,
     "No more than 65536 sub records are allowed to be packed"},
    {"MoreSubRecordsThanCanBeStored", As<SmAddRecordsRequest>,
     [] { return AddRecords(1) + Record(0, 65536 * 32, 65536) + Repeat(Record(0, 0, 0), 65535); }, AddRecordsFailed,
     "No more than 65535 sub records"},
    {"WrongNestedPacket", As<SmAddRecordsRequest>, [] { return AddRecords(1) + Record(0, 100, 1) + Header(48); },
     AddRecordsFailed, "Expected to receive an add record request, but something else arrived!"},
    {"SubRecordOneByteTooBig", As<SmAddRecordsRequest>,
     [] { return AddRecords(1) + Record(0, 66, 2) + Record(0, 1, 0) + "a" + Record(0, 2, 0); }, AddRecordsFailed,
     "Error adding sub record."},
    {"NineLevels", As<SmAddRecordsRequest>, [] { return AddRecords(1) + Repeat(Record(0, 1000, 1), 8); },
     AddRecordsFailed, "No more than 8 levels"},
    {"AnnouncedRoomAddsUp", As<SmAddRecordsRequest>,
     [] {
         // About 1.5 KB that announce 16 times 64 MiB, which is exactly the limit and would pass
         // alone. The refusal thus relies on the request being charged for more than the announced
         // room.
         return AddRecords(16) + Repeat(Record(0, MaxRecordSize, 1) + Record(0, 0, 0), 15) +
                Record(0, MaxRecordSize, 1);
     },
     AddRecordsFailed, TooLarge},
    {"LongNameOfStickerGroup", As<SmSetStickersRequest>, [] { return FromHex("FFFFFFFF 00000000 FFFFFFFF 00010000"); },
     SetStickersFailed, "No more than 65535 characters are allowed in table names!"},
    {"LongNameForManyStickers", As<SmSetStickersRequest>,
     [] { return FromHex("00000001 00000000 00004001 0000FFFF") + std::string(65535 + 0x4001 * 24, '\0'); },
     SetStickersFailed, TooLarge},
    {"LongDescription", AsResponse, [] { return Header(3) + FromHex("0001 4001 00000000"); },
     "Error receiving failure response!", "No more than 16384 characters are allowed in error descriptions!"},
    {"EventLengthsThatWouldWrap", AsResponse,
     [] { return Header(13) + std::string(32, '\0') + FromHex("80000000 80000000"); },
     "Error receiving event response!", "No more than 1073741824 characters are allowed in packed"},
    {"LongList", AsResponse, [] { return Header(24) + FromHex("00001389 00000000"); }, "Error receiving list response!",
     "No more than 5000 list elements"},
    {"WrongListElement", AsResponse, [] { return Header(24) + FromHex("00000001 00000000") + Header(6); },
     "Error receiving list response!", "Expected to receive an empty or non-empty list response"},
    {"WrongPartOfComposite", AsResponse,
     [] { return Header(16) + FromHex("00000001 00000000") + Header(15) + Header(6); },
     "Error receiving list response!", "Response error: response type mismatch!"},
    {"WrongRecordsElement", AsResponse, [] { return Header(12) + FromHex("00000001 00000000") + Header(6); },
     "Error receiving records response!", "Expected to receive a empty or record response"},
};
// With the empty prefix, a test is called CmRefusedPacket.FailsBeforeReadingOn/LongText, for
// example.
INSTANTIATE_TEST_SUITE_P(, CmRefusedPacket, testing::ValuesIn(Refusals), RowName);

}  // namespace
}  // namespace NmDatabase
