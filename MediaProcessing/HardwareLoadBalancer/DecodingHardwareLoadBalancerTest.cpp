/*
 * Places streams on scripted cards, Intel graphics and a scripted processor, and checks which
 * policy the balancer answers and what it counts. Each machine owns its fakes and its balancer, so
 * a test can change a load between two calls and see the next decision follow from it. Where time
 * matters, a manual clock decides whether a check is due. The last test goes through the static
 * helper instead, so its two threads share the process-wide balancer.
 */
#include "MediaProcessing/HardwareLoadBalancer/DecodingHardwareLoadBalancer.h"

#include <gmock/gmock.h>

#include <thread>

#include "Testing/ManualClock.h"

namespace NmDecodingHardwareLoadBalancer {
namespace {

using namespace NmHardwareInformation;
using NmMediaProcessing::SmVideoDecoderConfiguration;
using Mode = NmMediaProcessing::SmDecoderImplementation;
using Kind = SmDecoderKind;
using Policy = SmFallbackPolicy;
using enum SmDecodingCodec;

constexpr SmNvidiaDeviceLoad Idle{}, Busy{1, 95};

// Cards of 2560 MiB that decode everything.
struct SmScriptedCards : ImNvidiaInformation {
    void SetSamplingWindow(std::chrono::milliseconds) override {}
    void Start() override {}
    bool IsAvailable() const override { return !loads.empty(); }
    std::vector<std::string> GetDeviceIds() const override {
        std::vector<std::string> ids;
        for (const auto& each : loads) ids.push_back(each.first);
        return ids;
    }
    std::shared_ptr<SmNvidiaDecodingDevice> GetDevice(const std::string& id) const override {
        auto device = std::make_shared<SmNvidiaDecodingDevice>();
        device->SupportedCodecs = {{H264, 4096, 4096}};
        device->HardwareDevice = std::make_shared<SmNvidiaHardwareDevice>();
        device->HardwareDevice->DX11Index = id[0] - 'a';
        return device;
    }
    std::string GetDeviceName(const std::string& id) const override { return "Card " + id; }
    std::uint32_t GetMemoryTotal(const std::string&) const override { return 2560; }
    std::map<std::string, SmNvidiaDeviceLoad> GetSuitableDevices(const SmDecodingRequest&) const override {
        return loads;
    }
    // Registrations change the scripted count, so later placements see the streams of earlier
    // ones. An unknown id throws instead of adding a card.
    void ChangeDecoderCount(const std::string& id, std::int32_t change) override {
        loads.at(id).DecoderCount += change;
    }

    std::map<std::string, SmNvidiaDeviceLoad> loads;
};

struct SmScriptedCpu : ImCpuUtilization {
    void Start() override { started = true; }
    double GetUtilization() const override { return utilization; }

    bool started = false;
    double utilization = 0;
};

// The default width matters to the Intel device, which fills up by total width: four such streams
// make 10000.
SmLoadBalancingInfo MakeRecord(Kind kind, SmDecodingCodec codec = H264, std::uint64_t width = 2500) {
    SmLoadBalancingInfo record;
    record.decoderKind = kind;
    record.codec = codec;
    record.width = width;
    record.height = 1080;
    return record;
}

struct SmMachine {
    SmMachine(std::vector<SmNvidiaDeviceLoad> loads, bool hasIntel)
        : balancer({[=] { return hasIntel; }, AddCards(loads)}, cpu) {}

    std::shared_ptr<SmScriptedCards> AddCards(const std::vector<SmNvidiaDeviceLoad>& loads) {
        char id = 'a';
        for (const SmNvidiaDeviceLoad& load : loads) cards->loads[std::string(1, id++)] = load;
        return cards;
    }
    Policy Register(SmLoadBalancingInfo& record, Mode mode = Mode::AutoNvidia) {
        configuration.decoderImplementation = mode;
        return balancer.Register(configuration, record);
    }

