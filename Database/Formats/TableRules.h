// The rules that the table readers of the different formats and parsers have in common.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "Database/Configuration/SerializationHelper.h"
#include "Database/Formats/TableFormat.h"
#include "Database/Formats/Units.h"
#include "Database/Formats/Xml/DomElement.h"
#include "Database/Formats/Xml/ElementReader.h"
#include "Database/Formats/Xml/FastElement.h"

namespace NmDatabase::XMLSerializers {

using MetaDataMap = std::map<std::string, std::string>;

inline constexpr NmXml::SmOtherChildren RefuseWithoutList = NmXml::RefuseOthers(". ");

inline auto OnPreBufferMode(std::string_view name, SmTableSettings& settings) {
    return NmXml::On(name, [&settings](const auto& child) {
        settings.preBufferMode = CmSerializationHelper::GetPreBufferModeFromString(child.Text());
    });
}

inline auto OnSigningAlgorithm(std::string_view name, SmTableSettings& settings) {
    return NmXml::On(name, [&settings](const auto& child) {
        settings.signingAlgorithm = CmSerializationHelper::ConvertSigningAlgorithmFromString(child.Text());
    });
}

inline auto OnEncryptionAlgorithm(std::string_view name, SmTableSettings& settings) {
    return NmXml::On(name, [&settings](const auto& child) {
        settings.encryptionAlgorithm = CmSerializationHelper::GetEncryptionAlgorithmFromString(child.Text());
    });
}

inline auto OnBufferedTime(std::string_view name, SmTableSettings& settings, const char* punctuation = "!") {
    return NmXml::On(name, [&settings, punctuation](const auto& child) {
        const std::int64_t milliseconds = child.Number();
        if (milliseconds < 0)
            NM_THROW(NmError::CmError,
                     std::string("'buffered_millisecs_to_keep' must be greater than zero") + punctuation);
        settings.bufferedTimeToKeep = SpanFromMilliseconds(milliseconds);
    });
}

// Runs `read` and replaces an error by one that has the same message but no cause.
template <class Read>
void ReadWithoutCause(Read&& read) {
    try {
        read();
    } catch (const NmError::CmError& error) {
        NM_THROW(NmError::CmError, error.GetMessage());
    }
}

namespace V11_V12_Shared {
// Appends a column. With Xerces an unknown child is an error; with rapidxml it is ignored.
void ReadCacheColumn(const NmXml::CmDomElement& element, std::vector<SmColumnInformation>& columns);
void ReadCacheColumn(const NmXml::CmFastElement& element, std::vector<SmColumnInformation>& columns);
// An entry without a key is an error.
void XMLReadMetaData(const NmXml::CmDomElement& element, MetaDataMap& metaData);
// An entry whose first attribute is not the key is skipped. `punctuation` ends the error messages.
void XMLReadMetaData(const NmXml::CmFastElement& element, MetaDataMap& metaData, std::string_view punctuation = "!");
}  // namespace V11_V12_Shared

namespace V11 {
void ReadTableConfigFile(const NmFile::CmFile& file, SmTableConfigurationV11& configuration);
}  // namespace V11

}  // namespace NmDatabase::XMLSerializers
