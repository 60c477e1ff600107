// Reads a table in format 1.1. The format has two dialects that treat the same elements differently: the entries of
// cache.xml, and a table's config.xml. doc/database-files.md lists the differences.
#include "Database/Formats/TableRules.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Database/Storage/DatabaseStorage.h"

namespace NmDatabase {
namespace XMLSerializers::V11 {
namespace {

using namespace NmXml;
using namespace V11_V12_Shared;
using Names = CmSerializationHelper;

// Both dialects store the two passwords alike and differ only in `others`: the entries of
// cache.xml ignore unknown children, a config.xml refuses them.
template <class Element>
void ReadPasswords(const Element& element, const SmOtherChildren& others, SmTableConfigurationV11& settings) {
    ReadChildren(element, others, OnText("password_a", settings.passwordA), OnText("password_b", settings.passwordB));
}

// The entries of cache.xml.

void XMLReadTableEncryptionV11(const CmDomElement& element, SmTableConfigurationV11& settings) {
    // This rule and the one for 'algorithm' write the same field, and neither looks at what the
    // other stored, so the one that runs last decides. If 'enabled' is true and runs after
    // 'algorithm', the result is Des whatever algorithm was named.
    const auto readEnabled = [&](const CmDomElement& child) {
        settings.encryptionAlgorithm = child.Bool() ? encryption_algorithm_t::Des : encryption_algorithm_t::Disabled;
    };
    // Runs only if the element exists, so without it the former selection stays. A config.xml
    // converts the selection in either case.
    const auto readSelection = [&](const CmDomElement& child) {
        settings.passwordSelection = Names::GetPasswordSelection(child.Text());
    };
    // With neither 'algorithm' nor 'enabled' present, the table ends up unencrypted. The size and
    // the selection are not reset.
    settings.encryptionAlgorithm = encryption_algorithm_t::Disabled;
    ReadInContext("encryption", [&] {
        ReadChildren(element, RefuseWithoutList,                                                                      //
                     OnEncryptionAlgorithm("algorithm", settings),                                                    //
                     On("enabled", readEnabled),                                                                      //
                     OnUnsigned("size_to_encrypt", settings.sizeToEncrypt), On("password_selection", readSelection),  //
                     On("passwords", [&](const CmDomElement& child) { ReadPasswords(child, IgnoreOthers, settings); }));
    });
}

// Unknown children of the table are refused, but 'archive', 'signing' and 'passwords' ignore
// theirs. The three skipped names are listed so that tables containing them can still be read.
void ReadTableCacheV11(const CmDomElement& element, SmTableBankCacheInformationV11& table) {
    SmTableConfigurationV11& settings = table.configuration;
    const auto readArchive = [&](const CmDomElement& child) {
        // Clearing first makes an 'archive' without a 'source' mean an empty source. Without any
        // 'archive' element this rule does not run and the old source stays.
        settings.archiveSource.clear();
        ReadChildren(child, IgnoreOthers, OnText("source", settings.archiveSource));
    };
    // Only the algorithm counts in this dialect: an 'enabled' child is ignored here, whereas
    // ReadSigning passes it on to the conversion.
    const auto readSigning = [&](const CmDomElement& child) {
        ReadChildren(child, IgnoreOthers, OnSigningAlgorithm("algorithm", settings));
    };
    // The column rule appends, so columns from an earlier read have to go first.
    table.columns.clear();
    ReadInContext("bank", [&] {
        ReadChildren(element, RefuseWithoutList,                                                                  //
                     OnText("name", table.name),                                                                  //
                     OnUnsigned("size", table.size),                                                              //
                     OnText("description", settings.description),                                                 //
                     OnText("group", settings.group),                                                             //
                     OnPreBufferMode("enable_buffering", settings), OnPreBufferMode("prebuffer_mode", settings),  //
                     OnBufferedTime("buffered_millisecs_to_keep", settings), On("archive", readArchive),          //
                     On("encryption", [&](const CmDomElement& child) { XMLReadTableEncryptionV11(child, settings); }),
                     On("meta_data", [&](const CmDomElement& child) { XMLReadMetaData(child, settings.metaData); }),
                     On("signing", readSigning),
                     On("column", [&](const CmDomElement& child) { ReadCacheColumn(child, table.columns); }),
                     Skip("prune_data_during_archiving"), Skip("stickers_synchronized"), Skip("stickers"));
    });
}

// A table's config.xml.

std::string_view ReadArchiveSource(const CmFastElement& element) {
    // The first 'source' wins and later ones are not looked at. The result is a view, which the
    // caller copies into the settings while the document still exists.
    for (CmFastElement child = element.FirstChild(); child; child = child.NextSibling())
        if (child.Name() == "source") return child.Text();
    // An archive without a source therefore empties the setting, as in the other dialect.
    return {};
}

// Unlike the cache.xml reader, this one collects the texts first and decides after all children
// are read, so the order of 'enabled' and 'algorithm' does not matter.
void ReadEncryption(const CmFastElement& element, SmTableConfigurationV11& settings) {
    const auto readPasswords = [&](const CmFastElement& child) {
        ReadInContext("passwords", [&] {
            ReadPasswords(child, RefuseOthers(". Allowed nodes are 'password_a' and 'password_b'!"), settings);
        });
    };
    ReadInContext("encryption", [&] {
        std::string_view enabled, algorithm, selection;
        // An 'encryption' element without a size gives 0 here, while the cache.xml reader keeps
        // the former size.
        settings.sizeToEncrypt = 0;
        ReadChildren(element,
                     RefuseOthers(". Allowed nodes are 'enabled', 'algorithm', 'size_to_encrypt', "
                                  "'password_selection', 'passwords' and 'cookies'!"),
                     OnText("enabled", enabled),                             //
                     OnText("algorithm", algorithm),                         //
                     OnUnsigned("size_to_encrypt", settings.sizeToEncrypt),  //
                     OnText("password_selection", selection),                //
                     On("passwords", readPasswords));
        // Only the exact text 'true' sets an algorithm: 'true' without an algorithm gives Des, and
        // 'true' with one gives the named algorithm. With any other text, such as 'True' or '1',
        // the field keeps the value it had before.
        if (enabled == "true")
            settings.encryptionAlgorithm =
                algorithm.empty() ? encryption_algorithm_t::Des : Names::GetEncryptionAlgorithmFromString(algorithm);
        // This runs even when 'password_selection' is absent, and the lookup then gets an empty
        // text.
        settings.passwordSelection = Names::GetPasswordSelection(selection);
    });
}

// Both texts are collected before the conversion, which needs them together. It runs for every
// 'signing' element, with an empty algorithm if none is given and with signing off unless
// 'enabled' is exactly 'true'.
void ReadSigning(const CmFastElement& element, SmTableConfigurationV11& settings) {
    ReadInContext("signing", [&] {
        std::string_view enabled, algorithm;
        ReadChildren(element, RefuseOthers(". Allowed node is: 'enabled' and 'algorithm'"),  //
                     OnText("enabled", enabled), OnText("algorithm", algorithm));
        settings.signingAlgorithm = Names::ConvertSigningAlgorithmFromString(enabled == "true", algorithm);
    });
}

// Unknown children are ignored at this level, yet 'encryption', 'signing' and 'meta_data' refuse
// theirs. The empty punctuation drops the exclamation mark that the shared rules otherwise put at
// the end of their error messages, so this dialect's messages differ from those of cache.xml.
void ReadTableConfig(const CmFastElement& root, SmTableConfigurationV11& settings) {
    ReadChildren(root, IgnoreOthers,                                                                          //
                 OnText("description", settings.description),                                                 //
                 OnText("group", settings.group),                                                             //
                 OnPreBufferMode("enable_buffering", settings), OnPreBufferMode("prebuffer_mode", settings),  //
                 OnBufferedTime("buffered_millisecs_to_keep", settings, ""),
                 On("archive", [&](const CmFastElement& child) { settings.archiveSource = ReadArchiveSource(child); }),
                 On("encryption", [&](const CmFastElement& child) { ReadEncryption(child, settings); }),
                 On("meta_data", [&](const CmFastElement& child) { XMLReadMetaData(child, settings.metaData, ""); }),
                 On("signing", [&](const CmFastElement& child) { ReadSigning(child, settings); }));
}

}  // namespace

void ReadTableConfigFile(const NmFile::CmFile& file, SmTableConfigurationV11& configuration) {
    // The document refers to this local text, so the text is declared first and destroyed last.
    // The settings must hold copies, not views, once this returns.
    std::string text = CmDatabaseStorage::ReadFile(file);
    const CmFastDocument document(text);
    ReadWithoutCause([&] { ReadTableConfig(document.Root(), configuration); });
}

}  // namespace XMLSerializers::V11

// Errors leave here with their cause, as there is no ReadWithoutCause around the read. The
// temporary document lives until the end of the full expression, so its root stays valid during
// the whole call.
void CmXmlCacheConfigHandler::ReadTableCacheInformationV11(const std::string& text,
                                                           SmTableBankCacheInformationV11& table) {
    XMLSerializers::V11::ReadTableCacheV11(NmXml::CmDomDocument::FromText(text).Root(), table);
}

}  // namespace NmDatabase
