// Compares every kernel with its plain version, for every instruction set that this processor supports. Sizes, steps
// and alignments are random, and the memory ends at the rectangle's last byte or begins at its first.
#include <gtest/gtest.h>
#include <hwy/targets.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <memory>
#include <numbers>
#include <random>
#include <vector>

#include "Primitives/Pixels/Areas.h"
#include "Primitives/Pixels/Differences.h"
#include "Primitives/Pixels/Plain.h"
#include "Testing/GuardedMemory.h"

using namespace NmPixels;

namespace {

using Byte = std::uint8_t;

// --- A reference for resizing, which sums up all source samples with their weights ---

double Sinc(double x) { return x == 0 ? 1 : std::sin(std::numbers::pi * x) / (std::numbers::pi * x); }

// Returns a weight that is not normalized; Resample() divides by the sum of all weights. The
// distance is in source samples. Only the area filter depends on the scale, so the other two do
// not get wider when a picture is reduced.
double WeightOf(SmFilter filter, double distance, double scale) {
    distance = std::abs(distance);
    switch (filter) {
        case SmFilter::Linear:
            return std::max(1 - distance, 0.0);
        case SmFilter::Lanczos:
            return distance < 3 ? Sinc(distance) * Sinc(distance / 3) : 0;
        case SmFilter::Area:
            // The length that a target sample, `scale` source samples wide, shares with one source
            // sample. At a scale of 2.5, distances of 0, 1 and 2 give 1, 0.75 and 0, and with the
            // one at -1 they add up to 2.5.
            return std::clamp((scale + 1) / 2 - distance, 0.0, std::min(scale, 1.0));
        default:
            // Nearest does not get here, because Resample() handles it before any weights are
            // needed.
            return 0;
    }
}

// Computes the target sample `index` from the source samples that `get` returns, and clamps it to 0..255.
template <class Get>
double Resample(SmFilter filter, std::uint32_t index, std::uint32_t from, std::uint32_t to, Get get) {
    // Sample i has its centre at i, hence the two halves: from 8 to 4 samples, target 1 is centred
    // at 1.5 * 2 - 0.5 = 2.5, between sources 2 and 3. The reach covers both the 3 samples of
    // Lanczos and the (scale + 1) / 2 of Area.
    const double scale = static_cast<double>(from) / to, centre = (index + 0.5) * scale - 0.5, reach = scale / 2 + 3;
    // Whole numbers avoid rounding errors at the borders between samples: from 10 to 4 samples,
    // target 1 takes source 3 * 10 / 8 = 3. The 64-bit factors prevent an overflow.
    if (filter == SmFilter::Nearest) return get(static_cast<std::uint32_t>((2ull * index + 1) * from / (2ull * to)));
    // An unchanged size must return the sample itself, without the small errors of the computed
    // sines.
    if (from == to) return get(index);
    double sum = 0, weights = 0;
    for (double at = std::floor(centre - reach); at <= centre + reach; ++at) {
        const double weight = WeightOf(filter, at - centre, scale);
        if (weight == 0) continue;
        // Positions outside of the picture repeat its first or last sample, and their weights
        // count in full.
        sum += weight * get(static_cast<std::uint32_t>(std::clamp(at, 0.0, from - 1.0)));
        weights += weight;
    }
    // Lanczos has negative weights, so the result can leave the range of a byte near sharp edges.
    return std::clamp(sum / weights, 0.0, 255.0);
}

// Filters the columns first and the rows second. Values stay fractional between the two passes and
// are rounded once at the end, but Resample() clamps after each pass.
void ResizePlainly(const SmSource& source, const SmTarget& target, SmPixel pixel, SmFilter filter) {
    const std::uint32_t bytes = BytesPerPixel(pixel);
    std::vector<double> row(std::size_t{source.width} * bytes);
    for (std::uint32_t y = 0; y < target.height; ++y) {
        // `row` holds one target row that still has the width of the source.
        for (std::size_t i = 0; i < row.size(); ++i)
            row[i] =
                Resample(filter, y, source.height, target.height, [&](std::uint32_t at) { return source.Row(at)[i]; });
        for (std::uint32_t x = 0; x < target.width; ++x)
            for (std::uint32_t c = 0; c < bytes; ++c) {
                const auto get = [&](std::uint32_t at) { return row[std::size_t{at} * bytes + c]; };
                target.Row(y)[std::size_t{x} * bytes + c] =
                    static_cast<Byte>(Resample(filter, x, source.width, target.width, get) + 0.5);
            }
    }
}

// --- Equal random pictures for the plain and the vectorized version ---

class CmScene {
public:
    // Scenes with equal seeds draw the same numbers and so create the same pictures, as long as a
    // test case makes the same calls on both. `isPlain` must influence nothing but the choice in
    // Run().
    CmScene(std::uint32_t seed, bool isPlain) : mRandom(seed), mIsPlain(isPlain) {}

