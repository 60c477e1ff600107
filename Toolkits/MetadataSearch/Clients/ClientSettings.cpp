/*
 * Turns the XML description of an index, search or assistant client into one settings structure.
 * The kind of client picks the element under which the settings are looked up, and also which of
 * them are read. Each lookup yields a list of matching elements that may be empty; the reading
 * functions then decide how many are allowed and throw errors that name the path. The report on
 * unread settings comes last, after the reads for that kind. A separate helper turns whatever
 * exception is being handled into a connection failure.
 */
#include "Toolkits/MetadataSearch/Clients/ClientSettings.h"

#include <utility>

#include "Primitives/Common/Strings.h"
#include "Primitives/Common/ValueText.h"
#include "Primitives/HTTP/URL.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Configuration/ReadSetting.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/MetadataSearch/Engine/SearchEngine.h"
#include "Toolkits/MetadataSearch/Results/QueryError.h"

namespace NmToolkit {
namespace {

using NmXerces::CmXmlNodeWrapper;
using CmInvalidValue = CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>;
using CmMissingValue = CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>;

// The error text for max_queue_size names this limit too, so change both together.
constexpr std::int64_t LargestQueueSize = 16;

// The elements with one path. Errors name that path.
class CmSetting {
public:
    // Finding nothing is no error here. It leaves the list empty, and the readers decide whether
    // the element may be missing.
    CmSetting(const CmXmlNodeWrapper& root, const std::string& name)
        : mPath(GetSettingPath(name)), mNodes(root.SelectNodes(mPath)) {}
    // Selects the children of one of the parent's elements.
    CmSetting(const CmSetting& parent, const CmXmlNodeWrapper& element, const std::string& name)
        : mPath(parent.mPath + '/' + name), mNodes(element.SelectNodes(name)) {}

    const std::string& GetPath() const { return mPath; }
    // The last part of the path: 'search/search_declaration' gives 'search_declaration'. Without a
    // slash, rfind returns npos, which wraps to 0 when 1 is added, so the whole path is returned.
    std::string GetName() const { return mPath.substr(mPath.rfind('/') + 1); }
    const auto& GetNodes() const { return mNodes; }

    const CmXmlNodeWrapper& GetOnlyNode() const {
        if (mNodes.size() != 1) throw CmMissingValue(mPath, "Exactly one '" + GetName() + "' node is expected!");
        return *mNodes.front();
    }

    template <class Value = std::string>
    Value Read() const {
        Value value{};
        // An element that is present but empty, such as a server_uri without text, fails here
        // rather than in the count above.
        if (!GetOnlyNode().GetValue(value)) throw CmMissingValue(mPath, "Node <" + GetName() + "> must have a value!");
        return value;
    }

