/*
 * Checks the histogram grid on small gray images and hand-made bytes, and the sensitivity
 * threshold on patterns of known differences. MakeGray builds pictures from a short list of
 * samples, and MakeGrid puts a header in front of cell bytes, both for the expected output and for
 * damaged input. The grid tests send data through Update, Serialize and Deserialize, so that
 * writing and reading confirm each other.
 */
#include "MediaProcessing/MotionDetection/MotionHistogramGrid.h"

#include <gmock/gmock.h>

#include <cstring>

#include "MediaProcessing/Image/ImageTesting.h"
#include "MediaProcessing/MotionDetection/MotionSensitivityThreshold.h"

namespace NmMediaProcessing {
namespace {

using Bytes = std::vector<std::uint8_t>;

// The samples are repeated to fill the image.
CmImage MakeGray(std::uint64_t width, std::uint64_t height, const Bytes& samples,
                 SmSubColorFormat range = SmSubColorFormat::JFIF) {
    CmImage image = MakePatternImage(width, height, SmColorFormat::Gray);
    image.GetAttributes().subColorFormat = range;
    const auto& plane = image.Allocator().GetWriteablePlane(0);
    // Samples run on from row to row: at width 4, the fifth one lands at the start of the second
    // row.
    for (std::uint64_t i = 0; i < width * height; ++i)
        *plane.GetPixelAddress(i % width, i / width) = samples[i % samples.size()];
    return image;
}

Bytes MakeGrid(SmMotionHistogramGridHeader header, Bytes cells) {
    cells.insert(cells.begin(), sizeof header, 0);
    // The header consists of eight 32-bit fields without padding, so on a little-endian machine
    // its memory has the layout of the serialized form.
    std::memcpy(cells.data(), &header, sizeof header);
    return cells;
}

constexpr std::uint32_t Magic = MotionHistogramGridMagic;

TEST(MotionHistogramGrid, StoresCumulativeCountsUpToTheLargestDifference) {
    CmMotionHistogramGrid grid, copy;
    grid.Update(MakeGray(4, 2, {10}), MakeGray(4, 2, {10, 13, 10, 10, 7, 17, 10, 10}), 2, 1);
    const Bytes bytes = grid.Serialize();
    // The left cell has the differences 0, 3, 3 and 7. Its highest bin is 7, three pixels differ
    // by at least 1 to 3 levels, and one by at least 4 to 7. The right cell has none and takes one
    // byte, so the total is 32 + 8 + 1 = 41.
    EXPECT_EQ(bytes, MakeGrid({Magic, 41, 2, 1, 255, 1, 4, 2}, {7, 3, 3, 3, 1, 1, 1, 1, 0}));
    EXPECT_EQ(copy.Deserialize(bytes), 9u);
    EXPECT_EQ(copy.GetHistogram(0, 0), (CmMotionHistogramGrid::Histogram{4, 3, 3, 3, 1, 1, 1, 1}));
    EXPECT_EQ(copy.GetHistogram(1, 0), CmMotionHistogramGrid::Histogram{4});
    EXPECT_THROW(copy.GetBinValue(2, 0, 0), NmError::CmIntegrityError);

    // The grid was valid until here. The mismatched sizes make the update fail, and the old
    // content must be gone.
    EXPECT_THROW(grid.Update(MakeGray(4, 2, {0}), MakeGray(2, 4, {0}), 2, 1), NmError::CmIntegrityError);
    EXPECT_EQ(FailureOf([&] { grid.Serialize(); }), "1 Cannot serialize invalid motion histogram grid");
}

TEST(MotionHistogramGrid, CountersHoldTheUprightCell) {
    // Over the stored picture the cells would have 7 x 33 pixels. Over the upright one they have 1 x 400.
    CmImage before = MakeGray(400, 33, {0}), after = MakeGray(400, 33, {255});
    before.GetAttributes().orientation = after.GetAttributes().orientation = {1, false, false};
    CmMotionHistogramGrid grid, copy;
    grid.Update(before, after, 64, 1);
    copy.Deserialize(grid.Serialize());
    // All 400 pixels differ by 255, so every bin holds 400, which would be cut off in a 1-byte
    // counter.
    EXPECT_THAT(copy.GetHistogram(0, 0), testing::Each(400));
    EXPECT_THAT(copy.GetHistogram(1, 0), testing::Each(0));
}

TEST(MotionHistogramGrid, RefusesDamagedData) {
    // Each entry passes the checks that come before the one it names. The bytes 0, 1 read as a
    // 2-byte element give 256, one more than the last bin. The cells 2, 1, 1 would be complete,
    // but a total length of 34 leaves the last byte out.
    const std::pair<Bytes, const char*> cases[] = {
        {Bytes(31), "Serialized data length too short"},
        {MakeGrid({Magic + 1, 33, 1, 1, 255, 1, 4, 2}, {0}), "Bad header magic"},
        {MakeGrid({Magic, 35, 1, 1, 255, 3, 4, 2}, {0, 0, 0}), "Illegal encoding"},
        {MakeGrid({Magic, 34, 1, 1, 255, 1, 4, 2}, {0}), "Serialized data seems truncated"},
        {MakeGrid({Magic, 31, 1, 1, 255, 1, 4, 2}, {0}), "Size or length seems corrupted"},
        {MakeGrid({Magic, 33, 65536, 65536, 255, 1, 4, 2}, {0}), "Running out of data"},
        {MakeGrid({Magic, 34, 1, 1, 255, 1, 4, 2}, {2, 1, 1}), "Running out of data"},
        {MakeGrid({Magic, 34, 1, 1, 255, 2, 4, 2}, {0, 1}), "Histogram with too many bins"},
        {MakeGrid({Magic, 34, 1, 1, 255, 1, 4, 2}, {0, 0}), "Parsed size does not match"},
    };
    for (const auto& c : cases) {
        CmMotionHistogramGrid grid;
        EXPECT_EQ(FailureOf([&] { grid.Deserialize(c.first); }),
                  std::string("1 Cannot deserialize invalid grid data. ") + c.second);
        EXPECT_THROW(grid.Serialize(), NmError::CmIntegrityError);
    }
}

TEST(MotionSensitivityThreshold, FollowsTheNoiseAndNotTheMotion) {
    struct SmCase {
        const char* name;
        Bytes differences;
        SmSubColorFormat range;
        double sensitivity;
    };
    // The reference picture is black, so each sample is itself the difference. The 800 pixels are
    // a multiple of every pattern's length, so the samples occur equally often: in the pattern of
    // five, exactly 640 pixels change fully.
    const SmCase cases[] = {
        {"Still", {0}, SmSubColorFormat::JFIF, 250.5 / 255},
        {"StillInVideoRange", {0}, SmSubColorFormat::BT601, 214.5 / 219},
        {"EvenNoiseHasItsQuartileAtOne", {0, 1, 2, 3}, SmSubColorFormat::JFIF, 243.0 / 255},
        {"MovingHalfIsLeftOut", {0, 1, 2, 3, 200, 200, 200, 200}, SmSubColorFormat::JFIF, 243.0 / 255},
        {"MostPixelsChangedFully", {0, 255, 255, 255, 255}, SmSubColorFormat::JFIF, 0.6},
        {"EverythingChanged", {255}, SmSubColorFormat::JFIF, 0.6},
    };
    for (const SmCase& c : cases)
        EXPECT_NEAR(CmMotionSensitivityThreshold::GetMotionSensitivityThreshold(
                        MakeGray(80, 10, {0}, c.range), MakeGray(80, 10, c.differences, c.range)),
                    c.sensitivity, 1e-9)
            << c.name;
}

}  // namespace
}  // namespace NmMediaProcessing
