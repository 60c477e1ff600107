/*
 * Checks the exact bytes of records, that data survives a round trip, and that damaged or
 * unsuitable input is refused. The two Write helpers allocate what the size function returns,
 * serialize, and expect the cursor to stop exactly at the end, so a size function and its writer
 * cannot drift apart unnoticed. Objects that were read are compared mainly by writing them again
 * and comparing the bytes.
 */
#include "Toolkits/Framework/Data/ToolkitDataSerializer.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Toolkits/Framework/Data/EventData.h"
#include "Toolkits/Framework/Data/LiveStatusData.h"
#include "Toolkits/Framework/Data/SearchData.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/Properties.h"

using namespace NmToolkit;
using NmTimeStamp::CmTimeStamp;
using Serializer = CmToolkitDataSerializer;
using Bytes = std::vector<std::uint8_t>;

namespace {

// Also reads the record back, with the written end as the limit, and checks the name and the
// number of bytes consumed. The value is not compared here; that is left to the callers, which get
// the bytes.
Bytes Write(const std::string& name, const ImProperty& property) {
    Bytes record(Serializer::GetSerializedPropertySize(name, property));
    std::uint8_t* cursor = record.data();
    EXPECT_TRUE(Serializer::SerializeProperty(name, property, cursor));
    EXPECT_EQ(cursor, record.data() + record.size());

    const std::uint8_t* read = record.data();
    std::string readName;
    std::unique_ptr<ImProperty> readProperty;
    EXPECT_TRUE(Serializer::DeserializeProperty(read, cursor, readName, readProperty));
    EXPECT_EQ(read, cursor);
    EXPECT_EQ(readName, name);
    return record;
}

Bytes Write(const ImData& data, const Serializer::Names& names) {
    Bytes record(Serializer::GetSerializedToolkitDataSize(data, names));
    std::uint8_t* cursor = record.data();
    EXPECT_TRUE(Serializer::SerializeToolkitData(data, names, cursor));
    EXPECT_EQ(cursor, record.data() + record.size());
    return record;
}

bool Read(const Bytes& record, std::unique_ptr<ImData>& data) {
    const std::uint8_t* cursor = record.data();
    return Serializer::DeserializeToolkitData(cursor, cursor + record.size(), data);
}

// The negative values and the lowest int64 exercise the sign bit, and -0.1 has no finite binary
// form, so it fills the mantissa.
std::unique_ptr<CmPropertySet> EveryProperty() {
    auto set = std::make_unique<CmPropertySet>();
    set->SetProperty("bool", new CmBooleanProperty(true));
    set->SetProperty("bytes", new CmByteArrayProperty(Bytes{1, 2}));
    set->SetProperty("double", new CmDoubleProperty(-0.1));
    set->SetProperty("int32", new CmInt32Property(-5));
    set->SetProperty("int64", new CmInt64Property(std::numeric_limits<std::int64_t>::min()));
    set->SetProperty("string", new CmStringProperty("text"));
    set->SetProperty("time", new CmUTCTimeProperty(-1));
    return set;
}

// The packet is local, so the result must hold its own copy of the bytes. CreateSingleMediaData
// makes one when it is given a plain pointer.
std::unique_ptr<ImData> MakeMedia(std::unique_ptr<CmPropertySet> properties) {
    NmMediaProcessing::CmGenericMetaDataStreamPacket packet;
    packet.SetReleaseOnDestruction(true);
    EXPECT_TRUE(packet.Allocate(8));
    EXPECT_TRUE(packet.SetPayload(Bytes(8).data(), 8));
    return CmMediaDataFactory().CreateSingleMediaData(packet.GetData(), packet.GetLength(), CmTimeStamp(),
                                                      std::move(properties));
}

}  // namespace

