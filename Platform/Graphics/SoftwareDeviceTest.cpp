/*
 * Checks the software device through its public interface: size limits, clearing of unwritten
 * memory, clipping, chroma, sharing between adapters, and the pace of the presenter. The device
 * tests make and read back textures through the CmTextureMaker base, so expected values are plain
 * bytes, row after row. The last test goes through GetGraphics instead and needs no fixture.
 */
#include <gtest/gtest.h>

#include <limits>
#include <thread>

#include "Platform/Graphics/TexturesForTests.h"

namespace NmPlatform {
namespace {

using enum SmTextureFormat;
constexpr auto Ok = SmGraphicsStatus::Ok, Invalid = SmGraphicsStatus::InvalidArgument;

class CmSoftwareDeviceTest : public testing::Test, protected CmTextureMaker {};

TEST_F(CmSoftwareDeviceTest, RefusesSidesOutOfRange) {
    TexturePtr texture;
    EXPECT_EQ(device->CreateTexture({0, 1, BGRA}, nullptr, texture), Invalid);
    EXPECT_EQ(device->CreateTexture({1, 32768, BGRA}, nullptr, texture), Invalid);
    // These sides pass the limit, but 32767 rows of 131072 bytes come to 4,294,836,224 bytes,
    // which the allocation has to refuse.
    EXPECT_EQ(device->CreateTexture({32767, 32767, BGRA}, nullptr, texture), SmGraphicsStatus::OutOfMemory);
    EXPECT_EQ(texture, nullptr);
}

TEST_F(CmSoftwareDeviceTest, NewTextureNeverShowsAnEarlierPicture) {
    MakeNoise(512, 512, Gray);  // Its memory goes back to the store.
    const TexturePtr texture = MakeEmpty(512, 512, Gray);
    TexturePlanes planes;
    ASSERT_EQ(device->Map(*texture, SmMapAccess::Overwrite, planes), Ok);
    // Unchanged leaves the texture unwritten, so the first read has to clear it.
    device->Unmap(*texture, SmMapOutcome::Unchanged);
    const auto read = [&] { EXPECT_EQ(Read(*texture), Bytes(512 * 512, 0)); };
    // Two threads race for that first read. The jthread is declared last, so it joins before the
    // texture and the lambda go away.
    const std::jthread other(read);
    read();
}

TEST_F(CmSoftwareDeviceTest, CopyIsClippedToBothTextures) {
    // The extreme case needs 64-bit clipping: moving Min up to 0 pushes x from Max to 4294967295,
    // past the target, and nothing is copied.
    constexpr std::int32_t Min = std::numeric_limits<std::int32_t>::min(), Max = ~Min;
    const struct {
        const char* name;
        SmRectangle region;
        std::int32_t x, y;
        Bytes expected;
    } cases[] = {
        {"Whole", {0, 0, 3, 2}, 0, 0, {1, 2, 3, 4, 5, 6}},
        {"BeyondTheTarget", {0, 0, 3, 2}, 2, 1, {0, 0, 0, 0, 0, 1}},
        {"BeforeTheTarget", {0, 0, 3, 2}, -1, -1, {5, 6, 0, 0, 0, 0}},
        {"BeforeTheSource", {-1, 1, 9, 9}, 0, 0, {0, 4, 5, 0, 0, 0}},
        {"Extreme", {Min, Min, Max, Max}, Max, Min, {0, 0, 0, 0, 0, 0}},
    };
    const TexturePtr source = Make(3, 2, Gray, {1, 2, 3, 4, 5, 6});
    for (const auto& c : cases) {
        const TexturePtr target = MakeEmpty(3, 2, Gray);
        EXPECT_EQ(device->Copy(*source, c.region, *target, c.x, c.y), Ok) << c.name;
        EXPECT_EQ(Read(*target), c.expected) << c.name;
    }
    EXPECT_EQ(device->Copy(*source, {0, 0, 3, 2}, *MakeEmpty(3, 2, BGRA), 0, 0), Invalid);
    // Refused although the two pixels do not overlap.
    EXPECT_EQ(device->Copy(*source, {0, 0, 1, 1}, *source, 1, 1), Invalid);
}

TEST_F(CmSoftwareDeviceTest, CopyOfNV12TakesTheChromaAlong) {
    const TexturePtr source = Make(4, 2, NV12, {1, 2, 3, 4, 5, 6, 7, 8, 10, 11, 12, 13}),
                     target = MakeEmpty(3, 1, NV12);
    // Three luma columns take two chroma pairs, since (3 + 1) / 2 = 2, and the single luma row
    // takes one chroma row.
    ASSERT_EQ(device->Copy(*source, {0, 0, 4, 2}, *target, 0, 0), Ok);
    EXPECT_EQ(Read(*target), (Bytes{1, 2, 3, 10, 11, 12, 13}));
}

TEST_F(CmSoftwareDeviceTest, ClearFillsOnlyItsRectangle) {
    const TexturePtr texture = MakeEmpty(2, 2, BGRA);
    // Clipped to column 1 of both rows. The colour is given red first and read back blue first.
    ASSERT_EQ(device->Clear(*texture, {1, -5, 7, 2}, {1, 2, 3, 4}), Ok);
    EXPECT_EQ(Read(*texture), (Bytes{0, 0, 0, 0, 3, 2, 1, 4, 0, 0, 0, 0, 3, 2, 1, 4}));
}

TEST_F(CmSoftwareDeviceTest, SharedHandleOpensOnlyALiveTextureOfTheSameAdapter) {
    TexturePtr texture = Make(1, 1, Gray, {7}), opened;
    const SmSharedHandle handle = texture->GetSharedHandle();
    const GraphicsDevicePtr foreign = CreateSoftwareDevice(SmAdapterKey{9});
    EXPECT_EQ(foreign->OpenShared(handle, opened), Invalid);
    EXPECT_EQ(foreign->Clear(*texture, {0, 0, 1, 1}, {}), Invalid);
    ASSERT_EQ(CreateSoftwareDevice({})->OpenShared(handle, opened), Ok);
    EXPECT_EQ(Read(*opened), Bytes{7});
    // Both references have to go, as the handle lasts until the final one is released.
    texture = opened = nullptr;
    EXPECT_EQ(device->OpenShared(handle, opened), Invalid);
}

TEST(Graphics, HasOneSoftwareAdapterWhoseOutputIsTheDisplay) {
    std::vector<AdapterPtr> adapters;
    std::vector<DisplayPtr> displays;
    ASSERT_EQ(GetGraphics().GetAdapters(adapters), Ok);
    ASSERT_EQ(GetGraphics().GetDisplays(displays), Ok);
    ASSERT_EQ(adapters.size(), 1u);
    ASSERT_EQ(displays.size(), 1u);
    std::shared_ptr<ImOutput> output;
    EXPECT_EQ(adapters[0]->GetOutput(1, output), SmGraphicsStatus::NotFound);
    ASSERT_EQ(adapters[0]->GetOutput(0, output), Ok);
    SmOutputDescription description;
    SmDisplayIdentifier identifier;
    ASSERT_EQ(output->GetDescription(description), Ok);
    ASSERT_EQ(displays[0]->GetIdentifier(identifier), Ok);
    EXPECT_EQ(description.deviceName, identifier.deviceName);

    PresenterPtr presenter;
    ASSERT_EQ(displays[0]->CreatePresenter(presenter), Ok);
    const auto start = std::chrono::steady_clock::now();
    // The first wait may end almost at once, as it runs to the next grid point. The other two add
    // a period each, 2 * 16,666,666 ns, which is just above 33 ms.
    for (int i = 0; i < 3; ++i) presenter->WaitForVerticalBlank();
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(33));
}

}  // namespace
}  // namespace NmPlatform
