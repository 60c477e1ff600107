/*
 * Reads the XML description of an image-server source into one settings structure. The public
 * function loads the document and runs the readers in a fixed order, and a reader throws when its
 * setting is missing or unusable. That exception becomes the stored error, so what was read before
 * it is kept. The order therefore decides both which of several mistakes is reported and which
 * fields keep their defaults.
 */
#include "Toolkits/ImageServer/Settings.h"

#include "Primitives/Common/Strings.h"
#include "Primitives/HTTP/URL.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Configuration/ReadSetting.h"
#include "Toolkits/ImageServer/ErrorNames.h"

namespace NmToolkit {
namespace {

using namespace NmImageServerErrors;
using Document = NmXerces::CmXmlDocumentWrapper;
using Node = boost::shared_ptr<NmXerces::CmXmlNodeWrapper>;

// Returns the element, or null if it is missing. One without a usable value throws with the given details.
template <class T>
Node ReadOptional(Document& document, const char* name, T& value, const std::string& withoutValue) {
    const Node node = document.SelectSingleNode(GetSettingPath(name));
    try {
        // A missing node leaves the value untouched, so whatever the caller put there beforehand
        // serves as the default.
        if (node && !node->GetValue(value)) throw MissingValue(GetSettingPath(name), withoutValue);
    } catch (const NmXerces::CmXmlError&) {
        std::string text;
        // The conversion to T failed, so the content is read again as plain text to quote it in
        // the error. The node cannot be null here, because the value is only read from an existing
        // one.
        node->GetValue(text);
        throw InvalidValue(GetSettingPath(name), text, withoutValue);
    }
    return node;
}

Node ReadRequired(Document& document, const char* name, std::string& value, const std::string& missing,
                  const std::string& withoutValue) {
    const Node node = ReadOptional(document, name, value, withoutValue);
    // A node that exists but has no value has already thrown inside ReadOptional, which is why the
    // two cases can carry different messages.
    if (!node) throw MissingValue(GetSettingPath(name), missing);
    return node;
}

void ReadServer(Document& document, SmImageServerSettings& settings) {
    std::string text;
    ReadRequired(document, "server_uri", text, "Server uri node must be present in configuration!",
                 "Server uri node must have a value!");
    const NmImageServer::SmServerUri uri = NmImageServer::ParseServerUri(text);
    // The URI may contain credentials, and the description of the error is reported at the end, so
    // they are removed before the text is quoted.
    if (!uri.valid) throw InvalidValue(GetSettingPath("server_uri"), NmHTTP::RemoveSecrets(text), uri.error);
    settings.server = uri;
}

void ReadCompressionRate(Document& document, SmImageServerSettings& settings) {
    // Without the node the rate stays at 100 and the update key stays empty. With it, failing to
    // get the update_key attribute is an error too.
    const Node node = ReadOptional(document, "compression_rate", settings.compressionRate,
                                   "If compression rate is present it must have a integer value!");
    if (node && !node->GetAttributeValue("update_key", settings.compressionRateUpdateKey))
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>(
            GetSettingPath("compression_rate/update_key"),
            "Could not parse update_key attribute of compression_rate node!");
}

void ReadMediaType(Document& document, SmImageServerSettings& settings) {
    std::string text;
    // The text stays empty if the node is missing. That case, "VIDEO" and an unknown word all
    // leave the media type at Video, and only the unknown word is reported. Case does not matter,
    // so "audio" selects Audio.
    ReadOptional(document, "media_type", text, "Media type node when present must have a value!");
    if (NmCommon::EqualsNoCase(text, "AUDIO"))
        settings.mediaType = SmImageServerMediaType::Audio;
    else if (NmCommon::EqualsNoCase(text, "METADATA"))
        settings.mediaType = SmImageServerMediaType::MetaData;
    else if (!text.empty() && !NmCommon::EqualsNoCase(text, "VIDEO"))
        ReportUnknownValue(GetSettingPath("media_type"), text);
}

void ReadTimeRestriction(Document& document, SmImageServerSettings& settings) {
    // Without the node the optional stays unset, which means no restriction. That is different
    // from the empty slice stored next.
    if (!document.SelectSingleNode(GetSettingPath("timerestriction"))) return;
    settings.timeRestriction.emplace();  // A restriction that cannot be read allows nothing.
    const std::string needed = " time node must be present and have a value when time restriction is chosen!";
    std::string startText, endText;
    ReadRequired(document, "timerestriction/starttime", startText, "Start" + needed, "Start" + needed);
    ReadRequired(document, "timerestriction/endtime", endText, "End" + needed, "End" + needed);
    NmTimeStamp::CmTimeStamp start, end;
    if (!FromString(start, startText) || !FromString(end, endText))
        throw MissingValue(
            GetSettingPath("timerestriction"),
            "Either start time or end time of time restriction period was not given as a valid RFC 3339 string!");
    // The empty slice is replaced only after both times have been parsed. A throw before this
    // point leaves it in place, so a bad time never widens the access.
    settings.timeRestriction.emplace(start, end);
}

void ReadDevice(Document& document, SmImageServerSettings& settings) {
    std::string id;
    const Node node = ReadRequired(document, "device_id", id, "Device id node must always be present in configuration!",
                                   "Device id node must have a value!");
    // The device id must be stored before the next lines, because they reuse the same string as
    // the buffer for the attributes. An attribute that is not found leaves its parameter unset.
    settings.params.SetDeviceId(id);
    if (node->GetAttributeValue("stream_id", id)) settings.params.SetStreamId(id);
    if (node->GetAttributeValue("track_id", id)) settings.params.SetTrackId(id);
}

void ReadAuthorization(Document& document, SmImageServerSettings& settings) {
    const Node node = document.SelectSingleNode(GetSettingPath("authorization"));
    if (!node)
        throw MissingValue(GetSettingPath("authorization"), "Authorization node must be present in configuration!");
    // The element is passed on as text because this function takes a string, not a node. Nothing
    // is stored in the settings until it has returned, so an error in it leaves method, key and
    // token at their defaults.
    const SmAuthorizationSettings authorization = ReadAuthorizationConfiguration(node->ToString("UTF-8"));
    settings.authorizationMethod = authorization.method;
    settings.tokenUpdateKey = authorization.updateKey;
    settings.params.SetConnectionToken(authorization.token);
}

void ReadSendInitialImage(Document& document, SmImageServerSettings& settings) {
    // The initial value stands for a missing node. The comparison is exact, unlike that of the
    // media type, so "Yes" is rejected.
    std::string text = "yes";
    ReadOptional(document, "sendinitialimage", text, "sendinitialimage node must have a value!");
    if (text != "yes" && text != "no")
        throw InvalidValue(GetSettingPath("sendinitialimage"), text,
                           R"(sendinitialimage node must have value "yes" or "no"!)");
    settings.sendInitialImage = text == "yes";
}

CmMulticastSettings ReadMulticastSettings(Document& document) {
    CmMulticastSettings settings;
    if (const Node server = document.SelectSingleNode(GetSettingPath("server_uri"))) {
        // Keeps its value when the attribute is missing, so that case passes the check below and
        // means no multicast.
        std::string text = "false";
        server->GetAttributeValue("multicast", text);
        if (text != "true" && text != "false")
            throw InvalidValue(GetSettingPath("server_uri multicast"), text,
                               R"("multicast" attribute must have value "true" or "false"!)");
        settings.multicast = text == "true";
        // An unset optional means that no source was given, so a given 0 remains distinguishable
        // from a missing attribute.
        if (std::uint32_t source = 0; server->GetAttributeValue("ssrc", source))
            settings.synchronizationSource = source;
    }
    if (const Node mask = document.SelectSingleNode(GetSettingPath("privacy_mask"))) {
        // The result is ignored on purpose of leniency: a node without a value gives an empty
        // mask, not an error. The text is trimmed because XML content may be surrounded by line
        // breaks and indentation.
        mask->GetValue(settings.privacyMask);
        mask->GetAttributeValue("version", settings.privacyMaskVersion);
        NmCommon::Trim(settings.privacyMask);
    }
    return settings;
}

void ReadInOrder(Document& document, SmImageServerSettings& settings) {
    ReadServer(document, settings);
    ReadCompressionRate(document, settings);
    ReadMediaType(document, settings);
    ReadTimeRestriction(document, settings);
    ReadDevice(document, settings);
    ReadOptional(document, "maximum_queue_size", settings.maximumQueueSize,
                 "If maximum queue size node is present it must have a integer value!");
    ReadAuthorization(document, settings);
    ReadSendInitialImage(document, settings);
    settings.videoStreamAttributes = CmVideoStreamAttributes(document);
    // The structure is built aside and assigned as a whole. If one of its attributes is bad, the
    // multicast and mask fields all keep their defaults.
    settings.multicast = ReadMulticastSettings(document);
}

}  // namespace

SmImageServerSettings ReadImageServerSettings(const std::string& description) {
    // Declared outside the try block so that the fields filled before an exception survive it.
    SmImageServerSettings settings;
    try {
        const auto document = LoadDescription(description);
        ReadInOrder(*document, settings);
        // This has to come last, since a setting counts as unread until its reader has run. An
        // error above skips it.
        ReportUnreadSettings(*document);
    } catch (const ImToolkitError& error) {
        // The caught object ends with the handler, so the settings take ownership of a clone.
        settings.error.reset(error.Clone());
    } catch (const NmXerces::CmXmlError& error) {
        // An attribute that is no number is named. The parser's own message is not used, since it could quote a token.
        const bool isNamed = error.GetErrorCode() == NmXerces::CmXmlError::ConvertValue;
        settings.error = std::make_shared<MissingValue>(
            "/toolkit", isNamed ? error.GetDescription() : "Could not parse toolkit configuration!");
    } catch (const NmError::CmError&) {
        settings.error = std::make_shared<MissingValue>("/toolkit");
    }
    // The connect may succeed with the defaults of what comes after the bad setting.
    if (settings.error) ReportMistake("Image server: " + settings.error->GetDescription());
    return settings;
}

}  // namespace NmToolkit
