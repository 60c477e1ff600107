// Writes cache.xml, a table's config.xml and the catalogue's table text. The indentation is irregular in places, but it
// is part of the formats.
#include <vector>

#include "Database/Configuration/SerializationHelper.h"
#include "Database/Formats/CacheStreamWriter.h"
#include "Database/Formats/TableFormat.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Database/Storage/DatabaseStorage.h"

namespace NmDatabase {
namespace {

using namespace XMLSerializers;
using Names = CmSerializationHelper;

constexpr std::size_t TableTextCapacity = 10240;
constexpr std::uint64_t MaxBytesPerSystemCall = 16777216;
constexpr std::string_view FieldIndent = "\t\t\t";
constexpr std::string_view InnerFieldIndent = "\t\t\t\t";

void WriteValue(ImCacheStreamWriter& out, std::string_view text) { out.WriteEscaped(text); }
void WriteValue(ImCacheStreamWriter& out, std::uint64_t number) { out << number; }

template <class Value>
void WriteElement(ImCacheStreamWriter& out, std::string_view name, const Value& value,
                  std::string_view indent = FieldIndent) {
    out << indent << "<" << name << ">";
    WriteValue(out, value);
    out << "</" << name << ">\n";
}

void WriteElementIfNotEmpty(ImCacheStreamWriter& out, std::string_view name, std::string_view text) {
    if (!text.empty()) WriteElement(out, name, text);
}

template <class Value>
void WriteAttribute(ImCacheStreamWriter& out, std::string_view name, const Value& value) {
    out << " " << name << "=\"";
    WriteValue(out, value);
    out << "\"";
}

void WriteSettings(ImCacheStreamWriter& out, const SmTableConfiguration& settings) {
    WriteElementIfNotEmpty(out, "description", settings.description);
    WriteElementIfNotEmpty(out, "group", settings.group);
    if (settings.preBufferMode != pre_buffer_mode_t::Disabled)
        WriteElement(out, "enable_buffering", Names::GetPreBufferModeAsCString(settings.preBufferMode), "\t");
    if (const std::int64_t milliseconds = settings.bufferedTimeToKeep.GetMilliseconds(); milliseconds > 0)
        WriteElement(out, "buffered_millisecs_to_keep", static_cast<std::uint64_t>(milliseconds));
    if (settings.encryptionAlgorithm != encryption_algorithm_t::Disabled) {
        out << FieldIndent << "<encryption>\n";
        WriteElement(out, "algorithm", Names::GetEncryptionAlgorithmName(settings.encryptionAlgorithm),
                     InnerFieldIndent);
        WriteElement(out, "size_to_encrypt", settings.sizeToEncrypt, InnerFieldIndent);
        WriteElement(out, "password_selection", static_cast<std::uint64_t>(settings.passwordSelection),
                     InnerFieldIndent);
        out << FieldIndent << "</encryption>\n";
    }
    WriteElementIfNotEmpty(out, "archive_source", settings.archiveSource);
    if (!settings.metaData.empty()) {
        out << FieldIndent << "<meta_data>\n";
        for (const auto& [key, value] : settings.metaData) {
            out << InnerFieldIndent << "<entry";
            WriteAttribute(out, "key", key);
            out << ">";
            out.WriteEscaped(value);
            out << "</entry>\n";
        }
        out << FieldIndent << "</meta_data>\n";
    }
    if (settings.signingAlgorithm != signing_algorithm_t::None)
        WriteElement(out, "signing_algorithm", Names::ConvertSigningAlgorithmToCString(settings.signingAlgorithm));
}

void WriteColumns(ImCacheStreamWriter& out, const std::vector<SmColumnInformation>& columns) {
    for (const SmColumnInformation& column : columns) {
        out << "\t\t<column>\n";
        WriteElementIfNotEmpty(out, "name", column.name);
        if (column.timesValid)
            for (const SmColumnField& field : ColumnFields) WriteElement(out, field.element, column.*field.member);
        WriteElement(out, "size", column.size);
        out << "\t\t</column>\n";
    }
}

std::string BuildTableConfigText(const SmTableConfiguration& configuration,
                                 const std::vector<SmColumnInformation>& columns) {
    CmBufferStreamWriter out(TableTextCapacity);
    out << Declaration << "\t" << V12::RootStartTag << "\n";
    WriteSettings(out, configuration);
    WriteColumns(out, columns);
    out << "\t</bank>\n";
    return out.TakeText();
}

void WriteCompactSettings(ImCacheStreamWriter& out, const SmTableBankCacheInformation& table) {
    const SmTableConfiguration& settings = table.configuration;
    out << "<" << V13::Table;
    WriteAttribute(out, V13::Name, table.name);
    if (!settings.group.empty()) WriteAttribute(out, V13::Group, settings.group);
    if (!settings.description.empty()) WriteAttribute(out, V13::Description, settings.description);
    WriteAttribute(out, V13::Size, table.size);
    if (settings.preBufferMode != pre_buffer_mode_t::Disabled)
        WriteAttribute(out, V13::PreBufferMode, Names::GetPreBufferModeAsCString(settings.preBufferMode));
    if (const std::int64_t milliseconds = settings.bufferedTimeToKeep.GetMilliseconds(); milliseconds > 0)
        WriteAttribute(out, V13::BufferedMilliseconds, static_cast<std::uint64_t>(milliseconds));
    WriteAttribute(out, V13::ArchiveSource, settings.archiveSource);
    WriteAttribute(out, V13::SigningAlgorithm, Names::ConvertSigningAlgorithmToCString(settings.signingAlgorithm));
    if (settings.encryptionAlgorithm != encryption_algorithm_t::Disabled) {
        WriteAttribute(out, V13::EncryptionAlgorithm, Names::GetEncryptionAlgorithmName(settings.encryptionAlgorithm));
        WriteAttribute(out, V13::SizeToEncrypt, settings.sizeToEncrypt);
        WriteAttribute(out, V13::PasswordSelection, static_cast<std::uint64_t>(settings.passwordSelection));
        WriteAttribute(out, V13::EncryptedPassword, settings.encryptedPassword);
    }
    out << "/>";
}

}  // namespace

void CmXmlCacheConfigHandler::WriteStorageBankCacheFile(const NmFile::CmFile& file, const TableSupplier& supplier) {
    const auto stream = file.OpenOutputFileStream(NmFile::SmOpenMode::CreateOrReplace,
                                                  NmFile::CmFile::SmStreamOptions::ForOutput(0, MaxBytesPerSystemCall));
    CmOutputFileStreamWithStreamOperator out(*stream, CmOutputFileStreamWithStreamOperator::MaxCapacity);
    out << Declaration << "\n" << V12::RootStartTag << "\n";
    for (SmTableBankCacheInformation table; supplier(table); table = {}) {
        out << "\t<table>\n";
        WriteElementIfNotEmpty(out, "name", table.name);
        WriteElement(out, "size", table.size);
        WriteSettings(out, table.configuration);
        WriteColumns(out, table.columns);
        out << "\t</table>\n";
    }
    out << "</bank>";
    out.Flush();
    stream->Flush();  // Closing the file would not report a delayed write error.
}

void CmXmlCacheConfigHandler::WriteTableConfigFile(const NmFile::CmFile& file,
                                                   const SmTableConfiguration& configuration) {
    CmDatabaseStorage::WriteFile(file, BuildTableConfigText(configuration, {}));
}

void CmXmlCacheConfigHandler::WriteTableConfigFileWithCache(const NmFile::CmFile& file,
                                                            const SmTableBankCacheInformation& table) {
    CmDatabaseStorage::WriteFile(file, BuildTableConfigText(table.configuration, table.columns));
}

std::string CmXmlCacheConfigHandler::WriteTableCacheInformation(const SmTableBankCacheInformation& table) {
    CmBufferStreamWriter out(TableTextCapacity);
    out << Declaration << V13::RootStartTag;
    WriteCompactSettings(out, table);
    for (const SmColumnInformation& column : table.columns) {
        out << "<" << V13::Column;
        WriteAttribute(out, V13::ColumnName, column.name);
        if (column.timesValid)
            for (const SmColumnField& field : ColumnFields) WriteAttribute(out, field.attribute, column.*field.member);
        WriteAttribute(out, V13::ColumnSize, column.size);
        out << "/>";
    }
    for (const auto& [key, value] : table.configuration.metaData) {
        out << "<" << V13::MetaData;
        WriteAttribute(out, V13::Key, key);
        WriteAttribute(out, V13::Value, value);
        out << "/>";
    }
    out << "</bank>";
    return out.GetText();  // A copy does not carry the unused capacity along.
}

}  // namespace NmDatabase
