// The constants of the packet format: data types, codecs, offsets and flags. See doc/packets.md.
// Lengths and offsets are in bytes, and numbers are big-endian. All functions here are pure.
#pragma once

#include <cstdint>

namespace NmMediaProcessing {

// The first two bytes of a packet.
struct SmPacketType {
    static constexpr std::uint32_t JPEGBlock = 1;
    static constexpr std::uint32_t JPEG2000Block = 8;
    static constexpr std::uint32_t H264Block = 10;
    static constexpr std::uint32_t H265Block = 13;
    static constexpr std::uint32_t MxPEGBlock = 15;
    static constexpr std::uint32_t VideoStream = 0x0010;
    static constexpr std::uint32_t AudioStream = 0x0020;
    static constexpr std::uint32_t MetaDataStream = 0x0030;
    static constexpr std::uint32_t Multi = 0xFEF0;
    static constexpr std::uint32_t PlainJPEG = 0xFFD8;

    static constexpr bool IsBlock(std::uint32_t type) {
        return (type >= JPEGBlock && type <= H265Block) || type == MxPEGBlock || type == PlainJPEG;
    }
    static constexpr bool IsSingle(std::uint32_t type) { return type >= VideoStream && type <= 0xFDFF; }
    static constexpr bool IsJPEG(std::uint32_t type) { return type == JPEGBlock || type == PlainJPEG; }
    static constexpr bool IsMPEG4(std::uint32_t type) { return type >= 4 && type <= 6; }
};

struct SmVideoCodec {
    static constexpr std::uint32_t None = 0;
    static constexpr std::uint32_t JPEG = 1;
    static constexpr std::uint32_t MPEG1 = 2;
    static constexpr std::uint32_t MPEG2 = 3;
    static constexpr std::uint32_t MPEG4 = 4;
    static constexpr std::uint32_t MPEG4ShortHeader = 5;
    static constexpr std::uint32_t MPEG4ASP = 6;
    static constexpr std::uint32_t H263 = 7;
    static constexpr std::uint32_t JPEG2000 = 8;
    static constexpr std::uint32_t H263PlusPlus = 9;
    static constexpr std::uint32_t H264 = 10;
    static constexpr std::uint32_t MPEG4SP = 11;
    static constexpr std::uint32_t VC1 = 12;
    static constexpr std::uint32_t H261 = 13;
    static constexpr std::uint32_t H265 = 14;
    static constexpr std::uint32_t MxPEG = 128;

    static constexpr bool IsValid(std::uint32_t codec) { return (codec >= JPEG && codec <= H265) || codec == MxPEG; }
};

struct SmAudioCodec {
    static constexpr std::uint32_t None = 0;
    static constexpr std::uint32_t PCM = 1;
    static constexpr std::uint32_t PCMLaw = 2;
    static constexpr std::uint32_t G711 = 3;
    static constexpr std::uint32_t G721 = 4;
    static constexpr std::uint32_t G722 = 5;
    static constexpr std::uint32_t G722_1 = 6;
    static constexpr std::uint32_t G723 = 7;
    static constexpr std::uint32_t G723_1 = 8;
    static constexpr std::uint32_t G726 = 9;
    static constexpr std::uint32_t G727 = 10;
    static constexpr std::uint32_t G728 = 11;
    static constexpr std::uint32_t G729 = 12;
    static constexpr std::uint32_t MPEG1 = 16;
    static constexpr std::uint32_t MPEG2AAC = 17;
    static constexpr std::uint32_t MPEG4AAC = 18;
    static constexpr std::uint32_t AC3 = 19;
    static constexpr std::uint32_t DTS = 20;

    static constexpr bool IsValid(std::uint32_t codec) {
        return (codec >= PCM && codec <= G729) || (codec >= MPEG1 && codec <= DTS);
    }
};

// The kinds 1 to 3 are valid but have no name.
struct SmMetaDataKind {
    static constexpr std::uint32_t First = 1;
    static constexpr std::uint32_t Event = 4;
};

struct SmPacketLength {
    static constexpr std::uint64_t SmallestHeader = 6;  // Type and length.
    static constexpr std::uint64_t BlockHeader = 36;    // Without the extension.
    static constexpr std::uint64_t VideoHeader = 32;
    static constexpr std::uint64_t AudioHeader = 42;
    static constexpr std::uint64_t MetaDataHeader = 32;
    static constexpr std::uint64_t MultiHeader = 16;
    static constexpr std::uint64_t Largest = 0xFFFFFFFF;
};

struct SmPacketOffset {
    static constexpr std::uint64_t Type = 0;
    static constexpr std::uint64_t Length = 2;  // Not in blocks.

