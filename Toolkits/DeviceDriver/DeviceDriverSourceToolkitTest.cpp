#include "Toolkits/DeviceDriver/DeviceDriverSourceToolkit.h"

#include <gtest/gtest.h>

#include <future>
#include <latch>
#include <optional>
#include <semaphore>

#include "DeviceInterface/Testing/ScriptedDriver.h"
#include "MediaProcessing/GenericByteData/PacketsForTests.h"
#include "Primitives/Thread/Condition.h"
#include "Testing/Errors.h"
#include "Toolkits/Framework/Live/DamagedItems.h"

namespace {

using namespace NmToolkit;
using namespace NmTesting;
using Calls = std::vector<std::string>;

const std::string Device = "<device_address>cam</device_address><device_password>secret</device_password>";
const std::string Video = Device + "<media_type>Video</media_type>";

std::string Describe(const std::string& driver, const std::string& settings = Video) {
    return "<toolkit><config><driver_file_name>" + CmScriptedDriver::GetPath(driver) + "</driver_file_name>" +
           settings + "</config></toolkit>";
}

// Returns what one GetLiveData gives: the kind of error, with the end of its details.
std::string Fetch(ImLiveSourceToolkit& source) {
    try {
        ImData* data = nullptr;
        const std::uint32_t status = source.GetLiveData(data, 0);
        delete data;
        return status == StatusSuccess ? "data" : "timeout";
    } catch (const ImStreamError& error) {
        return error.GetDetails().substr(error.GetDetails().rfind(": ") + 2);
    } catch (const ImToolkitError& error) {
        return error.GetTypeName();
    }
}

struct SmSettingsCase {
    const char* name;
    std::string settings;
    const char* outcome;  // What the driver receives, or the error's message.
};
void PrintTo(const SmSettingsCase& c, std::ostream* out) { *out << c.settings; }
class CmDriverSettings : public testing::TestWithParam<SmSettingsCase> {};

TEST_P(CmDriverSettings, ReachTheDriverOrAreRefused) {
    CmScriptedDriver script;
    std::string outcome;
    script.On("SetFeatureSet", [&](SmDriverCall& call) { outcome = call.GetPointer(0); });
    script.On("OpenMediaStream", [&](SmDriverCall& call) {
        for (const int text : {0, 1}) outcome.append(" ").append(call.GetPointer(text));
        for (const int number : {2, 3, 4}) outcome.append(" ").append(std::to_string(call.GetNumber(number)));
    });
    CmDeviceDriverSourceToolkit source(Describe("waiting", GetParam().settings));
    try {
        source.ConnectSimple(0);
        source.StartLiveStream({});
    } catch (const ImToolkitError& error) {
        outcome = error.GetMessage();
    }
    EXPECT_EQ(outcome, GetParam().outcome);
}
INSTANTIATE_TEST_SUITE_P(
    , CmDriverSettings,
    testing::Values(
        SmSettingsCase{"Defaults", Video, "100000111101111110110 cam:21:80 secret 0 0 -1"},
        SmSettingsCase{"EmptyElementsKeepDefaults", Video + "<device_http_port/><stream_index/><feature_set/>",
                       "100000111101111110110 cam:21:80 secret 0 0 -1"},
        SmSettingsCase{
            "Everything",
            Device + "<media_type>audio</media_type><device_http_port>1</device_http_port>"
                     "<device_ftp_port>2</device_ftp_port><device_index>3</device_index><stream_index>4</stream_index>"
                     "<feature_set>11</feature_set>",
            "11 cam:2:1 secret 1 3 4"},
        SmSettingsCase{"BlankFeatureSetIsNotSent", Video + "<feature_set> </feature_set>", " cam:21:80 secret 0 0 -1"},
        SmSettingsCase{"PortTooLarge", Video + "<device_http_port>70000</device_http_port>",
                       "Could not parse toolkit configuration xml!"},
        SmSettingsCase{"UnknownMediaType", Device + "<media_type>JPEG</media_type>",
                       "Argument '/toolkit/config/media_type' has invalid value 'JPEG' specified!"},
        SmSettingsCase{"NoPassword", "<device_address>cam</device_address>",
                       "Expected a value for argument '/toolkit/config/device_password'!"}),
    [](const auto& info) { return std::string(info.param.name); });

std::uint8_t rubbish[64] = {0xFE, 0xFE};
std::uint8_t bareJpeg[64] = {0xFF, 0xD8};
// The media data factory throws for this block, because it cannot split MPEG-2.
constexpr std::uint32_t Mpeg2BlockType = 3;
auto mpeg2 = NmMediaProcessing::Block(Mpeg2BlockType, 0, 1000, 2000, 2, {1, 2, 3, 4});

struct SmBadBlockCase {
    const char* name;
    std::uint8_t* block;
    std::int32_t size;
    SmDriverFault fault;
    const char* first;
    const char* second;
    int givenBack;
};
void PrintTo(const SmBadBlockCase& c, std::ostream* out) { *out << c.name; }
class CmBadBlock : public testing::TestWithParam<SmBadBlockCase> {};

TEST_P(CmBadBlock, HasTheSameOutcomeWithBothWaysOfWaiting) {
    const SmBadBlockCase& c = GetParam();
    for (const char* driver : {"event", "waiting"}) {
        SCOPED_TRACE(driver);
        CmScriptedDriver script;
        std::optional<NmThread::CmCondition> ready;
        int givenBack = 0;
        script.On("OpenMediaStream", [&](SmDriverCall& call) {
            if (call.GetPointer(5) != nullptr) ready.emplace(true, false, call.GetPointer(5));
        });
        script.On("DeleteBuffer", [&](SmDriverCall&) { ++givenBack; });
        for (const char* name : {"GetMediaDataBlock", "GetMediaDataBlock2"})
            script.On(name, [&](SmDriverCall& call) {
                *call.GetPointer<std::uint8_t**>(4) = c.block;
                call.result = c.size;
                call.fault = c.fault;
            });
        CmDeviceDriverSourceToolkit source(Describe(driver));
        source.ConnectSimple(0);
        source.StartLiveStream({});
        EXPECT_EQ(Fetch(source), c.first);
        EXPECT_EQ(Fetch(source), c.second);
        EXPECT_EQ(givenBack, c.givenBack);
        script.TakeCalls();
        source.Disconnect();
        EXPECT_EQ(script.TakeCalls(), (Calls{"CloseMediaStream", "Terminate"}));
        EXPECT_FALSE(CmScriptedDriver::IsMapped(driver));
    }
}
using enum SmDriverFault;
constexpr char ended[] = "The driver has ended the stream, as if the camera were lost. Break not requested";
INSTANTIATE_TEST_SUITE_P(
    , CmBadBlock,
    testing::Values(SmBadBlockCase{"NoBlock", nullptr, 0, None, ended, "Live in error state", 0},
                    SmBadBlockCase{"NegativeSize", rubbish, -1, None, ended, "Live in error state", 0},
                    SmBadBlockCase{"Throws", nullptr, 1, ThrowsOwnClass, ended, "Live in error state", 0},
                    SmBadBlockCase{"NotAPacket", rubbish, sizeof rubbish, None, "Data is null", "Data is null", 2},
                    SmBadBlockCase{"BareJpegIsAccepted", bareJpeg, sizeof bareJpeg, None, "data", "data", 2},
                    SmBadBlockCase{"FactoryThrows", mpeg2.data(), static_cast<std::int32_t>(mpeg2.size()), None,
                                   "Codec type not supported", "Codec type not supported", 2},
                    SmBadBlockCase{"SizeWithoutBlock", nullptr, 64, None, "Invalid media data given!",
                                   "Invalid media data given!", 0}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(DeviceDriverSource, ABadBlockCostsALiveConsumerOnlyThatBlock) {
    CmScriptedDriver script;
    std::vector<std::uint8_t*> blocks{rubbish, mpeg2.data(), nullptr, bareJpeg};
    script.On("GetMediaDataBlock2", [&](SmDriverCall& call) {
        *call.GetPointer<std::uint8_t**>(4) = blocks.front();
        call.result = blocks.front() == mpeg2.data() ? static_cast<std::int32_t>(mpeg2.size()) : sizeof rubbish;
        blocks.erase(blocks.begin());
    });
    CmDeviceDriverSourceToolkit source(Describe("waiting"));
    source.ConnectSimple(0);
    source.StartLiveStream({});
    ImData* data = nullptr;
    EXPECT_EQ(AwaitLiveData(source, data, -1), StatusSuccess);
    delete data;
    EXPECT_TRUE(blocks.empty());
}

TEST(DeviceDriverSource, RefusesCallsOutOfOrderAndPrintsWhyItCannotConnect) {
    CmScriptedDriver script;
    CmDeviceDriverSourceToolkit source(Describe("waiting"));
    EXPECT_EQ(Fetch(source), "NmToolkit::ImNotConnectedError");
    script.Return("Initialize", 0);
    testing::internal::CaptureStderr();
    std::string described;
    try {
        source.ConnectSimple(0);
    } catch (const ImNotConnectedError& error) {
        EXPECT_EQ(error.GetErrorCode(), ImNotConnectedError::ConnectFailed);
        described = error.GetDescription();
    }
    for (const std::string& text : {testing::internal::GetCapturedStderr(), described}) {
        EXPECT_NE(text.find("Failed to initialize device driver!"), std::string::npos);
        EXPECT_EQ(text.find("secret"), std::string::npos);
    }

    script.Return("Initialize", 1);
    script.Return("OpenMediaStream", 0);
    source.ConnectSimple(0);
    EXPECT_EQ(CodeOf<ImStreamError>([&] { source.StartLiveStream({}); }), ImStreamError::StartLive);
    EXPECT_EQ(Fetch(source), "NmToolkit::ImInvalidOperationError");
}

TEST(DeviceDriverSource, AHugeTimeoutHasNoLimit) {
    CmScriptedDriver script;
    script.On("GetMediaDataBlock2", [](SmDriverCall& call) { *call.GetPointer<bool*>(6) = call.GetNumber(5) == 0; });
    CmDeviceDriverSourceToolkit source(Describe("waiting"));
    source.ConnectSimple(0);
    source.StartLiveStream({});
    ImData* data = nullptr;
    EXPECT_EQ(source.GetLiveData(data, std::int64_t{1} << 60), StatusNone);  // As ticks this wraps to 0.
}

TEST(DeviceDriverSource, ADriverThatHangsHoldsNeitherBreakNorOtherToolkits) {
    for (const char* name : {"Initialize", "OpenMediaStream", "GetMediaDataBlock2", "CloseMediaStream", "Terminate"}) {
        SCOPED_TRACE(name);
        CmScriptedDriver script;
        std::latch inside(1);
        std::binary_semaphore released(0);
        script.Return("GetMediaDataBlock2", 0);
        script.On(name, [&](SmDriverCall& call) {
            if (call.name == std::string_view("GetMediaDataBlock2")) call.result = 0;
            if (inside.try_wait()) return;
            inside.count_down();
            EXPECT_TRUE(released.try_acquire_for(std::chrono::minutes(1)));
        });
        const auto use = [](ImLiveSourceToolkit& source) {
            source.ConnectSimple(0);
            source.StartLiveStream({});
            Fetch(source);
            source.Disconnect();
        };
        CmDeviceDriverSourceToolkit hanging(Describe("waiting")), other(Describe("waiting"));
        auto user = std::async(std::launch::async, [&] { use(hanging); });
        inside.wait();
        hanging.Break();
        use(other);
        released.release();
        user.get();
    }
}

}  // namespace
