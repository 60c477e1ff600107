// Reads the picture headers of H.263, MPEG-2, MPEG-4 Part 2, JPEG and MxPEG for the analyzers and splitters of this
// module.
//
// Thread-safe. A header that is invalid or cut short gives no result; nothing throws.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "MediaProcessing/VideoCodecCommon/VideoAnalyzer.h"

namespace NmMediaProcessing {

// The byte after 00 00 01 (ISO/IEC 14496-2 table 6-3).
struct SmMPEG4StartCode {
    enum : std::uint8_t {
        FirstLayer = 0x20,
        LastLayer = 0x2F,
        Sequence = 0xB0,
        UserData = 0xB2,
        GroupOfPictures = 0xB3,
        VisualObject = 0xB5,
        Picture = 0xB6
    };
};

// The same for MPEG-2 (ISO/IEC 13818-2 table 6-1).
struct SmMPEG2StartCode {
    enum : std::uint8_t { Picture = 0x00, Sequence = 0xB3, Extension = 0xB5 };
};

struct SmPictureHeader {
    bool isIntra = false;
    SmVideoAnalysisResult size;  // Zero if the header does not give one.
};

// For these three, `bytes` begins with the header's start code.
std::optional<SmPictureHeader> ReadH263PictureHeader(std::span<const std::uint8_t> bytes);
std::optional<SmPictureHeader> ReadMPEG4ShortHeader(std::span<const std::uint8_t> bytes);
std::optional<SmPictureHeader> ReadMPEG4PictureHeader(std::span<const std::uint8_t> bytes);

// `bytes` begins after the start code of an MPEG-2 sequence header.
std::optional<SmVideoAnalysisResult> ReadMPEG2Size(std::span<const std::uint8_t> bytes);

// Does not read beyond the frame header.
std::optional<SmVideoAnalysisResult> ReadJPEGSize(std::span<const std::uint8_t> bytes);

struct SmMxPEGFrame {
    SmPictureHeader header;  // A frame is intra if it has a frame header and carries all tiles.
    std::uint64_t length = 0;
};
// Finds the first complete frame. Its length includes any segments before it, such as audio.
std::optional<SmMxPEGFrame> FindMxPEGFrame(std::span<const std::uint8_t> bytes);

}  // namespace NmMediaProcessing
