// The pixel kernels: the vectorized low-level operations on picture data.
//
// A kernel works on rectangles of 8-bit samples and does not know the image classes. It accepts any size from 1x1, any
// alignment and any step, including negative ones, and never touches a byte outside its rectangles. Kernels do not
// validate their arguments; callers do that once with Check. Unless stated otherwise, all rectangles of a call have the
// same size, and a source may be identical to the target but must not otherwise overlap it.
//
// Thread-safe. Nothing throws.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace NmPixels {

template <class Byte>
struct SmRows {
    Byte* data = nullptr;     // The first byte of the first row.
    std::ptrdiff_t step = 0;  // Bytes from one row to the next; 0 repeats the row.
    std::uint32_t width = 0, height = 0;

    Byte* Row(std::uint32_t y) const { return data + static_cast<std::ptrdiff_t>(y) * step; }
    operator SmRows<const std::uint8_t>() const requires(!std::is_const_v<Byte>) { return {data, step, width, height}; }
};
using SmSource = SmRows<const std::uint8_t>;
using SmTarget = SmRows<std::uint8_t>;

struct SmSize {
    std::uint32_t width, height;
};

enum class SmPixel {
    One,          // One byte.
    Three,        // Three bytes.
    Four,         // Four bytes, all of which are processed.
    ThreeOfFour,  // Four bytes; the fourth is neither read nor written unless stated otherwise.
};
constexpr std::uint32_t BytesPerPixel(SmPixel pixel) {
    return pixel == SmPixel::One ? 1 : pixel == SmPixel::Three ? 3 : 4;
}

// Status codes for NmIPP::ThrowIPPStatus. 0 means valid.
enum SmStatus : std::int32_t {
    Sound = 0,
    WrongSize = -6,  // The width or height is 0 or above 2^31-1.
    NullPointer = -8,
    WrongStep = -14,  // The rows overlap.
    WrongAxis = -21,
    WrongFilter = -22,
    WrongComposition = -50,
};
std::int32_t Check(const SmSource& rows, SmPixel pixel) noexcept;

// The bytes of a pixel in memory order. A kernel reads only as many as its pixels have.
using SmColor = std::array<std::uint8_t, 4>;

// --- Byte operations. Here the width of a rectangle is in bytes rather than pixels. ---

void Copy(const SmSource& source, const SmTarget& target) noexcept;
void Fill(const SmTarget& target, std::uint8_t value) noexcept;
void And(const SmSource& first, const SmSource& second, const SmTarget& target) noexcept;
void Or(const SmSource& first, const SmSource& second, const SmTarget& target) noexcept;
void Not(const SmSource& source, const SmTarget& target) noexcept;

// --- Channels ---

enum class SmFourth { Keep, Copy, Opaque };  // The target's fourth byte: unchanged, copied, or 255.

// Copies between pixels of three or four bytes, optionally swapping the first and third byte. SmFourth::Copy requires
// four bytes on both sides.
void Shuffle(const SmSource& source, SmPixel from, const SmTarget& target, SmPixel to, bool exchangeRedBlue,
             SmFourth fourth) noexcept;
// Sets the fourth byte of every four-byte pixel.
void FillFourth(const SmTarget& target, std::uint8_t value) noexcept;

// --- Masks, keys and blending ---

enum class SmComparison { Less = 0, LessOrEqual = 1, Equal = 2, GreaterOrEqual = 3, Greater = 4 };

// Writes one mask byte for each pixel: 255 if the relation to the constant holds for all channels, and 0 otherwise.
void Compare(const SmSource& source, SmPixel pixel, const SmColor& constant, SmComparison comparison,
             const SmTarget& mask) noexcept;
// Takes the second picture's pixel where the first picture's equals the key, and the first picture's elsewhere.
void ColorKey(const SmSource& first, const SmColor& key, const SmSource& second, const SmTarget& target,
              SmPixel pixel) noexcept;
// Copies the pixels whose mask byte is not 0.
void CopyWhere(const SmSource& source, const SmSource& mask, const SmTarget& target, SmPixel pixel) noexcept;

// The premultiplied modes expect colour bytes that are already multiplied by alpha.
enum class SmComposition {
    Over = 0,
    In = 1,
    Out = 2,
    Atop = 3,
    Xor = 4,
    Plus = 5,
    PremultipliedOver = 6,
    PremultipliedIn = 7,
    PremultipliedOut = 8,
    PremultipliedAtop = 9,
    PremultipliedXor = 10,
    PremultipliedPlus = 11,
};
// Composites first with second. The pixels have four bytes, and the fourth is alpha.
void Compose(const SmSource& first, const SmSource& second, const SmTarget& target, SmComposition composition) noexcept;

// Blends one-byte samples as first + (second - zero) * (255 - alpha) / 255, clamped to 0..255. `zero` is the value for
// no light or no colour. The samples of first must be premultiplied by alpha, relative to `zero`.
void BlendSamples(const SmSource& first, const SmSource& alpha, const SmSource& second, const SmTarget& target,
                  std::uint8_t zero) noexcept;

