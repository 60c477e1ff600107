#include "Toolkits/ImageServerConnection/VideoDatabaseConnection.h"

#include "MediaProcessing/LensConfiguration/LensConfiguration.h"
#include "Primitives/Common/Strings.h"
#include "Primitives/Xerces/Xerces.h"

namespace NmImageServer {
namespace {

using Lock = NmThread::CmScopedCriticalSectionLock;
using NmXerces::CmXmlNodeWrapper;

template <class T>
bool Read(const CmXmlNodeWrapper& parent, const char* path, T& value) {
    const auto node = parent.SelectSingleNode(path);
    return node && node->GetValue(value);
}

bool ReadPosition(const CmXmlNodeWrapper& parent, SmIpixPosition& position) {
    const auto read = [&](const char* name, float& value) {
        double number = 0;
        if (!Read(parent, name, number)) return false;
        value = static_cast<float>(number);
        return true;
    };
    return read("pan", position.pan) && read("tilt", position.tilt) && read("zoom", position.zoom);
}

}  // namespace

bool CmImageServerVideoDatabaseConnection::Connect(const SmConnectTarget& target) {
    const Lock api(mApiLock);
    return DoConnect(target, /*transcode=*/true);
}

bool CmImageServerVideoDatabaseConnection::Configure(const std::string& configuration, bool alwaysStandardJpeg) {
    const Document document = TryLoadXml(configuration);
    const auto camera = document ? document->SelectSingleNode("/camera") : nullptr;
    SmConnectTarget target{.configuration = configuration, .alwaysStandardJpeg = alwaysStandardJpeg};
    return camera && camera->GetAttributeValue("cameraid", target.cameraId) &&
           ConnectAsConfigured(document, target, IsYes(document, "/camera/transcode/allframes"));
}

std::string CmImageServerVideoDatabaseConnection::GetDeviceName() const {
    std::string name;
    if (const Document document = GetConfigurationDocument())
        if (const auto camera = document->SelectSingleNode("/camera")) camera->GetAttributeValue("cameraid", name);
    return name;
}

bool CmImageServerVideoDatabaseConnection::GetAlarms(const Time& start, const Time& stop) {
    return SendCommand("alarms", {{"starttime", start.GetAsMilliseconds()}, {"stoptime", stop.GetAsMilliseconds()}});
}

bool CmImageServerVideoDatabaseConnection::GetAlarms(const Time& center, std::int32_t count,
                                                     const NmTimeStamp::CmTimeSpan& span) {
    return SendCommand(
        "alarms",
        {{"centertime", center.GetAsMilliseconds()}, {"numalarms", count}, {"timespan", span.GetMilliseconds()}});
}

bool CmImageServerVideoDatabaseConnection::GetAviInformation(const Time& start, const Time& stop) {
    return SendCommand("aviinformation", {{"start", start.GetAsMilliseconds()}, {"stop", stop.GetAsMilliseconds()}});
}

bool CmImageServerVideoDatabaseConnection::PtzCenter(std::int32_t width, std::int32_t height, std::int32_t x,
                                                     std::int32_t y, std::int32_t zoom) {
    return SendCommand("ptzcenter",
                       {{"refwidth", width}, {"refheight", height}, {"centerx", x}, {"centery", y}, {"zoom", zoom}});
}

bool CmImageServerVideoDatabaseConnection::PtzRectangle(std::int32_t width, std::int32_t height, std::int32_t left,
                                                        std::int32_t top, std::int32_t right, std::int32_t bottom) {
    return SendCommand("ptzrectangle", {{"refwidth", width},
                                        {"refheight", height},
                                        {"left", left},
                                        {"top", top},
                                        {"right", right},
                                        {"bottom", bottom}});
}

bool CmImageServerVideoDatabaseConnection::PtzCommandList(const std::string& commandList) {
    const Lock api(mApiLock);
    const std::uint32_t id = GetNextRequestId();
    return SendRequest({mBuilder.BuildPtzCommandListRequest(id, commandList), id, SmHold::UntilAnswered});
}

bool CmImageServerVideoDatabaseConnection::SetPreset(std::int32_t number, const std::string& name) {
    return SendCommand("setpreset", {{"presetnumber", number}, {"presetname", name}});
}

bool CmImageServerVideoDatabaseConnection::IsYes(const Document& document, const char* path) {
    std::string text;
    return ReadText(document, path, text) && NmCommon::EqualsNoCase(text, "yes");
}

bool CmImageServerVideoDatabaseConnection::GetIpixHemisphere(SmIpixHemisphere& hemisphere) const {
    const Document document = GetConfigurationDocument();
    const auto ipix = document ? document->SelectSingleNode("/camera/ipix") : nullptr;
    std::string ceilingMount;
    if (!ipix || !Read(*ipix, "hemisphere/radiusx", hemisphere.radiusX) ||
        !Read(*ipix, "hemisphere/radiusy", hemisphere.radiusY) ||
        !Read(*ipix, "hemisphere/centerx", hemisphere.centerX) ||
        !Read(*ipix, "hemisphere/centery", hemisphere.centerY) || !Read(*ipix, "ceilingmount", ceilingMount))
        return false;
    hemisphere.ceilingMount = NmCommon::EqualsNoCase(ceilingMount, "yes");
    const auto home = ipix->SelectSingleNode("homeposistion");  // Servers spell it this way.
    return home && ReadPosition(*home, hemisphere.home);
}

bool CmImageServerVideoDatabaseConnection::GetIpixPreset(const std::string& name, SmIpixPosition& position) const {
    const Document document = GetConfigurationDocument();
    if (!document) return false;
    for (const auto& preset : document->SelectNodes("/camera/ipix/presetparameters/preset"))
        if (std::string presetName; preset->GetAttributeValue("name", presetName) && presetName == name)
            return ReadPosition(*preset, position);
    return false;
}

std::unique_ptr<NmMediaProcessing::ImPanoramicLensConfiguration>
CmImageServerVideoDatabaseConnection::GetPanoramicLensConfiguration() const {
    const Document document = GetConfigurationDocument();
    if (!document) return nullptr;
    try {
        std::string reason;
        return NmMediaProcessing::LoadLensConfiguration(*document, reason);
    } catch (const NmError::CmError&) {
        return nullptr;
    }
}

}  // namespace NmImageServer
