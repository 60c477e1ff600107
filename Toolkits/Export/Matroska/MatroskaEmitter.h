// Encodes Matroska elements into a file stream. The caller decides which elements to write, and in which order.
//
// Bytes are collected in a buffer, and large frames are written from the caller's memory. Each Begin method opens an
// element that EndElement must close, innermost first. Without a stream the emitter only counts bytes.
//
// Not thread-safe. A failed write or seek does not throw: HasFailed then returns true, GetFailure returns the cause,
// and nothing more is written.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "Primitives/File/FileStreams.h"
#include "Toolkits/Export/Matroska/ElementIds.h"

namespace NmToolkit {

using CmByteSpan = std::span<const std::uint8_t>;

// The content of a block, as pieces of the source's memory.
struct SmFrameBytes {
    std::uint64_t GetSize() const;

    std::vector<CmByteSpan> pieces;
    bool lengthPrefixed = false;  // Each piece is preceded by its length, as 4 bytes big-endian.
};

struct SmBlock {
    std::int64_t time = 0;  // Milliseconds from the start of the file.
    bool keyFrame = true;
    SmFrameBytes bytes;
};

class CmMatroskaEmitter {
public:
    // The stream is borrowed and may be null. It must be empty and seekable.
    explicit CmMatroskaEmitter(NmFile::ImOutputFileStream* output) : mOutput(output) {}

    std::uint64_t GetPosition() const { return mPosition; }
    void SetPosition(std::uint64_t position);
    // Passes the buffer to the stream. The destructor does not.
    void Flush();
    bool HasFailed() const { return !mFailure.empty(); }
    const std::string& GetFailure() const { return mFailure; }

    void EndElement();
    void WriteEBMLHeader();
    // Writes an element that players skip, of that total length, which must be at least 2.
    void WriteVoid(std::uint64_t length);

    void BeginSegment() { Begin(Id::Segment); }
    void BeginSeekHead() { Begin(Id::SeekHead); }
    void BeginSeek() { Begin(Id::Seek); }
    void WriteSeekID(SmElementId id) { WriteUnsigned(Id::SeekID, static_cast<std::uint32_t>(id)); }
    // Always has the same length, so that it can be overwritten.
    void WriteSeekPosition(std::uint64_t position) { WriteNumber(Id::SeekPosition, position, sizeof position); }

    void BeginInfo() { Begin(Id::Info); }
    void WriteTimecodeScale(std::uint64_t nanoseconds) { WriteUnsigned(Id::TimecodeScale, nanoseconds); }
    void WriteDuration(double duration) { WriteFloat(Id::Duration, duration); }
    void WriteMuxingApp(std::string_view name) { WriteString(Id::MuxingApp, name); }
    void WriteWritingApp(std::string_view name) { WriteString(Id::WritingApp, name); }

    void BeginTracks() { Begin(Id::Tracks); }
    void BeginTrackEntry() { Begin(Id::TrackEntry); }
    void WriteTrackNumber(std::uint64_t number) { WriteUnsigned(Id::TrackNumber, number); }
    void WriteTrackUID(std::string_view text) { WriteString(Id::TrackUID, text); }
    void WriteTrackType(SmTrackType type) { WriteUnsigned(Id::TrackType, static_cast<std::uint8_t>(type)); }
    void WriteFlagEnabled(std::uint8_t flag) { WriteUnsigned(Id::FlagEnabled, flag); }
    void WriteFlagDefault(std::uint8_t flag) { WriteUnsigned(Id::FlagDefault, flag); }
    void WriteFlagForced(std::uint8_t flag) { WriteUnsigned(Id::FlagForced, flag); }
    void WriteFlagLacing(std::uint8_t flag) { WriteUnsigned(Id::FlagLacing, flag); }
    void WriteMinCache(std::uint64_t frames) { WriteUnsigned(Id::MinCache, frames); }
    void WriteTrackTimecodeScale(double scale) { WriteFloat(Id::TrackTimecodeScale, scale); }
    void WriteMaxBlockAdditionID(std::uint64_t id) { WriteUnsigned(Id::MaxBlockAdditionID, id); }
    void WriteCodecID(std::string_view id) { WriteString(Id::CodecID, id); }
    void WriteCodecPrivate(CmByteSpan bytes) { WriteBinary(Id::CodecPrivate, bytes); }
    void WriteCodecDecodeAll(std::uint8_t flag) { WriteUnsigned(Id::CodecDecodeAll, flag); }
    void WriteTrackOverlay(std::uint64_t track) { WriteUnsigned(Id::TrackOverlay, track); }

    void BeginVideo() { Begin(Id::Video); }
    void WriteFlagInterlaced(std::uint8_t flag) { WriteUnsigned(Id::FlagInterlaced, flag); }
    void WritePixelWidth(std::uint64_t width) { WriteUnsigned(Id::PixelWidth, width); }
    void WritePixelHeight(std::uint64_t height) { WriteUnsigned(Id::PixelHeight, height); }
    void WriteDisplayWidth(std::uint64_t width) { WriteUnsigned(Id::DisplayWidth, width); }
    void WriteDisplayHeight(std::uint64_t height) { WriteUnsigned(Id::DisplayHeight, height); }
    void WriteDisplayUnit(std::uint64_t unit) { WriteUnsigned(Id::DisplayUnit, unit); }

    void BeginAudio() { Begin(Id::Audio); }
    void WriteSamplingFrequency(double rate) { WriteFloat(Id::SamplingFrequency, rate); }
    void WriteChannels(std::uint64_t channels) { WriteUnsigned(Id::Channels, channels); }
    void WriteBitDepth(std::uint64_t bits) { WriteUnsigned(Id::BitDepth, bits); }

    // Writes a whole cluster. Its size is computed beforehand, so this never seeks. The time of each block must differ
    // from the timecode by a number that fits into 16 bits.
    void WriteCluster(std::uint64_t timecode, std::uint64_t track, std::span<const SmBlock> blocks);

    void BeginCues() { Begin(Id::Cues); }
    void BeginCuePoint() { Begin(Id::CuePoint); }
    void WriteCueTime(std::uint64_t time) { WriteUnsigned(Id::CueTime, time); }
    void BeginCueTrackPositions() { Begin(Id::CueTrackPositions); }
    void WriteCueTrack(std::uint64_t track) { WriteUnsigned(Id::CueTrack, track); }
    void WriteCueClusterPosition(std::uint64_t position) { WriteUnsigned(Id::CueClusterPosition, position); }

private:
    using Id = SmElementId;

    void Begin(Id id);
    void WriteSimpleBlock(std::uint64_t track, std::int64_t relativeTime, const SmBlock& block);
    void WriteUnsigned(Id id, std::uint64_t value);
    void WriteNumber(Id id, std::uint64_t value, std::size_t length);
    void WriteFloat(Id id, double value);
    void WriteString(Id id, std::string_view text);
    void WriteBinary(Id id, CmByteSpan bytes);

    void PutId(Id id);
    void PutSize(std::uint64_t size);
    void PutLongSize(std::uint64_t size);
    void PutNumber(std::uint64_t value, std::size_t length);
    void Put(CmByteSpan bytes);
    void WriteToStream(CmByteSpan bytes);

    NmFile::ImOutputFileStream* const mOutput;
    std::uint64_t mPosition = 0;
    std::vector<std::uint64_t> mOpenElements;  // The positions of their size fields.
    std::vector<std::uint8_t> mBuffer;         // The bytes just before mPosition.
    std::string mFailure;
};

}  // namespace NmToolkit
