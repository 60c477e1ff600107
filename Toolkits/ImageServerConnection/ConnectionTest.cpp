#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <deque>
#include <mutex>

#include "MediaProcessing/LensConfiguration/LensConfiguration.h"
#include "Primitives/Xerces/Xerces.h"
#include "Testing/ImageServer/StandInImageServer.h"
#include "Toolkits/ImageServerConnection/ServerAddress.h"
#include "Toolkits/ImageServerConnection/VideoDatabaseConnection.h"

namespace NmImageServer {
namespace {

using namespace NmTesting;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using Camera = CmImageServerVideoDatabaseConnection;

// Queues a short text for each callback under a mutex, since callbacks can arrive on other threads
// than the test's.
class CmRecordingSignalling : public CmImageServerSignalling {
public:
    void OnConnected() override { Add("connected"); }
    void OnConnectRejected() override { Add("rejected"); }
    void OnDisconnected() override { Add("lost"); }
    void OnResponse(std::unique_ptr<CmResponseBase> response) override {
        Add("response " + std::to_string(response->GetRequestId()));
    }
    void OnLiveStatus(std::unique_ptr<CmLiveStatusInfoResponse>) override { Add("status"); }
    void OnMediaResponse(std::unique_ptr<CmMediaResponse> response) override {
        Add("image " + std::to_string(response->GetRequestId()));
    }

    std::string Next() {
        std::unique_lock lock(mMutex);
        // The predicate also sees events added before the wait began. After a minute "nothing" is
        // returned, so that the caller's comparison fails instead of the test hanging.
        if (!mAdded.wait_for(lock, std::chrono::minutes(1), [&] { return !mEvents.empty(); })) return "nothing";
        const std::string event = mEvents.front();
        mEvents.pop_front();
        return event;
    }

private:
    void Add(const std::string& event) {
        const std::lock_guard lock(mMutex);
        mEvents.push_back(event);
        mAdded.notify_all();
    }

    std::mutex mMutex;
    std::condition_variable mAdded;
    std::deque<std::string> mEvents;
};

// Returns the method name and the elements after it.
std::string Describe(const SmServerRequest& request) {
    std::string text = request.method;
    // Starts at index 2, which leaves out the first two elements. A nested element appears with
    // its path, as in "commandlist/c=1".
    for (std::size_t i = 2; i < request.elements.size(); ++i)
        text += " " + request.elements[i].first + "=" + request.elements[i].second;
    return text;
}

class Connection : public testing::Test {
protected:
    // Takes the "connected" event out of the recorder, so the next event that a test reads belongs
    // to its own requests.
    void Connect(const std::string& cameraXml = {}) {
        server.AddDevice({.id = "cam", .cameraXml = cameraXml});
        camera.SetSignalling(&events);
        ASSERT_TRUE(camera.Connect({.host = "127.0.0.1", .port = server.GetPort(), .cameraId = "cam"}));
        ASSERT_EQ(events.Next(), "connected");
    }
    void StallBeforeAnswering(const std::string& method) {
        // The lambda copies the method name because the server runs it after this function has
        // returned. Requests for other methods are answered at once.
        server.SetScript([=](const SmServerRequest& request, const std::string& answer, ImServerConnection& peer) {
            if (request.method == method) peer.Stall();
            peer.Send(answer);
        });
    }