    // Returns 0 to count - 1, so the count must not be 0.
    std::uint32_t Pick(std::uint32_t count) { return static_cast<std::uint32_t>(mRandom() % count); }
    template <class T>
    T PickOf(std::initializer_list<T> values) {
        // All values in the list are computed before one is chosen, so a nested Pick() draws its
        // number even if its result is not used.
        return values.begin()[Pick(static_cast<std::uint32_t>(values.size()))];
    }
    SmPixel PickPixel() { return PickOf({SmPixel::One, SmPixel::Three, SmPixel::Four, SmPixel::ThreeOfFour}); }
    // The small limits are chosen as often as the large ones, so many pictures are narrower than a
    // vector or have fewer than three rows, where kernels take other paths.
    SmSize PickSize() { return {1 + Pick(PickOf({3, 20, 300})), 1 + Pick(PickOf({3, 40}))}; }

    // `levels` is the number of different sample values.
    SmTarget Make(SmSize size, std::uint32_t bytes = 1, std::uint32_t levels = 256) {
        // Half of the pictures have no padding by choice, the others 0 to 69 bytes after each row.
        const std::size_t row = std::size_t{size.width} * bytes, step = row + PickOf({0u, Pick(70)});
        // The last row has no padding, so that the picture's last byte can be the last byte of the
        // memory.
        const std::size_t length = step * (size.height - 1) + row;
        mMemory.push_back(std::make_unique<NmTesting::CmGuardedMemory>(length + 1));
        NmTesting::CmGuardedMemory& memory = *mMemory.back();
        std::uint32_t noise = mRandom();
        // Fills the padding and the surroundings too, which lets GetDifference() notice writes
        // outside of the picture.
        for (Byte* at = memory.GetBegin(); at < memory.GetEnd(); ++at) {
            // The upper 16 bits select one of the levels, which are then spread over 0 to 255:
            // three levels give 0, 127 and 255. At least two levels are needed, because the last
            // divisor is levels - 1.
            noise = noise * 1664525 + 1013904223;
            *at = static_cast<Byte>((noise >> 16) * levels / 65536 * 255 / (levels - 1));
        }
        SmTarget rows{Pick(2) ? memory.GetBegin() : memory.GetEnd() - length, static_cast<std::ptrdiff_t>(step),
                      size.width, size.height};
        // A third of the pictures are stored bottom-up. The data pointer moves first, since Row()
        // still needs the positive step.
        if (Pick(3) == 0) {
            rows.data = rows.Row(size.height - 1);
            rows.step = -rows.step;
        }
        return rows;
    }
    SmTarget Make(SmSize size, SmPixel pixel, std::uint32_t levels = 256) {
        return Make(size, BytesPerPixel(pixel), levels);
    }
    // Returns another picture or, sometimes, the source itself.
    SmTarget MakeTarget(const SmTarget& source, SmPixel pixel) {
        // Returning the source makes the kernel work in place, so this suits only kernels that
        // allow it and targets with the same pixel format.
        return Pick(3) == 0 ? source : Make({source.width, source.height}, pixel);
    }
    SmTargetPlanes MakePlanes(SmSize size) {
        SmTargetPlanes planes{Make(size), {}, {}};
        // Chroma is halved in both directions, only horizontally, or not at all, but not only
        // vertically.
        const std::uint32_t across = 1 + Pick(2), down = across == 1 ? 1 : 1 + Pick(2);
        // One in five pictures has luma alone, with empty chroma planes.
        if (Pick(5) == 0) return planes;
        // Odd sizes are rounded up, so that the last column or row has chroma as well: 5 columns
        // need 3 samples.
        const SmSize chroma{(size.width + across - 1) / across, (size.height + down - 1) / down};
        planes.cb = Make(chroma);
        planes.cr = Make(chroma);
        return planes;
    }
    SmColor PickColor(std::uint32_t levels) {
        SmColor colour;
        // Uses the same levels as Make(), so a colour with few levels occurs in a picture with
        // equally few levels.
        for (Byte& each : colour) each = static_cast<Byte>(Pick(levels) * 255 / (levels - 1));
        return colour;
    }

    template <class Fast, class Plain, class... Arguments>
    void Run(Fast fast, Plain plain, const Arguments&... arguments) {
        // Results of the functions are dropped here. Cases that need one assign it to a variable
        // inside of a lambda and pass it to Keep().
        if (mIsPlain)
            plain(arguments...);
        else
            fast(arguments...);
    }

