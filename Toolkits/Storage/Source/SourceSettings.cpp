/*
 * Reads the table element of a storage source into its settings and throws if a needed value is
 * missing. The path is found first, since it depends on whether the source shares a server, and
 * then the attributes, names and banks are read. An unknown attribute value is reported, and the
 * default is used for it.
 */
#include "Toolkits/Storage/Source/SourceSettings.h"

#include "Primitives/Common/Strings.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

using NmCommon::EqualsNoCase;
using NmXerces::CmXmlNodeWrapper;

namespace NmToolkit {
namespace {

using CmMissingValue = CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>;

// A missing attribute gives the same empty text as an empty one, and the callers take both as the
// default.
std::string GetAttribute(const CmXmlNodeWrapper& node, const std::string& name) {
    std::string value;
    node.GetAttributeValue(name, value);
    return value;
}

// The signature columns have no name here, so they cannot be primary columns.
SmStorageColumn ToColumn(const std::string& name, const std::string& path) {
    if (EqualsNoCase(name, "Recording_Sequence")) return SmStorageColumn::Sequence;
    if (EqualsNoCase(name, "Motion_Sequence")) return SmStorageColumn::Motion;
    if (EqualsNoCase(name, "Motion_Level_Grid")) return SmStorageColumn::MotionLevelGrid;
    if (!name.empty()) ReportUnknownValue(path, name);
    return SmStorageColumn::Media;
}

}  // namespace

std::string GetStorageTablePath(const CmXmlNodeWrapper& toolkit) {
    return toolkit.SelectSingleNode("config/get_source/toolkit") ? "config/get_source/table" : "config/table";
}

SmStorageSourceSettings ReadStorageSourceSettings(NmXerces::CmXmlDocumentWrapper& description) {
    const std::string tablePath = "/toolkit/" + GetStorageTablePath(*description.GetDocumentElement());
    const auto table = description.SelectSingleNode(tablePath);
    if (!table) throw CmMissingValue("/toolkit/config/table", "The source needs " + tablePath + ".");

    SmStorageSourceSettings settings;
    const std::string archives = GetAttribute(*table, "include_archives");
    // Only "no", in any case, turns archives off. Another word, such as "maybe", is reported and
    // leaves them on.
    settings.includeArchives = !EqualsNoCase(archives, "no");
    if (settings.includeArchives && !archives.empty() && !EqualsNoCase(archives, "yes"))
        ReportUnknownValue(tablePath + "/@include_archives", archives);
    settings.primaryColumn = ToColumn(GetAttribute(*table, "column"), tablePath + "/@column");

    // Each end is set only if its attribute can be read, so a source can be limited on one side.
    std::int64_t milliseconds = 0;
    if (table->GetAttributeValue("recorded_from", milliseconds))
        settings.recorded.first = NmTimeStamp::CmTimeStamp(milliseconds);
    if (table->GetAttributeValue("recorded_to", milliseconds))
        settings.recorded.last = NmTimeStamp::CmTimeStamp(milliseconds);

    // The text is read straight into the new list entry. An element without text throws.
    for (const auto& name : table->SelectNodes("name"))
        if (!name->GetValue(settings.tableNames.emplace_back())) throw CmMissingValue("/toolkit/config/table/name");
    if (settings.tableNames.empty()) throw CmMissingValue("/toolkit/config/table/name");
    const bool canMerge =
        settings.primaryColumn == SmStorageColumn::Media || settings.primaryColumn == SmStorageColumn::Sequence;
    // Two names with the column Motion_Sequence end here, while Media and Recording_Sequence can
    // be merged.
    if (settings.tableNames.size() > 1 && !canMerge) throw CmMissingValue("/toolkit/config/table[column]");

    for (const auto& bank : table->SelectNodes("bank")) {
        for (const auto& path : bank->SelectNodes("path")) {
            SmStorageBankEntry& entry = settings.banks.emplace_back();
            if (!path->GetValue(entry.path)) throw CmMissingValue(tablePath + "/bank/path");
            // The authorization belongs to the bank, so each of its paths gets the same password.
            if (const auto authorization = bank->SelectSingleNode("authorization"))
                entry.password = ReadAuthorizationConfiguration(authorization->ToString("UTF-8")).password;
        }
    }
    return settings;
}

}  // namespace NmToolkit
