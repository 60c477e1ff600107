/*
 * Turns the XML text of a method response into a typed response object. Parse strips the
 * terminator, loads the document into a CmContent, finds the method name in the Methods table and
 * hands the content and the request id to that row's function. The row functions read values by
 * path and return null when one they need is absent, and Parse passes that null on. No state
 * survives a call: the document lives in a local object and the table is constant.
 */
#include "Toolkits/ImageServerProtocol/CommandResponseParser.h"

#include <algorithm>
#include <cmath>

#include "Primitives/Common/Strings.h"
#include "Primitives/Xerces/Xerces.h"

namespace NmImageServer {
namespace {

using Response = std::unique_ptr<CmResponseBase>;

// Reads the elements below "methodresponse".
class CmContent {
public:
    // Construct this inside a try block, as Parse does: text that is not XML ends in a CmXmlError
    // rather than in an empty document.
    explicit CmContent(const std::string& text) : mDocument(NmXerces::CmXmlWrapper::LoadXml(text)) {}

    // True for an element that is present but has no text, which lets ParseConnect tell an empty
    // version element from a missing one.
    bool Has(const char* path) const { return Select(path) != nullptr; }
    // Returns false and leaves the value alone if the element or its text is missing.
    template <class T>
    bool Read(const char* path, T& value) const {
        const auto node = Select(path);
        return node && node->GetValue(value);
    }
    // The result of Read is dropped on purpose: a missing element and an empty one both give an
    // empty string.
    std::string GetText(const char* path) const {
        std::string text;
        Read(path, text);
        return text;
    }
    std::string GetXml(const char* path) const {
        const auto node = Select(path);
        return node ? node->ToString("UTF-8") : std::string();
    }
    // Compares with regard to case, unlike IsYes, so "OK" does not count.
    bool IsOk(const char* path) const { return GetText(path) == "ok"; }
    bool IsYes(const char* path) const { return NmCommon::EqualsNoCase(GetText(path), "yes"); }

private:
    // Paths are relative to the root element, and a slash in them descends further, as in
    // "servercapabilities/connectupdate".
    boost::shared_ptr<NmXerces::CmXmlNodeWrapper> Select(const char* path) const {
        return mDocument->SelectSingleNode(std::string("/methodresponse/") + path);
    }

