/*
 * Reads authorization, export span and mask settings from XML into plain values. The authorization
 * reader parses its own text and chooses its helpers by the method, while the other two take a
 * document that is already loaded. Faults in an authorization or a span are thrown with the name
 * or path of the element, so that the user can find it. An unknown word in the mask setting is
 * only reported and counts as false.
 */
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"

#include "Primitives/Common/Strings.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

using NmXerces::CmXmlDocumentWrapper;

CmToolkitDescription ParseAuthorization(const std::string& text) {
    try {
        return LoadDescription(text);
    } catch (const NmXerces::CmXmlError&) {
        // Text that is not XML is treated like a missing root element, so the caller has one kind
        // of error to handle.
        throw CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>("/authorization");
    }
}

// Reads the text of an optional element. Returns false if there is no such element, and throws if it has no text.
bool ReadOptional(CmXmlDocumentWrapper& document, const std::string& path, std::string& value) {
    // The value is left as it was if the element is absent. A caller can therefore put its default
    // there first, as ReadProtocol does.
    const auto node = document.SelectSingleNode(path);
    if (node && !node->GetValue(value)) throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>(path);
    return node != nullptr;
}

boost::shared_ptr<NmXerces::CmXmlNodeWrapper> SelectRequired(CmXmlDocumentWrapper& document, const std::string& path) {
    const auto node = document.SelectSingleNode(path);
    if (!node) throw CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>(path);
    return node;
}

// Both the token and its update key are required. The attribute is appended to the path like a
// child element, which gives "/authorization/token/update_key".
void ReadToken(CmXmlDocumentWrapper& document, SmAuthorizationSettings& settings) {
    const std::string path = "/authorization/token";
    const auto node = SelectRequired(document, path);
    if (!node->GetValue(settings.token)) throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>(path);
    if (!node->GetAttributeValue("update_key", settings.updateKey))
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>(path + "/update_key");
}

void ReadUser(CmXmlDocumentWrapper& document, SmAuthorizationSettings& settings) {
    const std::string userPath = "/authorization/user_name", passwordPath = "/authorization/password";
    // Both elements are looked up before either text is read. A missing password is therefore
    // reported ahead of an empty user name.
    const auto user = SelectRequired(document, userPath), password = SelectRequired(document, passwordPath);
    if (!user->GetValue(settings.userName)) throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>(userPath);
    if (!password->GetValue(settings.password))
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>(passwordPath);
}

SmAuthorizationMethod ReadProtocol(CmXmlDocumentWrapper& document) {
    const std::string path = "/authorization/protocol";
    // SOAP applies if there is no <protocol>. The comparisons ignore case, so "http" selects
    // BasicHTTP, while the error quotes the text as it was written.
    std::string protocol = "SOAP";
    ReadOptional(document, path, protocol);
    if (NmCommon::cistring_t(protocol) == "SOAP") return SmAuthorizationMethod::BasicSOAP;
    if (NmCommon::cistring_t(protocol) == "HTTP") return SmAuthorizationMethod::BasicHTTP;
    throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>(path, protocol);
}

NmTimeStamp::CmTimeStamp ReadSpanTime(NmXerces::CmXmlNodeWrapper& span, const std::string& name) {
    const std::string path = "/toolkit/config/span/" + name;
    NmTimeStamp::CmTimeStamp time;
    try {
        // There are two ways to fail: a time that cannot be parsed throws and becomes InvalidType,
        // and an absent attribute returns false and falls through to MissingValue below.
        if (span.GetAttributeValue(name, time)) return time;
    } catch (const NmXerces::CmXmlError& error) {
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>(path, error.GetMessage());
    }
    throw CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>(
        path, name + " attribute must be present on span node in an export toolkit configuration!");
}

}  // namespace

SmAuthorizationSettings ReadAuthorizationConfiguration(const std::string& description) {
    const auto document = ParseAuthorization(description);
    const auto root = document->SelectSingleNode("/authorization");
    if (!root) throw CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>("authorization");
    // The attribute comes first, and the element is read only if there is no attribute. If both
    // are absent, the error is InvalidType, not MissingValue.
    std::string name;
    // Some writers put the method into an element of its own.
    if (!root->GetAttributeValue("method", name) && !ReadOptional(*document, "/authorization/method", name))
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>("/authorization/method");
    // Compares without regard to case, while name keeps the original spelling for the error
    // message.
    const NmCommon::cistring_t method(name);

    SmAuthorizationSettings settings;
    if (method == "anonymous") {
        settings.method = SmAuthorizationMethod::Anonymous;
        // The password is optional here, and an absent one leaves the setting empty. An element
        // without text is still an error.
        ReadOptional(*document, "/authorization/password", settings.password);
    } else if (method == "token") {
        settings.method = SmAuthorizationMethod::Token;
        ReadToken(*document, settings);
    } else if (method == "basic") {
        ReadUser(*document, settings);
        // Reads the user first, so a missing user name or password is reported before an unknown
        // protocol.
        settings.method = ReadProtocol(*document);
    } else if (method == "windows") {
        ReadUser(*document, settings);
        // Windows has no method value of its own: it is BasicSOAP with isWindows set. <protocol>
        // is not read for it.
        settings.method = SmAuthorizationMethod::BasicSOAP;
        settings.isWindows = true;
    } else {
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>("/authorization/method", name);
    }
    // Which settings count as unread depends on the branch taken above, so this must come after
    // all reading.
    ReportUnreadSettings(*document);
    return settings;
}

NmTimeStamp::CmTimeSlice ReadExportSpan(const CmToolkitDescription& description) {
    const std::string path = "/toolkit/config/span";
    const auto span = description->SelectSingleNode(path);
    if (!span)
        throw CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>(
            path, "span node must be present in an export toolkit configuration!");
    // The declarators are evaluated from left to right, so a faulty begin is reported even if end
    // is faulty or missing too.
    const auto begin = ReadSpanTime(*span, "begin"), end = ReadSpanTime(*span, "end");
    // A reversed span is reported but still returned unchanged, so callers must cope with an end
    // before the begin.
    if (end < begin) ReportMistake("The span ends before it begins, so there is nothing to export.");
    return {begin, end};
}

bool ReadRemovableMasksLifted(const CmToolkitDescription& description) {
    const std::string path = "/toolkit/config/removable_masks_lifted";
    const auto node = description->SelectSingleNode(path);
    if (!node) return false;
    std::string text;
    node->GetValue(text);
    // Any other word, such as "yes", is reported and then read as false. Masks are thus lifted
    // only on an explicit request.
    if (!NmCommon::EqualsNoCase(text, "true") && !NmCommon::EqualsNoCase(text, "false")) ReportUnknownValue(path, text);
    return NmCommon::EqualsNoCase(text, "true");
}

}  // namespace NmToolkit
