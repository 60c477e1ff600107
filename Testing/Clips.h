// Real video and audio for tests: the ffmpeg program encodes a clip, which is then cut into stream packets.
//
//     const auto clip = NmTesting::MakeVideoClip({.codec = SmVideoCodec::H265, .pictures = 50});
//     const auto reference = NmTesting::DecodeWithFfmpeg(clip);
//
// Link toolkit::TestClips. Each call starts a process, so make a clip once and share it between tests.
// Thread-safe. Failures: std::runtime_error with what ffmpeg printed.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "MediaProcessing/GenericByteData/PacketFormat.h"

namespace NmTesting {

// The default time of a clip's first packet: 2023-11-14 22:13:20 UTC, in milliseconds.
inline constexpr std::int64_t ClipBeginTime = 1'700'000'000'000;

struct SmClipPacket {
    std::vector<std::uint8_t> bytes;  // The whole stream packet, as in doc/packets.md.
    std::size_t headerLength = 0;
    std::int64_t time = 0;
    bool keyFrame = true;  // Always true for audio and metadata.

    std::span<const std::uint8_t> GetPayload() const { return std::span(bytes).subspan(headerLength); }
};
// Packets in the order in which a camera sends them, which is the decoding order.
using CmClip = std::vector<SmClipPacket>;

struct SmVideoClipOptions {
    // H264, H265, MPEG4, MPEG2, H263 or JPEG. Every key frame carries its parameter sets.
    std::uint32_t codec = NmMediaProcessing::SmVideoCodec::H264;
    int width = 176;
    int height = 144;
    int pictures = 25;
    int picturesPerSecond = 25;
    int groupLength = 5;  // The distance between key frames.
    int bPictures = 0;
    std::int64_t beginTime = ClipBeginTime;
    std::string source = "testsrc2";          // A source filter, such as "color=c=white". The size and rate are added.
    std::string filters = {};                 // Applied to the source, such as "drawbox=x=8:y=8:w=16:h=16:t=fill".
    std::vector<std::string> arguments = {};  // Further output options, such as {"-pix_fmt", "gray"}.
};
CmClip MakeVideoClip(const SmVideoClipOptions& options = {});

struct SmAudioClipOptions {
    // PCM (16 bits, little-endian), G711 (mu-law) or MPEG4AAC (one ADTS frame in each packet).
    std::uint32_t codec = NmMediaProcessing::SmAudioCodec::G711;
    int sampleRate = 8000;
    int channels = 1;
    int milliseconds = 1000;
    int samplesPerPacket = 320;  // AAC always has 1024.
    std::int64_t beginTime = ClipBeginTime;
    std::string source = "sine=frequency=440";  // A source filter, which further filters may follow.
};
CmClip MakeAudioClip(const SmAudioClipOptions& options = {});

// These wrap any payload, which must not be empty, in a packet. keyFrameTime is the time of the key frame that the
// picture depends on; the picture is a key frame if that equals its own time.
SmClipPacket MakeVideoPacket(std::uint32_t codec, std::span<const std::uint8_t> payload, std::int64_t time,
                             std::int64_t keyFrameTime, std::uint16_t sequenceNumber = 0);
SmClipPacket MakeMetadataPacket(const std::string& text, std::int64_t time,
                                std::uint32_t kind = NmMediaProcessing::SmMetaDataKind::First);

// Returns the clip of a camera that sends its parameter sets with its first picture only: H264, H265 or MPEG4.
CmClip KeepFirstParameterSets(CmClip clip);

// Returns the payloads one after another, which is an elementary stream that ffmpeg can read.
std::string JoinPayloads(const CmClip& clip);
// Returns the pictures of a video clip as ffmpeg decodes them, in display order. Each holds its planes one after
// another, without padding. All pictures must have the same size.
std::vector<std::vector<std::uint8_t>> DecodeWithFfmpeg(const CmClip& clip, const std::string& pixelFormat = "yuv420p");
// Runs "ffmpeg -v error" with the arguments and returns what it printed. Throws if it fails.
std::string RunFfmpeg(const std::vector<std::string>& arguments);

}  // namespace NmTesting
