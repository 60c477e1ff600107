/*
 * Converts the media headers between structs and big-endian bytes. An SmLayout specialization
 * names the fields of a header once, in wire order; Serialize runs its Visit with a CmFieldWriter
 * and Deserialize with a CmFieldReader, so the two directions cannot drift apart. The visitors
 * choose the encoding by the type of the field. The privacy mask and the signature also have a
 * tail of variable length: Serialize appends it, but reading it takes a second call, which relies
 * on the Length that Deserialize has filled in.
 */
#include "Toolkits/MobileServerProtocol/MediaHeaders.h"

#include <algorithm>
#include <limits>
#include <type_traits>

#include "Primitives/BitStream/ByteReader.h"
#include "Primitives/BitStream/ByteWriter.h"
#include "Toolkits/MobileServerProtocol/Errors.h"

namespace NmMobileServerCommunication {
namespace {

using NmError::CmError;
using NmGUID::CmGUID;
using NmTimeStamp::CmTimeStamp;
using Error = CmMobileServerResponseSerializerError;

// A flag word of type Wire, of which only the bits in `defined` count.
template <class Wire>
struct SmFlagWord {
    std::uint32_t defined;
    bool swapsLowestBits = false;

    // The conversion is the same in both directions.
    std::uint32_t Convert(std::uint32_t flags) const {
        // Undefined bits are dropped on reading as well as on writing, so they reach neither the
        // caller nor the wire.
        flags &= defined;
        // Bits 0 and 1 change places and the rest stay: 5 (binary 0101) becomes 6 (0110), and
        // converting 6 gives 5 again.
        return swapsLowestBits ? (flags & ~3u) | (flags & 1) << 1 | (flags & 2) >> 1 : flags;
    }
};
using Flags32 = SmFlagWord<std::uint32_t>;

// Walks once through the bytes, each call taking the next field. The bytes are only viewed, so
// they must outlive the reader.
class CmFieldReader {
public:
    explicit CmFieldReader(std::span<const std::uint8_t> bytes) : mReader(bytes) {}

    template <std::integral Number>
    void operator()(Number& number) {
        // The other overloads fetch their bytes through this one, so this is the single check for
        // input that is too short.
        if (!mReader.Read(number)) NM_THROW(CmError, "Received buffer too short for header!");
    }
    template <class Wire>
    void operator()(std::uint32_t& flags, SmFlagWord<Wire> word) {
        // The wire word may be narrower than the member; it is widened before the conversion.
        flags = word.Convert(Read<Wire>());
    }
    void operator()(CmTimeStamp& time) {
        // The field is unsigned, so a set top bit is out of range and not a time before 1970.
        constexpr std::uint64_t Largest = std::numeric_limits<std::int64_t>::max();
        // For example, a field of 2^63 becomes 2^63 - 1 instead of a negative time.
        time = CmTimeStamp(static_cast<std::int64_t>(std::min(Read<std::uint64_t>(), Largest)));
    }
    void operator()(CmGUID& guid) {
        // Each part is read in a statement of its own, because C++ does not fix the order in which
        // function arguments are evaluated.
        const auto data1 = Read<std::uint32_t>();
        const auto data2 = Read<std::uint16_t>();
        const auto data3 = Read<std::uint16_t>();
        std::uint8_t data4[8];
        // The last eight bytes are taken in the order in which they arrive.
        for (std::uint8_t& byte : data4) (*this)(byte);
        guid = CmGUID(data1, data2, data3, data4);
    }

private:
    template <class Number>
    Number Read() {
        Number number{};
        (*this)(number);
        return number;
    }

    NmBitStream::CmBigEndianReader mReader;
};

// Appends to the caller's vector and keeps what is already in it, so several headers can be
// written one after another.
class CmFieldWriter {
public:
    explicit CmFieldWriter(std::vector<std::uint8_t>& bytes) : mWriter(bytes) {}