    // Members are destroyed in reverse order, so the camera goes before the recorder that it
    // reports to and before the server.
    CmStandInImageServer server{{.token = ""}};
    CmRecordingSignalling events;
    Camera camera;
};

TEST_F(Connection, SendsTheCameraOperations) {
    Connect();
    // One time is negative and the other exceeds the 32-bit maximum of 4,294,967,295, so a
    // conversion to an unsigned or narrower type would show in the request.
    const CmTimeStamp early(-5), late(5'000'000'000);
    // Markup characters and line ends must reach the server unchanged, which requires escaping.
    const std::string name = "<\"a\" & b>\r\n\r\n";
    // Each case pairs a call with the request that the server must see. A time span is sent in
    // milliseconds, so two seconds become 2000.
    std::vector<std::pair<std::function<bool()>, std::string>> cases = {
        {[&] { return camera.GetAlarms(early, late); }, "alarms starttime=-5 stoptime=5000000000"},
        {[&] { return camera.GetAlarms(late, 3, CmTimeSpan::FromSeconds(2)); },
         "alarms centertime=5000000000 numalarms=3 timespan=2000"},
        {[&] { return camera.GetAviInformation(early, late); }, "aviinformation start=-5 stop=5000000000"},
        {[&] { return camera.PtzCenter(1, 2, 3, 4, -1); },
         "ptzcenter refwidth=1 refheight=2 centerx=3 centery=4 zoom=-1"},
        {[&] { return camera.PtzRectangle(1, 2, 3, 4, 5, 6); },
         "ptzrectangle refwidth=1 refheight=2 left=3 top=4 right=5 bottom=6"},
        {[&] { return camera.PtzCommandList("<commandlist><c>1</c></commandlist>"); },
         "ptzcommand commandlist= commandlist/c=1"},
        {[&] { return camera.GotoPreset(name); }, "preset presetname=" + name},
        {[&] { return camera.SetPreset(4, name); }, "setpreset presetnumber=4 presetname=" + name},
        {[&] { return camera.GetPresetList(); }, "getpresetlist"},
        {[&] { return camera.SetOutput(name); }, "output outputname=" + name},
        {[&] {
             // The parameters are given as b, a but arrive as a, b, because std::map sorts its
             // keys.
             return camera.CallMethod("output", {{"b", "2"}, {"a", "1"}});
         },
         "output a=1 b=2"},
    };
    const std::pair<bool (Camera::*)(), std::string> moves[] = {
        {&Camera::PtzMoveLeft, "left"},       {&Camera::PtzMoveRight, "right"},
        {&Camera::PtzMoveUp, "up"},           {&Camera::PtzMoveDown, "down"},
        {&Camera::PtzMoveUpLeft, "upleft"},   {&Camera::PtzMoveDownLeft, "downleft"},
        {&Camera::PtzMoveUpRight, "upright"}, {&Camera::PtzMoveDownRight, "downright"},
        {&Camera::PtzMoveHome, "home"},       {&Camera::PtzMoveZoomIn, "zoomin"},
        {&Camera::PtzMoveZoomOut, "zoomout"}};
    for (const auto& move : moves) cases.emplace_back(std::bind(move.first, &camera), "ptz ptzcommand=" + move.second);
    int id = 0;
    for (const auto& [send, expected] : cases) {
        ASSERT_TRUE(send()) << expected;
        // Waiting for the response first ensures that the server's last request is the one of this
        // case.
        ASSERT_EQ(events.Next(), "response " + std::to_string(++id)) << expected;
        EXPECT_EQ(Describe(server.GetRequests().back()), expected);
    }
    // A command list with another root element than commandlist is refused without a request.
    EXPECT_FALSE(camera.PtzCommandList("<other/>"));
}

TEST_F(Connection, ReadsTheCameraConfigurationWhileConnected) {
    // The reader expects the spelling "homeposistion". With any other, the home position checked
    // below would not be found.
    Connect(
        "<ptz><ptzcenter>Yes</ptzcenter><ptzrectangle>1</ptzrectangle><ptzjoystick>yes</ptzjoystick></ptz><ipix>"
        "<enabled>yes</enabled><hemisphere><radiusx>1</radiusx><radiusy>2</radiusy><centerx>3</centerx>"
        "<centery>4</centery></hemisphere><ceilingmount>yes</ceilingmount><homeposistion><pan>0.5</pan><tilt>6</tilt>"
        "<zoom>7</zoom></homeposistion><presetparameters><preset name='half'><pan>9</pan></preset>"
        "<preset name='a\"]'><pan>1</pan><tilt>2</tilt><zoom>3</zoom></preset><preset name='bad'><pan>x</pan></preset>"
        "</presetparameters></ipix>");
    EXPECT_EQ(camera.GetDeviceName(), "cam");
    EXPECT_TRUE(camera.IsPtzCenterSupported() && camera.IsPtzJoystickSupported() && camera.IsIpixEnabled());
    // The rectangle element is present, but its "1" does not count as yes, while the "Yes" of
    // ptzcenter does. The other three features are not configured at all.
    EXPECT_FALSE(camera.IsPtzRectangleSupported() || camera.IsPtzScaleZoomSupported() ||
                 camera.IsPtzVirtualJoystickSupported() || camera.IsPanoramicLensEnabled());
    SmIpixHemisphere h;
    ASSERT_TRUE(camera.GetIpixHemisphere(h));
    EXPECT_EQ(
        std::tuple(h.radiusX, h.radiusY, h.centerX, h.centerY, h.ceilingMount, h.home.pan, h.home.tilt, h.home.zoom),
        std::tuple(1u, 2u, 3u, 4u, true, 0.5f, 6.f, 7.f));
    SmIpixPosition position;
    EXPECT_TRUE(camera.GetIpixPreset("a\"]", position));
    // A preset without tilt and zoom returns false but has already overwritten pan. The position
    // is then a mix: pan 9 from this preset, tilt 2 and zoom 3 from the one read before.
    EXPECT_FALSE(camera.GetIpixPreset("half", position));
    EXPECT_EQ(std::tuple(position.pan, position.tilt, position.zoom), std::tuple(9.f, 2.f, 3.f));
    // The name must be compared as plain text. Pasted into a path expression, its quotes would
    // turn it into a condition that is true for any preset.
    EXPECT_FALSE(camera.GetIpixPreset("x' or '1'='1", position));
    // A value that is not a number throws, unlike a missing one, which returns false.
    EXPECT_THROW(camera.GetIpixPreset("bad", position), NmXerces::CmXmlError);

    camera.Disconnect();
    EXPECT_FALSE(camera.IsPtzCenterSupported() || camera.GetIpixHemisphere(h) || camera.PtzMoveHome());
}

TEST_F(Connection, ReadsThePanoramicLens) {
    const auto describe = [](const std::string& angle) {
        return "<panoramiclens><enabled>yes</enabled><cameramount>wall</cameramount><type>immervision</type>"
               "<immervision><lensprofile><rpl>A0**V</rpl><fovangle>" +
               angle + "</fovangle></lensprofile></immervision></panoramiclens>";
    };
    EXPECT_EQ(camera.GetPanoramicLensConfiguration(), nullptr);
    Connect(describe("170"));
    EXPECT_TRUE(camera.IsPanoramicLensEnabled());
    const auto lens = camera.GetPanoramicLensConfiguration();
    ASSERT_NE(lens, nullptr);
    EXPECT_EQ(lens->GetCameraMount(), NmMediaProcessing::SmCameraPosition::Wall);

    // The angle "wide" is not a number, so no lens can be built from the new configuration. The
    // null result also shows that the update replaced the stored configuration.
    ASSERT_TRUE(
        camera.UpdateConnectParams("<camera><connectparam>id=cam</connectparam>" + describe("wide") + "</camera>"));
    EXPECT_EQ(camera.GetPanoramicLensConfiguration(), nullptr);
}

TEST_F(Connection, HoldsLaterRequestsAndDropsStaleImages) {
    Connect();
    StallBeforeAnswering("goto");
    // A goto holds back all later requests until it is answered, so they stay in the queue while
    // the server is stalled.
    ASSERT_TRUE(camera.Goto(5, 100, SmFrames::KeyFramesOnly));
    EXPECT_EQ(Describe(server.WaitForRequest("goto")), "goto time=5 compressionrate=100 keyframesonly=yes");

    // Two waiting connect updates merge into one. Then the queue fills up, which only happens if nothing is written.
    CmConnectParams params;
    for (const char* token : {"old", "new"}) {
        params.SetConnectionToken(token);
        ASSERT_TRUE(camera.ConnectUpdate(params));
    }
    // The goto has id 1 and the updates have 2 and 3. The merged update and these nine steps, ids
    // 4 to 12, fill the queue's ten places, so the step after them is refused.
    for (int i = 0; i < 9; ++i) ASSERT_TRUE(camera.Next(i, 100));
    EXPECT_FALSE(camera.Next(9, 100));

    server.Resume();
    // The merged update keeps the later id, 3. No image is reported for the goto or for the steps
    // 4 to 11, because step 12 is the newest playback request.
    EXPECT_EQ(events.Next(), "response 3");
    EXPECT_EQ(events.Next(), "image 12") << "The refused request must not make its predecessor stale.";
    EXPECT_THAT(server.GetRequests("connectupdate"),
                testing::ElementsAre(testing::ResultOf(Describe, testing::EndsWith("=new"))));
}

TEST_F(Connection, WritesWholeRequestsWhenTheServerReadsLate) {
    Connect();
    StallBeforeAnswering("getpresetlist");
    // CallMethod sets no hold, so the large requests below are written while the server does not
    // read, until a write stops partway.
    ASSERT_TRUE(camera.CallMethod("getpresetlist"));
    server.WaitForRequest("getpresetlist");
    std::vector<std::string> values;  // Together they exceed the socket's buffers.
    for (char fill = 'a'; fill < 'g'; ++fill) {
        // Each value has 1,048,576 characters of its own letter, a to f, so mixed or cut texts
        // would be noticed. Six requests stay below the queue's capacity of ten.
        values.emplace_back(1 << 20, fill);
        ASSERT_TRUE(camera.CallMethod("output", {{"outputname", values.back()}}));
    }
    server.Resume();
    // There are seven responses, ids 1 to 7: one for getpresetlist and six for the values, hence
    // the "<=".
    for (std::size_t i = 0; i <= values.size(); ++i) ASSERT_EQ(events.Next(), "response " + std::to_string(i + 1));
    const auto requests = server.GetRequests("output");
    // EXPECT_TRUE keeps the megabyte-long texts out of a failure message, where EXPECT_EQ would
    // print them.
    for (std::size_t i = 0; i < values.size(); ++i) EXPECT_TRUE(requests[i].Find("outputname") == values[i]) << i;
}

TEST_F(Connection, RequestIdsWrap) {
    Connect();
    // A request that cannot be written also uses up its id.
    for (int i = 1; i < 9999; ++i) ASSERT_FALSE(camera.PtzCommandList("<a/>"));
    // The loop has used the ids 1 to 9998. The next is 9999, the highest, after which counting
    // goes on at 0.
    for (const char* expected : {"image 9999", "image 0", "image 1"}) {
        ASSERT_TRUE(camera.Begin(100));
        EXPECT_EQ(events.Next(), expected);
    }
}

TEST_F(Connection, ReportsRefusalsAndReconnects) {
    Connect();
    server.SetToken("other");
    ASSERT_TRUE(camera.ConnectUpdate({}));
    // The server answers the update with the wrong token first, and only then is the connection
    // reported as lost.
    EXPECT_EQ(events.Next(), "response 1");
    EXPECT_EQ(events.Next(), "lost");
    EXPECT_EQ(camera.GetState(), SmConnectionState::Lost);

    camera.Reconnect();
    EXPECT_EQ(events.Next(), "rejected");
    EXPECT_EQ(camera.GetErrorCode(), SmConnectionError::Refused);
    EXPECT_EQ(camera.GetErrorText(), "Token unknown");

    server.SetToken("");
    camera.Reconnect();
    EXPECT_EQ(events.Next(), "connected");
    EXPECT_EQ(server.GetRequests("connect").back().Find("transcode/allframes"), "yes");

    // Nothing can be reached at port 0. The error code separates a connection that could not be
    // opened from one that the server refused.
    camera.Connect({.host = "127.0.0.1", .port = 0});
    EXPECT_EQ(events.Next(), "rejected");
    EXPECT_EQ(camera.GetErrorCode(), SmConnectionError::NotSetUp);
}

TEST_F(Connection, DisconnectEndsAWriteThatTheServerDoesNotRead) {
    Connect();
    StallBeforeAnswering("output");
    ASSERT_TRUE(camera.CallMethod("output"));
    server.WaitForRequest("output");
    // The queue stays full once the socket's buffers are.
    const std::map<std::string, std::string> large = {{"a", std::string(1 << 20, 'x')}};
    // The calls succeed until the socket and then the queue are full, and the first false ends the
    // loop. The limit of 200 makes the test fail if requests are accepted without end.
    for (int sent = 0; camera.CallMethod("output", large); ++sent) ASSERT_LT(sent, 200);
    // The write thread is now stuck in a blocking write, which Disconnect has to end.
    camera.Disconnect();
    EXPECT_EQ(camera.GetState(), SmConnectionState::Disconnected);
}

TEST_F(Connection, ConnectsAsADeviceConfigurationSays) {
    server.AddDevice({.id = "cam"});
    const std::string port = std::to_string(server.GetPort());
    const std::string host = "<hostname>127.0.0.1</hostname>", params = "<connectparam>id=cam</connectparam>";
    camera.SetSignalling(&events);
    // The first text lacks a port, the second lacks connection parameters, and the third has a
    // scheme other than http or https. The third is refused although a host name and a port are
    // given too, so these do not replace a bad address.
    for (const std::string& incomplete :
         {host + params, host + "<port>1</port>", "<serveruri>ftp://h</serveruri>" + host + "<port>1</port>" + params})
        EXPECT_FALSE(camera.Configure("<camera cameraid='cam'>" + incomplete + "</camera>")) << incomplete;
    // XML that cannot be parsed returns false, whereas a port that is not a number throws.
    EXPECT_FALSE(camera.Configure("<camera"));
    EXPECT_THROW(camera.Configure("<camera cameraid='cam'>" + host + "<port>x</port></camera>"), NmXerces::CmXmlError);

    ASSERT_TRUE(camera.Configure("<camera cameraid='cam'>" + host + "<port>" + port + "</port>" + params +
                                     "<transcode><allframes>true</allframes></transcode></camera>",
                                 true));
    EXPECT_EQ(events.Next(), "connected");
    EXPECT_THAT(Describe(server.WaitForRequest("connect")),
                testing::HasSubstr("alwaysstdjpeg=yes connectparam=id=cam&"));
    ASSERT_TRUE(camera.UpdateConnectParams("<camera cameraid='new'><connectparam>streamid=2</connectparam></camera>"));
    EXPECT_EQ(events.Next(), "response 1");
    // The name comes from the new configuration, which the update has stored.
    EXPECT_EQ(camera.GetDeviceName(), "new");

    CmImageServerAudioDatabaseConnection audio;
    audio.SetSignalling(&events);
    ASSERT_TRUE(audio.Configure("<audiodevice><guid>cam</guid><displayname>Hall</displayname><serveruri>127.0.0.1:" +
                                port + "</serveruri>" + params +
                                "<timerestriction><starttime>1970-01-01T00:00:01Z</starttime>"
                                "<endtime>1970-01-01T00:00:02Z</endtime></timerestriction></audiodevice>"));
    EXPECT_EQ(events.Next(), "connected");
    EXPECT_EQ(audio.GetDeviceName(), "Hall");
    // The camera's connect request was the first, so this waits for the second. One and two
    // seconds after the start of 1970 are sent as 1000 and 2000 milliseconds.
    EXPECT_THAT(Describe(server.WaitForRequest("connect", 2)),
                testing::EndsWith("starttime=1000 timerestriction/endtime=2000 clientcapabilities= "
                                  "clientcapabilities/privacymask=no clientcapabilities/multipartdata=yes"));
}

TEST(ServerUri, IsParsed) {
    // A valid address is expected as scheme, host and port, an invalid one as its error text.
    // Blanks around it are ignored, the scheme may be in capitals and defaults to http, and the
    // port defaults to 80 or, for https, 443. The brackets of an IPv6 address are removed.
    const std::pair<const char*, const char*> cases[] = {
        {" host:7563 ", "http host 7563"},
        {"HTTP://host", "http host 80"},
        {"https://[::1]/path", "https ::1 443"},
        {"ftp://host", "Error while parsing server uri: specified scheme was: ftp while it should be http or https."},
        {"", "Error while parsing server uri: Lack of host name."},
        {"a b", "Error while parsing server uri."},
    };
    for (const auto& [text, expected] : cases) {
        const SmServerUri uri = ParseServerUri(text);
        EXPECT_EQ(uri.valid ? (uri.secure ? "https " : "http ") + uri.host + " " + std::to_string(uri.port) : uri.error,
                  expected);
    }
}

}  // namespace
}  // namespace NmImageServer
