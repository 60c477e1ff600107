/*
 * Converts data objects and properties to big-endian records and back, and frames records as
 * chunks with a hexadecimal size line. Sizing and writing run the same templates, once with a
 * counter and once with a writer, so a caller first asks for the size, then provides a buffer of
 * that size, then writes. Writing does not check the buffer's end. Reading is bounded by an end
 * pointer and builds the properties before the object that takes them. An error record is not
 * returned as data but thrown as a read error.
 */
#include "Toolkits/Framework/Data/ToolkitDataSerializer.h"

#include <cmath>
#include <cstring>
#include <limits>
#include <optional>
#include <vector>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Primitives/BitStream/ByteReader.h"
#include "Toolkits/Framework/Data/EventData.h"
#include "Toolkits/Framework/Data/LiveStatusData.h"
#include "Toolkits/Framework/Data/SearchData.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {
namespace {

using NmTimeStamp::CmTimeStamp;
using CmReader = NmBitStream::CmBigEndianReader;

// The values are the type bytes in a record, from 0 for Boolean to 6 for UTCTime. Changing the
// order would change the format.
enum SmPropertyType : std::uint8_t { Boolean, ByteArray, Double, Int32, Int64, String, UTCTime };
// The first byte of a record, so these values are part of the format too. KindOf never returns
// Error, which only WriteErrorChunk writes.
enum SmDataKind : std::uint8_t { Error, Event, Search, Media, LiveStatus };
enum SmDoubleClass : std::uint8_t { NotANumber = 1, NegativeInfinity, PositiveInfinity, Finite };

// The largest numbers that fit the length and count fields of 16, 32 and 16 bits. Anything larger
// makes the write fail instead of being cut off.
constexpr std::uint64_t LargestName = 0xFFFF, LargestValue = 0xFFFFFFFF, LargestPropertyCount = 0xFFFF;
// Turns the fraction from frexp, whose size is below 1, into an integer that fits 64 signed bits.
// Scaling by a power of two loses no digits.
constexpr double MantissaScale = 9223372036854775808.0;  // 2^63

// The writer and the counter take the same calls, so that a record and its size cannot differ.
class CmWriter {
public:
    // Refers to the caller's own cursor, so it moves with every Put, and stays advanced if a later
    // step fails.
    explicit CmWriter(std::uint8_t*& cursor) : mCursor(cursor) {}
    template <class Number>
    void Put(Number number) {
        // The argument's type decides how many bytes are written, which is why the callers cast to
        // a fixed width.
        NmBitStream::Store<std::endian::big>(mCursor, number);
        mCursor += sizeof number;
    }
    void PutBytes(const void* bytes, std::uint64_t size) {
        // An object without a payload may give a null pointer, which memcpy does not allow even
        // for size 0.
        if (size != 0) std::memcpy(mCursor, bytes, size);
        mCursor += size;
    }

private:
    std::uint8_t*& mCursor;
};

// Needs the same methods as CmWriter, and must add exactly what that one writes. The values
// themselves do not matter.
class CmCounter {
public:
    template <class Number>
    void Put(Number) {
        mSize += sizeof(Number);
    }
    void PutBytes(const void*, std::uint64_t size) { mSize += size; }
    std::uint64_t GetSize() const { return mSize; }

private:
    std::uint64_t mSize = 0;
};

template <class Output>
bool PutLongBytes(Output& output, const void* bytes, std::uint64_t size) {
    // Tested before anything is put out, as a cast of a larger size would write a wrong length.
    // Three bytes of text take 4 + 3 = 7 bytes.
    if (size > LargestValue) return false;
    output.Put(static_cast<std::uint32_t>(size));
    output.PutBytes(bytes, size);
    return true;
}

// Takes 13 bytes for any value: class, exponent and mantissa. For 1.0, frexp gives 0.5 and
// exponent 1, so the mantissa is 0.5 * 2^63 = 2^62. For NaN and the infinities, exponent and
// mantissa stay 0 and the class alone tells the value.
template <class Output>
void PutDouble(Output& output, double value) {
    int exponent = 0;
    std::int64_t mantissa = 0;
    SmDoubleClass kind = Finite;
    if (std::isnan(value))
        kind = NotANumber;
    else if (std::isinf(value))
        kind = value < 0 ? NegativeInfinity : PositiveInfinity;
    else
        mantissa = static_cast<std::int64_t>(std::frexp(value, &exponent) * MantissaScale);
    output.Put(static_cast<std::uint8_t>(kind));
    output.Put(static_cast<std::int32_t>(exponent));
    output.Put(mantissa);
}

// The layout is the type, the name's length, the name and then the value. An Int32 property named
// "ab" takes 1 + 2 + 2 + 4 = 9 bytes.
template <class Output>
bool PutProperty(Output& output, const std::string& name, const ImProperty& property) {
    if (name.size() > LargestName) return false;
    // Called inside each branch, so that a property of an unknown type puts out nothing before the
    // failure.
    const auto putHead = [&](SmPropertyType type) {
        output.Put(static_cast<std::uint8_t>(type));
        output.Put(static_cast<std::uint16_t>(name.size()));
        output.PutBytes(name.data(), name.size());
    };
    if (const auto* boolean = dynamic_cast<const ImBooleanProperty*>(&property)) {
        putHead(Boolean);
        output.Put(static_cast<std::uint8_t>(boolean->GetValue()));
    } else if (const auto* bytes = dynamic_cast<const ImByteArrayProperty*>(&property)) {
        putHead(ByteArray);
        return PutLongBytes(output, bytes->GetValue().data(), bytes->GetValue().size());
    } else if (const auto* number = dynamic_cast<const ImDoubleProperty*>(&property)) {
        putHead(Double);
        PutDouble(output, number->GetValue());
    } else if (const auto* int32 = dynamic_cast<const ImInt32Property*>(&property)) {
        putHead(Int32);
        output.Put(int32->GetValue());
    } else if (const auto* int64 = dynamic_cast<const ImInt64Property*>(&property)) {
        putHead(Int64);
        output.Put(int64->GetValue());
    } else if (const auto* text = dynamic_cast<const ImStringProperty*>(&property)) {
        putHead(String);
        return PutLongBytes(output, text->GetValueReference().data(), text->GetValueReference().size());
    } else if (const auto* time = dynamic_cast<const ImUTCTimeProperty*>(&property)) {
        putHead(UTCTime);
        output.Put(time->GetValue());
    } else {
        return false;
    }
    return true;
}

// Returns the kind of record for a data object, or nothing if it cannot be serialized.
std::optional<SmDataKind> KindOf(const ImData& data) {
    if (dynamic_cast<const ImEventData*>(&data)) return Event;
    if (dynamic_cast<const ImSearchData*>(&data)) return Search;
    // Images and vectors are media data as well, so they must be turned away before the next test
    // would accept them.
    if (dynamic_cast<const ImImage*>(&data) || dynamic_cast<const ImMediaDataVector*>(&data)) return std::nullopt;
    if (dynamic_cast<const ImMediaData*>(&data)) return Media;
    if (dynamic_cast<const ImLiveStatusData*>(&data)) return LiveStatus;
    return std::nullopt;
}

// The layout is the kind, the property count, the properties, for a search result also its times
// and text, and then the payload with a 64-bit size. Media data with no properties and 10 bytes of
// payload takes 1 + 2 + 8 + 10 = 21 bytes.
template <class Output>
bool PutData(Output& output, const ImData& data, const CmToolkitDataSerializer::Names& names) {
    const auto kind = KindOf(data);
    if (!kind) return false;
    // Collected first because the count precedes the properties in the record. Names that the data
    // has no property for are left out and not counted.
    std::vector<std::pair<const std::string*, const ImProperty*>> properties;
    for (const std::string& name : names)
        if (const ImProperty* property = data.GetProperty(name)) properties.emplace_back(&name, property);
    if (properties.size() > LargestPropertyCount) return false;

    output.Put(static_cast<std::uint8_t>(*kind));
    output.Put(static_cast<std::uint16_t>(properties.size()));
    for (const auto& [name, property] : properties)
        if (!PutProperty(output, *name, *property)) return false;
    // Only search results carry their times in the record.
    if (*kind == Search) {
        output.Put(data.GetBeginTimeStamp());
        output.Put(data.GetEndTimeStamp());
        // Kept in a variable because GetText returns a new string, and the bytes must stay alive
        // while they are written.
        const std::string text = dynamic_cast<const ImSearchData&>(data).GetText();
        if (!PutLongBytes(output, text.data(), text.size())) return false;
    }
    const std::uint64_t size = data.GetDataSize();
    output.Put(size);
    output.PutBytes(data.GetDataPointer(), size);
    return true;
}

// Reads a length of the given type, and then that many bytes.
template <class Length, class Bytes>
[[nodiscard]] bool GetCounted(CmReader& reader, Bytes& result) {
    // Length sets the width of the length field and must match the writer's. Nothing is copied
    // until the bytes have been obtained, so a failure leaves the result as it was.
    Length length;
    std::span<const std::uint8_t> bytes;
    if (!reader.Read(length) || !reader.ReadBytes(length, bytes)) return false;
    result.assign(bytes.begin(), bytes.end());
    return true;
}

// Reads from the caller's cursor, and advances it over whatever was read, even if that ends in an exception.
class CmCursorReader : public CmReader {
public:
    CmCursorReader(const std::uint8_t*& cursor, const std::uint8_t* end)
        : CmReader(std::span(cursor, end)), mCursor(cursor) {}
    // The base counts its own position, so the caller's cursor moves once, when the reader goes
    // out of scope.
    ~CmCursorReader() { mCursor += GetPosition(); }

private:
    const std::uint8_t*& mCursor;
};

// Value decides how many bytes are read, so it must have the width that PutProperty writes for
// this type.
template <class Property, class Value>
bool GetNumber(CmReader& reader, std::unique_ptr<ImProperty>& property) {
    Value value;
    if (!reader.Read(value)) return false;
    property = std::make_unique<Property>(value);
    return true;
}

// Reads all three fields even when the class alone gives the value, as the writer always puts
// them. An unknown class gives NaN.
bool GetDouble(CmReader& reader, std::unique_ptr<ImProperty>& property) {
    std::uint8_t kind;
    std::int32_t exponent;
    std::int64_t mantissa;
    if (!reader.Read(kind, exponent, mantissa)) return false;
    double value = std::numeric_limits<double>::quiet_NaN();
    // Undoes PutDouble: a mantissa of 2^62 and exponent 1 give 0.5 and then 0.5 * 2 = 1.0.
    if (kind == Finite) value = std::ldexp(static_cast<double>(mantissa) / MantissaScale, exponent);
    if (kind == PositiveInfinity) value = std::numeric_limits<double>::infinity();
    if (kind == NegativeInfinity) value = -std::numeric_limits<double>::infinity();
    property = std::make_unique<CmDoubleProperty>(value);
    return true;
}

template <class Property, class Bytes>
bool GetLongBytes(CmReader& reader, std::unique_ptr<ImProperty>& property) {
    Bytes bytes;
    if (!GetCounted<std::uint32_t>(reader, bytes)) return false;
    property = std::make_unique<Property>(std::move(bytes));
    return true;
}

// An unknown type fails the whole read, because the length of its value is not known and it cannot
// be skipped. The name may have been set by then.
bool GetPropertyRecord(CmReader& reader, std::string& name, std::unique_ptr<ImProperty>& property) {
    std::uint8_t type;
    if (!reader.Read(type) || !GetCounted<std::uint16_t>(reader, name)) return false;
    switch (type) {
        case Boolean: {
            std::uint8_t value;
            if (!reader.Read(value)) return false;
            // The writer puts 0 or 1, but any byte other than 0 reads as true.
            property = std::make_unique<CmBooleanProperty>(value != 0);
            return true;
        }
        case ByteArray:
            return GetLongBytes<CmByteArrayProperty, std::vector<std::uint8_t>>(reader, property);
        case Double:
            return GetDouble(reader, property);
        case Int32:
            return GetNumber<CmInt32Property, std::int32_t>(reader, property);
        case Int64:
            return GetNumber<CmInt64Property, std::int64_t>(reader, property);
        case String:
            return GetLongBytes<CmStringProperty, std::string>(reader, property);
        case UTCTime:
            return GetNumber<CmUTCTimeProperty, std::int64_t>(reader, property);
        default:
            return false;
    }
}

// Reads the rest of a search record in the order in which PutData writes it. The data is set only
// if all of it could be read.
bool GetSearchData(CmReader& reader, std::unique_ptr<CmPropertySet> properties, std::unique_ptr<ImData>& data) {
    std::int64_t begin, end;
    std::string text;
    // Never null after reading, even if the record has no bytes. CmSearchData treats both cases
    // alike.
    auto bytes = std::make_unique<std::vector<std::uint8_t>>();
    if (!reader.Read(begin, end) || !GetCounted<std::uint32_t>(reader, text) ||
        !GetCounted<std::uint64_t>(reader, *bytes))
        return false;
    data = std::make_unique<CmSearchData>(CmTimeStamp(begin), CmTimeStamp(end), text, std::move(bytes),
                                          std::move(properties));
    return true;
}

std::unique_ptr<ImData> MakeData(SmDataKind kind, const std::uint8_t* bytes, std::uint64_t size,
                                 std::unique_ptr<CmPropertySet> properties) {
    if (kind == LiveStatus)
        return std::make_unique<CmLiveStatusData>(std::string(reinterpret_cast<const char*>(bytes), size));
    // A media record has no times of its own, so the factory gets a default time stamp.
    if (kind == Media)
        return CmMediaDataFactory().CreateSingleMediaData(size != 0 ? bytes : nullptr, size, CmTimeStamp(),
                                                          std::move(properties));
    // Only Event is left here. A payload that is not a metadata packet gives null instead of an
    // object.
    const NmMediaProcessing::CmGenericMetaDataStreamPacket packet(bytes, size);
    return packet.IsMetadataPacket() ? std::make_unique<CmEventData>(packet, std::move(properties)) : nullptr;
}

// Adds the hexadecimal digits of the size and two line ends of 2 bytes each. A record of 26 bytes
// is 1a in hexadecimal, so it takes 26 + 2 + 4 = 32 bytes.
std::uint64_t GetChunkSize(std::uint64_t recordSize) {
    std::uint64_t digits = 1;
    for (std::uint64_t rest = recordSize; rest > 0xF; rest >>= 4) ++digits;
    return recordSize + digits + 4;
}

void PutText(CmWriter& writer, const std::string& text) { writer.PutBytes(text.data(), text.size()); }

// Takes the lowest digit first and inserts each at the front: 26 gives "a", then "1a". The loop
// runs at least once, so 0 gives one digit, as GetChunkSize counts it.
void PutChunkHead(CmWriter& writer, std::uint64_t recordSize) {
    std::string digits;
    do digits.insert(digits.begin(), "0123456789abcdef"[recordSize & 0xF]);
    while ((recordSize >>= 4) != 0);
    PutText(writer, digits + "\r\n");
}

// Used for both the size and the writing of an error chunk, so that the two agree.
std::string GetErrorText(const std::string& prefix, const ImToolkitError& error) {
    return prefix + " : " + error.GetDescription();
}

// One byte and four bytes. It has to match the two Put calls in WriteErrorChunk.
constexpr std::uint64_t ErrorHead = 5;  // The kind and the length.

}  // namespace