TEST(ToolkitDataSerializer, WritesTheDocumentedBytes) {
    // A property is one byte for the type, two for the length of the name, the name, and the
    // value. Here that is 0, then 0 2, the two letters, and 1 for true.
    EXPECT_EQ(Write("On", CmBooleanProperty(true)), (Bytes{0, 0, 2, 'O', 'n', 1}));
    EXPECT_EQ(Write("", CmDoubleProperty(1.0)), (Bytes{2, 0, 0, 4, 0, 0, 0, 1, 0x40, 0, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(Write("", CmDoubleProperty(-INFINITY)), (Bytes{2, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(Write("", CmByteArrayProperty(Bytes{9})), (Bytes{1, 0, 0, 0, 0, 0, 1, 9}));
    EXPECT_EQ(Write("", CmInt32Property(-2)), (Bytes{3, 0, 0, 0xFF, 0xFF, 0xFF, 0xFE}));
    // Numbers have their highest byte first. This value has bits in both 32-bit halves, so swapped
    // or lost halves would show: 0 0 0 1, then 0 0 0 2.
    EXPECT_EQ(Write("", CmInt64Property(0x100000002)), (Bytes{4, 0, 0, 0, 0, 0, 1, 0, 0, 0, 2}));
    EXPECT_EQ(Write("", CmStringProperty("s")), (Bytes{5, 0, 0, 0, 0, 0, 1, 's'}));
    EXPECT_EQ(Write("", CmUTCTimeProperty(7)), (Bytes{6, 0, 0, 0, 0, 0, 0, 0, 0, 0, 7}));

    // Begin and end differ, so that swapping them would fail the test. Of the seven properties
    // only the requested one may appear, hence the count 1.
    const CmSearchData found(CmTimeStamp(std::int64_t{5}), CmTimeStamp(std::int64_t{6}), "t",
                             std::make_unique<Bytes>(1, 9), EveryProperty());
    EXPECT_EQ(Write(found, {"bool"}), (Bytes{2, 0, 1,                               // Kind, number of properties.
                                             0, 0, 4, 'b', 'o', 'o', 'l', 1,        // The property.
                                             0, 0, 0, 0,   0,   0,   0,   5,        // Begin.
                                             0, 0, 0, 0,   0,   0,   0,   6,        // End.
                                             0, 0, 0, 1,   't',                     // Text.
                                             0, 0, 0, 0,   0,   0,   0,   1, 9}));  // Bytes.
    EXPECT_EQ(Write(CmEventData("e", CmTimeStamp(), nullptr), {}).front(), 1);
    EXPECT_EQ(Write(CmLiveStatusData("<livepackage><status/></livepackage>"), {}).front(), 4);

    const auto media = MakeMedia(nullptr);
    // The data has no such property, so the count stays 0. The size is 1 byte of kind, 2 of count,
    // 8 of length and 40 of packet, together 51.
    const Bytes record = Write(*media, {"absent"});
    ASSERT_EQ(record.size(), 51u);
    Bytes chunk(Serializer::GetToolkitDataChunkSize(51));
    std::uint8_t* cursor = chunk.data();
    EXPECT_TRUE(Serializer::WriteToolkitDataChunk(*media, {}, 51, cursor));
    // The chunk size is hexadecimal: 51 is 3 * 16 + 3, which gives the digits 33. A line break
    // follows the size and another one the record.
    Bytes expected{'3', '3', '\r', '\n'};
    expected.insert(expected.end(), record.begin(), record.end());
    expected.insert(expected.end(), {'\r', '\n'});
    EXPECT_EQ(chunk, expected);
}

TEST(ToolkitDataSerializer, ReadsBackEveryKindAndProperty) {
    const Serializer::Names names{"bool", "bytes", "double", "int32", "int64", "string", "time"};
    std::vector<std::unique_ptr<ImData>> all;
    all.push_back(MakeMedia(EveryProperty()));
    all.push_back(
        CmMediaDataFactory().CreateMediaDataFromPacket({}, CmTimeStamp(), EveryProperty()));  // Without bytes.
    all.push_back(std::make_unique<CmEventData>("event", CmTimeStamp(std::int64_t{7}), EveryProperty()));
    all.push_back(std::make_unique<CmSearchData>(CmTimeStamp(std::int64_t{-5}), CmTimeStamp(std::int64_t{9}), "found",
                                                 std::make_unique<Bytes>(3, 4), EveryProperty()));
    for (const auto& data : all) {
        const Bytes record = Write(*data, names);
        std::unique_ptr<ImData> read;
        ASSERT_TRUE(Read(record, read));
        EXPECT_EQ(read->GetBeginTimeStamp(), data->GetBeginTimeStamp());
        EXPECT_EQ(Bytes(read->GetDataPointer(), read->GetDataPointer() + read->GetDataSize()),
                  Bytes(data->GetDataPointer(), data->GetDataPointer() + data->GetDataSize()));
        // Writing the read object again covers its properties too, without comparing them one by
        // one.
        EXPECT_EQ(Write(*read, names), record);
        // A record that is cut short is refused, wherever the cut is, and nothing beyond its end is read.
        for (std::size_t size = 0; size < record.size(); ++size)
            EXPECT_FALSE(Read(Bytes(record.begin(), record.begin() + static_cast<std::ptrdiff_t>(size)), read));
    }
    const CmLiveStatusData status("<livepackage><status/></livepackage>");
    std::unique_ptr<ImData> read;
    ASSERT_TRUE(Read(Write(status, {}), read));
    EXPECT_NE(dynamic_cast<const ImLiveStatusData*>(read.get()), nullptr);
}

TEST(ToolkitDataSerializer, ChecksEveryLength) {
    std::unique_ptr<ImData> data;
    // The record claims 2^64 - 1 bytes while one follows. Adding such a length to the cursor would
    // wrap around, so it has to be compared with the number of bytes left.
    EXPECT_FALSE(Read({3, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 1}, data));
    // The same for a property: a byte array with an empty name claims 2^32 - 1 bytes.
    EXPECT_FALSE(Read({3, 0, 1, 1, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF, 1}, data));
    // The count and the length are 0 and fit, so it is the kind 9 that is refused.
    EXPECT_FALSE(Read({9, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, data));
    // The length 5 matches the bytes that follow, so the record itself is readable. Bad content is
    // reported by a null object, not by false.
    EXPECT_TRUE(Read({3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5, 1, 2, 3, 4, 5}, data));  // Too short for a packet.
    EXPECT_EQ(data, nullptr);
    EXPECT_TRUE(Read({1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 7, 0, 0x40, 0, 0, 0, 7, 'e'}, data));  // Not a metadata packet.
    EXPECT_EQ(data, nullptr);
}

TEST(ToolkitDataSerializer, RefusesWhatTheFormatCannotHold) {
    const CmBooleanProperty property(true);
    // The two bytes for the length of a name hold at most 65535, one less than this name needs.
    EXPECT_EQ(Serializer::GetSerializedPropertySize(std::string(65536, 'n'), property), 0u);
    EXPECT_EQ(Serializer::GetSerializedPropertySize("data", CmDataProperty(nullptr)), 0u);
    // An empty list gives a vector without items, not null, so this shows that even an empty
    // vector is refused.
    const auto vector = CmMediaDataFactory().CreateMediaData(std::vector<CmSharedPacket>(), CmTimeStamp(), {}, nullptr);
    EXPECT_EQ(Serializer::GetSerializedToolkitDataSize(*vector, {}), 0u);
}

TEST(ToolkitDataSerializer, ThrowsTheErrorThatItReads) {
    const CmStreamError<ImStreamError::Position> error("details");
    Bytes chunk(Serializer::GetErrorChunkSize("QueryError", error));
    std::uint8_t* end = chunk.data();
    Serializer::WriteErrorChunk("QueryError", error, end);
    ASSERT_EQ(end, chunk.data() + chunk.size());
    // Skips the size line, which is two digits and a line break. The offset 4 holds for records of
    // 16 to 255 bytes; a longer one would need a third digit and the offset 5.
    const std::uint8_t* cursor = chunk.data() + 4;
    std::unique_ptr<ImData> data;
    try {
        (void)Serializer::DeserializeToolkitData(cursor, end, data);
        FAIL();
    } catch (const ImStreamError& received) {
        EXPECT_EQ(received.GetDetails(), "QueryError : " + error.GetDescription());
    }
}

TEST(ToolkitDataSerializer, JoinsAndSplitsPropertyNames) {
    EXPECT_EQ(Serializer::JoinPropertyNames({"b", "a"}), "a;b;");
    EXPECT_EQ(Serializer::JoinPropertyNames({}), ".");
    Serializer::Names names;
    // A semicolon ends a name rather than separating two: the empty name counts, and the b, which
    // no semicolon follows, is dropped.
    EXPECT_TRUE(Serializer::SplitPropertyNames("a;;b", names));
    EXPECT_EQ(names, (Serializer::Names{"", "a"}));
    // The set still holds two names from above, so this also shows that old content is removed.
    EXPECT_TRUE(Serializer::SplitPropertyNames(".", names));
    EXPECT_TRUE(names.empty());
    EXPECT_FALSE(Serializer::SplitPropertyNames("", names));
    EXPECT_FALSE(Serializer::SplitPropertyNames("a", names));
}
