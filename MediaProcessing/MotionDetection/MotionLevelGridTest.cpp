#include <cryptopp/zlib.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>

#include "MediaProcessing/MotionDetection/MlgQueryDetails.h"
#include "Primitives/Error/Error.h"

using namespace NmMediaProcessing;
using testing::ElementsAre;

using Bytes = std::vector<std::uint8_t>;

static Bytes MakeGrid(SmMotionLevelGridHeader header, const Bytes& cells) {
    Bytes grid(sizeof header + cells.size());
    std::memcpy(grid.data(), &header, sizeof header);
    std::copy(cells.begin(), cells.end(), grid.begin() + sizeof header);
    return grid;
}

static Bytes Compress(const Bytes& plain) {
    CryptoPP::ZlibCompressor compressor(nullptr, 1);
    compressor.Put(plain.data() + 4, plain.size() - 4);
    compressor.MessageEnd();
    Bytes compressed(4 + compressor.MaxRetrievable());
    std::memcpy(compressed.data(), "0zlm", 4);
    compressor.Get(compressed.data() + 4, compressed.size() - 4);
    return compressed;
}

constexpr SmMotionLevelGridHeader twoByThree{MotionLevelGridMagic, 3, 2, 640, 480, 62258, 2};

TEST(MotionLevelGrid, ReadsPlainAndCompressedAlike) {
    const Bytes plain = MakeGrid(twoByThree, {1, 0, 0, 1, 2, 2, 0, 0, 5, 0, 6, 0, 99});  // one byte too many
    EXPECT_EQ(plain[0], 0x30);
    for (const Bytes& grid : {plain, Compress(plain)}) {
        CmMlgQueryDetails query(grid.data(), grid.size());
        EXPECT_THAT(query.GetCellValues(), ElementsAre(1, 256, 514, 0, 5, 6));
        EXPECT_EQ(query.GetGridWidth(), 3u);
        EXPECT_EQ(query.GetGridHeight(), 2u);
        EXPECT_EQ(query.GetImageWidth(), 640u);
        EXPECT_EQ(query.GetImageHeight(), 480u);
        EXPECT_NEAR(query.GetSensitivity(), 0.95, 1 / 65535.0);
    }
}

struct SmBadGridCase {
    const char* name;
    Bytes bytes;
    std::uint32_t code;
    const char* text;
};
class CmBadGrid : public testing::TestWithParam<SmBadGridCase> {};

TEST_P(CmBadGrid, IsRefusedAtEveryQuery) {
    const Bytes& bytes = GetParam().bytes;
    CmMlgQueryDetails query(bytes.data(), bytes.size());
    for (int i = 0; i < 2; ++i) {
        try {
            (void)query.GetGridWidth();
            FAIL();
        } catch (const NmError::CmIntegrityError& error) {
            EXPECT_EQ(error.GetErrorCode(), GetParam().code);
            EXPECT_THAT(error.what(), testing::EndsWith(GetParam().text));
        }
    }
}

static SmMotionLevelGridHeader With(std::uint32_t width, std::uint32_t height, std::uint32_t encoding) {
    return {MotionLevelGridMagic, width, height, 640, 480, 0, encoding};
}
static Bytes CutOff(Bytes bytes) {
    bytes.pop_back();
    return bytes;
}
static Bytes Bomb() { return Compress(Bytes((std::size_t{1} << 26) + 100)); }

INSTANTIATE_TEST_SUITE_P(
    , CmBadGrid,
    testing::Values(SmBadGridCase{"NoMagic", {1, 2, 3}, 1, "too short to hold magic"},
                    SmBadGridCase{"NoHeader", Bytes(27), 2, "data length too short"},
                    SmBadGridCase{"AnotherMagic", Bytes(28), 1, "Bad header magic"},
                    SmBadGridCase{"CellsMissing", MakeGrid(With(2, 2, 1), {1, 2, 3}), 1, "seems truncated"},
                    SmBadGridCase{"OddEncoding", MakeGrid(With(1, 1, 3), {1, 2, 3}), 1, "Illegal encoding"},
                    SmBadGridCase{"SizeWrapsAround", MakeGrid(With(0x10000, 0x10000, 1), {}), 1, "seems corrupted"},
                    SmBadGridCase{"StreamCutOff", CutOff(Compress(MakeGrid(With(1, 1, 1), {1}))), 1,
                                  "invalid motion level grid data"},
                    SmBadGridCase{"GrowsWithoutEnd", Bomb(), 1, "invalid motion level grid data"}),
    [](const auto& info) { return std::string(info.param.name); });