struct SmTint {
    std::uint32_t weight;  // The picture's weight in units of 1/65536, at most 65536.
    SmColor colour;        // Already multiplied by its own weight.
};
// Where a pixel's mask byte is not 0, writes ((v * weight) >> 16) + colour, limited to 8 bits. Other pixels are copied,
// and so is the fourth byte of ThreeOfFour.
void Tint(const SmSource& source, const SmSource& mask, const SmTarget& target, SmPixel pixel,
          const SmTint& tint) noexcept;

// --- Geometry ---

enum class SmAxis { Horizontal = 0, Vertical = 1, Both = 2 };  // Horizontal flips top and bottom.

void Mirror(const SmSource& source, const SmTarget& target, SmPixel pixel, SmAxis axis) noexcept;
// Sets target(x, y) = source(y, x) for whole pixels. With a negative step on one side, this is a quarter turn. It does
// not work in place.
void Transpose(const SmSource& source, const SmTarget& target, SmPixel pixel) noexcept;

enum class SmFilter {
    Nearest = 1,
    Linear = 2,
    Area = 8,  // The mean of the area that a target pixel covers. Use it for downscaling.
    Lanczos = 16,
};
// Locates a target that is only a part of the resized picture. Without a size, the target is the whole picture.
struct SmPart {
    SmSize whole{0, 0};
    std::uint32_t x = 0, y = 0;
};
// Returns the bytes of scratch memory that Resize needs for these sizes.
std::size_t ResizeScratch(SmSize from, SmSize to, SmPixel pixel, SmFilter filter, const SmPart& part = {}) noexcept;
// Scales the whole source to the target, replicating the edges. It does not work in place.
void Resize(const SmSource& source, const SmTarget& target, SmPixel pixel, SmFilter filter, std::uint8_t* scratch,
            const SmPart& part = {}) noexcept;

// --- Filters. They copy the border pixels, and any picture smaller than 3x3. They do not work in place. ---

// Takes the median of each sample and its four direct neighbours. A fourth byte is copied.
void Median(const SmSource& source, const SmTarget& target, SmPixel pixel) noexcept;
// An adaptive 3x3 noise filter. The noise of each channel is estimated from the picture.
void Wiener(const SmSource& source, const SmTarget& target, SmPixel pixel) noexcept;
// Merges two interleaved fields of one-byte samples. The top field is kept. Where the fields form a comb pattern that
// exceeds the threshold, a bottom field sample is replaced by the mean of the samples above and below it.
void Deinterlace(const SmSource& source, const SmTarget& target, std::uint32_t threshold) noexcept;

// --- Colour ---

enum class SmMatrix { JFIF = 1, BT601 = 2, FullRange = 3 };  // The values are those of the sub colour formats.

// The size of the chroma planes determines the subsampling: the same as luma (4:4:4), half the width (4:2:2), or half
// the width and height (4:2:0), rounded up. Chroma planes without data mean gray.
template <class Byte>
struct SmPlanes {
    SmRows<Byte> y, cb, cr;

    operator SmPlanes<const std::uint8_t>() const requires(!std::is_const_v<Byte>) { return {y, cb, cr}; }
};
using SmSourcePlanes = SmPlanes<const std::uint8_t>;
using SmTargetPlanes = SmPlanes<std::uint8_t>;

// Each chroma sample is computed from the mean of the pixels that it covers, which are fewer at odd edges. Convert an
// interlaced picture field by field, by passing every second row of each plane.
void ToPlanar(const SmSource& source, SmPixel pixel, bool blueFirst, SmMatrix matrix,
              const SmTargetPlanes& target) noexcept;
// Chroma samples are replicated. A fourth byte is set to 255.
void ToPacked(const SmSourcePlanes& source, SmMatrix matrix, const SmTarget& target, SmPixel pixel,
              bool blueFirst) noexcept;
// Turns the planes of BT.709 video into those of BT.601 with the same colours, range and subsampling. There must be
// chroma planes.
void ToBT601(const SmSourcePlanes& source, bool fullRange, const SmTargetPlanes& target) noexcept;

// These change the subsampling of a chroma plane. Each side either keeps its length, or the smaller plane has half the
// length of the larger one, rounded up.
void ReduceChroma(const SmSource& source, const SmTarget& target) noexcept;  // Uses the rounded mean.
void ExpandChroma(const SmSource& source, const SmTarget& target) noexcept;  // Replicates the samples.
// Splits interleaved pairs into two planes. The source's width is in pairs. If the source is one column or row smaller
// than the targets, its last one is repeated. An empty source gives 128.
void SplitPairs(const SmSource& pairs, const SmTarget& first, const SmTarget& second) noexcept;
// Interleaves two planes into pairs. The width of the target counts pairs.
void JoinPairs(const SmSource& first, const SmSource& second, const SmTarget& pairs) noexcept;

enum class SmSamples { Luma, Chroma };

// These convert from video range (luma 16..235, chroma 16..240) to full range and back.
void ExpandRange(const SmSource& source, const SmTarget& target, SmSamples samples) noexcept;
void CompressRange(const SmSource& source, const SmTarget& target, SmSamples samples) noexcept;

}  // namespace NmPixels
