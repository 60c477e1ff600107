// Walks over the marker segments of JPEG and MxPEG data (ITU-T T.81, annex B), skipping entropy-coded bytes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "Primitives/BitStream/ByteReader.h"

namespace NmBitStream {

enum class SmJpegMarker : std::uint8_t {
    BaselineFrame = 0xC0,
    HuffmanTables = 0xC4,
    FirstRestart = 0xD0,
    LastRestart = 0xD7,
    StartOfImage = 0xD8,
    EndOfImage = 0xD9,
    StartOfScan = 0xDA,
    QuantizationTables = 0xDB,
    Jfif = 0xE0,
    LastApplication = 0xEF,
    Comment = 0xFE,
    Prefix = 0xFF
};

class CmJpegSegments {
public:
    explicit CmJpegSegments(std::span<const std::uint8_t> bytes) : mReader(bytes) {}

    // Moves to the next segment. Returns false at the end of the bytes and for a segment that is cut short.
    bool Next() {
        mIsCutShort = false;
        if (!FindMarker()) return false;
        mContent = {};
        if (mMarker == SmJpegMarker::StartOfImage || mMarker == SmJpegMarker::EndOfImage) return true;
        std::uint16_t length;
        mIsCutShort =
            !mReader.Read(length) || length < sizeof length || !mReader.ReadBytes(length - sizeof length, mContent);
        return !mIsCutShort;
    }

    // Whether Next failed on a segment. GetMarker and GetStart then describe that segment.
    bool IsCutShort() const { return mIsCutShort; }
    SmJpegMarker GetMarker() const { return mMarker; }
    std::span<const std::uint8_t> GetContent() const { return mContent; }
    std::size_t GetStart() const { return mStart; }
    std::size_t GetEnd() const { return mReader.GetPosition(); }

private:
    bool FindMarker() {
        for (;;) {
            const auto rest = mReader.GetRest();
            const auto prefix = std::ranges::find(rest, static_cast<std::uint8_t>(SmJpegMarker::Prefix));
            if (rest.end() - prefix < 2) return false;
            mStart = mReader.GetPosition() + static_cast<std::size_t>(prefix - rest.begin());
            mMarker = static_cast<SmJpegMarker>(prefix[1]);
            const bool restart = mMarker >= SmJpegMarker::FirstRestart && mMarker <= SmJpegMarker::LastRestart;
            const bool found = mMarker >= SmJpegMarker::BaselineFrame && mMarker != SmJpegMarker::Prefix && !restart;
            if (!mReader.Seek(mStart + (found ? 2 : 1))) return false;
            if (found) return true;
        }
    }

    CmBigEndianReader mReader;
    SmJpegMarker mMarker{};
    std::span<const std::uint8_t> mContent;
    std::size_t mStart = 0;
    bool mIsCutShort = false;
};

}  // namespace NmBitStream
