// The packet format: data types, codecs, offsets and flags as they stand in the headers, told in doc/packets.md.
// Everything here is a constant or a pure function; lengths and offsets are in bytes, numbers are big-endian.
#pragma once

#include <cstdint>

namespace NmMediaProcessing {

// The first two bytes of a packet.
struct SmPacketType {
    static constexpr std::uint32_t JPEGBlock = 1, JPEG2000Block = 8, H264Block = 10, H265Block = 13, MxPEGBlock = 15,
                                   FirstSingle = 0x0010, LastSingle = 0xFDFF, VideoStream = 0x0010,
                                   AudioStream = 0x0020, MetaDataStream = 0x0030, Multi = 0xFEF0, PlainJPEG = 0xFFD8;

    static constexpr bool IsBlockWithHeader(std::uint32_t type) {
        return (type >= JPEGBlock && type <= H265Block) || type == MxPEGBlock;
    }
    static constexpr bool IsBlock(std::uint32_t type) { return IsBlockWithHeader(type) || type == PlainJPEG; }
    static constexpr bool IsSingle(std::uint32_t type) { return type >= FirstSingle && type <= LastSingle; }
    static constexpr bool IsJPEG(std::uint32_t type) { return type == JPEGBlock || type == PlainJPEG; }
    static constexpr bool IsMPEG4(std::uint32_t type) { return type >= 4 && type <= 6; }
};

struct SmVideoCodec {
    static constexpr std::uint32_t None = 0, JPEG = 1, MPEG1 = 2, MPEG2 = 3, MPEG4 = 4, MPEG4ShortHeader = 5,
                                   MPEG4ASP = 6, H263 = 7, JPEG2000 = 8, H263PlusPlus = 9, H264 = 10, MPEG4SP = 11,
                                   VC1 = 12, H261 = 13, H265 = 14, MxPEG = 128;
    static constexpr bool IsValid(std::uint32_t codec) { return (codec >= JPEG && codec <= H265) || codec == MxPEG; }
};

struct SmAudioCodec {
    static constexpr std::uint32_t None = 0, PCM = 1, PCMLaw = 2, G711 = 3, G721 = 4, G722 = 5, G722_1 = 6, G723 = 7,
                                   G723_1 = 8, G726 = 9, G727 = 10, G728 = 11, G729 = 12, MPEG1 = 16, MPEG2AAC = 17,
                                   MPEG4AAC = 18, AC3 = 19, DTS = 20;
    static constexpr bool IsValid(std::uint32_t codec) {
        return (codec >= PCM && codec <= G729) || (codec >= MPEG1 && codec <= DTS);
    }
};

// What event data carries; the kinds 1 to 3 are valid but have no name yet.
struct SmMetaDataKind {
    static constexpr std::uint32_t First = 1, Event = 4;
};

struct SmPacketLength {
    static constexpr std::uint64_t TypeAndLength = 6, BlockHeader = 36, VideoHeader = 32, AudioHeader = 42,
                                   MetaDataHeader = 32, MultiHeader = 16, Largest = 0xFFFFFFFF;
};

// Where the fields stand. Block: packets with an image header; Stream: video, audio and metadata packets.
struct SmPacketOffset {
    static constexpr std::uint64_t Type = 0, Length = 2, MultiCount = 6,
        BlockExtensionLength = 2, BlockFlags = 4, BlockPictureFlags = 6, BlockPayloadLength = 8,
        BlockBegin = 12, BlockEnd = 20, BlockHeaderWords = 28, BlockNumberOfImages = 34,
        StreamCodec = 6, StreamSequenceNumber = 8, StreamTime = 12,
        VideoFlags = 10, VideoEnd = 20,
        AudioSamples = 20, AudioChannels = 24, AudioBits = 25, AudioRate = 26, AudioCodecParameter = 30;
};

// The header words of a block.
struct SmHeaderWord {
    static constexpr std::uint64_t Width = 0, Height = 1, Word2 = 2, NumberOfImages = 3, Count = 4;
};

// Bits 4 to 10 mean the same in the flags of blocks and of video stream packets.
struct SmPacketFlags {
    static constexpr std::uint16_t VideoKeyFrame = 1 << 0, BlockEndIsLastImage = 1 << 1,
        Interlaced = 1 << 4, TopFieldFirst = 1 << 5, FieldMode = 3 << 6, Interlacing = Interlaced | TopFieldFirst | FieldMode,
        VerticalFlip = 1 << 8, HorizontalMirror = 1 << 9, QuarterTurn = 1 << 10,
        Orientation = VerticalFlip | HorizontalMirror | QuarterTurn;
    static constexpr int FieldModeShift = 6;
};

// How the fields of an interlaced picture are stored. 0 means the same as Interleaved.
struct SmFieldMode {
    static constexpr std::uint32_t Unknown = 0, OneAboveTheOther = 1, Interleaved = 2, SingleField = 3;
};

// Every video codec has a block type; MPEG4SP shares that of MPEG4 and reads back as MPEG4.
[[nodiscard]] bool ConvertCodecToBlockType(std::uint32_t codec, std::uint32_t& blockType);
[[nodiscard]] bool ConvertBlockTypeToCodec(std::uint32_t blockType, std::uint32_t& codec);
// Codecs whose every picture is a key frame.
constexpr bool IsIntraOnlyCodec(std::uint32_t codec) {
    return codec == SmVideoCodec::JPEG || codec == SmVideoCodec::JPEG2000;
}
// The field mode of two consecutive units taken together; false when they differ in more than the name.
[[nodiscard]] bool MergeFieldMode(std::uint32_t first, std::uint32_t second, std::uint32_t& merged);

// Orientation codes go from 0 to 15: quarter turns, then flips. Headers keep a shorter form with at most one turn, so
// that several codes share one form; converting back gives the smallest of them.
[[nodiscard]] bool ConvertOrientationCode(std::uint32_t code, bool& verticalFlip, bool& horizontalMirror,
                                          bool& quarterTurn);
[[nodiscard]] std::uint32_t ConvertOrientationFlags(bool verticalFlip, bool horizontalMirror, bool quarterTurn);

}  // namespace NmMediaProcessing
