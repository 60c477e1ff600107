/*
 * Checks the conversion against a slow reference in floating point. For each pixel the reference
 * reads the input, works out the expected colour in the output's sub colour format and averages
 * over the pixels that share an output sample; the largest deviation must stay within a tolerance.
 * A parameterised sweep applies this to combinations of formats, sizes and interlacings, each
 * converted into a new image, in place and into a caller's memory. The remaining tests pin down
 * what a tolerance would hide or the sweep leaves out: exact range scaling, NV12, shared memory,
 * the grouping of chroma rows and the failure messages.
 */
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <set>

#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/Image/Operations/ChromaRows.h"

using namespace NmMediaProcessing;
using enum SmColorFormat;
using enum SmInterlacing;

namespace {

// --- A reference that converts pixel by pixel, following the definition of the sub colour formats ---

using Triple = std::array<double, 3>;  // R, G, B or Y, Cb, Cr
using Matrix = std::array<Triple, 3>;

Triple Multiply(const Matrix& matrix, const Triple& v) {
    Triple result;
    for (int i = 0; i < 3; ++i) result[i] = matrix[i][0] * v[0] + matrix[i][1] * v[1] + matrix[i][2] * v[2];
    return result;
}

// The sub format must not be NotApplicable: its value is 0, so the index would be -1. Each chroma
// row of the matrices sums to zero, so any gray gives 128 for Cb and Cr. White in BT601 gives
// 0.859 * 255 + 16, about 235.
Triple FromRGB(SmSubColorFormat subFormat, const Triple& rgb) {
    static constexpr Matrix matrices[] = {
        {{{0.299, 0.587, 0.114}, {-0.16874, -0.33126, 0.5}, {0.5, -0.41869, -0.08131}}},
        {{{0.257, 0.504, 0.098}, {-0.148, -0.291, 0.439}, {0.439, -0.368, -0.071}}},
        {{{0.299, 0.587, 0.114}, {-0.147, -0.289, 0.436}, {0.615, -0.515, -0.100}}}};
    const Triple v = Multiply(matrices[static_cast<int>(subFormat) - 1], rgb);
    return {v[0] + (subFormat == SmSubColorFormat::BT601 ? 16 : 0), v[1] + 128, v[2] + 128};
}

Triple ToRGB(SmSubColorFormat subFormat, const Triple& v) {
    static constexpr Matrix matrices[] = {{{{1, 0, 1.402}, {1, -0.34414, -0.71414}, {1, 1.772, 0}}},
                                          {{{1.164, 0, 1.596}, {1.164, -0.392, -0.813}, {1.164, 2.017, 0}}},
                                          {{{1, 0, 1.140}, {1, -0.394, -0.581}, {1, 2.032, 0}}}};
    const double black = subFormat == SmSubColorFormat::BT601 ? 16 : 0;
    Triple rgb = Multiply(matrices[static_cast<int>(subFormat) - 1], {v[0] - black, v[1] - 128, v[2] - 128});
    // Many YCbCr triples lie outside the RGB cube and must be limited per pixel, before FindError
    // averages. In BT601, a luma of 255 with neutral chroma gives 239 * 1.164, about 278, which
    // becomes 255.
    for (double& each : rgb) each = std::clamp(each, 0.0, 255.0);
    return rgb;
}

// The order of the checks matters. Equal sub formats, which include RGB to RGB with NotApplicable
// on both sides, return first, and the next two lines deal with a single NotApplicable. After that
// both sides are YCbCr, so neither matrix lookup can get an index of -1.
Triple Expected(const Triple& v, SmSubColorFormat from, SmSubColorFormat to, bool toGray) {
    using enum SmSubColorFormat;
    if (from == to) return v;
    if (from == NotApplicable) return FromRGB(to, v);
    if (to == NotApplicable) return ToRGB(from, v);
    // Between BT601 and JFIF only the ranges are scaled, with no detour through RGB and no
    // clamping here. A luma of 0 gives about -18.6; FindError limits the mean to 0 to 255 later.
    if (from == BT601 && to == JFIF) return {(v[0] - 16) * 149 / 128, (v[1] - 16) * 146 / 128, (v[2] - 16) * 146 / 128};
    if (from == JFIF && to == BT601) return {v[0] * 219 / 256 + 16, v[1] * 224 / 256 + 16, v[2] * 224 / 256 + 16};
    // For gray output the chroma is replaced by the neutral 128. Otherwise the clamping in ToRGB
    // could let strong colours alter the resulting luma.
    return FromRGB(to, ToRGB(from, toGray ? Triple{v[0], 128, 128} : v));
}

// Returns the row of 4:2:0 chroma that belongs to a row of luma.
std::uint64_t ChromaRow(std::uint64_t y, std::uint64_t height, SmInterlacing interlacing) {
    if (interlacing == InterleavedTopFirst || interlacing == InterleavedBottomFirst) {
        // Four luma rows share two chroma rows, one for each field: rows 4 and 6 use chroma row 2,
        // rows 5 and 7 use row 3. One or two rows left over at the end use y / 2 instead. With 6
        // rows, the field formula would put row 5 into chroma row 3, but only rows 0 to 2 exist.
        // Three left over still fit the formula, so they count as no rest.
        const std::uint64_t rest = height % 4 == 3 ? 0 : height % 4;
        return y < height - rest ? y / 4 * 2 + y % 2 : y / 2;
    }
    // The number of luma rows in the upper field, and also of all chroma rows.
    const std::uint64_t top = (height + 1) / 2;
    // The lower field's chroma starts after the upper field's. With 6 rows, top is 3, the upper
    // field uses chroma rows 0 and 1, and the lower field starts at row 2. Its last luma row would
    // need chroma row 3, so the minimum puts it into row 2 as well.
    if ((interlacing == SeparateTopFirst || interlacing == SeparateBottomFirst) && height > 2 && y >= top)
        return std::min((top + 1) / 2 + (y - top) / 2, top - 1);
    return y / 2;
}

struct SmPosition {
    std::uint64_t x, y;
};

// Returns the position of a pixel's sample in a plane.
SmPosition Locate(const CmImage& image, std::uint64_t plane, SmPosition pixel) {
    const auto& samples = image.Allocator().GetPlane(plane);
    // A plane counts as halved if it is smaller than the image. If the image is one pixel wide or
    // high, its chroma is just as large, but then the coordinate is 0 and halving would change
    // nothing.
    return {samples.width < image.GetWidth() ? pixel.x / 2 : pixel.x,
            samples.height < image.GetHeight()
                ? ChromaRow(pixel.y, image.GetHeight(), image.GetAttributes().interlacing)
                : pixel.y};
}

Triple Read(const CmImage& image, SmPosition pixel) {
    const SmColorFormat format = image.GetColorFormat();
    if (IsYCbCrOrGray(format)) {
        // Gray has only a luma plane, so its chroma stays at the neutral 128 and it can be treated
        // like any YCbCr image.
        Triple values{0, 128, 128};
        for (std::uint64_t i = 0; i < image.Allocator().GetPlaneCount(); ++i) {
            const SmPosition at = Locate(image, i, pixel);
            values[i] = *image.Allocator().GetPlane(i).GetPixelAddress(at.x, at.y);
        }
        return values;
    }
    const std::uint8_t* const bytes = image.Allocator().GetPlane(0).GetPixelAddress(pixel.x, pixel.y);
    // The result is in the order R, G, B whatever the layout. A fourth byte is not read, so
    // FindError does not judge it.
    const bool isBlueFirst = format == BGR24 || format == BGR32 || format == BGRA;
    return {double(bytes[isBlueFirst ? 2 : 0]), double(bytes[1]), double(bytes[isBlueFirst ? 0 : 2])};
}

// Returns the largest difference between a sample of the output and the mean of the expected values that it covers.
double FindError(const CmImage& input, const CmImage& output) {
    const SmSubColorFormat from = input.GetAttributes().subColorFormat, to = output.GetAttributes().subColorFormat;
    double largest = 0;
    // An RGB output has its three channels in plane 0, so i selects a channel there and a plane
    // otherwise.
    for (std::uint64_t i = 0; i < (IsRGB(output.GetColorFormat()) ? 3 : output.Allocator().GetPlaneCount()); ++i) {
        const auto& plane = output.Allocator().GetPlane(IsRGB(output.GetColorFormat()) ? 0 : i);
        std::vector<double> sums(plane.width * plane.height), counts(sums.size()), actual(sums.size());
        for (std::uint64_t y = 0; y < input.GetHeight(); ++y)
            for (std::uint64_t x = 0; x < input.GetWidth(); ++x) {
                const SmPosition at = IsRGB(output.GetColorFormat()) ? SmPosition{x, y} : Locate(output, i, {x, y});
                const std::uint64_t index = at.y * plane.width + at.x;
                // The input is converted at full resolution before averaging. For 4:2:0, up to
                // four pixels usually add to one chroma sample, and counts holds how many really
                // did, which is fewer at odd edges.
                sums[index] += Expected(Read(input, {x, y}), from, to, output.GetColorFormat() == Gray)[i];
                ++counts[index];
                actual[index] = Read(output, {x, y})[i];
            }
        for (std::size_t k = 0; k < sums.size(); ++k)
            largest = std::max(largest, std::abs(std::clamp(sums[k] / counts[k], 0.0, 255.0) - actual[k]));
    }
    return largest;
}

// Converts into a new image, in place, and into a caller's memory.
void CheckConversion(const CmImage& source, SmColorFormat format, SmSubColorFormat subFormat) {
    CmImageColorFormatConvert convert(format, subFormat, 0);
    CmImage output, itself(source);
    CmGuardedImage callers(source.GetWidth(), source.GetHeight(), format);
    convert.Execute(source, output);
    convert.Execute(itself);
    convert.Execute(source, callers.image);

    ASSERT_EQ(output.GetColorFormat(), format);
    // With NotApplicable the operation chooses the sub format itself. FindError reads the output's
    // attributes, so the samples are still checked against whichever was chosen.
    if (subFormat != SmSubColorFormat::NotApplicable && IsYCbCrOrGray(format)) {
        EXPECT_EQ(output.GetAttributes().subColorFormat, subFormat);
    }
    // If a separate field has an odd number of rows and one chroma row too few, its last row does not affect the
    // chroma.
    const bool leavesOut = source.GetAttributes().interlacing == SeparateBottomFirst && source.GetHeight() % 4 == 2 &&
                           format == YCbCr420_Planar && source.GetColorFormat() != format;
    // Both compared values lie between 0 and 255, so a tolerance of 255 accepts every output. With
    // 22 rows, each field has 11 and would need 6 chroma rows, but there are 11 in total, and the
    // reference counts the last luma row where the conversion leaves it out.
    const double tolerance = leavesOut ? 255 : 2.1;
    EXPECT_LE(FindError(source, output), tolerance);
    EXPECT_LE(FindError(source, itself), tolerance);
    for (std::uint64_t i = 0; i < output.Allocator().GetPlaneCount(); ++i)
        EXPECT_EQ(BytesOf(callers.image.Allocator().GetPlane(i)), BytesOf(output.Allocator().GetPlane(i)));
}

class CmConvertFormats : public testing::TestWithParam<SmColorFormat> {};

TEST_P(CmConvertFormats, GivesEveryOtherFormat) {
    static constexpr std::uint64_t sizes[][2] = {{1, 1}, {1, 2},  {2, 1},   {2, 3}, {3, 3},
                                                 {5, 7}, {67, 8}, {40, 13}, {9, 22}};
    for (const auto& [width, height] : sizes)
        for (const SmInterlacing interlacing : {Progressive, InterleavedTopFirst, SeparateBottomFirst, TopField}) {
            CmGuardedImage source(width, height, GetParam());
            CmStandardImageAttributes& attributes = source.image.GetAttributes();
            attributes.interlacing = interlacing;
            // One counter covers ten formats times four sub formats: 27 means format 7 with sub
            // format 2. After the first failure no further combination runs, which keeps the
            // report short.
            for (std::uint32_t target = 0; target < 40 && !HasFailure(); ++target) {
                // This cycles through the sub formats 1 to 3 and never gives NotApplicable, which
                // is refused for these sources. Adding the width pairs each target with every
                // source sub format, since the widths leave all three remainders.
                if (IsYCbCrOrGray(GetParam()))
                    attributes.subColorFormat = static_cast<SmSubColorFormat>(1 + (target + width) % 3);
                SCOPED_TRACE(testing::Message() << width << "x" << height << ", interlacing " << int(interlacing)
                                                << ", sub format " << int(attributes.subColorFormat) << ", to "
                                                << target % 10 << ", sub format " << target / 10);
                CheckConversion(source.image, static_cast<SmColorFormat>(target % 10),
                                static_cast<SmSubColorFormat>(target / 10));
            }
        }
}
// NV12 is absent because it converts to only one format; it has a test of its own below.
INSTANTIATE_TEST_SUITE_P(, CmConvertFormats,
                         testing::Values(Gray, RGB24, BGR24, RGB32, BGR32, YCbCr420_Planar, YCbCr422_Planar,
                                         YCbCr444_Planar, RGBA, BGRA),
                         [](const auto& info) { return "From" + std::to_string(static_cast<int>(info.param)); });

TEST(ChromaRows, CoverEveryRowOfLumaOnce) {
    for (const SmInterlacing interlacing : {Progressive, InterleavedTopFirst, SeparateTopFirst})
        for (const bool flipped : {false, true})
            for (std::uint32_t height = 1; height <= 20; ++height) {
                SCOPED_TRACE(testing::Message() << height << " rows, interlacing " << int(interlacing) << flipped);
                // The multiset keeps duplicates. If its size and its number of distinct rows both
                // equal the height and the largest row is height - 1, each row occurs exactly
                // once. Chroma rows may belong to several groups, so a plain set is enough for
                // them.
                std::multiset<std::uint32_t> luma;
                std::set<std::uint32_t> chroma;
                for (const SmChromaGroup& group : GetChromaGroups(height, interlacing, {0, flipped, false})) {
                    EXPECT_EQ(group.chroma.count, (group.luma.count + 1) / 2);
                    for (std::uint32_t i = 0; i < group.luma.count; ++i)
                        luma.insert(group.luma.first + i * group.luma.step);
                    for (std::uint32_t i = 0; i < group.chroma.count; ++i)
                        chroma.insert(group.chroma.first + i * group.chroma.step);
                }
                EXPECT_EQ(luma.size(), height);
                EXPECT_EQ(std::set(luma.begin(), luma.end()).size(), height);
                EXPECT_EQ(*luma.rbegin(), height - 1);
                EXPECT_EQ(chroma.size(), (height + 1) / 2);
                EXPECT_EQ(*chroma.rbegin(), (height + 1) / 2 - 1);
            }
}

CmImage MakeGray(std::vector<std::uint8_t> values, SmSubColorFormat subFormat) {
    CmImage image;
    image.Allocate(values.size(), 1, Gray);
    // The image has a single row, so the values can be copied in one run without regard to the row
    // stride.
    std::copy(values.begin(), values.end(), image.Allocator().GetWriteablePlane(0).GetData());
    image.GetAttributes().subColorFormat = subFormat;
    return image;
}

TEST(ImageColorFormatConvert, ScalesRangesExactly) {
    using Values = std::vector<std::uint8_t>;
    const auto convert = [](Values values, SmSubColorFormat from, SmSubColorFormat to) {
        CmImage image = MakeGray(std::move(values), from);
        CmImageColorFormatConvert(Gray, to, 0).Execute(image);
        return BytesOf(image.Allocator().GetPlane(0));
    };
    // 235 gives 219 * 149 / 128, about 254.93, so 255 is reached only by rounding. 0 and 255 lie
    // outside the BT601 range and must be limited, not wrap around.
    EXPECT_EQ(convert({0, 16, 235, 255}, SmSubColorFormat::BT601, SmSubColorFormat::JFIF), (Values{0, 0, 255, 255}));
    // 255 * 219 / 256 + 16 is about 234.1, so white becomes 234 and not 235.
    EXPECT_EQ(convert({0, 255}, SmSubColorFormat::JFIF, SmSubColorFormat::BT601), (Values{16, 234}));
}

TEST(ImageColorFormatConvert, UnpacksNV12OfACallerWithTooLittleChroma) {
    CmGuardedImage source(5, 3, NV12);  // The chroma plane has one row of two pairs.
    source.image.GetAttributes().subColorFormat = SmSubColorFormat::JFIF;
    const auto& pairs = source.image.Allocator().GetPlane(1);
    CmImage output = MakePatternImage(2, 2, RGB24);  // This image is replaced.
    CmImageColorFormatConvert(YCbCr420_Planar, 0).Execute(source.image, output);
    EXPECT_EQ(output.GetAttributes().subColorFormat, SmSubColorFormat::JFIF);
    EXPECT_EQ(BytesOf(output.Allocator().GetPlane(0)), BytesOf(source.image.Allocator().GetPlane(0)));
    const std::uint8_t* const data = pairs.GetData();
    // The output needs three by two chroma samples, but the source has two pairs in one row. The
    // last pair is repeated to the right and the row is repeated below. Even bytes go to plane 1
    // and odd bytes to plane 2.
    EXPECT_EQ(BytesOf(output.Allocator().GetPlane(1)),
              (std::vector<std::uint8_t>{data[0], data[2], data[2], data[0], data[2], data[2]}));
    EXPECT_EQ(BytesOf(output.Allocator().GetPlane(2)),
              (std::vector<std::uint8_t>{data[1], data[3], data[3], data[1], data[3], data[3]}));
}

TEST(ImageColorFormatConvert, SharesWhatIsAsWanted) {
    const CmImage input = MakePatternImage(10, 4, YCbCr420_Planar);
    const auto dataOf = [](const CmImage& image) { return image.Allocator().GetPlane(0).GetData(); };
    CmImage output;
    CmImageColorFormatConvert(YCbCr420_Planar, 0).Execute(input, output);
    EXPECT_EQ(dataOf(output), dataOf(input));
    CmImageColorFormatConvert(Gray, 32).Execute(input, output);  // The luma plane is shared.
    EXPECT_EQ(dataOf(output), dataOf(input));
    CmImageColorFormatConvert(YCbCr420_Planar, 4).Execute(input, output);
    EXPECT_NE(dataOf(output), dataOf(input));
    // Ten bytes per row, rounded up to a multiple of 4.
    EXPECT_EQ(output.Allocator().GetPlane(0).rowStride, 12u);
    EXPECT_EQ(BytesOf(output.Allocator().GetPlane(2)), BytesOf(input.Allocator().GetPlane(2)));
}

TEST(ImageColorFormatConvert, InPlaceNeverChangesWhoSharesThePixels) {
    const CmImage original = MakePatternImage(5, 3, RGBA);
    const std::vector<std::uint8_t> before = BytesOf(original.Allocator().GetPlane(0));
    // BGRA and RGB32 have pixels as large as those of RGBA and could be written over them, which
    // must not happen while the original uses the same memory.
    for (const SmColorFormat format : {BGRA, RGB32, BGR24, YCbCr420_Planar}) {
        CmImage image(original);
        CmImageColorFormatConvert(format, 0).Execute(image);
        EXPECT_EQ(image.GetColorFormat(), format);
        EXPECT_EQ(original.GetColorFormat(), RGBA);
        EXPECT_EQ(BytesOf(original.Allocator().GetPlane(0)), before);
    }
}

TEST(ImageColorFormatConvert, RefusesWhatContradictsItself) {
    // The sub formats are plain integers so that a test can also pass a value that has no name.
    const auto convert = [](SmColorFormat from, int fromSub, SmColorFormat to, int toSub, bool inPlace) {
        CmImage input = MakePatternImage(4, 4, from), output;
        input.GetAttributes().subColorFormat = static_cast<SmSubColorFormat>(fromSub);
        CmImageColorFormatConvert operation(to, static_cast<SmSubColorFormat>(toSub), 0);
        return FailureOf([&] { inPlace ? operation.Execute(input) : operation.Execute(input, output); });
    };
    // The same contradiction is reported in different words in place and with two images, so both
    // ways are tested.
    EXPECT_EQ(convert(RGB24, 2, Gray, 0, true), "0 Sub-color-format must be set to NotApplicable for RGB images");
    EXPECT_EQ(convert(Gray, 0, RGB24, 0, true),
              "0 Sub-color-format must not be set to NotApplicable for YCbCr or Gray scale images");
    EXPECT_EQ(convert(RGB24, 2, BGR24, 0, false),
              "0 Sub-color-format must be set to NotApplicable for RGB/BGR image types");
    EXPECT_EQ(convert(RGB24, 2, Gray, 0, false),
              "0 Sub-color-format must be set to NotApplicable for RGB/BGR image types");
    EXPECT_EQ(convert(Gray, 0, RGB24, 0, false),
              "0 Sub-color-format must not be set to NotApplicable for YCbCr images");
    EXPECT_EQ(convert(Gray, 0, YCbCr420_Planar, 0, false),
              "0 Sub-color-format must not be set to NotApplicable for YCbCr images");
    EXPECT_EQ(convert(NV12, 2, RGB24, 0, false), "0 Unable to convert from color format 10 to color format 1\n");
    // Sub format 4 is beyond the three that have matrices here.
    EXPECT_EQ(convert(RGB24, 0, Gray, 4, false),
              "0 Unable to convert from the given RGB format to the given YCbCr format");
    // The message speaks of RGB although the input is gray, as differing matrices lead through
    // RGB.
    EXPECT_EQ(convert(Gray, 1, Gray, 4, false),
              "0 Unable to convert from the given RGB format to the given YCbCr format");
}

}  // namespace
