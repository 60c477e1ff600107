// Pixel kernels: what the library does to the bytes of its pictures, as fast as the processor allows.
//
// A kernel works on rectangles of 8-bit samples and knows no image classes. It takes any size from 1x1 (odd ones too),
// any alignment and any step, negative ones included, and touches no byte outside its rectangles. Nothing is checked
// here: callers check once (Check tells what is wrong with a rectangle) and throw once. Where nothing else is said, all
// rectangles of a call have the same size, and a source may be the target itself but not overlap it otherwise.
//
// Threads: no state; any number at once. Failures: none.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace NmPixels {

template <class Byte>
struct SmRows {
    Byte* data = nullptr;     // first byte of the first row
    std::ptrdiff_t step = 0;  // bytes from one row to the next; 0 repeats the row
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
    One,          // one byte
    Three,        // three bytes
    Four,         // four bytes, which all take part
    ThreeOfFour,  // four bytes, of which the fourth is neither looked at nor written where nothing else is said
};
constexpr std::uint32_t BytesPerPixel(SmPixel pixel) {
    return pixel == SmPixel::One ? 1 : pixel == SmPixel::Three ? 3 : 4;
}

// Statuses as NmIPP::ThrowIPPStatus takes them; 0 means sound.
enum SmStatus : std::int32_t {
    Sound = 0,
    WrongSize = -6,  // width or height is 0 or above 2^31-1
    NullPointer = -8,
    WrongStep = -14,  // rows overlap
    WrongAxis = -21,
    WrongFilter = -22,
    WrongComposition = -50,
};
std::int32_t Check(const SmSource& rows, SmPixel pixel) noexcept;

// The bytes of a pixel in memory order; kernels read as many of them as the pixel has.
using SmColor = std::array<std::uint8_t, 4>;

// ---- Whole bytes: here the width of a rectangle counts bytes, whatever the pixels are. ----

void Copy(const SmSource& source, const SmTarget& target) noexcept;
void Fill(const SmTarget& target, std::uint8_t value) noexcept;
void And(const SmSource& first, const SmSource& second, const SmTarget& target) noexcept;
void Or(const SmSource& first, const SmSource& second, const SmTarget& target) noexcept;
void Not(const SmSource& source, const SmTarget& target) noexcept;

// ---- Channels ----

enum class SmFourth { Keep, Copy, Opaque };  // what becomes of the target's fourth byte: left alone, the source's, 255

// Copies pixels of three or four bytes to pixels of three or four, with the first and third byte exchanged if wanted.
// SmFourth::Copy needs four bytes on both sides.
void Shuffle(const SmSource& source, SmPixel from, const SmTarget& target, SmPixel to, bool exchangeRedBlue,
             SmFourth fourth) noexcept;
// Sets the fourth byte of every four-byte pixel.
void FillFourth(const SmTarget& target, std::uint8_t value) noexcept;

// ---- Masks, keys and blending ----

enum class SmComparison { Less = 0, LessOrEqual = 1, Equal = 2, GreaterOrEqual = 3, Greater = 4 };

// One mask byte a pixel: 255 where all channels stand in the relation to the constant, else 0.
void Compare(const SmSource& source, SmPixel pixel, const SmColor& constant, SmComparison comparison,
             const SmTarget& mask) noexcept;
// The second picture's pixel where the first's equals the key, else the first's.
void ColorKey(const SmSource& first, const SmColor& key, const SmSource& second, const SmTarget& target,
              SmPixel pixel) noexcept;
// Copies the pixels whose mask byte is not 0.
void CopyWhere(const SmSource& source, const SmSource& mask, const SmTarget& target, SmPixel pixel) noexcept;

// The premultiplied kinds expect colour bytes that are multiplied by alpha already.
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
// First composed with second; four-byte pixels whose fourth byte is alpha.
void Compose(const SmSource& first, const SmSource& second, const SmTarget& target, SmComposition composition) noexcept;

// Blends samples of one byte, of which `zero` stands for no light or no colour: first + (second - zero) * (255 - alpha)
// / 255, between 0 and 255. The first are multiplied by alpha already, as their distance from `zero`.
void BlendSamples(const SmSource& first, const SmSource& alpha, const SmSource& second, const SmTarget& target,
                  std::uint8_t zero) noexcept;

struct SmTint {
    std::uint32_t weight;  // of the picture, in 1/65536, up to 65536
    SmColor colour;        // already multiplied by its own weight
};
// Where the mask byte (one a pixel) is not 0: ((v * weight) >> 16) + colour, kept to 8 bits; elsewhere a copy. The
// fourth byte of ThreeOfFour is copied.
void Tint(const SmSource& source, const SmSource& mask, const SmTarget& target, SmPixel pixel,
          const SmTint& tint) noexcept;

