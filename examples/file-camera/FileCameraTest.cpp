// The example driver under the shared library, which is loaded with dlopen and RTLD_LOCAL.
#include <Ostrakit/Ostrakit.h>
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <random>

#include "DeviceInterface/Object/DeviceDriverObject.h"
#include "Testing/Errors.h"
#include "Testing/Resources.h"
#include "Testing/TemporaryFolder.h"
#include "Testing/ToolkitPage.h"

namespace {

namespace fs = std::filesystem;
using namespace NmToolkit;
using namespace NmTesting;
using CmData = std::unique_ptr<ImMediaData>;

// Runs the example driver through the toolkit library, as an application would use it, and in a
// few places through the driver object directly. Each test gets a temporary folder that plays the
// camera, and runs once for each of the two builds of the driver. Connect returns a connected
// source, the test starts the live stream itself, and Fetch then takes packet after packet. When a
// test is over, the fixture checks that the driver has been unloaded.
const fs::path Here = fs::read_symlink("/proc/self/exe").parent_path();
constexpr std::int64_t NoLimit = -1;

// The path starts from the test program, so the working directory does not matter. Each function
// type has its own static handle, but dlopen gives them all the same loaded library, which stays
// open.
template <class Function>
Function* FindInLibrary(const char* name) {
    static void* const library = dlopen((Here / "../../Toolkits/Entry/libOstrakit.so").c_str(), RTLD_NOW | RTLD_LOCAL);
    return reinterpret_cast<Function*>(dlsym(library, name));
}

// The library created the object, so the library's own function has to delete it.
struct SmDeleteSource {
    void operator()(ImToolkit* toolkit) const { FindInLibrary<decltype(DeleteInstance)>("DeleteInstance")(toolkit); }
};
using CmSource = std::unique_ptr<ImLiveSourceToolkit, SmDeleteSource>;

// Waits without limit for the next packet, which the caller then owns. Exceptions pass through,
// and the tests of read errors and of Break rely on that.
CmData Fetch(ImLiveSourceToolkit& source) {
    ImData* data = nullptr;
    EXPECT_EQ(source.GetLiveData(data, NoLimit), StatusSuccess);
    return CmData(dynamic_cast<ImMediaData*>(data));
}

std::string GetBody(const CmData& data) {
    return {reinterpret_cast<const char*>(data->GetMediaBodyPointer()), data->GetMediaBodySize()};
}

class CmFileCamera : public testing::TestWithParam<const char*> {
protected:
    static constexpr int Streams = 6;

    // The picture "b" of stream 1 holds the string "1b".
    CmFileCamera() {
        // The driver compares only the first line, so the line break is not part of the password.
        // Connect leaves the password of the page as it is, and that one has to match.
        WriteText(mCamera / "password", "secret\n");
        for (int stream = 0; stream < Streams; ++stream) {
            const std::string index = std::to_string(stream), folder = mCamera / ("video0-" + index);
            fs::create_directory(folder);
            // The later name is written first, so a driver that plays the files in order of
            // creation would be noticed.
            for (const std::string name : {"b", "a"}) WriteText(folder + "/" + name + ".jpg", index + name);
        }
    }
    // Runs after the sources of the test body are gone, so the driver must no longer be mapped
    // into the process.
    ~CmFileCamera() override { EXPECT_EQ(ReadText("/proc/self/maps").find(GetDriver()), std::string::npos); }

    std::string GetDriver() const { return Here / ("file-camera-" + std::string(GetParam()) + ".so"); }
    // Changes the description on the toolkit's page.
    CmSource Connect(std::vector<std::pair<std::string, std::string>> settings = {}) const {
        std::string description = ReadDescriptionFromPage("device-driver.md");
        settings.insert(settings.end(), {{"driver_file_name", GetDriver()}, {"device_address", mCamera.GetPath()}});
        // Puts each value between the end of its opening tag and the next tag. The driver and the
        // folder come last, so they win over a caller's setting of the same name.
        for (const auto& [name, value] : settings) {
            const std::size_t begin = description.find('>', description.find('<' + name)) + 1;
            description.replace(begin, description.find('<', begin) - begin, value);
        }
        CmSource source(dynamic_cast<ImLiveSourceToolkit*>(
            FindInLibrary<decltype(CreateInstance)>("CreateInstance")(description.c_str())));
        // Only connects. The tests start the stream themselves, so they can catch an error of the
        // start.
        source->ConnectSimple(0);
        return source;
    }
    auto OpenDevice(const std::string& password) const {
        return NmDeviceInterface::ImDeviceDriverObject::CreateInstance(GetDriver(), mCamera.GetPath(), "", password, 80,
                                                                       21, "");
    }

