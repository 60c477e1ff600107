/*
 * Turns the XML text of a configuration into an SmConfiguration, or throws an error that names the
 * setting at fault. Parse loads the document and hands it to Read, which takes the settings in a
 * fixed order, so the first bad one decides the error. The small finders differ in where they
 * search and in whether absent text is an error or a default. ReportUnreadSettings gets the same
 * document after Read has finished with it.
 */
#include "Toolkits/MobileServer/ConfigurationParser.h"

#include <optional>

#include "Primitives/Common/ValueText.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Configuration/ReadSetting.h"

namespace NmToolkit {
namespace {

using Document = NmXerces::CmXmlDocumentWrapper;
using CmMissingValue = CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>;

[[noreturn]] void ThrowUnreadable(const std::string& reason = {}) {
    throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>(
        "/toolkit", "Failure in parsing toolkit configuration xml!" + (reason.empty() ? "" : " " + reason));
}

// A node that is absent and a node whose value cannot be had both give nullopt, so a caller that
// must tell them apart has to select the node itself.
std::optional<std::string> FindText(Document& document, const std::string& expression) {
    const auto node = document.SelectSingleNode(expression);
    std::string text;
    if (!node || !node->GetValue(text)) return std::nullopt;
    return text;
}

std::string ReadRequired(Document& document, const std::string& name, const std::string& details) {
    if (auto text = FindText(document, GetSettingPath(name))) return *text;
    throw CmMissingValue(GetSettingPath(name), details);
}

// The elements below "connection" are found by name anywhere in the document. The path only appears in the error.
std::string ReadAnywhere(Document& document, const std::string& parent, const std::string& name,
                         const std::string& details) {
    if (auto text = FindText(document, "//" + name)) return *text;
    throw CmMissingValue(GetSettingPath("connection/" + parent + "/" + name), details);
}

// FromString alone would turn "-5" into a large number.
bool ParseUnsigned(const std::string& text, std::uint32_t& number) {
    return !text.starts_with('-') && NmCommon::FromString(number, text);
}

std::string ReadRequestUri(Document& document, const std::string& kind) {
    const std::string name = "request_uris/" + kind;
    // An absent node means the default and gives an empty string. A node that is there but has no
    // value throws in the next step.
    if (!document.SelectSingleNode(GetSettingPath(name))) return {};
    return ReadRequired(document, name, "If a " + kind + " request uri node is present it must be given a value!");
}

// Expects that the caller has found a use_existing element. Everything except the id is optional
// until keep_alive is "Yes", which makes the timeout required.
void ReadUseExisting(Document& document, SmConfiguration& configuration) {
    configuration.useExisting = true;
    configuration.connectionId = ReadAnywhere(document, "use_existing", "id", "");
    const std::string keepAlive = FindText(document, "//keep_alive").value_or("No");
    configuration.keepAlive = NmCommon::EqualsNoCase(keepAlive, "Yes");
    // Case is ignored, so "YES" turns keep-alive on. Another word, such as "true", leaves it off
    // and is passed to ReportUnknownValue.
    if (!configuration.keepAlive && !NmCommon::EqualsNoCase(keepAlive, "No"))
        ReportUnknownValue("connection/use_existing/keep_alive", keepAlive);
    if (configuration.keepAlive) {
        const std::string rule =
            "When connection is to be kept alive the timeout node must be present and contain a valid unsigned "
            "integer!";
        std::uint32_t seconds = 0;
        if (!ParseUnsigned(ReadAnywhere(document, "use_existing", "timeout", "Failed to parse configuration: " + rule),
                           seconds))
            throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>(
                GetSettingPath("connection/use_existing/timeout"), "value", rule);
        // Widened before the multiplication, because 5,000,000 seconds are 5,000,000,000
        // milliseconds, which do not fit into 32 bits.
        configuration.keepAliveTimeout = NmTimeStamp::CmTimeSpan::FromMilliseconds(std::int64_t{seconds} * 1000);
    }
    // No key and a key without text both end up as an empty string.
    configuration.sharedKey = FindText(document, "//shared_key").value_or("");
}

void ReadCreate(Document& document, SmConfiguration& configuration) {
    if (!document.SelectSingleNode("//authorization"))
        throw CmMissingValue(GetSettingPath("connection/create/authorization"),
                             "Authorization node must be present when connection is being created by toolkit!");
    // The name serves for the search, the path in the error and its text: "password" is sought as
    // "//password" but reported below connection/create/authorization.
    const auto read = [&](const std::string& name) {
        return ReadAnywhere(document, "create/authorization", name,
                            "Authorization " + name +
                                " must be present and have a valid value when connection is being created by toolkit!");
    };
    configuration.userName = read("user_name");
    configuration.password = read("password");
}

SmConfiguration Read(Document& document) {
    SmConfiguration configuration;
    configuration.serverUri = ReadRequired(document, "server_uri", "Server URI node must be present in configuration!");
    configuration.communicationRequestUri = ReadRequestUri(document, "communication");
    configuration.mediaRequestUri = ReadRequestUri(document, "media");
    configuration.deviceId = ReadRequired(document, "device_id", "Device id node must be present in configuration!");

    const std::string connection = GetSettingPath("connection");
    if (!document.SelectSingleNode(connection))
        throw CmMissingValue(connection, "Connection node must be present in configuration!");
    // If both elements are present, use_existing wins and create is not read.
    if (document.SelectSingleNode("//use_existing"))
        ReadUseExisting(document, configuration);
    else if (document.SelectSingleNode("//create"))
        ReadCreate(document, configuration);
    else
        throw CmMissingValue(connection, "Either create or use_existing node must be present in configuration!");

    const auto queueSize = FindText(document, GetSettingPath("max_queue_size"));
    // Without the element, the default from SmConfiguration stays. Text that is no unsigned number
    // throws, so a half-read value does not get out.
    if (queueSize && !ParseUnsigned(*queueSize, configuration.maxQueueSize))
        ThrowUnreadable("max_queue_size must be a whole number.");
    return configuration;
}

}  // namespace

SmConfiguration CmConfigurationParser::Parse(const std::string& description) {
    // Only XML errors are replaced here. The errors that Read throws for a single setting pass
    // through with their path.
    try {
        const auto document = LoadDescription(description);
        SmConfiguration configuration = Read(*document);
        ReportUnreadSettings(*document);
        return configuration;
    } catch (const NmXerces::CmXmlError&) {
        ThrowUnreadable();  // The parser's message could quote a password.
    }
}

}  // namespace NmToolkit