    // Returns the largest difference between two samples. This includes memory that kernels must not change.
    int GetDifference(const CmScene& other) const {
        int largest = 0;
        // Both scenes must have created the same pictures in the same order, since memory is
        // compared by its index and with the length of this scene's block.
        for (std::size_t i = 0; i < mMemory.size(); ++i)
            for (const Byte *a = mMemory[i]->GetBegin(), *b = other.mMemory[i]->GetBegin(); a < mMemory[i]->GetEnd();
                 ++a, ++b)
                largest = std::max(largest, std::abs(*a - *b));
        return largest;
    }

private:
    std::mt19937 mRandom;
    bool mIsPlain;
    // Holds all pictures until the end of the scene, as the targets that Make() returns only point
    // into this memory.
    std::vector<std::unique_ptr<NmTesting::CmGuardedMemory>> mMemory;
};

// Compares byte by byte.
template <class Operation>
void Each(const SmSource& a, const SmSource& b, const SmTarget& target, Operation operation) {
    for (std::uint32_t y = 0; y < target.height; ++y)
        for (std::uint32_t x = 0; x < target.width; ++x)
            target.Row(y)[x] = static_cast<Byte>(operation(a.Row(y)[x], b.Row(y)[x]));
}

// Sums up the whole box anew for each sample. The unused last parameter stands in the place of the
// scratch memory, so that Run() can pass both versions the same arguments.
void BoxMeanByTheBook(const SmSource& source, const SmTarget& target, SmPixel pixel, std::uint32_t boxSize,
                      const std::vector<SmBand>& bands, Byte*) {
    const int bytes = BytesPerPixel(pixel), radius = boxSize / 2, area = boxSize * boxSize;
    const auto mean = [&](int x, int y, int channel) {
        int sum = 0;
        // The box may extend beyond the picture, where the nearest edge pixel is repeated. Signed
        // coordinates are needed for this, because they can be negative.
        for (int row = y - radius; row <= y + radius; ++row)
            for (int column = x - radius; column <= x + radius; ++column)
                sum += source.Row(std::clamp<int>(
                    row, 0, source.height - 1))[std::clamp<int>(column, 0, source.width - 1) * bytes + channel];
        // Rounds to the nearest value: for a box of 3 the area is 9, and a sum of 13 gives 17 / 9
        // = 1 while 14 gives 18 / 9 = 2.
        return static_cast<Byte>((sum + area / 2) / area);
    };
    // Pixels outside of the bands stay as they are, and the comparison of the whole memory checks
    // that the kernel leaves them alone too.
    for (const SmBand& band : bands)
        for (std::uint32_t y = band.rows.begin; y < band.rows.end; ++y)
            for (const SmRange& range : band.columns)
                for (std::uint32_t x = range.begin; x < range.end; ++x)
                    for (int channel = 0; channel < (pixel == SmPixel::ThreeOfFour ? 3 : bytes); ++channel)
                        target.Row(y)[x * bytes + channel] = mean(x, y, channel);
}

// Returns at least one range. Some touch each other and some do not.
std::vector<SmRange> PickRanges(CmScene& s, std::uint32_t size) {
    std::vector<SmRange> ranges;
    // The first range begins below `size`, so the loop runs at least once. The ranges are in
    // ascending order and do not overlap.
    for (std::uint32_t begin = s.PickOf({0u, s.Pick(size)}); begin < size;) {
        ranges.push_back({begin, std::min(size, begin + 1 + s.Pick(size / 2 + 1))});
        // A gap of 0 makes the next range touch this one.
        begin = ranges.back().end + s.PickOf({0u, s.Pick(size)});
    }
    return ranges;
}

// Some pairs are high enough to overflow a byte counter, or wider than the kernels' buffers.
SmPicturePair PickPair(CmScene& s) {
    const SmSize size = s.Pick(20) == 0 ? s.PickOf({SmSize{70, 600}, SmSize{4200, 2}}) : s.PickSize();
    const SmPixel pixel = s.PickPixel();
    const std::uint32_t levels = s.PickOf({2, 256});
    // Both pictures have the same size and format but separate contents. Two levels make unchanged
    // pixels and the largest changes frequent.
    return {s.Make(size, pixel, levels), s.Make(size, pixel, levels), pixel, s.Pick(2) == 0};
}

// With two levels of samples, the weights times 255 are differences that occur.
std::uint32_t PickLimit(CmScene& s) {
    // Tests both sides of the strict comparison: if only blue changes by 255, the difference is
    // 29070, which is above a limit of 29069 but not above 29070. Limits over 255000 exceed every
    // difference.
    return s.PickOf({0u, s.Pick(100000), s.Pick(300000), 255 * s.PickOf({114, 299, 1000}) - s.Pick(2)});
}

// Stores a result in the scene's memory, so that it is compared too.
void Keep(CmScene& s, const void* result, std::size_t size) {
    // A picture of one row occupies consecutive bytes, and its data pointer is the first byte even
    // if the step is negative.
    std::memcpy(s.Make({static_cast<std::uint32_t>(size), 1}).data, result, size);
}

// One kernel with the largest difference per byte that it may have from its reference. `run` must
// take all its random choices from the scene, or the two versions would get different input.
struct SmKernelCase {
    const char* name;
    int tolerance;
    void (*run)(CmScene&);
};
// GoogleTest calls this to describe a parameter and would otherwise print its raw bytes.
void PrintTo(const SmKernelCase& c, std::ostream* out) { *out << c.name; }

const SmKernelCase KernelCases[] = {
    {"Copy", 0,
     [](CmScene& s) {
         const SmTarget a = s.Make(s.PickSize()), to = s.Make({a.width, a.height});
         s.Run(
             Copy, [](auto& from, auto& t) { Each(from, from, t, [](int x, int) { return x; }); }, a, to);
     }},
    {"FillAndBits", 0,
     [](CmScene& s) {
         // These operations build on each other's results, partly in place. Fill comes last,
         // because it overwrites `a`, an input of And and Or.
         const SmTarget a = s.Make(s.PickSize()), b = s.Make({a.width, a.height}), to = s.MakeTarget(b, SmPixel::One);
         s.Run(
             And, [](auto& x, auto& y, auto& t) { Each(x, y, t, [](int p, int q) { return p & q; }); }, a, b, to);
         s.Run(
             Or, [](auto& x, auto& y, auto& t) { Each(x, y, t, [](int p, int q) { return p | q; }); }, a, b, b);
         s.Run(
             Not, [](auto& x, auto& t) { Each(x, x, t, [](int p, int) { return ~p; }); }, to, to);
         s.Run(
             Fill, [](auto& t, Byte value) { Each(t, t, t, [=](int, int) { return value; }); }, a, Byte{7});
     }},
    {"Shuffle", 0,
     [](CmScene& s) {
         const SmPixel from = s.PickOf({SmPixel::Three, SmPixel::Four}), to = s.PickOf({SmPixel::Three, SmPixel::Four});
         const bool bothFour = from == SmPixel::Four && to == SmPixel::Four;
         // Copy is offered only if both formats have a fourth byte; otherwise Keep takes its place
         // in the list.
         const SmFourth fourth =
             s.PickOf({SmFourth::Keep, SmFourth::Opaque, bothFour ? SmFourth::Copy : SmFourth::Keep});
         const SmTarget source = s.Make(s.PickSize(), from);
         // Pixels of different lengths cannot be converted in place, so only equal formats may
         // share memory.
         const SmTarget target = from == to ? s.MakeTarget(source, to) : s.Make({source.width, source.height}, to);
         s.Run(Shuffle, NmPlain::Shuffle, source, from, target, to, s.Pick(2) == 1, fourth);
     }},
    {"FillFourth", 0, [](CmScene& s) { s.Run(FillFourth, NmPlain::FillFourth, s.Make(s.PickSize(), 4), Byte{9}); }},
    {"Compare", 0,
     [](CmScene& s) {
         const SmPixel pixel = s.PickPixel();
         // Few levels make it likely that samples equal the colour, which separates the
         // comparisons that include equality from those that do not.
         const std::uint32_t levels = s.PickOf({2, 3, 256});
         const SmTarget source = s.Make(s.PickSize(), pixel, levels), mask = s.Make({source.width, source.height});
         s.Run(Compare, NmPlain::Compare, source, pixel, s.PickColor(levels), static_cast<SmComparison>(s.Pick(5)),
               mask);
     }},
    {"ColorKey", 0,
     [](CmScene& s) {
         const SmPixel pixel = s.PickPixel();
         // With two levels in both the picture and the key, a pixel of one byte matches in half of
         // the cases and one of three in an eighth. Random bytes would hardly ever match.
         const SmTarget first = s.Make(s.PickSize(), pixel, 2), second = s.Make({first.width, first.height}, pixel);
         s.Run(ColorKey, NmPlain::ColorKey, first, s.PickColor(2), second, s.MakeTarget(second, pixel), pixel);
     }},
    {"CopyWhere", 0,
     [](CmScene& s) {
         const SmPixel pixel = s.PickPixel();
         // The mask contains 0, 127 and 255, so a value between the extremes is tested as well.
         const SmTarget source = s.Make(s.PickSize(), pixel), mask = s.Make({source.width, source.height}, 1, 3);
         s.Run(CopyWhere, NmPlain::CopyWhere, source, mask, s.Make({source.width, source.height}, pixel), pixel);
     }},
    {"Compose", 0,
     [](CmScene& s) {
         const SmTarget first = s.Make(s.PickSize(), 4), second = s.Make({first.width, first.height}, 4);
         s.Run(Compose, NmPlain::Compose, first, second, s.MakeTarget(second, SmPixel::Four),
               static_cast<SmComposition>(s.Pick(12)));
     }},
    {"BlendSamples", 0,
     [](CmScene& s) {
         const SmTarget first = s.Make(s.PickSize()), alpha = s.Make({first.width, first.height}),
                        second = s.Make({first.width, first.height});
         s.Run(BlendSamples, NmPlain::BlendSamples, first, alpha, second, s.MakeTarget(second, SmPixel::One),
               s.PickOf<Byte>({0, 16, 128}));
     }},
    {"Tint", 0,
     [](CmScene& s) {
         const SmPixel pixel = s.PickPixel();
         const SmTarget source = s.Make(s.PickSize(), pixel), mask = s.Make({source.width, source.height}, 1, 2);
         // Pick(65536) ends at 65535, so the upper limit is listed separately.
         const SmTint tint{s.PickOf({0u, 65536u, s.Pick(65536)}), s.PickColor(256)};
         s.Run(Tint, NmPlain::Tint, source, mask, s.MakeTarget(source, pixel), pixel, tint);
     }},
    {"Mirror", 0,
     [](CmScene& s) {
         const SmPixel pixel = s.PickPixel();
         const SmTarget source = s.Make(s.PickSize(), pixel);
         // A shared target tests the paths for work in place, where rows are exchanged instead of
         // being read bottom-up.
         s.Run(Mirror, NmPlain::Mirror, source, s.MakeTarget(source, pixel), pixel, static_cast<SmAxis>(s.Pick(3)));
     }},
    {"Transpose", 0,
     [](CmScene& s) {
         const SmPixel pixel = s.PickPixel();
         const SmTarget source = s.Make(s.PickSize(), pixel);
         // The target has the sides exchanged and its own memory.
         s.Run(Transpose, NmPlain::Transpose, source, s.Make({source.height, source.width}, pixel), pixel);
     }},
    {"Resize", 1,
     [](CmScene& s) {
         const SmPixel pixel = s.PickOf({SmPixel::One, SmPixel::Three, SmPixel::Four});
         const SmFilter filter = s.PickOf({SmFilter::Nearest, SmFilter::Linear, SmFilter::Area, SmFilter::Lanczos});
         SmSize from = s.PickSize(), to = s.PickSize();
         // These changes favour special ratios: an equal width, halves that are rounded up, and
         // whole factors of up to 9 and 5. The last one replaces the source size after the target
         // is settled, so it can undo the first two.
         if (s.Pick(4) == 0) to.width = from.width;
         if (s.Pick(4) == 0) to = {(from.width + 1) / 2, (from.height + 1) / 2};
         if (s.Pick(3) == 0) from = {to.width * (1 + s.Pick(9)), to.height * (1 + s.Pick(5))};
         const SmTarget source = s.Make(from, pixel);
         // Resize needs scratch memory of a size that depends on the filter, while the reference
         // takes none. The lambda gives both the same parameters.
         s.Run(
             [](auto& from, auto& target, SmPixel p, SmFilter f) {
                 std::vector<Byte> scratch(
                     ResizeScratch({from.width, from.height}, {target.width, target.height}, p, f));
                 Resize(from, target, p, f, scratch.data());
             },
             ResizePlainly, source, s.Make(to, pixel), pixel, filter);
     }},
    {"Median", 0,
     [](CmScene& s) {
         const SmPixel pixel = s.PickPixel();
         const SmTarget source = s.Make(s.PickSize(), pixel);
         s.Run(Median, NmPlain::Median, source, s.Make({source.width, source.height}, pixel), pixel);
     }},
    {"Wiener", 1,
     [](CmScene& s) {
         const SmPixel pixel = s.PickOf({SmPixel::One, SmPixel::Three, SmPixel::Four});
         const SmTarget source = s.Make(s.PickSize(), pixel, s.PickOf({2, 256}));
         s.Run(Wiener, NmPlain::Wiener, source, s.Make({source.width, source.height}, pixel), pixel);
     }},
    {"Deinterlace", 0,
     [](CmScene& s) {
         const SmTarget source = s.Make(s.PickSize(), 1, s.PickOf({2, 256}));
         // Thresholds from 256 on test that the kernel limits them to a byte instead of cutting
         // off the upper bits.
         s.Run(Deinterlace, NmPlain::Deinterlace, source, s.Make({source.width, source.height}), s.Pick(300));
     }},
    {"ToPlanar", 1,
     [](CmScene& s) {
         const SmPixel pixel = s.PickOf({SmPixel::Three, SmPixel::Four});
         const SmTarget source = s.Make(s.PickSize(), pixel, s.PickOf({2, 256}));
         const SmTargetPlanes target = s.MakePlanes({source.width, source.height});
         // Draws the values 1 to 3 and leaves out 0.
         s.Run(ToPlanar, NmPlain::ToPlanar, source, pixel, s.Pick(2) == 1, static_cast<SmMatrix>(1 + s.Pick(3)),
               target);
     }},
    {"ToPacked", 1,
     [](CmScene& s) {
         const SmPixel pixel = s.PickOf({SmPixel::Three, SmPixel::Four});
         const SmTarget target = s.Make(s.PickSize(), pixel);
         // The target comes first here, because its size determines that of the planes. They may
         // lack chroma.
         const SmTargetPlanes source = s.MakePlanes({target.width, target.height});
         s.Run(ToPacked, NmPlain::ToPacked, source, static_cast<SmMatrix>(1 + s.Pick(3)), target, pixel,
               s.Pick(2) == 1);
     }},
    {"ToBT601", 1,
     [](CmScene& s) {
         const SmSize size = s.PickSize();
         // The same layouts as in MakePlanes(), but with chroma in every case, and with equal
         // layouts for source and target.
         const std::uint32_t across = 1 + s.Pick(2), down = across == 1 ? 1 : 1 + s.Pick(2);
         const SmSize chroma{(size.width + across - 1) / across, (size.height + down - 1) / down};
         const SmTargetPlanes source{s.Make(size), s.Make(chroma), s.Make(chroma)};
         const SmTargetPlanes target{s.Make(size), s.Make(chroma), s.Make(chroma)};
         s.Run(ToBT601, NmPlain::ToBT601, source, s.Pick(2) == 1, target);
     }},
    {"Chroma", 0,
     [](CmScene& s) {
         const SmTarget large = s.Make(s.PickSize());
         // Each direction is halved or kept independently of the other, which includes halving
         // only the height.
         const SmTarget small =
             s.Make({s.PickOf({large.width, (large.width + 1) / 2}), s.PickOf({large.height, (large.height + 1) / 2})});
         s.Run(ReduceChroma, NmPlain::ReduceChroma, large, small);
         // Expands the reduced picture back into the large one, so an error in the first step also
         // affects the second.
         s.Run(ExpandChroma, NmPlain::ExpandChroma, small, large);
     }},
    {"SplitPairs", 0,
     [](CmScene& s) {
         const SmTarget first = s.Make(s.PickSize()), second = s.Make({first.width, first.height});
         SmTarget pairs = s.Make({first.width, first.height}, 2);
         // Makes the pairs one column or row smaller than the planes in half of the cases. Planes
         // with a single column or row can thus meet pairs of width or height 0.
         pairs.width -= s.Pick(2);
         pairs.height -= s.Pick(2);
         s.Run(SplitPairs, NmPlain::SplitPairs, pairs, first, second);
     }},
    {"JoinPairs", 0,
     [](CmScene& s) {
         const SmTarget first = s.Make(s.PickSize()), second = s.Make({first.width, first.height});
         s.Run(JoinPairs, NmPlain::JoinPairs, first, second, s.Make({first.width, first.height}, 2));
     }},
    {"BoxMean", 1,
     [](CmScene& s) {
         const SmPixel pixel = s.PickPixel();
         const SmTarget source = s.Make(s.PickSize(), pixel), target = s.Make({source.width, source.height}, pixel);
         // Box sizes are odd. Narrow pictures get boxes of up to 49, which can be larger than the
         // picture; wider ones stop at 9, as the reference's work grows with the square of the
         // size.
         const std::uint32_t boxSize = 1 + 2 * s.Pick(source.width <= 20 ? 25 : 5);
         std::vector<SmBand> bands;
         for (const SmRange& rows : PickRanges(s, source.height)) bands.push_back({rows, PickRanges(s, source.width)});
         // Scratch memory that is not zero reveals a kernel that relies on cleared memory.
         std::vector<Byte> scratch(BoxMeanScratch(source.width, pixel, boxSize), 0xAB);
         s.Run(BoxMean, BoxMeanByTheBook, source, target, pixel, boxSize, bands, scratch.data());
     }},
    {"CountChanged", 0,
     [](CmScene& s) {
         const SmPicturePair pair = PickPair(s);
         // The initial 7 shows whether the kernel clears the counters itself.
         std::vector<std::uint16_t> columns(pair.after.width, 7);
         s.Run(CountChanged, NmPlain::CountChanged, pair, PickLimit(s), columns.data());
         Keep(s, columns.data(), columns.size() * 2);
     }},
    {"PaintChanged", 0,
     [](CmScene& s) {
         const SmPicturePair pair = PickPair(s);
         const SmPixel pixel = s.PickPixel();
         const SmTarget mask = s.Make({pair.after.width, pair.after.height}, pixel);
         const std::uint32_t limit = PickLimit(s);
         std::uint64_t count;
         // The lambdas capture the pair and store the count, since Run() ignores returned values.
         // The colour is the only argument that passes through Run().
         s.Run([&](auto& color) { count = PaintChanged(pair, limit, mask, pixel, color); },
               [&](auto& color) { count = NmPlain::PaintChanged(pair, limit, mask, pixel, color); }, s.PickColor(256));
         Keep(s, &count, sizeof count);
     }},
    {"CountDifferences", 0,
     [](CmScene& s) {
         DifferenceHistogram histogram;
         s.Run([&](auto& pair) { histogram = CountDifferences(pair); },
               [&](auto& pair) { histogram = NmPlain::CountDifferences(pair); }, PickPair(s));
         Keep(s, histogram.data(), sizeof histogram);
     }},
    {"Ranges", 0,
     [](CmScene& s) {
         const SmTarget source = s.Make(s.PickSize());
         s.Run(ExpandRange, NmPlain::ExpandRange, source, s.MakeTarget(source, SmPixel::One),
               s.PickOf({SmSamples::Luma, SmSamples::Chroma}));
         // Works in place on the source, which the first kernel has already used or even
         // overwritten.
         s.Run(CompressRange, NmPlain::CompressRange, source, source, s.PickOf({SmSamples::Luma, SmSamples::Chroma}));
     }},
};

class CmKernel : public testing::TestWithParam<SmKernelCase> {
protected:
    // Undo the restriction to one instruction set, so that the tests that follow use the normal
    // choice again.
    ~CmKernel() override { Use(0); }
    // 0 selects everything that the processor supports.
    static void Use(std::int64_t target) {
        hwy::SetSupportedTargetsForTest(target);
        // The dispatcher remembers its choice. Resetting it makes the next call choose again among
        // the targets that are now allowed.
        hwy::GetChosenTarget().DeInit();
    }
};

TEST_P(CmKernel, EqualsItsPlainVersionOnEveryProcessor) {
    // Ask before the first call of Use(), which changes what SupportedTargets() returns.
    const std::int64_t supported = hwy::SupportedTargets();
    for (std::uint32_t seed = 1; seed <= 300; ++seed) {
        // The plain result is computed once per seed and compared with every instruction set.
        CmScene expected(seed, true);
        GetParam().run(expected);
        for (const std::int64_t target : {HWY_AVX3, HWY_AVX2, HWY_SSSE3, HWY_SCALAR}) {
            // The scalar target runs even if it is not reported as supported, as it needs no
            // special instructions.
            if ((supported & target) == 0 && target != HWY_SCALAR) continue;
            Use(target);
            // Each target needs a new scene, because kernels change the pictures and each run
            // continues the random sequence.
            CmScene scene(seed, false);
            GetParam().run(scene);
            ASSERT_LE(scene.GetDifference(expected), GetParam().tolerance)
                << hwy::TargetName(target) << ", seed " << seed;
        }
    }
}
// The names become part of the test names, so they must be unique and consist of letters, digits
// and underscores.
INSTANTIATE_TEST_SUITE_P(, CmKernel, testing::ValuesIn(KernelCases),
                         [](const auto& info) { return std::string(info.param.name); });

// --- Tests of the plain versions ---

// A row of pixels or samples.
SmTarget Row(std::vector<Byte>& bytes, std::uint32_t bytesPerPixel = 1) {
    // The result points into the vector, which must outlive it and must not be resized.
    const auto size = static_cast<std::uint32_t>(bytes.size());
    return {bytes.data(), size, size / bytesPerPixel, 1};
}

TEST(BoxMean, DoesNotOverflowWithHugeBoxes) {
    // The sums of white boxes pass the limits of 32-bit integers: 2901 * 2901 * 255 = 2146029255
    // is just below 2^31, 2903 gives 2148989295, just above it, and 8191 exceeds 2^32 as well.
    for (const std::uint32_t boxSize : {2901u, 2903u, 8191u}) {
        std::vector<Byte> white(40, 255), result(40), scratch(BoxMeanScratch(40, SmPixel::One, boxSize));
        const SmBand bands[] = {{{0, 1}, {{0, 40}}}};
        BoxMean(Row(white), Row(result), SmPixel::One, boxSize, bands, scratch.data());
        EXPECT_EQ(result, white) << boxSize;
    }
}

TEST(Ranges, MeetAtTheirEnds) {
    const std::vector<Byte> samples{0, 16, 128, 235, 240, 255};
    std::vector<Byte> result(samples.size());
    const auto convert = [&](auto kernel, SmSamples kind) {
        std::vector<Byte> source = samples;
        kernel(Row(source), Row(result), kind);
        return result;
    };
    // Luma 128 is 112 above 16, and 112 * 255 / 219 = 130.4 becomes 130. Values beyond 16 and 235
    // are clamped. Chroma is stretched around 128, which therefore stays the same.
    EXPECT_EQ(convert(ExpandRange, SmSamples::Luma), (std::vector<Byte>{0, 0, 130, 255, 255, 255}));
    EXPECT_EQ(convert(ExpandRange, SmSamples::Chroma), (std::vector<Byte>{0, 0, 128, 250, 255, 255}));
    EXPECT_EQ(convert(CompressRange, SmSamples::Luma), (std::vector<Byte>{16, 30, 126, 217, 221, 234}));
}

TEST(Colors, OfGrayStayGray) {
    std::vector<Byte> gray, luma(256), cb(256), cr(256);
    // Three equal bytes in a row make one gray pixel, so the picture holds each of the 256 levels
    // once.
    for (int i = 0; i < 3 * 256; ++i) gray.push_back(static_cast<Byte>(i / 3));
    std::vector<Byte> back(gray.size());
    const SmTargetPlanes planes{Row(luma), Row(cb), Row(cr)};
    for (const SmMatrix matrix : {SmMatrix::JFIF, SmMatrix::FullRange}) {
        ToPlanar(Row(gray, 3), SmPixel::Three, false, matrix, planes);
        for (int i = 0; i < 256; ++i) ASSERT_EQ(luma[i], i);
        EXPECT_EQ(cb, std::vector<Byte>(256, 128));
        EXPECT_EQ(cr, std::vector<Byte>(256, 128));
        ToPacked(planes, matrix, Row(back, 3), SmPixel::Three, true);
        EXPECT_EQ(back, gray);
    }
}

TEST(Colors, OfVideoHaveHeadroom) {
    // Black, white, red and blue.
    std::vector<Byte> colours{0, 0, 0, 255, 255, 255, 255, 0, 0, 0, 0, 255}, luma(4), cb(4), cr(4);
    ToPlanar(Row(colours, 3), SmPixel::Three, false, SmMatrix::BT601, {Row(luma), Row(cb), Row(cr)});
    // One list per plane, in the order of the colours. Black and white span the luma from 16 to
    // 235 and have neutral chroma of 128, while blue and red reach the chroma maximum of 240 in cb
    // and cr.
    const std::vector<Byte> expected[] = {{16, 235, 82, 41}, {128, 128, 90, 240}, {128, 128, 240, 110}};
    EXPECT_EQ(luma, expected[0]);
    EXPECT_EQ(cb, expected[1]);
    EXPECT_EQ(cr, expected[2]);
}

TEST(Resize, KeepsEvenAreasAsTheyAre) {
    for (const SmFilter filter : {SmFilter::Nearest, SmFilter::Linear, SmFilter::Area, SmFilter::Lanczos})
        for (const std::uint32_t width : {1u, 7u, 99u, 640u, 1279u, 3000u}) {
            // In an even picture, any weights that do not add up to exactly one would turn 201
            // into another value. The widths reach from a single column to three times the source,
            // and the height shrinks from 3 to 2.
            std::vector<Byte> source(1000 * 3, 201), target(std::size_t{width} * 2);
            std::vector<Byte> scratch(ResizeScratch({1000, 3}, {width, 2}, SmPixel::One, filter));
            Resize(SmSource{source.data(), 1000, 1000, 3}, {target.data(), width, width, 2}, SmPixel::One, filter,
                   scratch.data());
            ASSERT_EQ(target, std::vector<Byte>(target.size(), 201)) << static_cast<int>(filter) << " to " << width;
        }
}

TEST(Resize, MakesAnyPartOfTheWhole) {
    std::mt19937 random(1);
    const auto pick = [&](std::uint32_t count) { return static_cast<std::uint32_t>(random() % count); };
    for (int round = 0; round < 2000; ++round) {
        const SmPixel pixel = std::array{SmPixel::One, SmPixel::Three, SmPixel::Four}[pick(3)];
        const auto filter = std::array{SmFilter::Nearest, SmFilter::Linear, SmFilter::Area, SmFilter::Lanczos}[pick(4)];
        const std::uint32_t bytes = BytesPerPixel(pixel);
        const SmSize from{1 + pick(90), 1 + pick(90)}, whole{pick(4) == 0 ? from.width : 1 + pick(150), 1 + pick(90)};
        const SmPart part{whole, pick(whole.width), pick(whole.height)};
        // The part must lie within the whole picture: at a width of 10 and an offset of 7, it has
        // 1 to 3 columns.
        const SmSize to{1 + pick(whole.width - part.x), 1 + pick(whole.height - part.y)};
        std::vector<Byte> source(std::size_t{from.width} * from.height * bytes);
        for (Byte& value : source) value = static_cast<Byte>(random());
        const auto resize = [&](SmSize size, const SmPart& wanted) {
            std::vector<Byte> result(std::size_t{size.width} * size.height * bytes);
            std::vector<Byte> scratch(ResizeScratch(from, size, pixel, filter, wanted));
            Resize(SmSource{source.data(), from.width * bytes, from.width, from.height},
                   {result.data(), size.width * bytes, size.width, size.height}, pixel, filter, scratch.data(), wanted);
            return result;
        };
        // The first call uses a default part and yields the whole picture, from which the expected
        // part is cut out below.
        const std::vector<Byte> all = resize(whole, {}), some = resize(to, part);
        for (std::uint32_t y = 0; y < to.height; ++y)
            for (std::uint32_t i = 0; i < to.width * bytes; ++i)
                ASSERT_NEAR(some[y * to.width * bytes + i], all[((y + part.y) * whole.width + part.x) * bytes + i], 1)
                    << "round " << round;
    }
}

TEST(Resize, TakesTheSamplesThatItMeets) {
    const std::vector<Byte> source{10, 250, 30, 200};
    // If the picture is enlarged by an odd factor, the middle of each enlarged sample has the original value.
    for (const SmFilter filter : {SmFilter::Linear, SmFilter::Lanczos})
        for (std::uint32_t factor = 3; factor < 400; factor += 2) {
            std::vector<Byte> target(source.size() * factor), met;
            const SmTarget rows = Row(target);
            std::vector<Byte> scratch(ResizeScratch({4, 1}, {rows.width, 1}, SmPixel::One, filter));
            Resize(SmSource{source.data(), 4, 4, 1}, rows, SmPixel::One, filter, scratch.data());
            // For a factor of 3, source 1 is met at target 4, whose centre is 4.5 / 3 - 0.5 = 1.
            // There both filters give all other source samples a weight of 0.
            for (std::size_t i = 0; i < source.size(); ++i) met.push_back(target[i * factor + factor / 2]);
            ASSERT_EQ(met, source) << static_cast<int>(filter) << " by " << factor;
        }
}

TEST(Deinterlace, ReplacesCombsAndKeepsLines) {
    const auto deinterlace = [](std::vector<Byte> rows) {
        std::vector<Byte> result(rows.size());
        const auto height = static_cast<std::uint32_t>(rows.size());
        // The picture is one column wide, so each element of the list is a row.
        Deinterlace(SmSource{rows.data(), 1, 1, height}, {result.data(), 1, 1, height}, 12);
        return result;
    };
    // The rows of 90 stand out from both neighbours, as do the nearest rows of their own field.
    // They become the mean of the rows around them, rounded up: 10 and 20 give 15.
    EXPECT_EQ(deinterlace({10, 90, 10, 90, 20, 90, 20}), (std::vector<Byte>{10, 10, 10, 15, 20, 20, 20}));
    // The single line of 90 stays, because the rows two above and two below do not stand out from
    // their neighbours. The steady rise from 20 to 40 is kept, since 30 is brighter than only one
    // neighbour.
    const std::vector<Byte> still{10, 10, 10, 90, 10, 10, 20, 30, 40};
    EXPECT_EQ(deinterlace(still), still);
}

}  // namespace
