// A connection to one device of a recording server, with the requests for its live stream and its recordings.
//
// The connection remembers the id of the last live, stop or move request, and drops the images and stop responses of
// all earlier ones. A request that cannot be queued leaves that id unchanged.
//
// Thread-safe. Each request method returns whether the request was queued; the answer goes to the signalling. Times
// are milliseconds since 1970.
#pragma once

#include <map>

#include "Toolkits/ImageServerConnection/ImageServerConnection.h"

namespace NmImageServer {

enum class SmFrames { All, KeyFramesOnly };

class CmImageServerDatabaseConnection : public CmImageServerConnection {
public:
    using Selection = CmCommandRequestBuilder::Selection;

    // Connects as a device configuration says. Returns false if the XML is not well-formed or lacks a required
    // element. Bad connect parameters, ports and times throw.
    virtual bool Configure(const std::string& configuration, bool alwaysStandardJpeg = false) = 0;
    // Stores a new device configuration and sends its connect parameters, if the server supports that.
    bool UpdateConnectParams(const std::string& configuration);

    // See CmCommandRequestBuilder::BuildLiveRequest. The selection is left out if the server cannot adapt streams.
    bool StartLive(std::int32_t rate, const std::string& attributes, bool sendInitialImage, const Selection* selection);
    // Returns false if the server cannot adapt streams.
    bool UpdateLiveStreamSelection(const Selection* selection);
    bool ChangeCompressionRate(std::int32_t rate);
    bool StopLive();

    bool Goto(std::int64_t time, std::int32_t rate, SmFrames frames = SmFrames::All);
    bool Next(std::int64_t time, std::int32_t rate) { return SendStep("next", time, rate); }
    bool Previous(std::int64_t time, std::int32_t rate) { return SendStep("previous", time, rate); }
    bool NextSequence(std::int64_t time, std::int32_t rate) { return SendStep("nextsequence", time, rate); }
    bool PreviousSequence(std::int64_t time, std::int32_t rate) { return SendStep("previoussequence", time, rate); }
    bool Begin(std::int32_t rate) { return SendMove("begin", {{"compressionrate", rate}}); }
    bool End(std::int32_t rate) { return SendMove("end", {{"compressionrate", rate}}); }

    // Sends any method, without holding back later requests.
    bool CallMethod(const std::string& method, const std::map<std::string, std::string>& parameters = {});

protected:
    // `root` is the name of the root element of this kind of device's configuration.
    CmImageServerDatabaseConnection(std::string root, bool privacyMasks);

    // Sends a request that holds back later ones until it is answered.
    bool SendCommand(const char* method, const RequestElements& elements = {});
    // The part of Configure that is the same for all devices.
    bool ConnectAsConfigured(const Document& document, SmConnectTarget target, bool transcode);
    // Returns false if there is no document, element or text.
    static bool ReadText(const Document& document, const std::string& path, std::string& text);

private:
    bool IsStaleResponse(const CmResponseBase& response) const final;
    bool SendStep(const char* method, std::int64_t time, std::int32_t rate);
    bool SendMove(const char* method, const RequestElements& elements);
    bool SendPlaybackRequest(SmPlaybackRequest kind, const CmRequest& request) NM_REQUIRES(mApiLock);
    bool CanAdaptStreams() const { return GetAdaptiveStreamingVersion() >= 1; }

    const std::string mRoot;
    std::atomic<std::uint32_t> mLastPlaybackRequestId{NoRequestId};
};

// A microphone. Its configuration has the root "audiodevice".
class CmImageServerAudioDatabaseConnection final : public CmImageServerDatabaseConnection {
public:
    CmImageServerAudioDatabaseConnection() : CmImageServerDatabaseConnection("audiodevice", /*privacyMasks=*/false) {}
    ~CmImageServerAudioDatabaseConnection() override { Disconnect(); }

    bool Configure(const std::string& configuration, bool alwaysStandardJpeg = false) override;
    // The display name in the configuration; empty unless connected.
    std::string GetDeviceName() const override;
};

}  // namespace NmImageServer