    SmVideoDecoderConfiguration configuration;
    // The cards and the processor must be declared before the balancer. Members are initialized in
    // this order, and the balancer's initializer fills the cards and takes a reference to the
    // processor.
    const std::shared_ptr<SmScriptedCards> cards = std::make_shared<SmScriptedCards>();
    SmScriptedCpu cpu;
    CmDecodingHardwareLoadBalancer balancer;
};

TEST(LoadBalancer, PlacesANewStream) {
    // In OverloadedByOneMore, the card with fewer streams loses. Its two streams use 30 each, so a
    // third would bring it to 90, whereas a fourth on the other card, at 20 each, brings that one
    // to 80. FewestStreams has a tie between 'b' and 'c', which goes to the first.
    const struct {
        const char* name;
        std::vector<SmNvidiaDeviceLoad> cards;
        bool intel;
        Mode mode;
        Kind kind;
        SmDecodingCodec codec;
        // The policy is relative to the decoder that asks. With an idle card, a software decoder
        // is sent back, while an NVIDIA decoder that loses to the Intel device falls through.
        Policy policy;
        std::string device = "";
    } cases[] = {
        {"NoCard", {}, false, Mode::AutoNvidia, Kind::Nvidia, H264, Policy::Fallthrough},
        {"NoIntelGraphics", {}, false, Mode::AutoNvidia, Kind::Intel, H264, Policy::Fallthrough},
        {"Processor", {}, false, Mode::AutoNvidia, Kind::Software, JPEG, Policy::None, "ipp"},
        {"H265Auto", {}, false, Mode::AutoNvidia, Kind::Intel, H265, Policy::None, "intel"},
        {"H265OnlyNvidia", {}, false, Mode::OnlyNvidia, Kind::Intel, H265, Policy::None, "intel"},
        {"H265SoftwareIntel", {Idle}, false, Mode::SoftwareIntel, Kind::Intel, H265, Policy::None, "intel"},
        {"H265Ipp", {Idle}, true, Mode::Ipp, Kind::Intel, H265, Policy::None, "intel"},
        {"HardwareIntel", {Idle}, true, Mode::HardwareIntel, Kind::Intel, H264, Policy::None, "intel"},
        {"HardwareNvidia", {Idle}, true, Mode::HardwareNvidia, Kind::Nvidia, H264, Policy::None, "a"},
        {"HardwareNvidiaBusy", {Busy}, true, Mode::HardwareNvidia, Kind::Nvidia, H264, Policy::None, "a"},
        {"HardwareNvidiaAbsent", {}, true, Mode::HardwareNvidia, Kind::Nvidia, H264, Policy::Fallthrough},
        {"FewestStreams", {{3}, {2}, {2}}, false, Mode::AutoNvidia, Kind::Nvidia, H264, Policy::None, "b"},
        {"BusyCard", {Busy}, false, Mode::AutoNvidia, Kind::Nvidia, H264, Policy::Fallthrough},
        {"BusyCardAsLastResort", {Busy}, false, Mode::OnlyNvidia, Kind::Nvidia, H265, Policy::None, "a"},
        {"JpegIgnoresTheDecoderEngine", {Busy}, false, Mode::AutoNvidia, Kind::Nvidia, JPEG, Policy::None, "a"},
        {"OverloadedByOneMore", {{2, 60}, {3, 60}}, false, Mode::AutoNvidia, Kind::Nvidia, H264, Policy::None, "b"},
        {"LowMemory",
         {{0, 0, 0, 0, 80}, {1, 0, 0, 0, 79}},
         false,
         Mode::OnlyNvidia,
         Kind::Nvidia,
         H264,
         Policy::None,
         "b"},
        {"CardIsFree", {Idle}, false, Mode::AutoNvidia, Kind::Software, H264, Policy::GoBackToOriginal},
        {"IntelHasFewerStreams", {{1}}, true, Mode::AutoNvidia, Kind::Nvidia, H264, Policy::Fallthrough},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        SmMachine machine(c.cards, c.intel);
        SmLoadBalancingInfo record = MakeRecord(c.kind, c.codec);
        EXPECT_EQ(machine.Register(record, c.mode), c.policy);
        EXPECT_EQ(machine.balancer.GetStreamCount(), c.policy == Policy::None ? 1u : 0u);
        EXPECT_EQ(record.registered ? record.deviceId : "", c.device);
        EXPECT_EQ(machine.cpu.started, c.intel || !c.cards.empty());
    }
}

TEST(LoadBalancer, KeepsJpegInSoftwareOnRequest) {
    SmMachine machine({Idle}, false);
    machine.configuration.softwareJpeg = true;
    SmLoadBalancingInfo onCard = MakeRecord(Kind::Nvidia, JPEG), inSoftware = MakeRecord(Kind::Software, JPEG);
    EXPECT_EQ(machine.Register(onCard), Policy::Fallthrough);
    EXPECT_EQ(machine.Register(inSoftware), Policy::None);
}

TEST(LoadBalancer, IntelIsFullByTheWidthThatWasRegistered) {
    SmMachine machine({{9, 95}}, true);
    std::vector<SmLoadBalancingInfo> streams(4, MakeRecord(Kind::Intel));
    // Leaves the totals as they were: an accepted stream is released at once, and for a refused
    // one Release does nothing.
    const auto offerOneMore = [&] {
        SmLoadBalancingInfo record = MakeRecord(Kind::Intel);
        const Policy policy = machine.Register(record);
        machine.balancer.Release(record);
        return policy;
    };
    for (auto& stream : streams) ASSERT_EQ(machine.Register(stream), Policy::None);
    EXPECT_EQ(offerOneMore(), Policy::GoBackToOriginal);
    // A stream that decodes only key pictures still fits beside the four counted ones. The setting
    // stays in the machine's configuration, so it is reset below, or the last offer could pass
    // because of it and not because of the release.
    machine.configuration.frameSelection = NmMediaProcessing::SmFrameSelection::KeyPictures;
    EXPECT_EQ(offerOneMore(), Policy::None);
    machine.configuration.frameSelection = NmMediaProcessing::SmFrameSelection::All;

    // The picture has grown since registration, but the release must take back the 2500 that were
    // counted, which leaves 7500. The second release must not subtract again, so three streams
    // remain.
    streams[0].width = 100000;
    machine.balancer.Release(streams[0]);
    machine.balancer.Release(streams[0]);
    EXPECT_EQ(offerOneMore(), Policy::None);
    EXPECT_EQ(machine.balancer.GetStreamCount(), 3u);
}

TEST(LoadBalancer, MovesARunningStreamOnlyBeyondTheRelaxedLimitAndWhenItsCheckIsDue) {
    NmTesting::CmManualClock clock;
    const auto wait = [&](int milliseconds) { clock.Advance(NmTimeStamp::CmTimeSpan::FromMilliseconds(milliseconds)); };
    SmMachine machine({Idle, {5}}, false);
    // Both streams go to card 'a', which has fewer than the five streams of 'b', and so share one
    // check time for that device and codec.
    SmLoadBalancingInfo pinned = MakeRecord(Kind::Nvidia), stream = pinned;
    ASSERT_EQ(machine.Register(pinned, Mode::HardwareNvidia), Policy::None);
    ASSERT_EQ(machine.Register(stream), Policy::None);
    std::uint32_t& load = machine.cards->loads["a"].DecoderUtilization;

    // The first check comes one second after registration: at 999 ms the load of 95 goes
    // unnoticed, and at 1000 ms the check finds 94, which the relaxed limit still allows. The next
    // one is due two seconds later, so 95 is ignored at 2999 ms and noticed at 3000 ms.
    load = 95;
    wait(999);
    EXPECT_EQ(machine.balancer.Reevaluate(stream), Policy::None);
    load = 94;
    wait(1);
    EXPECT_EQ(machine.balancer.Reevaluate(stream), Policy::None);
    load = 95;
    wait(1999);
    EXPECT_EQ(machine.balancer.Reevaluate(stream), Policy::None);
    wait(1);
    // Asking the pinned stream first shows that it neither moves nor uses up the check that the
    // other stream needs at this moment.
    EXPECT_EQ(machine.balancer.Reevaluate(pinned), Policy::None);
    EXPECT_EQ(machine.balancer.Reevaluate(stream), Policy::RetrySameDecoder);

    SmLoadBalancingInfo recreated = MakeRecord(Kind::Nvidia);
    ASSERT_EQ(machine.Register(recreated), Policy::None);
    EXPECT_EQ(machine.balancer.GetAssignedDeviceName(recreated), "Card b");
    EXPECT_EQ(recreated.adapterIndex, 1);
}

TEST(LoadBalancer, BusyProcessorHandsAStreamBackToAFreeCard) {
    NmTesting::CmManualClock clock;
    SmMachine machine({Busy}, false);
    SmLoadBalancingInfo stream = MakeRecord(Kind::Software);
    ASSERT_EQ(machine.Register(stream), Policy::None);
    // The card is free from now on, but that alone does not move the stream: at 73.5 the processor
    // keeps it, and at 74 it is handed back. The two seconds before each check make it due.
    machine.cards->loads["a"] = {};
    for (const auto& [cpu, policy] : {std::pair(73.5, Policy::None), std::pair(74.0, Policy::GoBackToOriginal)}) {
        machine.cpu.utilization = cpu;
        clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(2));
        EXPECT_EQ(machine.balancer.Reevaluate(stream), policy);
    }
}

TEST(LoadBalancer, FifthFailureBlacklistsACardForThatCodec) {
    SmMachine machine({Idle}, false);
    const auto place = [&](SmDecodingCodec codec) {
        SmLoadBalancingInfo record = MakeRecord(Kind::Nvidia, codec);
        return machine.Register(record);
    };
    // The fifth pass still places a stream after four failures, so the refusal below is due to the
    // fifth. The streams stay counted, which does not matter with a single card at zero load.
    for (int i = 0; i < 5; ++i) {
        EXPECT_EQ(place(H264), Policy::None);
        machine.balancer.ReportFailure("a", H264);
    }
    EXPECT_EQ(place(H264), Policy::Fallthrough);
    EXPECT_EQ(place(JPEG), Policy::None);
    machine.balancer.RemoveFromBlacklist("a", H264);
    EXPECT_EQ(place(H264), Policy::None);
}

TEST(LoadBalancerHelper, JudgesEachRegistrationByItsOwnMode) {
    // The mode is stored in the shared balancer, so setting it and judging the stream must happen
    // under one lock. Otherwise the other thread's mode could slip in between and a stream would
    // get the wrong policy.
    const auto run = [](Mode mode, Policy expected) {
        SmVideoDecoderConfiguration configuration;
        configuration.decoderImplementation = mode;
        for (int i = 0; i < 500; ++i) {
            SmLoadBalancingInfo record = MakeRecord(Kind::Intel, H265);
            // Neither thread expects this value, so a call that leaves the policy unset fails the
            // comparison.
            Policy policy = Policy::RetrySameDecoder;
            try {
                CmDecodingLoadBalancerHelper::IntializeLoadBalancing(configuration, record, policy);
            } catch (const NmError::CmSystemError& error) {
                ASSERT_THAT(error.what(), testing::StartsWith("Graphic card should Fallthrough"));
            }
            ASSERT_EQ(policy, expected);
            NmMediaProcessing::SmVideoDecodingResult result;
            // This call and the release are made for refused streams too. Their records are not
            // counted, so there is no switch to report and nothing to take back.
            ASSERT_FALSE(CmDecodingLoadBalancerHelper::CheckDecoderSwitch(record, result));
            CmDecodingLoadBalancerHelper::ReleaseLoadBalancing(record);
        }
    };
    std::thread other(run, Mode::HardwareNvidia, Policy::Fallthrough);
    run(Mode::Ipp, Policy::None);
    other.join();
    EXPECT_EQ(CmDecodingHardwareLoadBalancer::GetInstance().GetStreamCount(), 0u);
}

}  // namespace
}  // namespace NmDecodingHardwareLoadBalancer
