// What an image server sends, as objects. A reader fills a response and then hands over its ownership, so only one
// thread uses it at a time.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Toolkits/Framework/Data/MediaDataByteBuffer.h"
#include "Toolkits/ImageServerProtocol/PrivacyMaskState.h"
#include "Toolkits/ImageServerProtocol/ProtocolFormat.h"
#include "Toolkits/ImageServerProtocol/SignaturesState.h"

namespace NmImageServer {

enum class SmResponseKind : std::uint32_t {
    Connect = 1,
    Stop = 2,
    Media = 3,
    Alarms = 4,
    AviInfo = 5,
    Ptz = 6,
    PtzCenter = 7,
    PtzRectangle = 8,
    PtzCommand = 9,
    Preset = 10,
    Output = 11,
    ChangeLiveCompressionRate = 12,
    LiveStatus = 13,
    SetPreset = 14,
    PresetList = 15,
    BrowseStart = 16,
    BrowseEnd = 17,
    BrowseGoto = 18,
    BrowsePlay = 19,
    BrowseStop = 20,
    ConnectUpdate = 22,
    ChangeLiveAdaptiveStreaming = 23,
};

class CmResponseBase {
public:
    virtual ~CmResponseBase() = default;

    SmResponseKind GetKind() const { return mKind; }
    std::uint32_t GetRequestId() const { return mRequestId; }
    // Returns null if the response is of another kind.
    template <class Response>
    const Response* As() const {
        return mKind == Response::Kind ? static_cast<const Response*>(this) : nullptr;
    }

protected:
    CmResponseBase(SmResponseKind kind, std::uint32_t requestId) : mKind(kind), mRequestId(requestId) {}

private:
    SmResponseKind mKind;
    std::uint32_t mRequestId;
};

struct SmNoContent {};

// The response of one kind, with the fields of Content.
template <SmResponseKind K, class Content = SmNoContent>
class CmResponse final : public CmResponseBase, public Content {
public:
    static constexpr SmResponseKind Kind = K;
    explicit CmResponse(std::uint32_t requestId, Content content = {})
        : CmResponseBase(K, requestId), Content(std::move(content)) {}
};

struct SmConnectResult {
    bool connected = false;
    std::string errorReason;
};

struct SmConnectContent : SmConnectResult {
    std::string cameraXml;
    bool connectUpdateSupported = false;
    std::int32_t privacyMaskVersion = NoMaskVersion;
    std::int32_t adaptiveStreamingVersion = 0;
};

// An image response or a multicast frame. A method response to an image request has only the defaults.
struct SmMediaContent {
    // The begin times of this record and its neighbors, in milliseconds since 1970. A missing header gives -1.
    std::int64_t previousTime = 0, currentTime = 0, nextTime = 0;
    double motionLevel = 0;
    std::string sequenceId;
    std::string motionFlags;                             // One character for each packet; '1' means motion.
    std::vector<NmToolkit::CmSharedByteBuffer> packets;  // Readers add no empty buffers.
    CmPrivacyMaskState privacyMask;
    CmSignaturesState signatures;

    // A neighbor time of 0 or -1 means that there is no neighbor. These then return the current time.
    std::int64_t GetPreviousOrCurrentTime() const { return OrCurrent(previousTime); }
    std::int64_t GetNextOrCurrentTime() const { return OrCurrent(nextTime); }

private:
    std::int64_t OrCurrent(std::int64_t time) const { return time == 0 || time == -1 ? currentTime : time; }
};

struct SmAlarmsContent {
    std::string errorReason;
    std::string alarmsXml;
};

struct SmAviInfoContent {
    std::uint16_t width = 0, height = 0, depth = 0, framesPerSecond = 0;
};

struct SmLiveStatusContent {
    std::string statusXml;
};

struct SmSetPresetContent {
    std::int16_t result = 0;
};

struct SmPresetListContent {
    std::int16_t result = 0;
    std::string presetsXml;
};

using CmConnectResponse = CmResponse<SmResponseKind::Connect, SmConnectContent>;
using CmConnectUpdateResponse = CmResponse<SmResponseKind::ConnectUpdate, SmConnectResult>;
using CmMediaResponse = CmResponse<SmResponseKind::Media, SmMediaContent>;
using CmLiveStatusInfoResponse = CmResponse<SmResponseKind::LiveStatus, SmLiveStatusContent>;
using CmAlarmsResponse = CmResponse<SmResponseKind::Alarms, SmAlarmsContent>;
using CmAviInfoResponse = CmResponse<SmResponseKind::AviInfo, SmAviInfoContent>;
using CmSetPresetResponse = CmResponse<SmResponseKind::SetPreset, SmSetPresetContent>;
using CmPresetListResponse = CmResponse<SmResponseKind::PresetList, SmPresetListContent>;
using CmStopResponse = CmResponse<SmResponseKind::Stop>;
using CmPtzResponse = CmResponse<SmResponseKind::Ptz>;
using CmPtzCenterResponse = CmResponse<SmResponseKind::PtzCenter>;
using CmPtzRectangleResponse = CmResponse<SmResponseKind::PtzRectangle>;
using CmPtzCommandResponse = CmResponse<SmResponseKind::PtzCommand>;
using CmPresetResponse = CmResponse<SmResponseKind::Preset>;
using CmOutputResponse = CmResponse<SmResponseKind::Output>;
using CmChangeLiveCompressionRateResponse = CmResponse<SmResponseKind::ChangeLiveCompressionRate>;
using CmChangeLiveAdaptiveStreamingResponse = CmResponse<SmResponseKind::ChangeLiveAdaptiveStreaming>;
using CmBrowseStart = CmResponse<SmResponseKind::BrowseStart>;
using CmBrowseEnd = CmResponse<SmResponseKind::BrowseEnd>;
using CmBrowseGoto = CmResponse<SmResponseKind::BrowseGoto>;
using CmBrowsePlay = CmResponse<SmResponseKind::BrowsePlay>;
using CmBrowseStop = CmResponse<SmResponseKind::BrowseStop>;

}  // namespace NmImageServer
