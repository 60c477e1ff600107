/*
 * Turns the XML description of an export into checked values. Read fetches the settings in a fixed
 * order through RequireNode and RequireText, which throw with the path of the setting, so the
 * first mistake in that order is the one reported. ReadConfiguration adds what concerns the whole
 * document: text that is not XML, and settings that nobody has read.
 */
#include "Toolkits/Export/StillImages/StillImageExportConfiguration.h"

#include "Primitives/TimeStamp/TimeZone.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

using CmMissingValue = CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>;
using CmInvalidType = CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>;

auto RequireNode(const CmToolkitDescription& description, const std::string& path, const char* details) {
    auto node = description->SelectSingleNode(path);
    if (!node) throw CmMissingValue(path, details);
    return node;
}

// The caller picks the error, because an empty codec name counts as a missing value, but an empty
// directory or time zone as one of the wrong type.
template <class Error>
std::string RequireText(const NmXerces::CmXmlNodeWrapper& node, const std::string& path, const char* details) {
    std::string text;
    if (!node.GetValue(text) || text.empty()) throw Error(path, details);
    return text;
}

NmFile::CmDirectory ReadDirectory(const CmToolkitDescription& description) {
    const std::string path = "/toolkit/config/directory";
    const auto node = RequireNode(description, path, "directory node must be present in configuration!");
    const std::string text = RequireText<CmInvalidType>(*node, path, "directory node must have a value!");
    try {
        // The text is converted to a directory here, inside the try block, so a path that the
        // conversion rejects is reported with its setting.
        return text;
    } catch (const NmError::CmError& error) {
        throw CmInvalidType(path, error.GetDescription());
    }
}

SmStillImageExportConfiguration Read(const CmToolkitDescription& description) {
    SmStillImageExportConfiguration result;
    const auto codec = RequireNode(description, CodecNamePath, "codec_name node must be present in configuration!");
    result.codecName = RequireText<CmMissingValue>(*codec, CodecNamePath, "codec_name node must have a value!");
    result.span = ReadExportSpan(description);
    const auto source = RequireNode(description, "/toolkit/config/track/toolkit",
                                    "An internal toolkit node must be specified in an export toolkit configuration!");
    result.source = source->ToString("UTF-8");
    result.directory = ReadDirectory(description);
    const std::string zonePath = "/toolkit/config/time_zone";
    // Without the node the default "local" remains. That word is no time zone name, hence its
    // exemption from the check below.
    if (const auto zone = description->SelectSingleNode(zonePath)) {
        result.timeZone =
            RequireText<CmInvalidType>(*zone, zonePath, "If time_zone node is present it must have a value!");
        if (result.timeZone != "local" && !NmTimeStamp::CmTimeStampOS::IsKnownTimeZone(result.timeZone))
            ReportUnknownValue(zonePath, result.timeZone);
    }
    result.removableMasksLifted = ReadRemovableMasksLifted(description);
    return result;
}

}  // namespace

SmStillImageExportConfiguration SmStillImageExportConfiguration::ReadConfiguration(const std::string& description) {
    try {
        const auto document = LoadDescription(description);
        SmStillImageExportConfiguration configuration = Read(document);
        // The result is dropped because selecting the attribute is enough to count it as read, so
        // the next call does not report it.
        document->SelectNodes("/toolkit/config/track/@type");  // Hosts copy it from films, where it has a meaning.
        ReportUnreadSettings(*document);
        return configuration;
    } catch (const NmXerces::CmXmlError&) {
        // A malformed document has no setting to blame, so the root is named.
        throw CmMissingValue("/toolkit");
    }
}

}  // namespace NmToolkit