// The result 0 stands for a property that cannot be serialized. It is unambiguous, as the head of
// a property alone takes 3 bytes.
std::uint64_t CmToolkitDataSerializer::GetSerializedPropertySize(const std::string& name, const ImProperty& property) {
    CmCounter counter;
    return PutProperty(counter, name, property) ? counter.GetSize() : 0;
}

// The buffer must have the size that GetSerializedPropertySize returned. After a failure the
// cursor may already stand behind a written head.
bool CmToolkitDataSerializer::SerializeProperty(const std::string& name, const ImProperty& property,
                                                std::uint8_t*& cursor) {
    CmWriter writer(cursor);
    return PutProperty(writer, name, property);
}

bool CmToolkitDataSerializer::DeserializeProperty(const std::uint8_t*& cursor, const std::uint8_t* end,
                                                  std::string& name, std::unique_ptr<ImProperty>& property) {
    CmCursorReader reader(cursor, end);
    return GetPropertyRecord(reader, name, property);
}

// Returns 0 if the data cannot be serialized. The size holds only for the same names, and while
// the data and its properties stay unchanged.
std::uint64_t CmToolkitDataSerializer::GetSerializedToolkitDataSize(const ImData& data, const Names& properties) {
    CmCounter counter;
    return PutData(counter, data, properties) ? counter.GetSize() : 0;
}

