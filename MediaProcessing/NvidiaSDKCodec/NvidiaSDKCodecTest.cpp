// The parts below the decoder. Decoding on cards is tested in GenericVideo/Cards.
#include <gmock/gmock.h>

#include "MediaProcessing/NvidiaSDKCodec/NvidiaContextManager.h"
#include "MediaProcessing/NvidiaSDKCodec/NvidiaDecoderPool.h"
#include "MediaProcessing/NvidiaSDKCodec/NvidiaImageTransformer.h"
#include "MediaProcessing/NvidiaSDKCodec/NvidiaInformation.h"
#include "Platform/Testing/Cards/TestNvidia.h"
#include "Platform/Testing/TestGraphics.h"
#include "Testing/ManualClock.h"
#include "Testing/OwnProcess.h"
#include "Testing/Resources.h"

namespace NmMediaProcessing {
namespace {

using NmTesting::CountThreads;
using namespace NmHardwareInformation;
using namespace NmPlatform;
using NmTesting::InOwnProcess;
using NmTimeStamp::CmTimeSpan;
using testing::ElementsAre;

// In the order of their IDs: a card without an adapter, one that decodes nothing, and one with an adapter.
CmTestNvidia& InstallMachine() {
    // The adapter at index 1 and card c share the luid {7, 0}, which is how the tests expect c to
    // get DX11Index 1. Adapter 0 matches no card.
    CmTestGraphics::Install({{}, {.vendorId = SmTestAdapter::NvidiaVendor, .luid = {7, 0}}});
    // The cards are installed in the order c, b, a, the reverse of their IDs, so that the sorted
    // list in the first test proves something. Index 0 in SetLoad therefore means c.
    return CmTestNvidia::Install({{.busId = "c", .luid = {7, 0}, .load = {30, {40, 61}, 1024}},
                                  {.busId = "b", .computeMajor = 2},
                                  {.busId = "a", .name = "Older", .computeMajor = 5}});
}

// Checks first what Start has read about the cards, then what the background thread changes in the
// loads. The manual clock decides when that thread goes on.
TEST(NvidiaInformation, DescribesTheCardsThatDecodeAndFollowsTheirLoad) {
    InOwnProcess([] {
        NmTesting::CmManualClock clock;
        CmTestNvidia& nvidia = InstallMachine();
        CmNvidiaInformation information;
        information.Start();
        ASSERT_TRUE(information.IsAvailable());
        EXPECT_THAT(information.GetDeviceIds(), ElementsAre("a", "c"));
        EXPECT_EQ(information.GetDeviceName("a"), "Older");
        EXPECT_EQ(information.GetDeviceName("b"), "Unknown");
        EXPECT_EQ(information.GetDevice("a")->HardwareDevice->DX11Index, NoAdapter);
        EXPECT_EQ(information.GetDevice("c")->HardwareDevice->DX11Index, 1);
        // A width of 4097 is more than either decoding card takes for H264, so the result is empty
        // rather than an error.
        EXPECT_TRUE(information.GetSuitableDevices({SmDecodingCodec::H264, 4097, 16}).empty());
        EXPECT_EQ(nvidia.DescribeWhatIsAlive(), "");

        // Only c suits H265 here, although a decodes too. The size check comes before at("c"), so
        // that a wrong selection shows up as such.
        const auto getLoad = [&] {
            const auto loads = information.GetSuitableDevices({SmDecodingCodec::H265, 64, 64});
            EXPECT_EQ(loads.size(), 1u);
            const SmNvidiaDeviceLoad& load = loads.at("c");
            return std::vector{load.DecoderUtilization, load.GpuUtilization, load.MemoryUtilization};
        };
        // The two values 40 and 61 give (40 + 61) / 2 = 50.5, which is cut to 50.
        EXPECT_THAT(getLoad(), ElementsAre(30, 50, 25));
        // The thread must already wait on the clock. Otherwise it could read the new load too
        // early, and the deadline below would not be the one that is meant.
        clock.AwaitWaiters(1);
        nvidia.SetLoad(0, {.decoder = 95});
        // With the memory query failing, the memory figure must stay at its last value, 25, while
        // the other two still change to 95 and 0.
        nvidia.Calls().Fail("GetMemory", SmNvmlStatus::Unknown, CmCallScript::Always);
        EXPECT_EQ(clock.AdvanceToNextDeadline(), CmTimeSpan::FromMilliseconds(500));
        // Once the thread waits again, it has finished its update, and the new load can be read
        // without a race.
        clock.AwaitWaiters(1);
        EXPECT_THAT(getLoad(), ElementsAre(95, 0, 25));
    });
}

// Each round lets one driver call fail for good, and the first round installs no machine at all. A
// round has its own process, so that no state of the singletons reaches the next one.
TEST(NvidiaInformation, AfterAFailedInitializationNoCardIsAvailableAndNoThreadRuns) {
    for (const std::string call : {"", "InitializeManagement", "InitializeCuda", "GetCardCount", "GetCard", "GetBusId",
                                   "GetDeviceByBusId", "GetProperties", "GetMemory", "CreateContext", "PopContext",
                                   "GetName", "GetCurrentContext", "PushContext", "GetCapabilities"}) {
        SCOPED_TRACE(call);
        InOwnProcess([&] {
            CmTestNvidia* const nvidia = call.empty() ? nullptr : &InstallMachine();
            if (nvidia != nullptr) nvidia->Calls().Fail(call, SmCudaStatus::Unknown, CmCallScript::Always);
            // Counted after the machine is installed, so that a difference can only come from the
            // information object.
            const std::ptrdiff_t threads = CountThreads();
            CmNvidiaInformation information;
            information.Start();
            // A second Start after the failure must not leave a thread or a driver object behind
            // either.
            information.Start();
            EXPECT_FALSE(information.IsAvailable());
            EXPECT_EQ(CountThreads(), threads);
            EXPECT_EQ(nvidia != nullptr ? nvidia->DescribeWhatIsAlive() : "", "");
        });
    }
}

// Follows three decoder handles through the pool: first stays lent for most of the test, second
// goes back and is lent again, and a third decoder with other parameters is destroyed at once.
TEST(NvidiaDecoderPool, ReusesIdleDecodersAndDestroysThemInTime) {
    InOwnProcess([] {
        // Sleeps move the clock on, so the waits between attempts to create a decoder take no real
        // time.
        NmTesting::CmManualClock clock(NmTesting::SmSleeps::AdvanceTheClock);
        CmTestNvidia& nvidia = InstallMachine();
        const CmNvidiaContextChecker context("c");
        CmNvidiaDecoderPool& pool = CmNvidiaDecoderPool::GetInstance();
        // Goes on by one deadline for each second, then waits until the pool's thread sleeps
        // again, so that the count includes what it has just destroyed.
        const auto pass = [&](int seconds) {
            for (; seconds > 0; --seconds) clock.AdvanceToNextDeadline();
            clock.AwaitWaiters(1);
            return nvidia.GetDecoderCount();
        };
        using enum CmNvidiaDecoderPool::SmFate;
        SmNvdecDecoderParameters parameters{.width = 64, .height = 48, .decodeSurfaces = 4};
        SmNvdecDecoder first{}, second{}, third{};
        // The 39 failures are used up within two calls: the first gives up with OutOfMemory, and
        // the next gets its decoder. A call therefore tries more than once.
        nvidia.Calls().Fail("CreateDecoder", SmCudaStatus::OutOfMemory, 39);
        EXPECT_EQ(pool.AcquireDecoder("c", parameters, first), SmCudaStatus::OutOfMemory);
        ASSERT_EQ(pool.AcquireDecoder("c", parameters, first), SmCudaStatus::Success);
        ASSERT_EQ(pool.AcquireDecoder("c", parameters, second), SmCudaStatus::Success);
        EXPECT_NE(first, second);

        // The decoder belongs to c. Naming the wrong card is refused and leaves it lent, so the
        // next line can still return it.
        EXPECT_FALSE(pool.ReleaseDecoder("a", second, Keep));
        EXPECT_TRUE(pool.ReleaseDecoder("c", second, Keep));
        // An idle decoder that was created without intraOnly also serves a request with it.
        parameters.intraOnly = true;
        ASSERT_EQ(pool.AcquireDecoder("c", parameters, third), SmCudaStatus::Success);
        EXPECT_EQ(third, second);
        pool.ReleaseDecoder("c", third, Keep);
        // Five surfaces do not fit the idle decoder with four, so a further one is created. After
        // its destruction two remain: first, which is lent, and second, which is idle.
        ++parameters.decodeSurfaces;
        ASSERT_EQ(pool.AcquireDecoder("c", parameters, third), SmCudaStatus::Success);
        pool.ReleaseDecoder("c", third, Destroy);
        EXPECT_EQ(pass(29), 2u);
        // The idle decoder goes at the 30th second, while first is still lent.
        EXPECT_EQ(pass(1), 1u);
        pool.ReleaseDecoder("c", first, Keep);
        EXPECT_EQ(pass(4), 1u);
        // With no decoder lent, the last idle one goes after 5 seconds instead of 30.
        EXPECT_EQ(pass(1), 0u);
    });
}

TEST(NvidiaContextChecker, BindsItsOwnCardWhateverIsCurrent) {
    InOwnProcess([] {
        CmTestNvidia& nvidia = InstallMachine();
        EXPECT_THROW(CmNvidiaContextChecker("missing"), NmError::CmIntegrityError);
        {
            const CmNvidiaContextChecker outer("a");
            SmCudaStream stream;
            ASSERT_EQ(Cuda().CreateStream(stream), SmCudaStatus::Success);
            {
                const CmNvidiaContextChecker other("c"), same("c"), none("");
                // One push is for outer and one for other. Neither same, whose card is already
                // current, nor none adds a push.
                EXPECT_EQ(nvidia.Calls().GetCount("PushContext"), 2u);
                // The stream was created on a, so the failure proves that c is the current card
                // here.
                EXPECT_EQ(Cuda().SynchronizeStream(stream), SmCudaStatus::InvalidHandle);
            }
            // Leaving the block has made a current again, so its stream is valid once more.
            EXPECT_EQ(Cuda().SynchronizeStream(stream), SmCudaStatus::Success);
            Cuda().DestroyStream(stream);
        }
        EXPECT_EQ(nvidia.DescribeWhatIsAlive(), "");
    });
}

TEST(NvidiaImageTransformer, KernelsMeetTheirFormulas) {
    InOwnProcess([] {
        InstallMachine();
        const CmNvidiaContextChecker context("c");
        const auto make = [](SmTextureFormat format) {
            return std::make_unique<CmNvidiaDxSurface>(2, 2, format, SmSubColorFormat::NotApplicable,
                                                       CmDX11Information::GetInstance().GetSharedDefaultDevice(),
                                                       SmTextureKind::ShaderResource, SmSharing::Off);
        };
        // Reads over the full width of the card memory: 2 bytes for NV12, 8 for BGRA. In NV12, row
        // 2 is the chroma row below the two luma rows.
        const auto readRow = [](const CmNvidiaDxSurface& surface, std::uint32_t y) {
            const SmCardRows row = surface.GetCardMemory().GetPart(0, y, surface.GetCardMemory().width, 1);
            std::vector<std::uint8_t> bytes(row.width);
            EXPECT_EQ(Cuda().CopyToHost(row, {bytes.data(), 0, row.width, 1}, {}), SmCudaStatus::Success);
            return bytes;
        };
        const auto source = make(SmTextureFormat::NV12), scaled = make(SmTextureFormat::NV12);
        const auto color = make(SmTextureFormat::BGRA);
        // The picture has the luma rows 16, 235 and 100, 101, and one chroma pair, U = 90 and V =
        // 200.
        const auto fill = [](const NmPixels::SmSource&, const NmPixels::SmTarget& target) {
            const std::uint8_t bytes[] = {16, 235, 100, 101, 90, 200};
            NmPixels::Copy({bytes, 2, 2, 3}, target);
        };
        ASSERT_EQ(Cuda().Launch(fill, source->GetCardMemory(), source->GetCardMemory(), {}), SmCudaStatus::Success);

        // The scaler samples half a pixel before the centre.
        ASSERT_EQ(ScaleNV12Surface({}, {source->GetCardMemory(), {2, 2}}, *scaled), SmCudaStatus::Success);
        // The left sample is clamped to the edge and stays 16. The right one lies between two
        // pixels: (16 + 235) / 2 = 125.5, cut to 125.
        EXPECT_THAT(readRow(*scaled, 0), ElementsAre(16, 125));
        // Here rows mix as well: (16 + 100) / 2 = 58, and (16 + 235 + 100 + 101) / 4 = 113.
        EXPECT_THAT(readRow(*scaled, 1), ElementsAre(58, 113));
        EXPECT_THAT(readRow(*scaled, 2), ElementsAre(90, 200));

        const auto convert = [&](SmSubColorFormat range) {
            source->SetSubColorFormat(range);
            const SmCudaStatus status = CmNvidiaImageTransformer::ConvertNV12SurfaceToBGRA({}, *source, *color);
            return status == SmCudaStatus::Success ? readRow(*color, 0) : std::vector<std::uint8_t>();
        };
        // Without a known range the conversion must report a failure, which convert turns into an
        // empty row.
        EXPECT_THAT(convert(SmSubColorFormat::NotApplicable), ElementsAre());
        // For the first pixel, red is 16 + 1.402 * (200 - 128) = 117, while blue and green fall
        // below 0 and are clamped.
        EXPECT_THAT(convert(SmSubColorFormat::JFIF), ElementsAre(0, 0, 117, 255, 168, 197, 255, 255));
        // Luma 16 is black in this range, so red is 1.596 * 72 = 115 alone, and luma 235 is
        // stretched to 255.
        EXPECT_THAT(convert(SmSubColorFormat::BT601), ElementsAre(0, 0, 115, 255, 178, 211, 255, 255));
        EXPECT_THAT(convert(SmSubColorFormat::FullRange), ElementsAre(0, 0, 98, 255, 158, 208, 255, 255));
    });
}

}  // namespace
}  // namespace NmMediaProcessing