// ---- Geometry ----

enum class SmAxis { Horizontal = 0, Vertical = 1, Both = 2 };  // Horizontal: upside down; Vertical: left to right

void Mirror(const SmSource& source, const SmTarget& target, SmPixel pixel, SmAxis axis) noexcept;
// target (x, y) = source (y, x), all bytes of a pixel. With a negative step on one side this is a quarter turn. Never
// in place.
void Transpose(const SmSource& source, const SmTarget& target, SmPixel pixel) noexcept;

enum class SmFilter {
    Nearest = 1,
    Linear = 2,
    Area = 8,  // mean of the area that a target pixel covers; for reductions
    Lanczos = 16,
};
// For a target that is only a part of the resized picture: where it begins there. Without a size it is the whole.
struct SmPart {
    SmSize whole{0, 0};
    std::uint32_t x = 0, y = 0;
};
// Bytes of scratch memory that Resize needs for these sizes.
std::size_t ResizeScratch(SmSize from, SmSize to, SmPixel pixel, SmFilter filter, const SmPart& part = {}) noexcept;
// Scales the whole source to the target, edges repeated. Never in place.
void Resize(const SmSource& source, const SmTarget& target, SmPixel pixel, SmFilter filter, std::uint8_t* scratch,
            const SmPart& part = {}) noexcept;

// ---- Filters. The outermost pixels are copied, and so is the whole of a picture below 3x3. Never in place. ----

// Median of each sample and its four direct neighbours. A fourth byte is copied.
void Median(const SmSource& source, const SmTarget& target, SmPixel pixel) noexcept;
// Adaptive 3x3 noise filter; the noise of each channel is estimated from the picture.
void Wiener(const SmSource& source, const SmTarget& target, SmPixel pixel) noexcept;
// Two interleaved fields of one-byte samples become one picture. The top field's rows stay. In those of the bottom
// field the mean of the rows above and below replaces what moved: where the fields differ by more than the threshold
// like the teeth of a comb.
void Deinterlace(const SmSource& source, const SmTarget& target, std::uint32_t threshold) noexcept;

// ---- Colour ----

enum class SmMatrix { JFIF = 1, BT601 = 2, FullRange = 3 };  // numbers of the sub colour formats

// The sizes of the chroma planes tell the subsampling: they are luma's (4:4:4), half as wide (4:2:2) or half as wide
// and high (4:2:0), halves rounded up. Planes without data stand for gray.
template <class Byte>
struct SmPlanes {
    SmRows<Byte> y, cb, cr;

    operator SmPlanes<const std::uint8_t>() const requires(!std::is_const_v<Byte>) { return {y, cb, cr}; }
};
using SmSourcePlanes = SmPlanes<const std::uint8_t>;
using SmTargetPlanes = SmPlanes<std::uint8_t>;

// A chroma sample is made from the mean of the pixels that it covers, at odd edges from those that exist. An
// interleaved picture is converted field by field: pass every second row of each plane.
void ToPlanar(const SmSource& source, SmPixel pixel, bool blueFirst, SmMatrix matrix,
              const SmTargetPlanes& target) noexcept;
// Chroma samples are repeated; a fourth byte becomes 255.
void ToPacked(const SmSourcePlanes& source, SmMatrix matrix, const SmTarget& target, SmPixel pixel,
              bool blueFirst) noexcept;

// Chroma planes from one subsampling to another. Each side of the target is as long as the source's or half of it
// (rounded up) to reduce, or the source's is half of the target's to expand.
void ReduceChroma(const SmSource& source, const SmTarget& target) noexcept;  // rounded mean of the samples that exist
void ExpandChroma(const SmSource& source, const SmTarget& target) noexcept;  // samples repeated
// Takes interleaved pairs apart; the width of the source counts pairs. Where the source is one column or row smaller
// than the targets, its last one is repeated; an empty source gives 128.
void SplitPairs(const SmSource& pairs, const SmTarget& first, const SmTarget& second) noexcept;

enum class SmSamples { Luma, Chroma };

// Video range (16..235, chroma 16..240) to full range and back.
void ExpandRange(const SmSource& source, const SmTarget& target, SmSamples samples) noexcept;
void CompressRange(const SmSource& source, const SmTarget& target, SmSamples samples) noexcept;

}  // namespace NmPixels
