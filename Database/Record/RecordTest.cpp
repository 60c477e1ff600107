/*
 * Checks the stored bytes of records and their behaviour when they are built, read, trimmed,
 * copied and encrypted. Many tests start from the same record of three sub-records and compare
 * whole serialized texts, so that a stray change in a header shows as well as one in the data.
 * Tests that patch single bytes rely on 32-byte headers and on sub-records that follow each other
 * directly. Refused operations are checked for their error and often for what they leave behind,
 * with one record shared by several cases.
 */
#include "Database/Record/Record.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <stdexcept>

#include "Database/Encryption/EncryptionHelper.h"
#include "Testing/Errors.h"

namespace NmDatabase {
namespace {

using namespace std::string_literals;
using NmError::CmError;
using NmError::CmIntegrityError;
using NmTesting::CodeOf;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;
using testing::HasSubstr;
constexpr auto OutOfRange = NmError::CmIntegrityErrorCode::OutOfRange;
constexpr auto Aes = encryption_algorithm_t::Aes;
const std::string Key = "0123456789abcdef";

CmTimeStamp At(std::uint64_t ticks) { return CmTimeStamp::FromTicks(ticks); }
// Passes on only a pointer to the bytes, so they must live until the record has been built from
// them.
SmRecordData Data(std::uint64_t begin, std::uint64_t end, std::string_view bytes) {
    return {At(begin), At(end), 7, bytes.size(), bytes.data()};
}
std::string Text(std::span<const std::uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }
// Its sub-records start at the offsets 32, 65 and 99.
CmRecord Bundle() { return CmRecord(std::vector{Data(1, 10, "a"), Data(11, 20, "bb"), Data(21, 30, "ccc")}); }
void Read(CmRecord& record, const std::string& bytes) {
    record.ReadSerialized(bytes.size(), [&](auto buffer) { std::copy(bytes.begin(), bytes.end(), buffer.begin()); });
}

TEST(Record, HasTheDocumentedBytes) {
    const std::string stored =
        "\x01\0\0\0\0\0\0\0\x14\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\x43\0\0\0\x02\0\0\0"
        "\x01\0\0\0\0\0\0\0\x0A\0\0\0\0\0\0\0\x07\0\0\0\0\0\0\0\x01\0\0\0\0\0\0\0a"
        "\x0B\0\0\0\0\0\0\0\x14\0\0\0\0\0\0\0\x07\0\0\0\0\0\0\0\x02\0\0\0\0\0\0\0bb"s;
    const std::vector parts{Data(1, 10, "a"), Data(11, 20, "bb")};
    EXPECT_EQ(Text(CmRecord(parts).GetSerialized()), stored);

    // The capacity is exactly (32 + 1) + (32 + 2) = 67, so both sub-records must fit without a
    // spare byte.
    CmRecord added(67, 0);
    EXPECT_EQ(added.GetTimeSlice(), CmTimeSlice());
    for (const SmRecordData& each : parts) added.AddSubRecord(CmRecord(each));
    added.SetTimeSlice({At(5), At(6)});  // The times come from the sub-records.
    EXPECT_EQ(Text(added.GetSerialized()), stored);
    EXPECT_EQ(Text(added.GetSubRecords()[1].GetPayload()), "bb");
}

TEST(Record, SizesThatDoNotFitChangeNothing) {
    CmRecord record = Bundle();
    const std::string before = Text(record.GetSerialized());
    // With its header it takes MaxDataSize - 8, which fits once but not twice. Only a short
    // literal is behind the pointer, so the sum must be refused before data is copied.
    const SmRecordData huge{At(1), At(2), 0, CmRecord::MaxDataSize - 40, "x"};
    // SubRecordTooBig misses by one byte: with its header it takes capacity - 101, but the 102
    // bytes in use leave capacity - 102.
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"SizeAboveCapacity", [] { CmRecord(10, 11); }},
        {"CapacityAbove32Bits", [&] { record.EnsureCapacity(CmRecord::MaxDataSize + 1); }},
        {"SetData", [&] { record.SetData(record.GetCapacity() + 1, nullptr); }},
        {"SubRecordTooBig", [&] { record.AddSubRecord(CmRecord(4000, record.GetCapacity() - 102 - 31)); }},
        {"EmptyList", [&] { record.SetContent({}); }},
        {"SumAbove32Bits",
         [&] {
             record.SetContent(std::vector{huge, huge});
         }},
        {"SizeWraps",
         [&] {
             // Adding the 32-byte header gives 2^64, which wraps to 0 and would pass for a size
             // that fits.
             record.SetContent(std::vector{SmRecordData{At(1), At(2), 0, ~0ull - 31, "x"}});
         }},
        {"TooManyElements", [&] { record.SetContent(std::vector<SmRecordData>(65536)); }},
    };
    for (const auto& [name, operation] : cases) {
        EXPECT_EQ(CodeOf<CmIntegrityError>(operation), OutOfRange) << name;
        EXPECT_EQ(Text(record.GetSerialized()), before) << name;
        EXPECT_EQ(record.GetSubRecords().size(), 3u) << name;
    }

