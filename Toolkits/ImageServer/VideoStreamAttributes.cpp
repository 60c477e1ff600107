/*
 * Parses, checks and renders the attributes that restrict a video stream. The constructor reads
 * them from a configuration document and UpdateAttribute changes them later. Both go through the
 * same setters, which trim and check a text before they store it. GetAttributesText then renders
 * what has been configured.
 */
#include "Toolkits/ImageServer/VideoStreamAttributes.h"

#include "Primitives/Common/Strings.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/ImageServer/ErrorNames.h"

namespace NmToolkit {
namespace {

using namespace NmImageServerErrors;

std::string GetPath(const std::string& name) { return "/toolkit/config/video_stream_attributes/" + name; }

// Returns the element's value and reads its update key, if it has one.
std::string ReadElement(const NmXerces::CmXmlNodeWrapper& element, const std::string& name, std::string& updateKey) {
    std::string value;
    if (!element.GetValue(value)) throw MissingValue(GetPath(name), name + " node must have a value!");
    element.GetAttributeValue("update_key", updateKey);
    return value;
}

}  // namespace

CmVideoStreamAttributes::CmVideoStreamAttributes(NmXerces::CmXmlDocumentWrapper& description) {
    if (const auto element = description.SelectSingleNode(GetPath("motiononly")))
        SetMotionOnly(ReadElement(*element, "motiononly", mMotionOnlyUpdateKey));
    for (const char* kind : {"frameraterelative", "framerateabsolute", "framerate"}) {
        const auto element = description.SelectSingleNode(GetPath(kind));
        if (!element) continue;
        // The kind is still empty unless an earlier pass found an element. With both
        // framerateabsolute and framerate present, the first is stored and the pass for framerate
        // throws.
        if (!mFrameRateKind.empty())
            throw InvalidValue(GetPath(""), kind, "you can only configure one frame rate restriction type!");
        // Must be set before SetFrameRate, which picks its check and its error path by the kind.
        mFrameRateKind = kind;
        SetFrameRate(ReadElement(*element, kind, mFrameRateUpdateKey));
    }
}

void CmVideoStreamAttributes::SetMotionOnly(const std::string& value) {
    const std::string text = NmCommon::TrimCopy(value);
    if (text.empty()) throw InvalidValue(GetPath("motiononly"), text, "motiononly must be a non empty string!");
    if (text != "yes" && text != "no")
        throw InvalidValue(GetPath("motiononly"), text, R"(motiononly node must have value "yes" or "no"!)");
    mMotionOnly = text;
}

void CmVideoStreamAttributes::SetFrameRate(const std::string& value) {
    const std::string text = NmCommon::TrimCopy(value);
    if (text.empty())
        throw InvalidValue(GetPath(mFrameRateKind), text, mFrameRateKind + " must be a non empty string!");
    // Words are accepted for framerate alone. The two other kinds take digits only: "15" passes,
    // while "-1" and "7.5" throw. The text is never converted to a number, so its size is not
    // limited.
    if (mFrameRateKind == "framerate") {
        if (text != "full" && text != "medium" && text != "low")
            throw InvalidValue(GetPath("framerate"), text,
                               R"(framerate node must have value "full" or "medium" or "low"!)");
    } else if (text.find_first_not_of("0123456789") != std::string::npos) {
        throw InvalidValue(GetPath(mFrameRateKind), text, mFrameRateKind + " node must have an integer value!");
    }
    mFrameRate = text;
}

std::string CmVideoStreamAttributes::GetAttributesText() const {
    std::string text;
    if (!mMotionOnly.empty()) text = "motiononly=\"" + mMotionOnly + "\"";
    // The space is added only after a motiononly attribute, so a frame rate alone has no leading
    // blank.
    if (!mFrameRateKind.empty()) text += (text.empty() ? "" : " ") + mFrameRateKind + "=\"" + mFrameRate + "\"";
    return text;
}

CmVideoStreamAttributes::SmChange CmVideoStreamAttributes::UpdateAttribute(const std::string& name,
                                                                           const std::string& value) {
    // An attribute without an update key has an empty one, which an empty name would match.
    if (name.empty())
        throw InvalidValue("configurationParameterName", name,
                           "UpdateConfiguration must receive non empty strings as parameters!");
    // Motion-only is tried first and returns at once, so one call changes at most one attribute.
    if (name == mMotionOnlyUpdateKey && value != mMotionOnly) {
        SetMotionOnly(value);
        return SmChange::MotionOnly;
    }
    if (name != mFrameRateUpdateKey || value == mFrameRate) return SmChange::None;
    SetFrameRate(value);
    return SmChange::FrameRate;
}

}  // namespace NmToolkit
