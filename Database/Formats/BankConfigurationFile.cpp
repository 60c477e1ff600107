// Reads and writes a bank's config.xml.
#include <xercesc/dom/DOMException.hpp>

#include "Database/Configuration/SerializationHelper.h"
#include "Database/Formats/ArchiveElement.h"
#include "Database/Formats/TableFormat.h"
#include "Database/Formats/Units.h"
#include "Database/Formats/Xml/ElementReader.h"
#include "Database/Formats/Xml/XmlText.h"
#include "Database/Formats/XmlCacheConfigHandler.h"

using NmError::CmError;
using NmXerces::CmXmlNodeWrapper;

namespace NmDatabase {
namespace {

using namespace NmXml;
using Names = CmSerializationHelper;

void ReadArchiveSettings(const CmDomElement& element, SmBankSettings& settings) {
    const SmArchiveElement archive = XMLReadArchive(element);
    settings.archiveSkipTime = archive.skipTime.value_or(NmTimeStamp::CmTimeSpan());
    settings.lastSuccessfulArchiveRun = archive.lastSuccessfulRun;
    if (archive.link) settings.archiveLink = XMLReadArchiveLink(archive.link);
    if (archive.schedule) settings.archiveSchedule.ReadXML(archive.schedule.GetNode());
}

// Reads the children that both formats have, and those of `formatRules`.
template <class... Rules>
void ReadBank(const CmDomElement& root, SmBankSettings& settings, const Rules&... formatRules) {
    const auto readMaxSize = [&](const CmDomElement& child) {
        settings.maxSize = BytesFromMebibytes(child.NonNegative());
    };
    const auto readMaxTime = [&](const CmDomElement& child) {
        settings.maxTime = SpanFromMinutes(child.NonNegative());
    };
    ReadInContext("bank", [&] {
        ReadChildren(root, RefuseOthers(""),                       //
                     OnText("description", settings.description),  //
                     On("max_size_in_mb", readMaxSize),            //
                     On("max_minutes", readMaxTime),
                     On("archive", [&](const CmDomElement& child) { ReadArchiveSettings(child, settings); }),
                     Skip("name"), Skip("size"), Skip("version"), formatRules...);
    });
}

void ReadEncryptionAlgorithm(const CmDomElement& element, SmBankConfiguration& bank) {
    const std::string name = element.Text();
    for (const auto algorithm : {encryption_algorithm_t::Aes, encryption_algorithm_t::Des}) {
        if (name != Names::GetPasswordEncryptionAlgorithmName(algorithm)) continue;
        bank.passwordEncryption = algorithm;
        return;
    }
    NM_THROW(CmError, "Incorrect password encryption format: " + name);
}

void XMLReadPasswords(const CmDomElement& element, SmBankConfiguration& bank) {
    ReadChildren(element, IgnoreOthers, On("password", [&](const CmDomElement& password) {
                     bank.passwords[password.Attribute("selector")] = password.Attribute("value");
                 }));
}

void ReadStorageConfig(const CmDomElement& root, SmBankConfiguration& bank) {
    const auto readFipsState = [&](const CmDomElement& child) {
        bank.tablePasswordsFipsState = Names::GetTablePasswordsFIPSstate(child.Text());
    };
    bank.id = root.FindAttribute("id").value_or("");
    ReadBank(root, bank, Skip("group"),
             On("passwords", [&](const CmDomElement& child) { XMLReadPasswords(child, bank); }),
             On("password_encryption", [&](const CmDomElement& child) { ReadEncryptionAlgorithm(child, bank); }),
             On("table_passwords_are_fips_compliant", readFipsState));
}

void XMLReadCookies(const CmDomElement& element, SmBankConfigurationV11& bank) {
    bank.cookieA.clear();
    bank.cookieB.clear();
    ReadInContext("cookies", [&] {
        ReadChildren(element, RefuseOthers(". Allowed nodes are 'cookie_a' and 'cookie_b'!"),
                     OnText("cookie_a", bank.cookieA), OnText("cookie_b", bank.cookieB));
    });
}

void ReadStorageConfigV11(const CmDomElement& root, SmBankConfigurationV11& bank) {
    const auto readSelection = [&](const CmDomElement& child) {
        bank.passwordSelection = Names::GetPasswordSelection(child.Text());
    };
    const auto readEncryption = [&](const CmDomElement& encryption) {
        ReadChildren(encryption, IgnoreOthers, On("password_selection", readSelection),
                     On("cookies", [&](const CmDomElement& child) { XMLReadCookies(child, bank); }));
    };
    ReadBank(root, bank, OnText("group", bank.group), On("encryption", readEncryption));
}

void AddTextElementIfNotEmpty(CmXmlNodeWrapper& parent, const char* name, const std::string& text) {
    if (!text.empty()) parent.AddChild(name)->SetValue(BlankForbiddenBytes(text));
}

void AddCountIfPositive(CmXmlNodeWrapper& parent, const char* name, std::int64_t count) {
    if (count > 0) parent.AddChild(name)->SetValue(count);
}

void AddArchive(CmXmlNodeWrapper& root, const SmBankSettings& settings) {
    const auto archive = root.AddChild("archive");
    if (const SmArchiveLink& link = settings.archiveLink; link.HasDestination()) {
        const auto element = archive->AddChild("link");
        AddTextElementIfNotEmpty(*element, "destination_bank", link.destination.GetPath());
        AddTextElementIfNotEmpty(*element, "only_first_subrecord", link.onlyFirstSubRecord ? "true" : "false");
        AddCountIfPositive(*element, "minimum_millisecs_between_records",
                           link.minimumTimeBetweenRecords.GetMilliseconds());
    }
    AddCountIfPositive(*archive, "skip_minutes", settings.archiveSkipTime.GetMinutes());
    if (settings.lastSuccessfulArchiveRun != NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Minimum))
        AddTextElementIfNotEmpty(*archive, "last_successful_archive_run",
                                 settings.lastSuccessfulArchiveRun.GetAsRFC3339String(/*withFraction=*/false));
    if (settings.archiveSchedule.IsDefined()) settings.archiveSchedule.WriteXML(*archive);
}

void FillBank(CmXmlNodeWrapper& root, const SmBankConfiguration& bank) {
    root.SetAttributeValue("version", std::string(XMLSerializers::V12::Version));
    root.SetAttributeValue("id", BlankForbiddenBytes(bank.id));
    AddTextElementIfNotEmpty(root, "description", bank.description);
    if (bank.maxSize != 0) root.AddChild("max_size_in_mb")->SetValue(bank.maxSize / BytesPerMebibyte);
    AddCountIfPositive(root, "max_minutes", bank.maxTime.GetMinutes());
    const auto passwords = root.AddChild("passwords");
    for (const auto& [selector, value] : bank.passwords) {
        const auto password = passwords->AddChild("password");
        password->SetAttributeValue("selector", BlankForbiddenBytes(selector));
        password->SetAttributeValue("value", BlankForbiddenBytes(value));
    }
    AddTextElementIfNotEmpty(root, "password_encryption",
                             Names::GetPasswordEncryptionAlgorithmName(bank.passwordEncryption));
    AddTextElementIfNotEmpty(root, "table_passwords_are_fips_compliant",
                             Names::GetTablePasswordsFIPSstateName(bank.tablePasswordsFipsState));
    AddArchive(root, bank);
}

}  // namespace