bool CmToolkitDataSerializer::SerializeToolkitData(const ImData& data, const Names& properties, std::uint8_t*& cursor) {
    CmWriter writer(cursor);
    return PutData(writer, data, properties);
}

// There are three outcomes to handle: false for a malformed record, an exception for an error
// record, and true, where the data may still be null.
bool CmToolkitDataSerializer::DeserializeToolkitData(const std::uint8_t*& cursor, const std::uint8_t* end,
                                                     std::unique_ptr<ImData>& data) {
    CmCursorReader reader(cursor, end);
    std::uint8_t kind;
    if (!reader.Read(kind)) return false;
    // Tested before the property count is read, since an error record has a text in that place.
    if (kind == Error) {
        std::string text;
        if (!GetCounted<std::uint32_t>(reader, text)) return false;
        // The text has been read by now, so the cursor ends up behind the error record when the
        // exception leaves.
        throw CmStreamError<ImStreamError::Read>(text);
    }
    std::uint16_t count;
    if (!reader.Read(count)) return false;
    auto properties = std::make_unique<CmPropertySet>();
    for (; count > 0; --count) {
        std::string name;
        std::unique_ptr<ImProperty> property;
        if (!GetPropertyRecord(reader, name, property)) return false;
        properties->SetProperty(name, property.release());
    }
    // A search record has its times and text before the payload size, so it cannot take the common
    // path below.
    if (kind == Search) return GetSearchData(reader, std::move(properties), data);
    // Turns away unknown kinds, so that the cast below only sees the kinds that MakeData handles.
    if (kind != Event && kind != Media && kind != LiveStatus) return false;
    std::uint64_t size;
    std::span<const std::uint8_t> bytes;
    if (!reader.Read(size) || !reader.ReadBytes(size, bytes)) return false;
    data = MakeData(static_cast<SmDataKind>(kind), bytes.data(), size, std::move(properties));
    // The record was well-formed and the cursor has passed it, even if MakeData gave null for an
    // event. The caller must test the data too.
    return true;
}