    static constexpr std::uint64_t BlockExtensionLength = 2;
    static constexpr std::uint64_t BlockFlags = 4;         // 32 bits
    static constexpr std::uint64_t BlockPictureFlags = 6;  // The lower 16 bits of BlockFlags.
    static constexpr std::uint64_t BlockPayloadLength = 8;
    static constexpr std::uint64_t BlockBegin = 12;
    static constexpr std::uint64_t BlockEnd = 20;
    static constexpr std::uint64_t BlockHeaderWords = 28;
    static constexpr std::uint64_t BlockNumberOfImages = 34;

    static constexpr std::uint64_t StreamCodec = 6;  // For metadata, this is the kind.
    static constexpr std::uint64_t StreamSequenceNumber = 8;
    static constexpr std::uint64_t StreamTime = 12;
    static constexpr std::uint64_t VideoFlags = 10;
    static constexpr std::uint64_t VideoEnd = 20;
    static constexpr std::uint64_t AudioSamples = 20;
    static constexpr std::uint64_t AudioChannels = 24;
    static constexpr std::uint64_t AudioBits = 25;
    static constexpr std::uint64_t AudioRate = 26;
    static constexpr std::uint64_t AudioCodecParameter = 30;

    static constexpr std::uint64_t MultiCount = 6;
};

// The header words of a block.
struct SmHeaderWord {
    static constexpr std::uint64_t Width = 0;
    static constexpr std::uint64_t Height = 1;
    static constexpr std::uint64_t Word2 = 2;
    static constexpr std::uint64_t NumberOfImages = 3;
    static constexpr std::uint64_t Count = 4;
};

// Bits 4 to 10 mean the same in blocks and in video stream packets.
struct SmPacketFlags {
    static constexpr std::uint16_t VideoKeyFrame = 1 << 0;
    static constexpr std::uint16_t BlockEndIsLastImage = 1 << 1;
    static constexpr std::uint16_t Interlaced = 1 << 4;
    static constexpr std::uint16_t TopFieldFirst = 1 << 5;
    static constexpr int FieldModeShift = 6;
    static constexpr std::uint16_t FieldMode = 3 << FieldModeShift;
    static constexpr std::uint16_t Interlacing = Interlaced | TopFieldFirst | FieldMode;
    static constexpr std::uint16_t VerticalFlip = 1 << 8;
    static constexpr std::uint16_t HorizontalMirror = 1 << 9;
    static constexpr std::uint16_t QuarterTurn = 1 << 10;
    static constexpr std::uint16_t Orientation = VerticalFlip | HorizontalMirror | QuarterTurn;
};

// How the fields of an interlaced picture are stored.
struct SmFieldMode {
    static constexpr std::uint32_t InterleavedFrame = 0;
    static constexpr std::uint32_t OneAboveTheOther = 1;
    static constexpr std::uint32_t InterleavedFields = 2;
    static constexpr std::uint32_t SingleField = 3;
};

// Every video codec has a block type; MPEG4SP shares that of MPEG4 and reads back as MPEG4.
[[nodiscard]] bool ConvertCodecToBlockType(std::uint32_t codec, std::uint32_t& blockType);
[[nodiscard]] bool ConvertBlockTypeToCodec(std::uint32_t blockType, std::uint32_t& codec);
// Returns true for codecs in which every picture is a key frame.
constexpr bool IsIntraOnlyCodec(std::uint32_t codec) {
    return codec == SmVideoCodec::JPEG || codec == SmVideoCodec::JPEG2000;
}
// Computes the combined field mode of two consecutive units. Returns false if they store their fields differently.
[[nodiscard]] bool MergeFieldMode(std::uint32_t first, std::uint32_t second, std::uint32_t& merged);

// An orientation code from 0 to 15 combines quarter turns and flips. Headers store a shorter form with at most one
// turn, so several codes have the same form. ConvertOrientationFlags returns the smallest of them.
[[nodiscard]] bool ConvertOrientationCode(std::uint32_t code, bool& verticalFlip, bool& horizontalMirror,
                                          bool& quarterTurn);
[[nodiscard]] std::uint32_t ConvertOrientationFlags(bool verticalFlip, bool horizontalMirror, bool quarterTurn);

}  // namespace NmMediaProcessing