void CmXmlCacheConfigHandler::ReadVersionedStorageConfiguration(const NmFile::CmFile& file,
                                                                SmVersionedBankConfiguration& result) {
    const auto document = CmDomDocument::FromFile(file);
    if (document.Root().FindAttribute("version") == XMLSerializers::V12::Version) {
        result.version = BankConfigurationVersion::V12;
        ReadStorageConfig(document.Root(), result.v12);
    } else {
        result.version = BankConfigurationVersion::V11;
        ReadStorageConfigV11(document.Root(), result.v11);
    }
}

void CmXmlCacheConfigHandler::WriteStorageConfigFile(const NmFile::CmFile& file,
                                                     const SmBankConfiguration& configuration) {
    try {
        const auto document = NmXerces::CmXmlWrapper::CreateDocument("bank");
        FillBank(*document->GetDocumentElement(), configuration);
        document->Save(file, "UTF-8");
    } catch (const NmXerces::CmXmlError& error) {
        NM_THROW(CmError, "Error saving table configuration", error);
    } catch (const xercesc::XMLException& exception) {
        NM_THROW(CmError, NmXerces::ToUtf8(exception.getMessage()));
    } catch (const xercesc::DOMException& exception) {
        NM_THROW(CmError, NmXerces::ToUtf8(exception.getMessage()));
    }
}

bool IsLoadableXmlFile(const NmFile::CmDirectory& directory, const std::string& fileName) {
    try {
        NmXerces::CmXmlWrapper::Load(NmFile::CmFile(directory.GetPath(), fileName));
        return true;
    } catch (const NmXerces::CmXmlError&) {
        return false;
    }
}

}  // namespace NmDatabase
