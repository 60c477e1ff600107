// The IDs of the Matroska elements that the library writes (RFC 9559, section 5.1, and RFC 8794, section 11).
// doc/matroska-files.md shows where each one is used.
#pragma once

#include <cstdint>

namespace NmToolkit {

// An ID includes its length marker, so it is written as a big-endian number without leading zero bytes.
enum class SmElementId : std::uint32_t {
    EBML = 0x1A45DFA3,
    EBMLVersion = 0x4286,
    EBMLReadVersion = 0x42F7,
    EBMLMaxIDLength = 0x42F2,
    EBMLMaxSizeLength = 0x42F3,
    DocType = 0x4282,
    DocTypeVersion = 0x4287,
    DocTypeReadVersion = 0x4285,
    Void = 0xEC,

    Segment = 0x18538067,
    SeekHead = 0x114D9B74,
    Seek = 0x4DBB,
    SeekID = 0x53AB,
    SeekPosition = 0x53AC,

    Info = 0x1549A966,
    TimecodeScale = 0x2AD7B1,
    Duration = 0x4489,
    MuxingApp = 0x4D80,
    WritingApp = 0x5741,

    Tracks = 0x1654AE6B,
    TrackEntry = 0xAE,
    TrackNumber = 0xD7,
    TrackUID = 0x73C5,
    TrackType = 0x83,
    FlagEnabled = 0xB9,
    FlagDefault = 0x88,
    FlagForced = 0x55AA,
    FlagLacing = 0x9C,
    MinCache = 0x6DE7,
    TrackTimecodeScale = 0x23314F,
    MaxBlockAdditionID = 0x55EE,
    CodecID = 0x86,
    CodecPrivate = 0x63A2,
    CodecDecodeAll = 0xAA,
    TrackOverlay = 0x6FAB,
    Video = 0xE0,
    FlagInterlaced = 0x9A,
    PixelWidth = 0xB0,
    PixelHeight = 0xBA,
    DisplayWidth = 0x54B0,
    DisplayHeight = 0x54BA,
    DisplayUnit = 0x54B2,
    Audio = 0xE1,
    SamplingFrequency = 0xB5,
    Channels = 0x9F,
    BitDepth = 0x6264,

    Cluster = 0x1F43B675,
    Timecode = 0xE7,
    SimpleBlock = 0xA3,

    Cues = 0x1C53BB6B,
    CuePoint = 0xBB,
    CueTime = 0xB3,
    CueTrackPositions = 0xB7,
    CueTrack = 0xF7,
    CueClusterPosition = 0xF1,
};

enum class SmTrackType : std::uint8_t { Video = 1, Audio = 2 };

}  // namespace NmToolkit