    // Leaves the number unchanged if the attribute is missing.
    void ReadPositiveAttribute(const std::string& name, std::int64_t largest, const char* details,
                               std::int64_t& number) const {
        std::string text;
        if (!GetOnlyNode().GetAttributeValue(name, text)) return;
        // Both bounds are inclusive: with a largest value of 16, the texts '1' and '16' pass,
        // while '0' and '17' are refused.
        if (!NmCommon::FromString(number, text) || number < 1 || number > largest)
            throw CmInvalidValue(mPath + ' ' + name, text, details);
    }

private:
    const std::string mPath;
    const std::list<boost::shared_ptr<CmXmlNodeWrapper>> mNodes;
};

void ReadServerUri(const CmSetting& uri, SmClientKind kind, SmClientSettings& settings) {
    const std::string text = uri.Read();
    // Errors can end up in logs or on screen, so they quote the URI only after RemoveSecrets has
    // processed it.
    const auto invalid = [&](const char* details) {
        return CmInvalidValue(uri.GetPath(), NmHTTP::RemoveSecrets(text), details);
    };
    NmHTTP::SmURL url;
    if (!NmHTTP::ParseURL(text, url)) throw invalid("The specified uri is not valid!");
    const bool isDirect = NmCommon::EqualsNoCase(url.scheme, "direct");
    if (isDirect && url.port != 0)
        throw invalid("When connecting using 'direct' a port number should not be specified!");
    if (NmCommon::EqualsNoCase(url.scheme, "https")) throw invalid("The search server does not support 'https'!");
    // ClientsTest.cpp matches parts of both texts literally.
    if (!isDirect && url.port == 0)
        throw invalid(kind == SmClientKind::Index ? "No connecting using 'http' a port number must be specified!"
                                                  : "When connecting using 'http' a port number must be specified!");
    settings.server = {.isDirect = isDirect, .host = url.host, .port = url.port};

    if (kind == SmClientKind::Assistant) {
        uri.ReadPositiveAttribute(
            "connection_timeout", INT64_MAX,
            "The specified timeout must be larger larger than zero! Leave unspecified for an infinite timeout.",
            settings.connectionTimeout);
    } else {
        // The reader works on a signed 64-bit number, so the size goes through a copy. Starting
        // from the current value keeps the default of 4 if the attribute is missing.
        auto size = static_cast<std::int64_t>(settings.maxQueueSize);
        uri.ReadPositiveAttribute("max_queue_size", LargestQueueSize,
                                  "The specified queue size must be a number between 1 and 16!", size);
        settings.maxQueueSize = static_cast<std::size_t>(size);
    }
}

bool ReadObjectsTracked(const CmSetting& setting) {
    // Checked before Read, whose own check would instead complain that exactly one node is
    // expected. No node at all means false.
    if (setting.GetNodes().size() > 1)
        throw CmMissingValue(setting.GetPath(), "No more than one 'objects_tracked' node is expected!");
    return !setting.GetNodes().empty() && setting.Read<bool>();
}

std::string ReadSearchEngine(const CmSetting& setting) {
    // Without the element, the result is still a complete document with an empty root, so callers
    // need no special case.
    if (setting.GetNodes().empty()) return std::string(XmlDeclaration) + "<search_engine/>";
    const auto& engine = setting.GetNodes().front();
    for (const auto& child : engine->GetChildNodes())
        if (child->GetName() != "plugin_configuration")
            ReportMistake("Setting without effect: " + setting.GetPath() + "/" + child->GetName());
    return ToXmlDocument(*engine);
}

std::map<std::string, std::string> ReadDeclarations(const CmSetting& declarations) {
    if (declarations.GetNodes().empty())
        throw CmMissingValue(declarations.GetPath(),
                             "At least one '" + declarations.GetName() + "s' node must be specified!");
    std::map<std::string, std::string> properties;
    for (const auto& declaration : declarations.GetNodes()) {
        // Selected within this one declaration, so each declaration needs exactly one
        // property_name of its own.
        const CmSetting name(declarations, *declaration, "property_name");
        // The map compares names exactly, so a second 'Class' is refused, while 'Class' and
        // 'class' would be two properties.
        if (!properties.emplace(name.Read(), ReadSearchEngine({declarations, *declaration, "search_engine"})).second)
            throw CmMissingValue(name.GetPath(),
                                 "The property name cannot be the same across different search declarations!");
    }
    return properties;
}

void ReadInnerToolkit(const CmSetting& setting, SmClientSettings& settings) {
    settings.innerToolkit = ToXmlDocument(setting.GetOnlyNode());
    // The inner toolkit is parsed again as a document of its own. The leading '//' searches from
    // the document's root, so this finds authorizations at any depth of the inner toolkit but none
    // elsewhere in the description.
    for (const auto& authorization :
         NmXerces::CmXmlWrapper::LoadXml(settings.innerToolkit)->SelectNodes("//authorization"))
        for (const auto& token : authorization->SelectNodes("token"))
            if (std::string key; token->GetAttributeValue("update_key", key))
                settings.tokenUpdateKeys.push_back(std::move(key));
}

}  // namespace

SmClientSettings ReadClientSettings(const std::string& description, SmClientKind kind) {
    const auto document = LoadDescription(description);
    const auto root = document->GetDocumentElement();
    const std::string client = kind == SmClientKind::Index    ? "index"
                               : kind == SmClientKind::Search ? "search"
                                                              : "assistant";
    const auto setting = [&](const std::string& name) { return CmSetting(*root, client + '/' + name); };

    SmClientSettings settings;
    SmClientDeclarations& declarations = settings.declarations;
    ReadServerUri(setting("server_uri"), kind, settings);
    declarations.deviceId = setting("device_id").Read();
    declarations.objectsTracked = ReadObjectsTracked(setting("objects_tracked"));
    // The assistant has a single property, given directly under its element. The other clients
    // repeat a declaration element, such as search/search_declaration, once per property.
    if (kind == SmClientKind::Assistant)
        declarations.properties = {{setting("property_name").Read(), ReadSearchEngine(setting("search_engine"))}};
    else
        declarations.properties = ReadDeclarations(setting(client + "_declaration"));
    // The inner toolkit stands beside the index element, not inside it, so the path has no client
    // prefix.
    if (kind == SmClientKind::Index) ReadInnerToolkit({*root, "toolkit"}, settings);
    ReportUnreadSettings(*document);
    return settings;
}

void RethrowAsConnectFailure(const std::string& details) {
    using CmConnectFailed = CmNotConnectedError<ImNotConnectedError::ConnectFailed>;
    try {
        // Rethrowing lets the handlers below sort the current exception by type. Call this only
        // from within a catch block: with no exception being handled, this statement ends the
        // program through std::terminate.
        throw;
    } catch (const ImToolkitError& error) {
        throw CmConnectFailed(details, error);
    } catch (...) {
        throw CmConnectFailed(DescribeCurrentError());
    }
}

}  // namespace NmToolkit
