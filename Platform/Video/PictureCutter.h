// Finds the first coded picture in a run of bytes and reads what must be known before it is decoded: where it ends,
// whether decoding can begin with it, and how large it is.
//
// Not thread-safe. Any bytes are accepted; nothing throws.
#pragma once

#include <array>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace NmPlatform {

enum class SmCodec { H263, H264, H265, MPEG4, MxPEG };

// The largest pictures that any decoder of this layer accepts.
inline constexpr std::uint64_t MostPicturePixels = 1 << 27;
constexpr bool IsSupportedPictureSize(std::uint64_t width, std::uint64_t height) {
    constexpr std::uint64_t longestSide = 32767;
    return width > 0 && height > 0 && width <= longestSide && height <= longestSide &&
           width * height <= MostPicturePixels;
}

// The reference pictures that a stream may ask its decoder to keep, in macroblocks of 16 x 16 pixels. H.264 ends at
// 696,320 (level 6.2), and H.265 at 765,952.
inline constexpr std::uint64_t MostReferenceMacroblocks = 765952;

// The values of chroma_format_idc in H.264 and H.265.
enum class SmChroma { Gray = 0, Planar420 = 1, Planar422 = 2, Planar444 = 3 };

struct SmStreamFormat {
    std::uint64_t width = 0, height = 0;  // Before cropping.
    SmChroma chroma = SmChroma::Planar420;
    std::uint32_t bitsPerSample = 8;  // 0 if luma and chroma differ.
    bool fullRange = false;           // Black is 0 and white 255, not 16 and 235. Read only for H.264 and H.265.
    bool usesBT709 = false;           // The sequence header says so. All other video counts as BT.601.

    std::uint32_t references = 0;  // H.264 and H.265: how many reference pictures the decoder must keep.

    bool IsSupported() const {
        constexpr std::uint64_t macroblock = 16;
        return (bitsPerSample == 8 || bitsPerSample == 10) && IsSupportedPictureSize(width, height) &&
               references * ((width + macroblock - 1) / macroblock) * ((height + macroblock - 1) / macroblock) <=
                   MostReferenceMacroblocks;
    }
    bool operator==(const SmStreamFormat&) const = default;
};

struct SmCodedPicture {
    std::size_t size = 0;        // From the front of the bytes, headers included. 0 only if there are no bytes.
    std::size_t headerSize = 0;  // The part of size that precedes the picture's data.
    // H.264, H.265 and MPEG-4: where the data of the picture ends, or of the first of its two fields. Filler data can
    // follow.
    std::size_t dataEnd = 0;
    bool hasPicture = false;
    bool hasParameters = false;  // The headers hold something that later pictures need.
    bool key = false;
    bool leading = false;     // The picture may refer to pictures before the last key picture.
    bool isReference = true;  // Only for H.265.
    bool damaged = false;     // A header is cut short or invalid, or there are more units than any camera makes.
    bool usesCabac = false;   // Arithmetic coding, which H.265 always uses.
    // H.264 and H.265: the picture's data holds three zeros in a row, which no encoder writes. They stand for data that
    // a camera, a network or a disk has lost.
    bool hasZeros = false;
    // H.264 and H.265: of the sequence set that the picture refers to, which may have come earlier. If that is unknown,
    // and for bytes without a picture: of the last sequence header. Of several headers with the same number, one with
    // an unsupported format takes precedence.
    std::optional<SmStreamFormat> format;

    bool shortHeader = false;  // MPEG-4: the picture has the H.263 form.
    // MxPEG: one bit for each tile, row by row, high bit first. Empty if the frame holds all tiles.
    std::span<const std::uint8_t> tileMask;
};

// Returns whether there is no start code, and so neither a picture nor a header. A key unit that is noise counts as
// damaged: otherwise the last picture before a stream that is encrypted, for example, would seem to be current for as
// long as that stream lasts. Not for MxPEG.
bool IsNoise(std::span<const std::uint8_t> bytes);

class CmPictureCutter {
public:
    explicit CmPictureCutter(SmCodec codec) : mCodec(codec) {}

    // Both fields of an H.264 frame count as one picture. The end of the bytes ends the last picture.
    SmCodedPicture Cut(std::span<const std::uint8_t> bytes);

private:
    struct SmSequenceSet {
        std::optional<SmStreamFormat> format;
        // What is needed to read the picture parameter sets and the start of the slice headers of H.264.
        bool mayHaveFields = false;
        bool separateColourPlanes = false;
        std::uint32_t frameNumberBits = 0;
        int largeScalingLists = 0;  // How many 8 x 8 lists there can be; 0 if picture sets have no lists.
    };
    struct SmField {
        std::uint32_t frameNumber;
        bool bottom;
    };

    SmCodedPicture CutH264(std::span<const std::uint8_t> bytes);
    SmCodedPicture CutH265(std::span<const std::uint8_t> bytes);
    std::optional<SmStreamFormat> ReadH264SequenceSet(std::span<const std::uint8_t> payload);
    // Returns false if the set is damaged.
    bool ReadH264PictureSet(std::span<const std::uint8_t> payload);
    void StoreFormat(std::uint32_t sequenceSet, const SmStreamFormat& format);
    void ReadH265PictureSet(std::span<const std::uint8_t> payload);
    // The number is that of the picture set to which the picture's first slice refers.
    void NoteFormatOfPicture(SmCodedPicture& picture, std::uint32_t pictureSet) const;
    // Returns nothing for a slice of a frame.
    std::optional<SmField> ReadH264Field(std::span<const std::uint8_t> payload) const;

    SmCodec mCodec;
    std::array<SmSequenceSet, 32> mSequenceSets{};
    std::array<std::uint8_t, 256> mSequenceSetOfPictureSet{};
    std::bitset<256> mCabacSets;       // H.264: the picture sets that ask for it.
    std::bitset<32> mUnsupportedSets;  // Those of the picture that is being cut.
};

}  // namespace NmPlatform
