// Reads a table in format 1.2, with either parser, and in format 1.3.
#include "Database/Formats/TableRules.h"
#include "Database/Formats/XmlCacheConfigHandler.h"

namespace NmDatabase {
namespace XMLSerializers {
namespace {

using namespace NmXml;

// Formats 1.2 and 1.3 store the password selection as a number that is cast straight to the enum,
// whereas format 1.1 stores a name that is looked up. The rule holds a reference to `settings`, so
// it must not outlive them.
auto OnPasswordSelectionNumber(std::string_view name, SmTableSettings& settings) {
    return On(name, [&settings](const auto& child) {
        settings.passwordSelection = static_cast<password_selection_t>(static_cast<std::uint32_t>(child.Unsigned()));
    });
}

}  // namespace

namespace V12 {
namespace {

// A child that is not listed is an error here with either parser, even where the surrounding table
// ignores unknown children.
template <class Element>
void XMLReadTableEncryption(const Element& element, SmTableConfiguration& settings) {
    // The reset comes first, so an 'encryption' element without an 'algorithm' means no
    // encryption. The other fields keep their former values when their element is absent.
    settings.encryptionAlgorithm = encryption_algorithm_t::Disabled;
    ReadInContext("encryption", [&] {
        ReadChildren(element, RefuseWithoutList,  //
                     OnEncryptionAlgorithm("algorithm", settings),
                     OnUnsigned("size_to_encrypt", settings.sizeToEncrypt),
                     OnPasswordSelectionNumber("password_selection", settings),
                     OnText("encrypted_password", settings.encryptedPassword));
    });
}

// Serves both parsers: the element type picks the overloads of ReadCacheColumn and
// XMLReadMetaData, while `others` decides what an unknown child of the table itself does. A
// table's text comes with rapidxml and IgnoreOthers, a config.xml with Xerces and
// RefuseWithoutList. The skipped names matter in the second case, where they would otherwise be
// refused.
template <class Element>
void ReadTableCache(const Element& element, const SmOtherChildren& others, SmTableBankCacheInformation& table) {
    using namespace V11_V12_Shared;
    SmTableConfiguration& settings = table.configuration;
    // ReadCacheColumn appends, so a reused `table` would keep its old columns without this.
    // Nothing else is cleared here: meta data is merged into the existing map.
    table.columns.clear();
    ReadInContext("bank", [&] {
        ReadChildren(element, others,  //
                     On("column", [&](const Element& child) { ReadCacheColumn(child, table.columns); }),
                     OnText("name", table.name),                                                                  //
                     OnUnsigned("size", table.size),                                                              //
                     OnText("description", settings.description),                                                 //
                     OnText("group", settings.group),                                                             //
                     OnPreBufferMode("enable_buffering", settings), OnPreBufferMode("prebuffer_mode", settings),  //
                     OnBufferedTime("buffered_millisecs_to_keep", settings),
                     On("encryption", [&](const Element& child) { XMLReadTableEncryption(child, settings); }),
                     OnText("archive_source", settings.archiveSource),
                     On("meta_data", [&](const Element& child) { XMLReadMetaData(child, settings.metaData); }),
                     OnSigningAlgorithm("signing_algorithm", settings),  //
                     Skip("prune_data_during_archiving"), Skip("stickers_synchronized"), Skip("stickers"));
    });
}

}  // namespace
}  // namespace V12

namespace V13 {
namespace {

// In format 1.3 the settings are attributes of one element, so the attribute chain is walked with
// the same kind of rules that the older formats apply to child elements. Encryption is flat here
// too and has no reset: without its attribute, the algorithm stays as the caller passed it.
void ReadTableCacheBankAttributes(const CmFastElement& element, SmTableBankCacheInformation& table) {
    SmTableConfiguration& settings = table.configuration;
    ReadChildren(CmFastAttribute::AllOf(element), IgnoreOthers,           //
                 OnText(Name, table.name),                                //
                 OnText(Group, settings.group),                           //
                 OnText(Description, settings.description),               //
                 OnUnsigned(Size, table.size),                            //
                 OnPreBufferMode(PreBufferMode, settings),                //
                 OnBufferedTime(BufferedMilliseconds, settings),          //
                 OnText(ArchiveSource, settings.archiveSource),           //
                 OnSigningAlgorithm(SigningAlgorithm, settings),          //
                 OnEncryptionAlgorithm(EncryptionAlgorithm, settings),    //
                 OnUnsigned(SizeToEncrypt, settings.sizeToEncrypt),       //
                 OnPasswordSelectionNumber(PasswordSelection, settings),  //
                 OnText(EncryptedPassword, settings.encryptedPassword));
}

void ReadTableCacheColumn(const CmFastElement& element, SmColumnInformation& column) {
    for (auto attribute = CmFastAttribute::AllOf(element); attribute; attribute = attribute.NextSibling()) {
        const std::string_view name = attribute.Name();
        if (name == ColumnName) column.name = attribute.Text();
        if (name == ColumnSize) column.size = attribute.Unsigned();
        // ColumnFields pairs the 1.3 attribute name with the member it fills, so a field added to
        // that list is read here without further changes.
        for (const SmColumnField& field : ColumnFields)
            if (name == field.attribute) column.*field.member = attribute.Unsigned();
    }
}

void ReadMetaData(const CmFastElement& element, MetaDataMap& metaData) {
    ReadInContext("meta_data", [&] {
        // Key and value may come in either order, so both are collected before anything is stored.
        // Until then they are only views of the attributes' text.
        std::string_view key, value;
        for (auto attribute = CmFastAttribute::AllOf(element); attribute; attribute = attribute.NextSibling()) {
            const std::string_view name = attribute.Name();
            if (name != Key && name != Value)
                NM_THROW(NmError::CmError, "Wrong attribute" + std::string(name) + " while reading 'meta_data' node!");
            (name == Key ? key : value) = attribute.Text();
        }
        // An empty key counts as missing, but a missing value does not: an element with only the
        // key 'a' stores an empty string under 'a'.
        if (key.empty()) NM_THROW(NmError::CmError, "Key is missing while reading 'meta_data' node!");
        // One element holds one entry, and a repeated key replaces the value stored before.
        metaData[std::string(key)] = value;
    });
}

void ReadTableCache(const CmFastElement& root, SmTableBankCacheInformation& table) {
    table.columns.clear();
    ReadInContext("bank", [&] {
        ReadChildren(root, IgnoreOthers,  //
                     On(Table, [&](const auto& child) { ReadTableCacheBankAttributes(child, table); }),
                     On(Column, [&](const auto& child) { ReadTableCacheColumn(child, table.columns.emplace_back()); }),
                     On(MetaData, [&](const auto& child) { ReadMetaData(child, table.configuration.metaData); }));
    });
}

}  // namespace
}  // namespace V13
}  // namespace XMLSerializers

using namespace XMLSerializers;

void CmXmlCacheConfigHandler::ReadTableCacheInformation(std::string& text, SmTableBankCacheInformation& table) {
    // Rapidxml keeps pointers into the text it parses, so `text` must stay alive and unchanged
    // while the document is in use.
    const NmXml::CmFastDocument document(text);
    const NmXml::CmFastElement root = document.Root();
    // A name size of 0 lets rapidxml measure the name itself. The match ignores case, so 'Version'
    // is found as well.
    const auto* attribute = root.GetNode()->first_attribute("version", 0, /*case_sensitive=*/false);
    const std::string_view version = attribute != nullptr ? ReadRapidXmlText(*attribute) : "";
    // Any version other than that of 1.2 goes to the 1.3 reader, without a check that it is 1.3.
    // Parsing happens before this wrapper, so a parse error leaves unchanged.
    ReadWithoutCause([&] {
        // The tables of cache.xml have no version of their own.
        if (version.empty() || version == V12::Version)
            V12::ReadTableCache(root, NmXml::IgnoreOthers, table);
        else
            V13::ReadTableCache(root, table);
    });
}

void CmXmlCacheConfigHandler::ReadVersionedTableConfigFile(const NmFile::CmFile& file,
                                                           SmVersionedTableConfiguration& result) {
    const auto document = NmXml::CmDomDocument::FromFile(file);
    // A config.xml without a version is taken as 1.1, while a table's text without one is taken as
    // 1.2.
    if (document.Root().FindAttribute("version") == V12::Version) {
        // The version is set before reading, so it is already changed if the reader throws. Only
        // the member that belongs to this version is filled.
        result.version = BankConfigurationVersion::V12;
        V12::ReadTableCache(document.Root(), RefuseWithoutList, result.v12);
    } else {
        // The 1.1 reader gets the file, not the document, and parses it a second time with
        // rapidxml. The text must therefore get through Xerces first.
        result.version = BankConfigurationVersion::V11;
        V11::ReadTableConfigFile(file, result.v11);
    }
}

}  // namespace NmDatabase
