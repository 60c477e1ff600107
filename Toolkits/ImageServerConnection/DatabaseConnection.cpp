/*
 * Turns playback, control and configuration calls into requests. A request method takes the API
 * lock, draws an id, builds the text with it and passes both on. Playback requests take a detour
 * through SendPlaybackRequest, which records the newest id so that IsStaleResponse can recognise
 * answers to older ones. Connecting from a configuration first gathers the address, parameters and
 * time restriction from the XML.
 */
#include "Toolkits/ImageServerConnection/DatabaseConnection.h"

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/ImageServerConnection/ServerAddress.h"

namespace NmImageServer {

using Lock = NmThread::CmScopedCriticalSectionLock;

// The root is the name of the XML element below which the connection parameters and the time
// restriction are looked up.
CmImageServerDatabaseConnection::CmImageServerDatabaseConnection(std::string root, bool privacyMasks)
    : mRoot(std::move(root)) {
    SetMultipartDataCapability(true);
    SetPrivacyMaskCapability(privacyMasks);
}

// After a goto with id 1 and a step with id 4, image 1 is stale. Responses of other kinds never
// are, and while multicast is active none is.
bool CmImageServerDatabaseConnection::IsStaleResponse(const CmResponseBase& response) const {
    return (response.GetKind() == SmResponseKind::Media || response.GetKind() == SmResponseKind::Stop) &&
           response.GetRequestId() != mLastPlaybackRequestId && !IsMulticastActive();
}

bool CmImageServerDatabaseConnection::SendPlaybackRequest(SmPlaybackRequest kind, const CmRequest& request) {
    // Comes before the id is recorded. Otherwise a refused request would make the answer to its
    // predecessor stale, and no newer answer would follow.
    if (request.text.empty() || !CanSendRequest()) return false;
    // The answer can arrive before SendRequest returns, so everything that expects it is set first.
    mLastPlaybackRequestId = request.id;
    SignalPlaybackRequest(kind, request.id);
    return SendRequest(request);
}

bool CmImageServerDatabaseConnection::StartLive(std::int32_t rate, const std::string& attributes, bool sendInitialImage,
                                                const Selection* selection) {
    const Lock api(mApiLock);
    // Without adaptive streaming the selection is dropped and live still starts, whereas
    // UpdateLiveStreamSelection returns false. Live sets no hold, so requests after it are not
    // kept waiting, as they are after a stop or a move.
    const std::uint32_t id = GetNextRequestId();
    const std::string text =
        mBuilder.BuildLiveRequest(id, rate, attributes, sendInitialImage, CanAdaptStreams() ? selection : nullptr);
    return SendPlaybackRequest(SmPlaybackRequest::Live, {text, id, SmHold::None});
}

bool CmImageServerDatabaseConnection::UpdateLiveStreamSelection(const Selection* selection) {
    const Lock api(mApiLock);
    if (!CanAdaptStreams()) return false;
    const std::uint32_t id = GetNextRequestId();
    return SendRequest({mBuilder.BuildChangeLiveAdaptiveStreamingRequest(id, selection), id, SmHold::None});
}

bool CmImageServerDatabaseConnection::ChangeCompressionRate(std::int32_t rate) {
    return SendCommand("changelivecompressionrate", {{"compressionrate", rate}});
}

bool CmImageServerDatabaseConnection::StopLive() {
    const Lock api(mApiLock);
    const std::uint32_t id = GetNextRequestId();
    return SendPlaybackRequest(SmPlaybackRequest::Stop, {mBuilder.BuildRequest(id, "stop"), id, SmHold::UntilAnswered});
}

bool CmImageServerDatabaseConnection::Goto(std::int64_t time, std::int32_t rate, SmFrames frames) {
    RequestElements elements = {{"time", time}, {"compressionrate", rate}};
    // The element is left out, not sent as no, when all frames are wanted.
    if (frames == SmFrames::KeyFramesOnly) elements.emplace_back("keyframesonly", true);
    return SendMove("goto", elements);
}

bool CmImageServerDatabaseConnection::SendStep(const char* method, std::int64_t time, std::int32_t rate) {
    return SendMove(method, {{"time", time}, {"compressionrate", rate}});
}

bool CmImageServerDatabaseConnection::SendMove(const char* method, const RequestElements& elements) {
    // The lock spans drawing the id and sending. If two threads could interleave here, the older
    // id might be recorded last, and the newer image would be dropped.
    const Lock api(mApiLock);
    const std::uint32_t id = GetNextRequestId();
    return SendPlaybackRequest(SmPlaybackRequest::Move,
                               {mBuilder.BuildRequest(id, method, elements), id, SmHold::UntilAnswered});
}

bool CmImageServerDatabaseConnection::SendCommand(const char* method, const RequestElements& elements) {
    const Lock api(mApiLock);
    const std::uint32_t id = GetNextRequestId();
    return SendRequest({mBuilder.BuildRequest(id, method, elements), id, SmHold::UntilAnswered});
}

bool CmImageServerDatabaseConnection::CallMethod(const std::string& method,
                                                 const std::map<std::string, std::string>& parameters) {
    const Lock api(mApiLock);
    const std::uint32_t id = GetNextRequestId();
    // Does not touch the last playback id, so images under way stay valid.
    return SendRequest({mBuilder.BuildGenericRequest(id, method, parameters), id, SmHold::None});
}

bool CmImageServerDatabaseConnection::ReadText(const Document& document, const std::string& path, std::string& text) {
    // A null document, a missing node and a node without a value all return false, so callers can
    // pass the result of TryLoadXml unchecked.
    const auto node = document ? document->SelectSingleNode(path) : nullptr;
    return node && node->GetValue(text);
}

bool CmImageServerDatabaseConnection::ConnectAsConfigured(const Document& document, SmConnectTarget target,
                                                          bool transcode) {
    const std::string root = "/" + mRoot;
    // Unlike in ReadText, the document must not be null here.
    const SmServerAddress address = ReadServerAddress(*document, mRoot);
    std::string params, startText, endText;
    if (!address.valid || !ReadText(document, root + "/connectparam", params)) return false;
    // Both times are needed. With only one of them, no restriction is set.
    if (ReadText(document, root + "/timerestriction/starttime", startText) &&
        ReadText(document, root + "/timerestriction/endtime", endText)) {
        NmTimeStamp::CmTimeStamp start, end;
        start.SetFromRFC3339String(startText);
        end.SetFromRFC3339String(endText);
        SetTimeRestriction({start, end});
    }
    target.host = address.host;
    target.port = address.port;
    target.useTls = address.secure;
    target.params = ParseConnectParams(params);
    const Lock api(mApiLock);
    return DoConnect(std::move(target), transcode);
}

bool CmImageServerDatabaseConnection::UpdateConnectParams(const std::string& configuration) {
    std::string text;
    // A text without connection parameters returns here, before the stored configuration is
    // replaced.
    if (!ReadText(TryLoadXml(configuration), "/" + mRoot + "/connectparam", text)) return false;
    const CmConnectParams params = ParseConnectParams(text);
    const Lock api(mApiLock);
    // The new configuration stays in place even if the update then returns false.
    SetConfiguration(configuration);
    return DoConnectUpdate(params);
}

// The second argument is ignored, since audio is connected without transcoding.
bool CmImageServerAudioDatabaseConnection::Configure(const std::string& configuration, bool) {
    const Document document = TryLoadXml(configuration);
    SmConnectTarget target{.configuration = configuration};
    // Reading the guid first also guards the next call: it fails on a null document, which
    // ConnectAsConfigured would dereference.
    return ReadText(document, "/audiodevice/guid", target.cameraId) &&
           ConnectAsConfigured(document, target, /*transcode=*/false);
}

std::string CmImageServerAudioDatabaseConnection::GetDeviceName() const {
    std::string name;
    // The result is ignored, as the name simply stays empty if there is no document or no such
    // element.
    ReadText(GetConfigurationDocument(), "/audiodevice/displayname", name);
    return name;
}

}  // namespace NmImageServer
