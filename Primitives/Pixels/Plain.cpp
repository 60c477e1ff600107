/*
 * Computes the pixel kernels one pixel at a time with ordinary arithmetic; the scalar target of
 * the BT.709 conversion calls its version from here. Most kernels hand a small function to
 * ForEach, which visits the target's pixels, while At finds the bytes and ToByte rounds and clamps
 * results computed in floating point. The neighbourhood filters Median and Wiener go through
 * FilterInside instead, which copies the picture first. The kernels share no state and check no
 * arguments, so sizes and pointers must be valid on entry.
 */
#include "Primitives/Pixels/Plain.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "Primitives/Pixels/Matrices.h"

namespace NmPixels::NmPlain {

namespace {

using Byte = std::uint8_t;

// Calls work(x, y) for every pixel of the rectangle.
template <class Rows, class Work>
void ForEach(const Rows& rows, Work work) {
    for (std::uint32_t y = 0; y < rows.height; ++y)
        for (std::uint32_t x = 0; x < rows.width; ++x) work(x, y);
}

// The column is widened before the multiplication, because x * 4 can exceed 32 bits in very wide
// rows.
template <class Pointer>
Pointer* At(const SmRows<Pointer>& rows, SmPixel pixel, std::uint32_t x, std::uint32_t y) {
    return rows.Row(y) + static_cast<std::size_t>(x) * BytesPerPixel(pixel);
}

// Returns the number of bytes in a pixel that the kernels use.
std::uint32_t Channels(SmPixel pixel) { return pixel == SmPixel::ThreeOfFour ? 3 : BytesPerPixel(pixel); }

// Halves round up: 99.5 gives 100. The clamp must come before the cast, since converting a double
// outside the range of the byte type is undefined.
Byte ToByte(double value) { return static_cast<Byte>(std::clamp(std::floor(value + 0.5), 0.0, 255.0)); }

}  // namespace

// Each pixel passes through a local copy, so exchanging the bytes also works in place.
void Shuffle(const SmSource& source, SmPixel from, const SmTarget& target, SmPixel to, bool exchangeRedBlue,
             SmFourth fourth) {
    ForEach(target, [&](auto x, auto y) {
        Byte pixel[4] = {};
        std::memcpy(pixel, At(source, from, x, y), BytesPerPixel(from));
        if (exchangeRedBlue) std::swap(pixel[0], pixel[2]);
        if (fourth == SmFourth::Opaque) pixel[3] = 255;
        // Writing only three bytes is what leaves the target's fourth byte alone for Keep, and
        // what avoids running into the next pixel of a three-byte target.
        std::memcpy(At(target, to, x, y), pixel, BytesPerPixel(to) == 3 || fourth == SmFourth::Keep ? 3 : 4);
    });
}

void FillFourth(const SmTarget& target, Byte value) {
    ForEach(target, [&](auto x, auto y) { At(target, SmPixel::Four, x, y)[3] = value; });
}

void Compare(const SmSource& source, SmPixel pixel, const SmColor& constant, SmComparison comparison,
             const SmTarget& mask) {
    // This tests a single channel. Since all channels must pass, two opposite relations can both
    // fail: a pixel of 10, 200, 10 against a constant of 100s is neither Less nor GreaterOrEqual.
    const auto stands = [comparison](Byte a, Byte b) {
        switch (comparison) {
            case SmComparison::Less:
                return a < b;
            case SmComparison::LessOrEqual:
                return a <= b;
            case SmComparison::Equal:
                return a == b;
            case SmComparison::GreaterOrEqual:
                return a >= b;
            default:
                return a > b;
        }
    };
    ForEach(mask, [&](auto x, auto y) {
        const Byte* from = At(source, pixel, x, y);
        // Channels leaves out the fourth byte of ThreeOfFour, so its content cannot affect the
        // mask.
        mask.Row(y)[x] = std::equal(from, from + Channels(pixel), constant.begin(), stands) ? 255 : 0;
    });
}

void ColorKey(const SmSource& first, const SmColor& key, const SmSource& second, const SmTarget& target,
              SmPixel pixel) {
    const std::uint32_t channels = Channels(pixel);
    ForEach(target, [&](auto x, auto y) {
        const Byte* from = At(first, pixel, x, y);
        // Only the used channels are compared with the key, and only they are copied. The target
        // keeps its fourth byte with ThreeOfFour.
        if (std::equal(from, from + channels, key.begin())) from = At(second, pixel, x, y);
        // The target may be the same memory as either source, which memcpy does not allow.
        std::memmove(At(target, pixel, x, y), from, channels);
    });
}

void CopyWhere(const SmSource& source, const SmSource& mask, const SmTarget& target, SmPixel pixel) {
    ForEach(target, [&](auto x, auto y) {
        // Any mask value other than 0 copies the whole pixel; there is no partial blending. Where
        // the mask is 0, the target keeps its content.
        if (mask.Row(y)[x] != 0) std::memmove(At(target, pixel, x, y), At(source, pixel, x, y), Channels(pixel));
    });
}

void Compose(const SmSource& first, const SmSource& second, const SmTarget& target, SmComposition composition) {
    const bool premultiplied = composition >= SmComposition::PremultipliedOver;
    // The premultiplied modes follow the six others in the same order, so the remainder gives the
    // operation: PremultipliedAtop is 9, and 9 % 6 is 3, which is Atop. Changing the enumeration's
    // values breaks this.
    const auto type = static_cast<SmComposition>(static_cast<int>(composition) % 6);
    ForEach(target, [&](auto x, auto y) {
        const Byte *a = At(first, SmPixel::Four, x, y), *b = At(second, SmPixel::Four, x, y);
        const double alphaA = a[3] / 255.0, alphaB = b[3] / 255.0;
        // These are the shares for Over. The lines below replace just what differs: Atop changes
        // only shareA, In and Out also drop the second picture, and Plus takes both in full.
        double shareA = 1, shareB = 1 - alphaA;
        if (type == SmComposition::In || type == SmComposition::Atop) shareA = alphaB;
        if (type == SmComposition::Out || type == SmComposition::Xor) shareA = 1 - alphaB;
        if (type == SmComposition::In || type == SmComposition::Out) shareB = 0;
        if (type == SmComposition::Plus) shareB = 1;
        Byte result[4];
        for (int c = 0; c < 4; ++c) {
            // Alpha is never multiplied by itself. In the other modes the colours are multiplied
            // by their alpha here, and the result stays premultiplied. With Over, a colour of 200
            // at alpha 128 on 100 at alpha 255 gives 100.4 + 49.8, so 150, and the alpha becomes
            // 255.
            const bool whole = premultiplied || c == 3;
            result[c] = ToByte(shareA * a[c] * (whole ? 1 : alphaA) + shareB * b[c] * (whole ? 1 : alphaB));
        }
        std::memcpy(At(target, SmPixel::Four, x, y), result, 4);
    });
}

void BlendSamples(const SmSource& first, const SmSource& alpha, const SmSource& second, const SmTarget& target,
                  std::uint8_t zero) {
    ForEach(target, [&](auto x, auto y) {
        // An alpha of 255 leaves only the first picture. With an alpha of 0 and a zero of 128, a
        // first sample of 128 and a second of 100 give 128 - 28 = 100; the difference is signed.
        const double share = 1 - alpha.Row(y)[x] / 255.0;
        target.Row(y)[x] = ToByte(first.Row(y)[x] + (second.Row(y)[x] - zero) * share);
    });
}

void Tint(const SmSource& source, const SmSource& mask, const SmTarget& target, SmPixel pixel, const SmTint& tint) {
    ForEach(target, [&](auto x, auto y) {
        const Byte* from = At(source, pixel, x, y);
        Byte* to = At(target, pixel, x, y);
        // The loop covers all bytes of the pixel, so that the fourth byte of ThreeOfFour is copied
        // rather than skipped.
        for (std::uint32_t c = 0; c < BytesPerPixel(pixel); ++c) {
            const bool tinted = mask.Row(y)[x] != 0 && c < Channels(pixel);
            // A weight of 65536 keeps the value, and 255 * 65536 still fits in 32 bits. With a
            // weight of 32768 and a colour of 50, 200 becomes 150. The cast keeps the low eight
            // bits, so a sum of 300 would become 44.
            to[c] = tinted ? static_cast<Byte>(((from[c] * tint.weight) >> 16) + tint.colour[c]) : from[c];
        }
    });
}

void Mirror(const SmSource& source, const SmTarget& target, SmPixel pixel, SmAxis axis) {
    const std::uint32_t right = target.width - 1, bottom = target.height - 1;
    // Horizontal keeps the column and reverses the rows, Vertical does the opposite, and Both
    // reverses the two.
    const auto fromX = [&](std::uint32_t x) { return axis == SmAxis::Horizontal ? x : right - x; };
    const auto fromY = [&](std::uint32_t y) { return axis == SmAxis::Vertical ? y : bottom - y; };
    ForEach(target, [&](auto x, auto y) {
        // Each pair is handled once, by whichever pixel comes first in reading order. In a row of
        // 5 flipped vertically, x = 0 and 1 exchange with 4 and 3, x = 2 is copied onto itself,
        // and 3 and 4 return here.
        if (std::pair(y, x) > std::pair(fromY(y), fromX(x))) return;  // Already exchanged with its counterpart.
        Byte here[4], there[4];
        const std::uint32_t bytes = Channels(pixel);
        // Both pixels are read before either is written, which makes mirroring in place possible.
        std::memcpy(here, At(source, pixel, x, y), bytes);
        std::memcpy(there, At(source, pixel, fromX(x), fromY(y)), bytes);
        std::memcpy(At(target, pixel, x, y), there, bytes);
        std::memcpy(At(target, pixel, fromX(x), fromY(y)), here, bytes);
    });
}

// The target must be as wide as the source is high, and the reverse: a 4x3 source needs a 3x4
// target. Pixels are copied with all their bytes.
void Transpose(const SmSource& source, const SmTarget& target, SmPixel pixel) {
    ForEach(target, [&](auto x, auto y) {
        std::memcpy(At(target, pixel, x, y), At(source, pixel, y, x), BytesPerPixel(pixel));
    });
}

namespace {

// Copies the picture, then calls work(x, y, channel) for every inner sample.
template <class Work>
void FilterInside(const SmSource& source, const SmTarget& target, SmPixel pixel, std::uint32_t channels, Work work) {
    // Copying whole rows first supplies the border and every channel that work does not overwrite.
    for (std::uint32_t y = 0; y < target.height; ++y)
        std::memcpy(target.Row(y), source.Row(y), static_cast<std::size_t>(target.width) * BytesPerPixel(pixel));
    // Comparing y + 1 rather than subtracting from the height avoids wrapping below 0 for empty
    // pictures. Sides shorter than 3 have no inner samples.
    for (std::uint32_t y = 1; y + 1 < target.height; ++y)
        for (std::uint32_t x = 1; x + 1 < target.width; ++x)
            for (std::uint32_t c = 0; c < channels; ++c) work(x, y, c);
}

}  // namespace

void Median(const SmSource& source, const SmTarget& target, SmPixel pixel) {
    // A fourth byte is left out here and so keeps the value that FilterInside copied.
    const std::uint32_t channels = pixel == SmPixel::One ? 1 : 3;
    FilterInside(source, target, pixel, channels, [&](auto x, auto y, auto c) {
        Byte five[] = {At(source, pixel, x, y)[c], At(source, pixel, x - 1, y)[c], At(source, pixel, x + 1, y)[c],
                       At(source, pixel, x, y - 1)[c], At(source, pixel, x, y + 1)[c]};
        // This puts the third smallest of the five at index 2 without sorting the rest. For 10,
        // 200, 12, 11, 13 it is 12, so the outlier 200 disappears.
        std::nth_element(five, five + 2, five + 5);
        At(target, pixel, x, y)[c] = five[2];
    });
}

void Wiener(const SmSource& source, const SmTarget& target, SmPixel pixel) {
    // Without inner samples there is no noise to estimate, and the division below could be by 0.
    // Zero channels make this a plain copy.
    if (target.width < 3 || target.height < 3) return FilterInside(source, target, pixel, 0, [](auto, auto, auto) {});
    // The variance is the mean of the squares minus the square of the mean. Eight samples of 10
    // and one of 100 have the mean 20 and the variance 1200 - 400 = 800. The position must be an
    // inner one, since all eight neighbours are read.
    const auto meanAndVariance = [&](std::uint32_t x, std::uint32_t y, std::uint32_t c) {
        double sum = 0, squares = 0;
        for (std::uint32_t row = y - 1; row <= y + 1; ++row)
            for (std::uint32_t column = x - 1; column <= x + 1; ++column) {
                const double value = At(source, pixel, column, row)[c];
                sum += value;
                squares += value * value;
            }
        return std::pair(sum / 9, squares / 9 - sum / 9 * (sum / 9));
    };
    const std::uint32_t channels = BytesPerPixel(pixel);
    double noise[4] = {};
    // The first pass only adds up the variances. The noise must be complete before any sample can
    // be filtered, so a second pass is needed; it reads the source again, which is still
    // unchanged.
    FilterInside(source, target, pixel, channels,
                 [&](auto x, auto y, auto c) { noise[c] += meanAndVariance(x, y, c).second; });
    for (double& each : noise) each /= (target.width - 2.0) * (target.height - 2.0);
    FilterInside(source, target, pixel, channels, [&](auto x, auto y, auto c) {
        const auto [mean, variance] = meanAndVariance(x, y, c);
        const double larger = std::max(variance, noise[c]);
        // Where the variance does not exceed the noise, the share is 0 and the sample becomes the
        // local mean. With a variance of 800 and a noise of 200 the share is 0.75, so 100 with a
        // mean of 20 becomes 80. The small limit avoids dividing 0 by 0 in uniform pictures.
        const double share = larger > 1e-9 ? std::max(variance - noise[c], 0.0) / larger : 0;
        At(target, pixel, x, y)[c] = ToByte(mean + share * (At(source, pixel, x, y)[c] - mean));
    });
}

void Deinterlace(const SmSource& source, const SmTarget& target, std::uint32_t threshold) {
    // Samples never differ by more than 255, so larger thresholds act like 255, which replaces
    // nothing. Limiting the value first also keeps the conversion to int from turning negative.
    const int height = static_cast<int>(target.height), limit = static_cast<int>(std::min(threshold, 255u));
    ForEach(target, [&](auto x, auto row) {
        const int y = static_cast<int>(row);
        const auto sample = [&](int at, int otherwise) {
            return at >= 0 && at < height ? source.Row(static_cast<std::uint32_t>(at))[x] : otherwise;
        };
        // Rows beyond the picture take the value of the nearest row of the same field, so that
        // their difference counts as no motion. The 0 for above is used only in row 0, which is
        // never replaced.
        const int here = sample(y, 0), above = sample(y - 1, 0), below = sample(y + 1, above);
        const int before = sample(y - 2, above), after = sample(y + 2, below);
        // The sample must stand out from both neighbours in the same direction, and so must at
        // least one of the next samples of its own field. This tells a comb from a single thin
        // line. In rows of 50, 100, 50, 100 with a threshold of 10, row 1 is replaced by 50.
        const auto isMotion = [&](int sign) {
            return sign * (here - above) > limit && sign * (here - below) > limit &&
                   (sign * (before - above) > limit || sign * (after - below) > limit);
        };
        const bool isReplaced = y % 2 == 1 && (isMotion(1) || isMotion(-1));
        target.Row(row)[x] = static_cast<Byte>(isReplaced ? (above + below + 1) / 2 : here);
    });
}

namespace {

// Converts a luma position to a chroma position.
std::uint32_t Half(std::uint32_t at, std::uint32_t luma, std::uint32_t chroma) { return luma > chroma ? at / 2 : at; }

}  // namespace

void ToPlanar(const SmSource& source, SmPixel pixel, bool blueFirst, SmMatrix matrix, const SmTargetPlanes& target) {
    const SmCoefficients& k = GetCoefficients(matrix);
    // The index c always means red, green, blue, whatever the order in memory.
    const auto colour = [&](std::uint32_t x, std::uint32_t y, int c) -> double {
        return At(source, pixel, x, y)[blueFirst ? 2 - c : c];
    };
    ForEach(target.y, [&](auto x, auto y) {
        // White in BT601 gives 0.859 * 255 + 16, which rounds to 235.
        target.y.Row(y)[x] =
            ToByte(k.luma[0] * colour(x, y, 0) + k.luma[1] * colour(x, y, 1) + k.luma[2] * colour(x, y, 2) + k.black);
    });
    // A target without chroma planes receives luma only. The test looks at cb alone, so cr must be
    // present whenever cb is.
    if (target.cb.data == nullptr) return;
    const std::uint32_t across = target.cb.width < source.width ? 2 : 1,
                        down = target.cb.height < source.height ? 2 : 1;
    ForEach(target.cb, [&](auto x, auto y) {
        double mean[3] = {};
        int count = 0;
        // The limits stop at the edge of the source. With a width of 5 and halved chroma, the
        // third sample covers only column 4, and count is smaller to match.
        for (std::uint32_t row = y * down; row < std::min(y * down + down, source.height); ++row)
            for (std::uint32_t column = x * across; column < std::min(x * across + across, source.width);
                 ++column, ++count)
                for (int c = 0; c < 3; ++c) mean[c] += colour(column, row, c);
        // mean still holds sums here; dividing once at the end means rounding only once. Pure red
        // in JFIF gives a cr of 127.5 + 128, which ToByte limits to 255.
        const auto chroma = [&](const double(&of)[3]) {
            return ToByte((of[0] * mean[0] + of[1] * mean[1] + of[2] * mean[2]) / count + 128);
        };
        target.cb.Row(y)[x] = chroma(k.cb);
        target.cr.Row(y)[x] = chroma(k.cr);
    });
}

void ToPacked(const SmSourcePlanes& source, SmMatrix matrix, const SmTarget& target, SmPixel pixel, bool blueFirst) {
    const SmCoefficients& k = GetCoefficients(matrix);
    const auto chroma = [&](const SmSource& plane, std::uint32_t x, std::uint32_t y) -> double {
        // 0 is the centred value for gray, so a missing plane adds no colour.
        if (plane.data == nullptr) return 0;
        return plane.Row(Half(y, target.height, plane.height))[Half(x, target.width, plane.width)] - 128.0;
    };
    ForEach(target, [&](auto x, auto y) {
        // Black is subtracted before scaling: in BT601, 235 becomes 1.164 * 219 = 254.9, so 255.
        const double luma = k.scale * (source.y.Row(y)[x] - k.black);
        const double cb = chroma(source.cb, x, y), cr = chroma(source.cr, x, y);
        Byte* to = At(target, pixel, x, y);
        // The target needs at least three bytes per pixel. Red and blue change places with
        // blueFirst, while green stays in the middle.
        to[blueFirst ? 2 : 0] = ToByte(luma + k.redCr * cr);
        to[1] = ToByte(luma + k.greenCb * cb + k.greenCr * cr);
        to[blueFirst ? 0 : 2] = ToByte(luma + k.blueCb * cb);
        if (pixel != SmPixel::Three) to[3] = 255;
    });
}

void ToBT601(const SmSourcePlanes& source, bool fullRange, const SmTargetPlanes& target) {
    const SmFrom709 k = GetFrom709(fullRange);
    // Luma has to be converted first. It needs the original chroma, which the second loop
    // overwrites when the conversion is in place.
    ForEach(target.y, [&](auto x, auto y) {
        const std::uint32_t column = Half(x, target.y.width, source.cb.width);
        const std::uint32_t row = Half(y, target.y.height, source.cb.height);
        target.y.Row(y)[x] = ToByte(source.y.Row(y)[x] + k.lumaCb * (source.cb.Row(row)[column] - 128.0) +
                                    k.lumaCr * (source.cr.Row(row)[column] - 128.0));
    });
    ForEach(target.cb, [&](auto x, auto y) {
        // Both samples are read before either is written, as each result depends on both. For
        // centred values of 50 and 0, the results are 177 and 124.
        const double cb = source.cb.Row(y)[x] - 128.0, cr = source.cr.Row(y)[x] - 128.0;
        target.cb.Row(y)[x] = ToByte(k.cbCb * cb + k.cbCr * cr + 128);
        target.cr.Row(y)[x] = ToByte(k.crCb * cb + k.crCr * cr + 128);
    });
}

void ReduceChroma(const SmSource& source, const SmTarget& target) {
    const std::uint32_t across = target.width < source.width ? 2 : 1, down = target.height < source.height ? 2 : 1;
    ForEach(target, [&](auto x, auto y) {
        std::uint32_t sum = 0, count = 0;
        for (std::uint32_t row = y * down; row < std::min(y * down + down, source.height); ++row)
            for (std::uint32_t column = x * across; column < std::min(x * across + across, source.width);
                 ++column, ++count)
                sum += source.Row(row)[column];
        // Adding half the count rounds the mean, with halves going up: 10 and 11 give (21 + 1) / 2
        // = 11. At odd edges, count covers only the samples that exist.
        target.Row(y)[x] = static_cast<Byte>((sum + count / 2) / count);
    });
}

void ExpandChroma(const SmSource& source, const SmTarget& target) {
    ForEach(target, [&](auto x, auto y) {
        // A target of 5 columns takes the columns 0, 0, 1, 1, 2 of a source of 3. A side of equal
        // length is copied unchanged.
        target.Row(y)[x] = source.Row(Half(y, target.height, source.height))[Half(x, target.width, source.width)];
    });
}

void SplitPairs(const SmSource& pairs, const SmTarget& first, const SmTarget& second) {
    ForEach(first, [&](auto x, auto y) {
        static constexpr Byte neutral[2] = {128, 128};
        const Byte* from = neutral;
        // The test for an empty source must come first, as width - 1 would wrap around at 0. With
        // 2 pairs for 3 target columns, column 2 repeats pair 1.
        if (pairs.width > 0 && pairs.height > 0)
            from = pairs.Row(std::min(y, pairs.height - 1)) + 2 * std::size_t{std::min(x, pairs.width - 1)};
        first.Row(y)[x] = from[0];
        second.Row(y)[x] = from[1];
    });
}

void JoinPairs(const SmSource& first, const SmSource& second, const SmTarget& pairs) {
    ForEach(pairs, [&](auto x, auto y) {
        // Writing at 2x runs ahead of reading at x, so the target must not share memory with
        // either plane.
        pairs.Row(y)[2 * std::size_t{x}] = first.Row(y)[x];
        pairs.Row(y)[2 * std::size_t{x} + 1] = second.Row(y)[x];
    });
}

namespace {

// Returns v * factor / 2^bits, rounded to the nearest integer, with ties to even, and limited to 255.
std::uint32_t Scale(std::uint32_t v, std::uint32_t factor, std::uint32_t bits) {
    // The addend is just under one half for an even quotient and exactly one half for an odd one.
    // With a factor of 149 and 7 bits, 64 gives 74.5 and becomes 74, while 192 gives 223.5 and
    // becomes 224.
    const std::uint32_t product = v * factor, odd = product >> bits & 1;
    return std::min((product + (1u << (bits - 1)) - 1 + odd) >> bits, 255u);
}

}  // namespace

void ExpandRange(const SmSource& source, const SmTarget& target, SmSamples samples) {
    ForEach(target, [&](auto x, auto y) {
        const std::uint32_t value = source.Row(y)[x];
        // Values below 16 become 0 instead of wrapping around. Luma 235 gives 219 * 149 / 128 =
        // 254.9, so 255. Chroma 240 gives 255.5, which rounds to 256 and needs the limit in Scale;
        // 128 stays 128.
        target.Row(y)[x] =
            static_cast<Byte>(Scale(value > 16 ? value - 16 : 0, samples == SmSamples::Luma ? 149 : 146, 7));
    });
}

void CompressRange(const SmSource& source, const SmTarget& target, SmSamples samples) {
    ForEach(target, [&](auto x, auto y) {
        // Chroma 128 gives 112 + 16 and stays 128. The largest result is 223 + 16 = 239, so adding
        // 16 cannot overflow the byte.
        target.Row(y)[x] = static_cast<Byte>(Scale(source.Row(y)[x], samples == SmSamples::Luma ? 219 : 224, 8) + 16);
    });
}

}  // namespace NmPixels::NmPlain