    boost::shared_ptr<NmXerces::CmXmlDocumentWrapper> mDocument;
};

// Serves the methods whose answer carries nothing but its request id. The unused content parameter
// keeps the signature that SmMethod::parse demands.
template <class T>
Response ParseEmpty(const CmContent&, std::uint32_t id) {
    return std::make_unique<T>(id);
}

// Fills the part that both connect answers share. Text other than "yes" means not connected, and a
// refusal is only accepted with a reason, so "no" without an "errorreason" gives false.
bool ReadConnectResult(const CmContent& content, SmConnectResult& result) {
    if (content.GetText("connected").empty()) return false;
    result.connected = content.IsYes("connected");
    if (!result.connected) result.errorReason = content.GetText("errorreason");
    return result.connected || !result.errorReason.empty();
}

Response ParseConnect(const CmContent& content, std::uint32_t id) {
    constexpr char AdaptiveVersion[] = "servercapabilities/adaptivestreamingversion";
    constexpr char MaskVersion[] = "clientcapabilities/privacymaskversion";
    auto response = std::make_unique<CmConnectResponse>(id);
    if (!ReadConnectResult(content, *response)) return nullptr;
    if (response->connected) response->cameraXml = content.GetXml("camera");
    response->connectUpdateSupported = content.IsYes("servercapabilities/connectupdate");
    // A missing version keeps the member's initial value, but one that is present and unreadable
    // rejects the whole response.
    if (content.Has(AdaptiveVersion) && !content.Read(AdaptiveVersion, response->adaptiveStreamingVersion))
        return nullptr;
    // Here an unreadable version does not reject the response. It is recorded as EmptyMaskVersion,
    // which stays distinct from the initial value of a missing element.
    if (content.Has(MaskVersion) && !content.Read(MaskVersion, response->privacyMaskVersion))
        response->privacyMaskVersion = EmptyMaskVersion;
    return response;
}

Response ParseConnectUpdate(const CmContent& content, std::uint32_t id) {
    auto response = std::make_unique<CmConnectUpdateResponse>(id);
    if (!ReadConnectResult(content, *response)) return nullptr;
    return response;
}

Response ParseAlarms(const CmContent& content, std::uint32_t id) {
    auto response = std::make_unique<CmAlarmsResponse>(id);
    response->alarmsXml = content.GetXml("alarms");
    if (!response->alarmsXml.empty()) return response;
    // The reason is only looked at when there is no "alarms" element, so alarms win if both are
    // present.
    response->errorReason = content.GetText("errorreason");
    if (response->errorReason.empty()) return nullptr;
    return response;
}

Response ParseAviInfo(const CmContent& content, std::uint32_t id) {
    std::int32_t width = 0, height = 0, depth = 0;
    double rate = 0;
    if (!content.Read("width", width) || !content.Read("height", height) || !content.Read("depth", depth) ||
        !content.Read("fps", rate))
        return nullptr;
    const auto to16Bits = [](long value) { return static_cast<std::uint16_t>(value); };
    // Bounding comes before rounding because lround has no defined result for huge values. 0.4
    // becomes 1, 29.97 is later rounded to 30, and 1e300 becomes 65535. A NaN fails the comparison
    // and also becomes 1.
    const auto boundedRate = static_cast<float>(rate >= 1 ? std::min(rate, 65535.0) : 1);
    return std::make_unique<CmAviInfoResponse>(
        id, SmAviInfoContent{to16Bits(width), to16Bits(height), to16Bits(depth), to16Bits(std::lround(boundedRate))});
}

Response ParseSetPreset(const CmContent& content, std::uint32_t id) {
    auto response = std::make_unique<CmSetPresetResponse>(id);
    // A missing or unreadable result is no error; the member then keeps its initial value.
    content.Read("result", response->result);
    return response;
}

Response ParsePresetList(const CmContent& content, std::uint32_t id) {
    auto response = std::make_unique<CmPresetListResponse>(id);
    content.Read("result", response->result);
    // A "result" element takes the place of the list even when "presets" is there too, so the XML
    // kept may hold just the result.
    response->presetsXml = content.GetXml(content.Has("result") ? "result" : "presets");
    if (response->presetsXml.empty()) return nullptr;
    return response;
}

Response ParseBrowse(const CmContent& content, std::uint32_t id) {
    if (content.IsOk("start")) return std::make_unique<CmBrowseStart>(id);
    if (content.IsOk("stop")) return std::make_unique<CmBrowseEnd>(id);
    return nullptr;
}

Response ParseGoto(const CmContent& content, std::uint32_t id) {
    // The id arrives unsigned and is cast back to see its sign. An answer without a usable id has
    // -1 here and skips the browse classes, whatever its content says.
    if (static_cast<std::int32_t>(id) >= 0) {
        if (content.IsOk("forward")) return std::make_unique<CmBrowsePlay>(id);
        if (content.IsOk("stop")) return std::make_unique<CmBrowseStop>(id);
        if (content.IsOk("goto")) return std::make_unique<CmBrowseGoto>(id);
        // Yields the same class as "forward", so the direction cannot be told from the response.
        if (content.IsOk("reverse")) return std::make_unique<CmBrowsePlay>(id);
    }
    return std::make_unique<CmMediaResponse>(id);
}

// Decides what Parse does with a negative id, which is also what a missing or non-numeric one
// becomes.
enum class SmRequestId { Required, Optional };

struct SmMethod {
    const char* name;
    Response (*parse)(const CmContent& content, std::uint32_t id);
    SmRequestId id = SmRequestId::Required;
};

// Parse takes the first row whose whole name matches, so names must be unique, but their order
// does not matter.
constexpr SmMethod Methods[] = {
    {"connect", ParseConnect},
    {"connectupdate", ParseConnectUpdate},
    {"stop", ParseEmpty<CmStopResponse>},
    {"alarms", ParseAlarms},
    {"aviinformation", ParseAviInfo},
    {"ptz", ParseEmpty<CmPtzResponse>},
    {"ptzcenter", ParseEmpty<CmPtzCenterResponse>},
    {"ptzrectangle", ParseEmpty<CmPtzRectangleResponse>},
    {"ptzcommand", ParseEmpty<CmPtzCommandResponse>},
    {"preset", ParseEmpty<CmPresetResponse>},
    {"setpreset", ParseSetPreset},
    {"getpresetlist", ParsePresetList},
    {"output", ParseEmpty<CmOutputResponse>},
    {"changelivecompressionrate", ParseEmpty<CmChangeLiveCompressionRateResponse>},
    {"changeliveadaptivestreaming", ParseEmpty<CmChangeLiveAdaptiveStreamingResponse>, SmRequestId::Optional},
    {"browse", ParseBrowse},
    // The server normally answers the following with image responses.
    {"goto", ParseGoto, SmRequestId::Optional},
    {"begin", ParseEmpty<CmMediaResponse>, SmRequestId::Optional},
    {"end", ParseEmpty<CmMediaResponse>, SmRequestId::Optional},
    {"previous", ParseEmpty<CmMediaResponse>, SmRequestId::Optional},
    {"next", ParseEmpty<CmMediaResponse>, SmRequestId::Optional},
    {"previoussequence", ParseEmpty<CmMediaResponse>, SmRequestId::Optional},
    {"nextsequence", ParseEmpty<CmMediaResponse>, SmRequestId::Optional},
    {"live", ParseEmpty<CmMediaResponse>, SmRequestId::Optional},
};

}  // namespace

std::unique_ptr<CmResponseBase> CmCommandResponseParser::Parse(std::string_view message) {
    // Text without the terminator is accepted as well.
    if (message.ends_with(Terminator)) message.remove_suffix(Terminator.size());
    try {
        const CmContent content{std::string(message)};
        const std::string name = content.GetText("methodname");
        for (const SmMethod& method : Methods) {
            if (!NmCommon::EqualsNoCase(name, method.name)) continue;
            // Read leaves this -1 in place when the id is missing or not a number, so the test
            // below covers those cases too.
            std::int32_t id = -1;
            content.Read("requestid", id);
            if (id < 0 && method.id == SmRequestId::Required) return nullptr;
            // For optional ids, -1 turns into 4294967295 here.
            return method.parse(content, static_cast<std::uint32_t>(id));
        }
    } catch (const NmXerces::CmXmlError& error) {
        error.Print();
    }
    // Reached after an XML error and when no row matches the name.
    return nullptr;
}

}  // namespace NmImageServer