    CmRecord full(std::vector<SmRecordData>(65535));
    // There is room for one more header, so the refusal below comes from the 16-bit count and not
    // from the space.
    ASSERT_GE(full.GetCapacity(), full.GetDataSize() + 32u);
    EXPECT_EQ(CodeOf<CmIntegrityError>([&] { full.AddSubRecord(CmRecord()); }), OutOfRange);
    EXPECT_EQ(full.GetNumberOfSubRecords(), 65535);
}

TEST(Record, ParsingKeepsTheValidLeadingSubRecords) {
    const struct {
        const char* name;
        // Counted from the start of the stored record. Within a header, the begin is at 0, the end
        // at 8, the data size at 24, the count at 28 and the padding at 30.
        std::size_t offset;
        char value;
        std::size_t count;
    } cases[] = {
        {"CountLimits", 28, 2, 2},
        {"CountTooHigh", 28, 5, 3},
        {"HeaderCutOff", 24, 98, 2},
        {"BeginsBeforeRecord", 32, 0, 0},
        {"BeginsAfterItsEnd", 99, 31, 2},
        {"BeginsBeforePrevious", 99, 10, 2},
        {"EndsBeforePrevious", 40, 21, 1},
        {"EndsAfterRecord", 107, 31, 2},
        {"Nested", 65 + 28, 1, 1},
        {"DataPastTheEnd", 99 + 27, '\xFF', 2},
        {"PaddingPastTheEnd", 99 + 30, 1, 2},
    };
    // Parsing stops at the first bad sub-record and lowers the count to match. In HeaderCutOff,
    // the third header needs payload bytes 67 to 98, but a data size of 98 ends at byte 97.
    // EndsBeforePrevious moves the first end to 21, so the second, which ends at 20, is dropped.
    for (const auto& c : cases) {
        std::string bytes = Text(Bundle().GetSerialized());
        bytes[c.offset] = c.value;
        CmRecord record;
        Read(record, bytes);
        EXPECT_EQ(record.GetSubRecords().size(), c.count) << c.name;
        EXPECT_EQ(record.GetNumberOfSubRecords(), c.count) << c.name;
    }
}

TEST(Record, ReadingStepsOverStoredPadding) {
    std::string bytes = Text(Bundle().GetSerialized());
    bytes[65 + 24] = 1;  // "bb" becomes "b" and one byte of padding.
    bytes[65 + 30] = 1;
    CmRecord record;
    Read(record, bytes);
    // The second still takes 32 + 1 + 1 = 34 bytes, so the third is found at 99 as before.
    EXPECT_EQ(Text(record.GetSubRecords().at(2).GetPayload()), "ccc");

    bytes.pop_back();
    // The header claims 134 bytes and only 133 are left. The failed read also clears what the
    // record held before.
    EXPECT_EQ(CodeOf<CmIntegrityError>([&] { Read(record, bytes); }), OutOfRange);
    EXPECT_EQ(record.GetTotalSize(), 32u);
    EXPECT_TRUE(record.GetSubRecords().empty());
}

TEST(Record, TrimRemovesSubRecordsThatEndLater) {
    CmRecord record = Bundle();
    // Even the first sub-record ends later, at 10. In that case nothing is removed, as the count
    // of 3 below confirms.
    EXPECT_FALSE(record.TrimSubRecords(At(9)));
    EXPECT_TRUE(record.TrimSubRecords(At(30)));
    EXPECT_EQ(record.GetNumberOfSubRecords(), 3);
    EXPECT_TRUE(record.TrimSubRecords(At(19)));
    // The header must follow: its end goes back to 10 and its data size to 33.
    EXPECT_EQ(Text(record.GetSerialized()), Text(CmRecord(std::vector{Data(1, 10, "a")}).GetSerialized()));
    EXPECT_EQ(CodeOf<CmIntegrityError>([] { CmRecord().TrimSubRecords(At(1)); }),
              NmError::CmIntegrityErrorCode::Unexpected);
}

TEST(Record, SetContentReusesABufferOfSuitableSize) {
    const std::array<std::size_t, 3> cases[] = {
        {16384, 5000, 8192}, {16384, 9000, 16384}, {4096, 1000, 4096}, {100, 4096, 8192}};
    for (const auto& [before, total, after] : cases) {
        // The sizes in the table include the record's header, which the capacity leaves out. A
        // buffer of 16384 bytes is kept for 9000 but replaced for 5000, while one of 4096 is kept
        // even for 1000.
        CmRecord record(before - 32, 0);
        record.SetContent(std::vector{Data(1, 2, std::string(total - 64, 'x'))});
        EXPECT_EQ(record.GetCapacity() + 32, after);
    }
}