std::uint64_t CmToolkitDataSerializer::GetToolkitDataChunkSize(std::uint64_t recordSize) {
    return GetChunkSize(recordSize);
}

// The record size must come from GetSerializedToolkitDataSize for the same data and names. It is
// written ahead of the record and not corrected afterwards.
bool CmToolkitDataSerializer::WriteToolkitDataChunk(const ImData& data, const Names& properties,
                                                    std::uint64_t recordSize, std::uint8_t*& cursor) {
    CmWriter writer(cursor);
    PutChunkHead(writer, recordSize);
    // The chunk head is already in the buffer at this point, so after a failure the buffer holds
    // an incomplete chunk.
    if (!PutData(writer, data, properties)) return false;
    PutText(writer, "\r\n");
    return true;
}

// A text of 11 bytes makes a record of 5 + 11 = 16 bytes, which is 10 in hexadecimal, and so a
// chunk of 16 + 2 + 4 = 22 bytes.
std::uint64_t CmToolkitDataSerializer::GetErrorChunkSize(const std::string& prefix, const ImToolkitError& error) {
    return GetChunkSize(ErrorHead + GetErrorText(prefix, error).size());
}

void CmToolkitDataSerializer::WriteErrorChunk(const std::string& prefix, const ImToolkitError& error,
                                              std::uint8_t*& cursor) {
    const std::string text = GetErrorText(prefix, error);
    CmWriter writer(cursor);
    PutChunkHead(writer, ErrorHead + text.size());
    // This record has no property count, unlike those from PutData. The reader expects the text's
    // length right after the kind.
    writer.Put(static_cast<std::uint8_t>(Error));
    writer.Put(static_cast<std::uint32_t>(text.size()));
    PutText(writer, text);
    PutText(writer, "\r\n");
}

// Ends every name with a semicolon, so the names a and b give "a;b;". No names give ".", so the
// text is never empty. A name must not contain a semicolon itself, or it would be split when read.
std::string CmToolkitDataSerializer::JoinPropertyNames(const Names& names) {
    std::string text;
    for (const std::string& name : names) text += name + ';';
    return text.empty() ? "." : text;
}

bool CmToolkitDataSerializer::SplitPropertyNames(const std::string& text, Names& names) {
    names.clear();
    // Only "." stands for no names. An empty text or another single character is refused.
    if (text.size() < 2) return text == ".";
    std::size_t begin = 0;
    // For "a;b;" the semicolons at 1 and 3 give "a" and "b", and the search from 4 finds no more.
    // Each name must end in a semicolon to be taken.
    for (std::size_t end; (end = text.find(';', begin)) != std::string::npos; begin = end + 1)
        names.insert(text.substr(begin, end - begin));
    return true;
}

}  // namespace NmToolkit
