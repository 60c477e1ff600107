// The binary headers in front of each media payload, as records, and their conversion from and to the bytes that
// doc/mobile-server-protocol.md describes. `Size` is a header's size on the wire.
//
// In SmMainHeader and SmNativePrivacyMask, the two lowest flags are swapped against the wire. Undefined flags are
// dropped in both directions.
//
// Thread-safe. Failures: CmMobileServerResponseSerializerError with a code for each header.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "Primitives/GUID/GUID.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmMobileServerCommunication {

struct SmMainHeader {
    static constexpr std::size_t Size = 36;
    enum SmFlag : std::uint32_t { HasLiveEvents = 1, HasSizes = 2, HasPlayback = 4, HasNativeBlock = 8 };
    NmGUID::CmGUID Id;
    NmTimeStamp::CmTimeStamp TimeStamp;
    std::uint32_t Value = 0;
    std::uint32_t DataLength = 0;
    std::uint16_t HeaderLength = 0;  // The length of all headers together. If it is 0, SmMainHeaderEx follows.
    std::uint32_t Flags = 0;
};

struct SmMainHeaderEx {
    static constexpr std::size_t Size = 4;
    std::uint32_t HeaderLength = 0;
};

struct SmSizesHeader {
    static constexpr std::size_t Size = 32;
    std::array<std::uint32_t, 8> Values{};
};

struct SmLiveEventsHeader {
    static constexpr std::size_t Size = 8;
    std::uint32_t Flags1 = 0;  // One bit for each item of the live status.
    std::uint32_t Flags2 = 0;
};

struct SmPlaybackHeader {
    static constexpr std::size_t Size = 8;
    std::uint32_t Flags1 = 0, Flags2 = 0;
};

struct SmNativeMainHeader {
    static constexpr std::size_t Size = 8;
    enum SmFlag : std::uint32_t { HasSyncPointTimes = 1, HasPlayback = 2, HasPrivacyMask = 4, HasSignature = 8 };
    std::uint32_t Length = 0;  // The length of the whole native block, including this header.
    std::uint32_t Flags = 0;
};

struct SmNativeSyncPointTimes {
    static constexpr std::size_t Size = 16;
    NmTimeStamp::CmTimeStamp PreviousSyncPoint, NextSyncPoint;  // 1970-01-01 means that there is none.
};

struct SmNativePlayback {
    static constexpr std::size_t Size = 10;
    std::uint64_t SequenceNumber = 0;
    std::uint16_t HasMotion = 0;
};

struct SmNativePrivacyMask {
    static constexpr std::size_t Size = 8;  // Without the text.
    enum SmFlag : std::uint32_t { Removed = 1, Changed = 2 };
    std::uint32_t Flags = 0;
    std::uint32_t Length = 0;
    std::string Mask;
};

struct SmNativeSignature {
    static constexpr std::size_t Size = 8;  // Without the data.
    std::uint32_t Flags = 0;
    std::uint32_t Length = 0;
    std::vector<std::uint8_t> Data;
};

// Header is any of the records above.
class CmMediaResponseSerializer {
public:
    // Appends the header, including the text of a mask and the data of a signature.
    template <class Header>
    static void Serialize(const Header& header, std::vector<std::uint8_t>& bytes);
    // Reads the first Header::Size bytes, so the text of a mask and the data of a signature stay empty.
    template <class Header>
    static Header Deserialize(std::span<const std::uint8_t> bytes);
    // These take the `Length` bytes that follow the header. A mask's text is replaced, a signature's data is extended.
    static void DeserializeNativeActualPrivacyMask(std::span<const std::uint8_t> bytes, SmNativePrivacyMask& mask);
    static void DeserializeNativeActualSignature(std::span<const std::uint8_t> bytes, SmNativeSignature& signature);
};

}  // namespace NmMobileServerCommunication