    // The type of the member sets the width on the wire, so changing the type of a header field
    // changes the format.
    void operator()(std::integral auto number) { mWriter.Write(number); }
    template <class Wire>
    void operator()(std::uint32_t flags, SmFlagWord<Wire> word) {
        // The cast sets the width that is written: two bytes for a 16-bit word, although the
        // member has 32 bits.
        mWriter.Write(static_cast<Wire>(word.Convert(flags)));
    }
    void operator()(const CmTimeStamp& time) { mWriter.Write(time.GetAsMilliseconds()); }
    void operator()(const CmGUID& guid) {
        std::vector<std::uint8_t> bytes;
        guid.GetAsBinary(bytes);  // Its first three fields are little-endian.
        // The indexes turn those three fields round: a first field stored as 78 56 34 12 goes out
        // as 12 34 56 78. The reader expects this order.
        for (const int index : {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15}) mWriter.Write(bytes[index]);
    }

private:
    NmBitStream::CmBigEndianAppender mWriter;
};

// For each header: how a failed read is reported, and the fields in wire order. Visit serves both directions.
template <class Header>
struct SmLayout;

template <>
struct SmLayout<SmMainHeader> {
    static constexpr auto Code = Error::ReadMainHeader;
    static constexpr char Failure[] = "Could not deserialize main header!";
    // The header is const when writing and mutable when reading, which is why its type is left
    // open. The order of the calls is the wire format.
    static void Visit(auto& field, auto& header) {
        field(header.Id);
        field(header.TimeStamp);
        field(header.Value);
        field(header.DataLength);
        field(header.HeaderLength);
        // Two bytes, of which the low four bits count. A flag value of 1 in memory is 2 on the
        // wire.
        field(header.Flags, SmFlagWord<std::uint16_t>{.defined = 0xF, .swapsLowestBits = true});
    }
};

template <>
struct SmLayout<SmMainHeaderEx> {
    // Shares its code with the main header, so only the message tells the two failures apart.
    static constexpr auto Code = Error::ReadMainHeader;
    static constexpr char Failure[] = "Could not deserialize extra main header!";
    static void Visit(auto& field, auto& header) { field(header.HeaderLength); }
};

template <>
struct SmLayout<SmSizesHeader> {
    static constexpr auto Code = Error::ReadSizesHeader;
    static constexpr char Failure[] = "Could not deserialize sizes header!";
    static void Visit(auto& field, auto& header) {
        // The number of values comes from the struct; no count is read from the wire.
        for (auto& value : header.Values) field(value);
    }
};

template <>
struct SmLayout<SmLiveEventsHeader> {
    static constexpr auto Code = Error::ReadLiveEventsHeader;
    static constexpr char Failure[] = "Could not deserialize live events header!";
    static void Visit(auto& field, auto& header) {
        // Each word takes four bytes, although only its low eight bits count.
        field(header.Flags1, Flags32{.defined = 0xFF});
        field(header.Flags2, Flags32{.defined = 0xFF});
    }
};

template <>
struct SmLayout<SmPlaybackHeader> {
    static constexpr auto Code = Error::ReadPlaybackHeader;
    static constexpr char Failure[] = "Could not deserialize playback events header!";
    static void Visit(auto& field, auto& header) {
        // Only the low six bits count here: 0xFF would be reduced to 0x3F.
        field(header.Flags1, Flags32{.defined = 0x3F});
        field(header.Flags2, Flags32{.defined = 0x3F});
    }
};

template <>
struct SmLayout<SmNativeMainHeader> {
    static constexpr auto Code = Error::ReadNativeMainHeader;
    static constexpr char Failure[] = "Could not deserialize native main header!";
    static void Visit(auto& field, auto& header) {
        field(header.Length);
        // The same four bits are defined as in the main header, but here the lowest two are not
        // swapped.
        field(header.Flags, Flags32{.defined = 0xF});
    }
};

template <>
struct SmLayout<SmNativeSyncPointTimes> {
    static constexpr auto Code = Error::ReadNativeSyncPointTimes;
    static constexpr char Failure[] = "Could not deserialize native sync point header!";
    static void Visit(auto& field, auto& header) {
        field(header.PreviousSyncPoint);
        field(header.NextSyncPoint);
    }
};

template <>
struct SmLayout<SmNativePlayback> {
    static constexpr auto Code = Error::ReadNativePlayback;
    static constexpr char Failure[] = "Could not deserialize native playback header!";
    static void Visit(auto& field, auto& header) {
        field(header.SequenceNumber);
        field(header.HasMotion);
    }
};

template <>
struct SmLayout<SmNativePrivacyMask> {
    static constexpr auto Code = Error::ReadPrivacyMask;
    static constexpr char Failure[] = "Could not deserialize privacy mask header!";
    static void Visit(auto& field, auto& header) {
        // With two defined bits, the swap exchanges 1 and 2 and leaves 0 and 3 alone.
        field(header.Flags, Flags32{.defined = 0x3, .swapsLowestBits = true});
        field(header.Length);
    }
};

template <>
struct SmLayout<SmNativeSignature> {
    static constexpr auto Code = Error::ReadSignature;
    static constexpr char Failure[] = "Could not deserialize signature header!";
    static void Visit(auto& field, auto& header) {
        field(header.Flags, Flags32{.defined = 0x1});
        // Length is written as the caller set it and is not derived from Data, so the two must
        // agree before the header is serialized.
        field(header.Length);
    }
};

}  // namespace

template <class Header>
void CmMediaResponseSerializer::Serialize(const Header& header, std::vector<std::uint8_t>& bytes) {
    CmFieldWriter writer(bytes);
    SmLayout<Header>::Visit(writer, header);
    // The condition must be constexpr, because the branch would not compile for headers that have
    // no Mask.
    if constexpr (std::is_same_v<Header, SmNativePrivacyMask>)
        bytes.insert(bytes.end(), header.Mask.begin(), header.Mask.end());
    if constexpr (std::is_same_v<Header, SmNativeSignature>)
        bytes.insert(bytes.end(), header.Data.begin(), header.Data.end());
}

// Reads only the fixed fields and ignores any bytes after them. A failure returns no half-filled
// header; the error names the header and nests the cause.
template <class Header>
Header CmMediaResponseSerializer::Deserialize(std::span<const std::uint8_t> bytes) {
    try {
        Header header;
        CmFieldReader reader(bytes);
        SmLayout<Header>::Visit(reader, header);
        return header;
    } catch (const CmError& cause) {
        NM_THROW(Error, SmLayout<Header>::Failure, SmLayout<Header>::Code, cause);
    }
}

// The template bodies are visible only here, so each header type must be instantiated here for
// other code to link. A new header needs an SmLayout and a line in the list below.
#define NM_MEDIA_HEADER(Header)                                                                    \
    template void CmMediaResponseSerializer::Serialize(const Header&, std::vector<std::uint8_t>&); \
    template Header CmMediaResponseSerializer::Deserialize(std::span<const std::uint8_t>);
NM_MEDIA_HEADER(SmMainHeader)
NM_MEDIA_HEADER(SmMainHeaderEx)
NM_MEDIA_HEADER(SmSizesHeader)
NM_MEDIA_HEADER(SmLiveEventsHeader)
NM_MEDIA_HEADER(SmPlaybackHeader)
NM_MEDIA_HEADER(SmNativeMainHeader)
NM_MEDIA_HEADER(SmNativeSyncPointTimes)
NM_MEDIA_HEADER(SmNativePlayback)
NM_MEDIA_HEADER(SmNativePrivacyMask)
NM_MEDIA_HEADER(SmNativeSignature)
#undef NM_MEDIA_HEADER

void CmMediaResponseSerializer::DeserializeNativeActualPrivacyMask(std::span<const std::uint8_t> bytes,
                                                                   SmNativePrivacyMask& mask) {
    // The bytes must begin with the mask itself, after the fixed fields. With a Length of 10, a
    // buffer of 8 bytes throws, and one of 12 gives its first 10.
    if (bytes.size() < mask.Length)
        NM_THROW(Error, "Could not deserialize actual privacy mask!", Error::ReadPrivacyMask,
                 CmError(NM_LOCATION, "Privacy mask length exceeded the length of the received buffer!"));
    // Replaces the old text. A Length of 0 leaves Mask as it was.
    if (mask.Length != 0) mask.Mask.assign(reinterpret_cast<const char*>(bytes.data()), mask.Length);
}

void CmMediaResponseSerializer::DeserializeNativeActualSignature(std::span<const std::uint8_t> bytes,
                                                                 SmNativeSignature& signature) {
    // As with the mask, the bytes must start at the data, and those beyond Length are ignored. The
    // check must come first, since the copy below trusts Length.
    if (bytes.size() < signature.Length)
        NM_THROW(Error, "Could not deserialize actual signature data!", Error::ReadSignature,
                 CmError(NM_LOCATION, "Signature data length exceeded the length of the received buffer!"));
    // Adds to the end of Data, so bytes that are already there stay in front.
    signature.Data.insert(signature.Data.end(), bytes.begin(), bytes.begin() + signature.Length);
}

}  // namespace NmMobileServerCommunication