TEST(Record, ViewsBorrowAndOwnersAreCopied) {
    const CmRecord record = Bundle();
    CmRecord view = record.GetSubRecords()[1];
    // This 65 counts from the payload, not from the record: 33 bytes for the first sub-record and
    // 32 for the header of the second.
    EXPECT_EQ(view.GetData(), record.GetData() + 65);
    EXPECT_THROW(view.SetContent(std::vector{Data(1, 2, "")}), CmError);
    EXPECT_NE(CmRecord(view, CmRecord::SmCopy::Deep).GetData(), view.GetData());

    CmRecord copy = record;
    EXPECT_NE(copy.GetData(), record.GetData());
    // The copy's views must point into its own buffer, not into that of the source.
    EXPECT_EQ(copy.GetSubRecords().at(1).GetData(), copy.GetData() + 65);
}

TEST(Record, CanBeRebuiltFromItsOwnSubRecords) {
    CmRecord record = Bundle();
    // The second element's data lies in the record being rebuilt. The first now takes 50 payload
    // bytes and covers the old "a" at payload offset 32, so writing straight over the old content
    // would lose it.
    record.SetContent(std::vector{Data(0, 1, "longer than before"),
                                  SmRecordData{At(1), At(10), 0, 1, record.GetSubRecords()[0].GetData()}});
    record.AddSubRecord(record.GetSubRecords()[1]);
    record = record.GetSubRecords()[2];
    EXPECT_EQ(Text(record.GetPayload()), "a");
}

TEST(RecordEncryption, BothFormsRestoreTheRecord) {
    CmRecord record = Bundle();
    record.SetFlags(99);
    const std::string plain = Text(record.GetPayload());
    const std::string cipher = CmEncryptionHelper::EncryptMediaData(Aes, Key, plain.data(), plain.size());
    // Size 0 encrypts everything and stores no count. Otherwise a four-byte count comes first,
    // limited to the payload's 102 bytes (0x66). Cut to 32 bits before that limit, 2^32 would
    // become 0.
    const std::pair<std::uint64_t, std::string> forms[] = {
        {0, cipher}, {5, "\x05\0\0\0"s + cipher.substr(0, 5) + plain.substr(5)}, {1ull << 32, "\x66\0\0\0"s + cipher}};
    // The output starts with three sub-records and other flags, so leftovers of its former content
    // would show.
    CmRecord encrypted = Bundle(), decrypted;
    for (const auto& [size, payload] : forms) {
        record.EncryptRecord(Key, encrypted, Aes, size);
        EXPECT_EQ(Text(encrypted.GetPayload()), payload);
        EXPECT_EQ(encrypted.GetNumberOfSubRecords(), 0);
        encrypted.DecryptRecord(Key, decrypted, Aes, size);
        EXPECT_EQ(Text(decrypted.GetSerialized()), Text(record.GetSerialized()));
        EXPECT_EQ(decrypted.GetSubRecords().size(), 3u);
    }
}

TEST(RecordEncryption, RefusesWhatCannotBeDecrypted) {
    // In turn: too short for the four-byte count, a count of 2 with one byte behind it, the
    // largest count, and a count of 0, which fails with a different message.
    const std::pair<std::string, const char*> cases[] = {
        {"\x01\0\0"s, "The number of encrypted bytes is invalid!"},
        {"\x02\0\0\0x"s, "The number of encrypted bytes is invalid!"},
        {"\xFF\xFF\xFF\xFFx"s, "The number of encrypted bytes is invalid!"},
        {"\0\0\0\0x"s, "Decryption failed. Most likely the password is wrong!"}};
    CmRecord output;
    for (const auto& [payload, message] : cases) {
        try {
            CmRecord(Data(1, 2, payload)).DecryptRecord(Key, output, Aes, 8);
            ADD_FAILURE() << message;
        } catch (const CmError& error) {
            EXPECT_STREQ(error.what(), "Error decrypting record!");
            EXPECT_THAT(error.GetDescription(), HasSubstr(message));
        }
    }
    // An empty payload is reported as a wrong argument and not as a CmError, even in the form
    // without a count.
    EXPECT_THROW(CmRecord().DecryptRecord(Key, output, Aes, 0), std::invalid_argument);
    EXPECT_THROW(CmRecord().EncryptRecord(Key, output, Aes, 0), std::invalid_argument);
    EXPECT_THAT([&] { Bundle().EncryptRecord("short", output, Aes, 0); },
                testing::ThrowsMessage<CmError>(testing::StrEq("Error encrypting record!")));
}

}  // namespace
}  // namespace NmDatabase
