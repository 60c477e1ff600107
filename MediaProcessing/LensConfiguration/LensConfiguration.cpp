/*
 * Reads the panoramic lens of a camera from XML. The lens element is selected first, then its
 * texts are checked in a fixed order: enabled, mount, type. The first check that fails ends the
 * reading with null and its reason. Only then is the element of the lens type read and turned into
 * a configuration object.
 */
#include "MediaProcessing/LensConfiguration/LensConfiguration.h"

#include <optional>
#include <utility>

#include "Primitives/Common/Strings.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {

using NmCommon::EqualsNoCase;
using NmXerces::CmXmlNodeWrapper;

namespace {

constexpr float DefaultFieldOfView = 180;

// Returns `fallback` if the element or its text is missing.
template <class T>
T ReadValue(CmXmlNodeWrapper& parent, const char* path, T fallback) {
    // GetValue writes into the local copy of the fallback, which therefore survives when the
    // element has no text.
    if (const auto node = parent.SelectSingleNode(path)) node->GetValue(fallback);
    return fallback;
}

// A missing element and an empty one both give an empty string, so callers refuse them with the
// same reason.
std::string ReadText(CmXmlNodeWrapper& parent, const char* path) { return ReadValue(parent, path, std::string()); }

std::optional<SmCameraPosition> ParseMount(const std::string& text) {
    if (EqualsNoCase(text, "ceiling")) return SmCameraPosition::Ceiling;
    if (EqualsNoCase(text, "wall")) return SmCameraPosition::Wall;
    if (EqualsNoCase(text, "ground")) return SmCameraPosition::Ground;
    return std::nullopt;
}

}  // namespace

// Refuses an empty lens code, so IsValid holds for what this constructor makes. The name may be
// empty.
CmImmerVisionLensConfiguration::CmImmerVisionLensConfiguration(SmCameraPosition cameraMount, const std::string& rpl,
                                                               const std::string& name, float fovAngle)
    : mCameraMount(cameraMount), mRpl(rpl), mName(name), mFovAngle(fovAngle) {
    if (rpl.empty())
        NM_THROW(NmError::CmIntegrityError, "Invalid lens configuration!", NmError::CmIntegrityErrorCode::InvalidInput);
}

boost::shared_ptr<CmXmlNodeWrapper> SelectLensNode(NmXerces::CmXmlDocumentWrapper& document, bool underCamera) {
    return document.SelectSingleNode(underCamera ? "/camera/panoramiclens" : "/panoramiclens");
}

std::unique_ptr<ImPanoramicLensConfiguration> ReadLensConfiguration(const boost::shared_ptr<CmXmlNodeWrapper>& node,
                                                                    std::string& error) {
    // Cleared first, so that a null result without a reason cannot be mistaken for an earlier
    // failure.
    error.clear();
    if (!node) return nullptr;
    // Returns nullptr so that a check can set the reason and leave in one statement.
    const auto refuse = [&error](std::string reason) {
        error = std::move(reason);
        return nullptr;
    };

    const std::string enabled = ReadText(*node, "enabled");
    if (enabled.empty()) return refuse("<enabled> node not found");
    // Only "yes" counts, in any case. A text such as "true" leaves the lens disabled.
    if (!EqualsNoCase(enabled, "yes")) return refuse("lens not enabled");

    const std::string mountText = ReadText(*node, "cameramount");
    if (mountText.empty()) return refuse("<cameramount> node not found");
    const std::optional<SmCameraPosition> mount = ParseMount(mountText);
    if (!mount) return refuse("Unknown cameramount:" + mountText);

    const std::string type = ReadText(*node, "type");
    if (type.empty()) return refuse("lens <type> node not found");
    if (!EqualsNoCase(type, "immervision")) return refuse("lens type unknown:" + type);

    const auto lens = node->SelectSingleNode("immervision");
    // Here the error text stays empty, unlike in the refusals above.
    if (!lens) return nullptr;
    // A missing code arrives as an empty string and makes the constructor throw. A missing field
    // of view becomes 180 degrees.
    return std::make_unique<CmImmerVisionLensConfiguration>(
        *mount, ReadText(*lens, "lensprofile/rpl"), ReadText(*lens, "lensprofile/name"),
        ReadValue(*lens, "lensprofile/fovangle", DefaultFieldOfView));
}

std::unique_ptr<ImPanoramicLensConfiguration> LoadLensConfiguration(NmXerces::CmXmlDocumentWrapper& document,
                                                                    std::string& error) {
    return ReadLensConfiguration(SelectLensNode(document, true), error);
}

}  // namespace NmMediaProcessing