    CmTemporaryFolder mCamera;
};

TEST_P(CmFileCamera, SeveralToolkitsGetTheirOwnPicturesInOrderAndLeaveNothingBehind) {
    Connect();  // The first use of the library may open files for good.
    const std::ptrdiff_t descriptors = CountDescriptors();
    const auto watch = [&](const std::string& stream) {
        for (int round = 0; round < 3; ++round) {
            CmSource source = Connect({{"stream_index", stream}});
            source->StartLiveStream({});
            const CmData pictures[] = {Fetch(*source), Fetch(*source), Fetch(*source)};
            // The source goes before the pictures are checked, so they must stay valid without it.
            source.reset();
            for (int i = 0; i < 3; ++i) {
                // Two files played in a loop by name give a, b and a again. At the default 25
                // pictures per second they are 1000 / 25 = 40 ms apart.
                EXPECT_EQ(GetBody(pictures[i]), stream + "aba"[i]);
                EXPECT_EQ(pictures[i]->GetBeginTimeStamp() - pictures[0]->GetBeginTimeStamp(), 40 * i);
            }
        }
    };
    std::vector<std::future<void>> watchers;
    // Each thread has a stream of its own, since the driver refuses to open the same one twice.
    for (int stream = 0; stream < Streams; ++stream)
        watchers.push_back(std::async(std::launch::async, watch, std::to_string(stream)));
    // Waits for all threads and passes on their exceptions, so that the descriptors are counted
    // when every source is closed.
    for (auto& watcher : watchers) watcher.get();
    EXPECT_EQ(CountDescriptors(), descriptors);
}

TEST_P(CmFileCamera, PlaysAWaveFile) {
    using namespace std::string_literals;
    std::string samples(1000, '\0');  // 500 samples at 8000 Hz, in packets of 40 ms
    std::generate(samples.begin(), samples.end(), std::minstd_rand());
    // The suffix s keeps the zero bytes of the header; a plain C string would end at the first
    // one.
    WriteText(
        mCamera / "audio0-0.wav",
        "RIFF\x0C\x04\0\0WAVEfmt \x10\0\0\0\1\0\1\0\x40\x1F\0\0\x80\x3E\0\0\2\0\x10\0data\xE8\x03\0\0"s + samples);
    const CmSource source = Connect({{"media_type", "AUDIO"}});
    source->StartLiveStream({});
    const CmData first = Fetch(*source), second = Fetch(*source);
    // A packet holds 8000 / 25 = 320 samples, so the first has 640 bytes and the second the
    // remaining 360.
    EXPECT_EQ(GetBody(first) + GetBody(second), samples);
    EXPECT_EQ(second->GetBeginTimeStamp() - first->GetBeginTimeStamp(), 40);
}

TEST_P(CmFileCamera, UpdatesAreReportedOnceAndARestartPlaysTheOtherStream) {
    const CmSource source = Connect();
    source->StartLiveStream({});
    const auto readError = [&] { return CodeOf<ImStreamError>([&] { Fetch(*source); }); };
    // In the first round the two known settings change, and each costs one read error; the unknown
    // one costs none. The second round repeats the same values and reports nothing. Stream 0 plays
    // on in both.
    for (int repeated = 0; repeated < 2; ++repeated) {
        source->UpdateConfigurationList({{"stream", "2"}, {"revision", "2"}, {"unknown", "x"}});
        for (int i = 0; i < 2 && !repeated; ++i) EXPECT_EQ(readError(), ImStreamError::Read);
        EXPECT_EQ(GetBody(Fetch(*source))[0], '0');
    }
    EXPECT_EQ(CodeOf<ImInvalidArgumentError>([&] { source->UpdateConfiguration("stream", "two"); }),
              ImInvalidArgumentError::InvalidType);
    source->StopLiveStream();
    source->StartLiveStream({});
    // The stream set above takes effect with the restart, and the refused value "two" has not
    // replaced it.
    EXPECT_EQ(GetBody(Fetch(*source)), "2a");
}

TEST_P(CmFileCamera, RefusesAWrongPasswordAndASecondOpening) {
    const auto start = [](const CmSource& source) {
        return CodeOf<ImStreamError>([&] { source->StartLiveStream({}); });
    };
    const CmSource source = Connect();
    // The beginning of the right password must not pass, so the driver has to compare the length
    // too.
    EXPECT_EQ(start(Connect({{"device_password", "secre"}})), ImStreamError::StartLive);
    EXPECT_EQ(start(source), std::nullopt);
    // The stream of the line before is still open, which is why this start fails.
    EXPECT_EQ(start(Connect()), ImStreamError::StartLive);
    std::string first, second;
    EXPECT_FALSE(OpenDevice("wrong")->GetInfo(first, second));
}

TEST_P(CmFileCamera, TakesItsFrameRateAsXml) {
    const auto device = OpenDevice("secret");
    std::string first, second, xml = "<frames_per_second>100</frames_per_second>", read;
    EXPECT_TRUE(device->GetInfo(first, second));
    EXPECT_EQ(first, "File camera");
    // The driver keeps the rate by address and applies it to streams opened later, so it has to be
    // set before the source starts.
    EXPECT_TRUE(device->SetXmlParams(xml));
    EXPECT_TRUE(device->GetXml(read, nullptr));
    EXPECT_EQ(read, xml);

    const CmSource source = Connect();
    source->StartLiveStream({});
    const std::int64_t start = Fetch(*source)->GetBeginTimeStamp();
    // 1000 / 100 = 10 ms instead of the default 40.
    EXPECT_EQ(Fetch(*source)->GetBeginTimeStamp() - start, 10);
}

TEST_P(CmFileCamera, BreakAtAnyMomentEndsAFetchAndARestartWorks) {
    const CmSource source = Connect();
    std::atomic<bool> done{false};
    auto breaker = std::async(std::launch::async, [&] {
        // Pauses of less than half a millisecond let Break strike while the other thread connects,
        // starts, fetches or stops.
        for (std::minstd_rand random; !done; source->Break())
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 500));
    });
    for (int round = 0; round < 100; ++round) {
        source->ConnectSimple(0);
        source->StartLiveStream({});
        EXPECT_THROW(for (;;) Fetch(*source), ImBreakError);
        // Every third round disconnects and the others only stop, so the next round begins from
        // either state.
        round % 3 == 0 ? source->Disconnect() : source->StopLiveStream();
    }
    // The breaker must have ended before the last start, or it could interrupt the final fetch.
    done = true;
    breaker.get();
    source->ConnectSimple(0);
    source->StartLiveStream({});
    EXPECT_EQ(GetBody(Fetch(*source)), "0a");
}

// These names complete the file name in GetDriver.
INSTANTIATE_TEST_SUITE_P(, CmFileCamera, testing::Values("waiting", "event"),
                         [](const auto& info) { return std::string(info.param); });

}  // namespace
