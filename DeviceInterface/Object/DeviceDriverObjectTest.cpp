/*
 * Runs the device driver object against real test libraries whose exports call back into a script.
 * A test usually creates the script, loads a driver, installs handlers that set results, faults or
 * output strings, and then compares what the object returns with what the driver was told to do.
 * The script is declared before the device, so the device is destroyed first and calls made while
 * it unloads still find a script.
 */
#include "DeviceInterface/Object/DeviceDriverObject.h"

#include <gtest/gtest.h>

#include <cstring>

#include "DeviceInterface/Driver/DeviceDriver.h"
#include "DeviceInterface/Testing/ScriptedDriver.h"
#include "Primitives/Thread/Condition.h"
#include "Testing/Errors.h"
#include "Testing/TemporaryFolder.h"

namespace {

using namespace NmDeviceInterface;
using namespace NmTesting;
using NmTimeStamp::CmTimeSpan;
using Calls = std::vector<std::string>;
using Code = CmDeviceDriverErrorCode;

// The fixed values reappear in the expectations, such as "me/secret" and "cam1:2121:8080", where
// the FTP port comes first.
std::unique_ptr<ImDeviceDriverObject> Create(const std::string& driver, const std::string& features = "1") {
    return ImDeviceDriverObject::CreateInstance(CmScriptedDriver::GetPath(driver), "cam1", "me", "secret", 8080, 2121,
                                                features);
}

// Acts as a driver does with a string it may replace: the old one is freed first. Null content
// leaves a null string.
void Replace(BSTR* string, const char16_t* content) {
    SysFreeString(*string);
    *string = SysAllocString(content);
}

struct SmBadDriverCase {
    const char* name;
    const char* driver;
    const char* features;
    std::int32_t initialized;
    SmDriverFault fault;
    std::uint32_t code;
    Calls calls;
};
void PrintTo(const SmBadDriverCase& c, std::ostream* out) { *out << c.name; }
class CmBadDriver : public testing::TestWithParam<SmBadDriverCase> {};

TEST_P(CmBadDriver, IsRefusedAndLeavesNothingLoaded) {
    const SmBadDriverCase& c = GetParam();
    CmScriptedDriver script;
    script.On("Initialize", [&](SmDriverCall& call) { call.result = c.initialized, call.fault = c.fault; });
    // One fault is an exception whose class lives in the driver, so it has to be dealt with before
    // the library is unloaded.
    EXPECT_EQ(CodeOf<CmDeviceDriverError>([&] { Create(c.driver, c.features); }), c.code);
    EXPECT_EQ(script.TakeCalls(), c.calls);
    EXPECT_FALSE(CmScriptedDriver::IsMapped(c.driver));

    // Replaces the failing handler. The successful load also proves that IsMapped can return true,
    // which gives the check for false its meaning.
    script.Return("Initialize", 1);
    const auto good = Create("event");
    EXPECT_TRUE(CmScriptedDriver::IsMapped("event"));
}
using enum SmDriverFault;
// Terminate is expected only where Initialize succeeded and a later step failed. A driver that
// refuses or throws in Initialize is unloaded without it.
INSTANTIATE_TEST_SUITE_P(
    , CmBadDriver,
    testing::Values(
        SmBadDriverCase{"FileIsMissing", "missing", "", 1, None, Code::Load, {}},
        SmBadDriverCase{"Refuses", "event", "", 0, None, Code::Load, {"Initialize"}},
        SmBadDriverCase{"ThrowsAClassThatIsUnloadedWithIt", "event", "", 1, ThrowsOwnClass, Code::Load, {"Initialize"}},
        SmBadDriverCase{"ThrowsAnInt", "event", "", 1, ThrowsInt, Code::Load, {"Initialize"}},
        SmBadDriverCase{
            "TakesNoFeatureSet", "incomplete", "1", 1, None, Code::ExportNotSupported, {"Initialize", "Terminate"}},
        SmBadDriverCase{"CannotTakeBlocksBack",
                        "incomplete",
                        "",
                        1,
                        None,
                        Code::UnsupportedInterface,
                        {"Initialize", "Terminate"}}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(DeviceDriverObject, TheErrorNamesTheMissingExport) {
    const CmScriptedDriver script;
    try {
        // With an empty feature set the missing SetFeatureSet does not matter, so loading gets as
        // far as the check for DeleteBuffer.
        Create("incomplete", "");
        FAIL();
    } catch (const CmDeviceDriverError& error) {
        EXPECT_NE(error.GetDescription().find("DeleteBuffer is not supported"), std::string::npos);
    }
}

TEST(DeviceDriverObject, AFileThatIsNoLibraryIsRefused) {
    const CmTemporaryFolder folder;
    const std::string library = ReadText(CmScriptedDriver::GetPath("event")), path = folder / "driver.so";
    // The second content begins like a real library but ends after 1000 bytes.
    for (const std::string& content : {std::string("no library"), library.substr(0, 1000)}) {
        WriteText(path, content);
        EXPECT_EQ(
            CodeOf<CmDeviceDriverError>([&] { ImDeviceDriverObject::CreateInstance(path, "", "", "", 0, 0, ""); }),
            Code::Load);
    }
}

TEST(DeviceDriverObject, CredentialsAreTheDriversIfItGeneratesAny) {
    CmScriptedDriver script;
    // The device lives only for one call of this lambda, so each call loads the driver anew.
    const auto credentialsOf = [](const char* driver) {
        const auto device = Create(driver);
        return device->GetUserName() + '/' + device->GetPassword();
    };
    EXPECT_EQ(credentialsOf("event"), "me/secret");
    // Only the password is replaced, so the user name stays "me". A result of 0, tested below,
    // empties both.
    script.On("GenerateCredentials", [](SmDriverCall& call) { Replace(call.GetPointer<BSTR*>(2), u"token"); });
    EXPECT_EQ(credentialsOf("complete"), "me/token");
    script.Return("GenerateCredentials", 0);
    EXPECT_EQ(credentialsOf("complete"), "/");
}

TEST(DeviceDriverObject, InfoIsTakenOnlyFromADriverThatSucceeded) {
    CmScriptedDriver script;
    const auto device = Create("event");
    std::string first = "old", second = "old";
    // Without a handler the result is 1, which GetInfo does not count as success.
    EXPECT_FALSE(device->GetInfo(first, second));
    script.Fail("GetInfo", ThrowsInt);
    EXPECT_FALSE(device->GetInfo(first, second));
    EXPECT_EQ(first + second, "oldold");

    script.On("GetInfo", [](SmDriverCall& call) {
        EXPECT_STREQ(call.GetPointer(0), "cam1:2121:8080");
        std::memset(call.GetPointer<char*>(2), 'x', OSTRAKIT_INFO_SIZE);  // No NUL ends it.
        call.result = OSTRAKIT_INFO_ALSO_OK;
    });
    EXPECT_TRUE(device->GetInfo(first, second));
    // The text fills its buffer, so reading must stop at the buffer's size. The second buffer was
    // not written and yields an empty string, not "old".
    EXPECT_EQ(first, std::string(OSTRAKIT_INFO_SIZE, 'x'));
    EXPECT_EQ(second, "");
}

TEST(DeviceDriverObject, StringsSurviveTheWayToTheDriverAndBack) {
    CmScriptedDriver script;
    const auto device = Create("complete");
    script.On("SetXmlParams", [](SmDriverCall& call) {
        BSTR* const string = call.GetPointer<BSTR*>(3);
        EXPECT_EQ(std::u16string(*string), u"a\U0001F4F7");
        // A BSTR keeps its length in bytes just before its text. The camera sign needs two UTF-16
        // units, so with the "a" there are 3 units, or 6 bytes.
        EXPECT_EQ(reinterpret_cast<const std::uint32_t*>(*string)[-1], 6u);
        Replace(string, u"\U0001F3A5b");
        call.result = 0;
    });
    std::string xml = "a\U0001F4F7";
    EXPECT_FALSE(device->SetXmlParams(xml));
    // The result was 0, yet the driver's string is taken over.
    EXPECT_EQ(xml, "\U0001F3A5b");
    EXPECT_TRUE(device->SetXmlEvents(xml));
    EXPECT_EQ(xml, "\U0001F3A5b");

    // The largest parser number shows that it stays unsigned on its way back: 65535 + 3 is
    // expected, where a sign extension would give -1 + 3.
    script.Return("OpenXmlEventParser", 0xFFFF);
    script.On("ParseXmlEventData", [](SmDriverCall& call) {
        Replace(call.GetPointer<BSTR*>(3), nullptr);
        call.result = call.GetNumber(0) + call.GetNumber(2);
    });
    EXPECT_EQ(device->ParseXmlEventData(device->OpenXmlEventParser(""), "abc", 3, xml), 0xFFFF + 3);
    EXPECT_EQ(xml, "");

    xml = "old";
    // Succeeds only for an empty request, which shows that a null request reaches the driver as
    // "".
    script.On("GetXml", [](SmDriverCall& call) { call.result = *call.GetPointer(3) == '\0'; });
    EXPECT_FALSE(device->GetXml(xml, "request"));
    EXPECT_EQ(xml, "old");
    EXPECT_TRUE(device->GetXml(xml, nullptr));
    EXPECT_EQ(xml, "");

    script.TakeCalls();
    // The driver counts cameras from 1: camera 0 arrives as 1, and with movement 5 this gives 1 *
    // 10 + 5 = 15.
    script.On("MoveCamera2", [](SmDriverCall& call) { EXPECT_EQ(call.GetNumber(1) * 10 + call.GetNumber(2), 15); });
    EXPECT_TRUE(device->MoveCamera2(0, 5));
    device->CloseXmlEventParser(1);
    EXPECT_EQ(script.TakeCalls(), (Calls{"MoveCamera2", "CloseXmlEventParser"}));
}

TEST(DeviceDriverObject, AWaitingDriverGetsWholeMillisecondsOrNoLimit) {
    CmScriptedDriver script;
    const auto device = Create("waiting");
    // Returns the wait as the size of the block, so that the test can read it.
    script.On("GetMediaDataBlock2", [](SmDriverCall& call) { call.result = call.GetNumber(5); });
    constexpr std::int64_t Millisecond = CmTimeSpan::TicksPerMillisecond;
    // A wait of 0 means no limit, so a timeout of 0 or 1 tick becomes 1 millisecond. Longer
    // timeouts lose their fraction. The last one would become 5 if cut to 32 bits, but must have
    // no limit.
    const std::pair<std::int64_t, std::uint32_t> ticksAndWaits[] = {{-Millisecond, 0},
                                                                    {0, 1},
                                                                    {1, 1},
                                                                    {2'509'000, 250},
                                                                    {0x7FFFFFFF * Millisecond, 0x7FFFFFFF},
                                                                    {0x100000005 * Millisecond, 0}};
    std::uint8_t* block = nullptr;
    for (const auto& [ticks, wait] : ticksAndWaits)
        EXPECT_EQ(device->GetMediaDataBlock(block, {}, CmTimeSpan::FromTicks(ticks), nullptr), wait) << ticks;
}

TEST(DeviceDriverObject, ACancelOutranksTheDriversEventUntilTheStreamIsClosed) {
    CmScriptedDriver script;
    const auto device = Create("event");
    // Can be made only once the driver is told the event's name, on opening the stream.
    std::optional<NmThread::CmCondition> ready;
    script.On("OpenMediaStream", [&](SmDriverCall& call) { ready.emplace(false, false, call.GetPointer(5)); });
    std::uint8_t* block = nullptr;
    bool timedOut = false;
    const auto fetch = [&] {
        // Reset each time because a fetch without a timeout leaves the flag alone.
        timedOut = false;
        return device->GetMediaDataBlock(block, {}, CmTimeSpan::FromMilliseconds(1), &timedOut);
    };
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(CodeOf<CmDeviceDriverError>(fetch), Code::MissingEvent);
        ASSERT_TRUE(device->OpenMediaStream({}));
        // In the second round this also shows that neither the cancel nor the late signal outlived
        // the first stream.
        EXPECT_TRUE(fetch() == 0 && timedOut);
        ready->Set();
        EXPECT_EQ(fetch(), 1u);
        EXPECT_TRUE(device->CancelMediaStream({}));
        // A size of 0 without a timeout tells a cancel from a wait that ran out.
        EXPECT_TRUE(fetch() == 0 && !timedOut);
        device->CloseMediaStream({});
        ready->Set();  // A late signal must not reach the next stream.
    }
}

}  // namespace
