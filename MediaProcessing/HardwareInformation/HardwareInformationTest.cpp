/*
 * Checks the adapter lists, the decoding records and the processor readings against a simulated
 * graphics platform and a manual clock. The DX11 and DX9 classes are process-wide, so each test
 * that uses them first calls Install, which replaces the adapters and refreshes both lists.
 * Platform failures are scripted by the name of the call, and session events are sent through the
 * object that Install returns.
 */
#include <gmock/gmock.h>

#include "MediaProcessing/HardwareInformation/CpuUtilizationRetriever.h"
#include "MediaProcessing/HardwareInformation/DX11Information.h"
#include "MediaProcessing/HardwareInformation/DX9Information.h"
#include "MediaProcessing/HardwareInformation/IntelInformation.h"
#include "Platform/Testing/TestGraphics.h"
#include "Testing/Errors.h"
#include "Testing/HostLocale.h"
#include "Testing/ManualClock.h"

namespace NmHardwareInformation {
namespace {

using namespace NmPlatform;
using NmError::CmIntegrityError;
using testing::HasSubstr;
using testing::ThrowsMessage;

// Both singletons outlive a test and would otherwise still hold the adapters of the previous one.
// The returned object is used to script failures and to send session events.
CmTestGraphics& Install(std::vector<SmTestAdapter> adapters) {
    CmTestGraphics& graphics = CmTestGraphics::Install(std::move(adapters));
    CmDX11Information::GetInstance().RefreshAdapters();
    CmDX9Information::GetInstance().RefreshAdapters();
    return graphics;
}

TEST(DX11Information, FindsTheDisplayOfTheAdapterWithMostOutputs) {
    // The displays are numbered across adapters: adapter 0 has display 0, adapter 1 has 1 to 3 and
    // adapter 2 has 4 to 6. Adapters 1 and 2 tie with three outputs, and the lower index wins.
    Install({{.outputs = 1}, {.outputs = 3}, {.outputs = 3}, {.outputs = 0}});
    const CmDX11Information& adapters = CmDX11Information::GetInstance();
    EXPECT_EQ(adapters.CreateDeviceWithMostDisplaysAttached()->Index, 1);
    const CmDX9Information& displays = CmDX9Information::GetInstance();
    EXPECT_EQ(displays.GetDeviceIndexByName(adapters.GetDeviceFirstOutputNameByIndex(2)), 4);
    EXPECT_NE(displays.CreateDeviceByAdapterId(4)->Device, nullptr);
    // Position 3 exists but has no output, while -1 and 4 lie outside the list. All three must
    // fail in the same way.
    for (const int position : {-1, 3, 4})
        EXPECT_THROW(adapters.GetDeviceFirstOutputNameByIndex(position), CmIntegrityError);
    // The lower-case name must fail because names are compared with case. Index 7 is one past the
    // last of the seven displays.
    EXPECT_THROW(displays.GetDeviceIndexByName("display1"), CmIntegrityError);
    EXPECT_THROW(displays.CreateDeviceByAdapterId(7), CmIntegrityError);
    EXPECT_THAT(adapters.GetReport(), HasSubstr("+++ DeviceName: DISPLAY7\r\n+++ AttachedToDesktop: 1\r\n"));
}

TEST(DX11Information, AdapterWithoutDescriptionLeavesAGap) {
    // Install has already refreshed successfully, so the scripted failure takes effect in the
    // explicit refresh below. It drops the middle adapter and leaves indexes 0 and 2.
    Install({{}, {}, {}}).Calls().Fail("GetAdapterDescription", SmGraphicsStatus::Failed, 1, 1);
    CmDX11Information& adapters = CmDX11Information::GetInstance();
    adapters.RefreshAdapters();
    EXPECT_EQ(adapters.GetAllAdapters().size(), 2u);
    EXPECT_THAT([&] { adapters.CreateDeviceByDX11Index(1); },
                ThrowsMessage<CmIntegrityError>("Device with DX11 index: 1 not found in the list."));
    // Index 2 is still found although the list has only two entries, so the lookup goes by adapter
    // index and not by position. The two calls must yield different devices.
    EXPECT_NE(adapters.CreateDeviceByDX11Index(2)->Device, adapters.CreateDeviceByDX11Index(2)->Device);
}

TEST(DX11Information, ReportsFailuresOfThePlatform) {
    CmCallScript& calls = Install({{}}).Calls();
    CmDX11Information& adapters = CmDX11Information::GetInstance();
    // Taken before any failure is scripted, so that the end of the DX11 part can show that the
    // shared device survives failed refreshes.
    const DX11DeviceInfoPtr shared = adapters.GetSharedDefaultDevice();
    calls.Fail("CreateDevice", SmGraphicsStatus::DeviceRemoved);
    // 0x887A0005 is the DXGI code for a removed device; the error must carry it on to the caller.
    EXPECT_EQ(NmTesting::CodeOf<NmError::CmSystemError>([&] { adapters.CreateDeviceByDX11Index(0); }), 0x887A0005);
    calls.Fail("GetOutputDescription", SmGraphicsStatus::Failed);
    EXPECT_THROW(adapters.RefreshAdapters(), CmIntegrityError);
    calls.Fail("GetAdapters", SmGraphicsStatus::Failed);
    // If the adapters cannot be listed, the refresh itself does not throw, but the queries after
    // it do. A failing output description, as above, makes the refresh throw.
    adapters.RefreshAdapters();
    EXPECT_THROW(adapters.GetAllAdapters(), CmIntegrityError);
    EXPECT_THROW(adapters.GetDeviceIndexWithMostDisplaysAttached(), CmIntegrityError);
    EXPECT_EQ(adapters.GetSharedDefaultDevice(), shared);

    CmDX9Information& displays = CmDX9Information::GetInstance();
    calls.Fail("CreatePresenter", SmGraphicsStatus::Failed);
    EXPECT_THAT([&] { displays.CreateDeviceByAdapterId(0); },
                ThrowsMessage<NmError::CmError>("Error creating Direct3D device!"));
    calls.Fail("GetDisplays", SmGraphicsStatus::Failed);
    // Unlike the DX11 list, the display list reports a failed enumeration from the refresh itself.
    EXPECT_THROW(displays.RefreshAdapters(), NmError::CmError);
}

TEST(DX9Information, SessionEventsSetTheFlagsUntilTheNextRefresh) {
    using enum SmSessionEvent;
    // After a remote disconnect, an unlock asks for a reset and does not count as unlocked,
    // whereas a purely local lock and unlock leaves no trace. A remote connection asks for a reset
    // but keeps the session unlocked.
    const struct {
        const char* name;
        std::vector<SmSessionEvent> events;
        bool resetRequired, unlocked;
    } cases[] = {
        {"Locked", {Lock}, false, false},
        {"UnlockedAfterARemoteSession", {RemoteDisconnect, Lock, Unlock}, true, false},
        {"UnlockedLocally", {Lock, Unlock}, false, true},
        {"RemoteConnection", {RemoteConnect}, true, true},
        {"Nothing", {}, false, true},
    };
    for (const auto& c : cases) {
        // The refresh inside Install clears the flags that the previous case left behind. The last
        // case, which has no events, depends on this.
        CmTestGraphics& graphics = Install({{}});
        for (const SmSessionEvent event : c.events) graphics.SendSessionEvent(event);
        EXPECT_EQ(CmDX9Information::GetInstance().IsResetRequired(), c.resetRequired) << c.name;
        EXPECT_EQ(CmDX9Information::GetInstance().IsSessionUnlocked(), c.unlocked) << c.name;
    }
}

TEST(DecodingDevice, OnlyTheFirstCapabilityOfACodecCounts) {
    SmIntelDecodingDevice device;
    device.SupportedCodecs = {{SmDecodingCodec::H264, 4096, 2048}, {SmDecodingCodec::H264, 8192, 8192}};
    EXPECT_TRUE(device.IsSuitable({SmDecodingCodec::H264, 4096, 2048}));
    // This request and the next exceed just one limit of the first entry and would fit the second,
    // so they would pass if later entries were consulted.
    EXPECT_FALSE(device.IsSuitable({SmDecodingCodec::H264, 4097, 1}));
    EXPECT_FALSE(device.IsSuitable({SmDecodingCodec::H264, 1, 2049}));
    EXPECT_FALSE(device.IsSuitable({SmDecodingCodec::JPEG, 1, 1}));
    EXPECT_THAT(device.GetReport(), HasSubstr("CODECS -----\r\n      H264 MAX width: 4096\r\n MAX height: 2048\r\n"));
}

TEST(IntelInformation, OffersH264OnlyWithHardware) {
    // The first two adapters both count as Intel, and the later one wins, hence index 1 below.
    Install({{.vendorId = 0x8086}, {.vendorId = 0x163C}, {.vendorId = SmTestAdapter::NvidiaVendor}});
    CmIntelInformation with, without;
    with.Initialize([] { return true; });
    // A probe that throws a CmError must have the same effect as one that returns false.
    without.Initialize([]() -> bool { NM_THROW(NmError::CmError, "No session"); });
    EXPECT_EQ(with.GetDevice().DX11Index, 1);
    EXPECT_EQ(without.GetDevice().DX11Index, NoAdapter);
    EXPECT_TRUE(with.GetDevice().IsSuitable({SmDecodingCodec::H264, 4096, 2160}));
    EXPECT_FALSE(without.GetDevice().IsSuitable({SmDecodingCodec::H264, 16, 16}));
    EXPECT_TRUE(without.GetDevice().IsSuitable({SmDecodingCodec::H265, 8192, 8192}));

    with.IncreaseTotalWidth(1280);
    // One more than the total must be refused, and the total must stay at 1280.
    EXPECT_THROW(with.DecreaseTotalWidth(1281), CmIntegrityError);
    EXPECT_EQ(with.GetDevice().Load.TotalWidth, 1280u);
}

TEST(CpuUtilizationRetriever, AveragesElevenSamplesAndSkipsFailedReadings) {
    NmTesting::CmManualClock clock;
    // Idle time grows by 50 and total time by 100 per reading, so any two readings give a load of
    // 50 percent, even across the failed second one.
    CmCpuUtilizationRetriever retriever([reading = std::uint64_t{0}]() mutable -> std::optional<SmProcessorTimes> {
        if (++reading == 2) return std::nullopt;
        return SmProcessorTimes{50 * reading, 100 * reading};
    });
    const auto afterMoreReadings = [&](int count) {
        while (count-- > 0) clock.AdvanceToNextDeadline();
        // Waits until the sampler is back at the clock, so that its last reading is included in
        // the result.
        clock.AwaitWaiters(1);
        return retriever.GetUtilization();
    };
    retriever.Start();
    // The second call must not begin another series of readings, which would shift the averages
    // below.
    retriever.Start();
    // The expected means contain one sample of 0 among samples of 50: (0 + 2 * 50) / 3, then (0 +
    // 10 * 50) / 11. One more reading pushes the zero out of the window of eleven, which leaves
    // exactly 50.
    EXPECT_DOUBLE_EQ(afterMoreReadings(3), 100.0 / 3);
    EXPECT_DOUBLE_EQ(afterMoreReadings(8), 500.0 / 11);
    EXPECT_DOUBLE_EQ(afterMoreReadings(1), 50);
}

TEST(Processor, HasTimesAndANameInAnyLocale) {
    // Stays alive to the end of the test, so both functions run under this locale.
    const NmTesting::CmHostLocale locale;
    const auto times = ReadProcessorTimes();
    ASSERT_TRUE(times);
    EXPECT_LE(times->idle, times->total);
    EXPECT_TRUE(GetProcessorName());
}

}  // namespace
}  // namespace NmHardwareInformation
