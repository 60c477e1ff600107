/*
 * Reads the XML description of an export into one settings object, and builds XML descriptions of
 * sources from such an object. ReadStorageExportSettings loads the document and hands it to
 * ReadSettings, whose helpers each read one element, fill in defaults and throw at the first value
 * that is missing or not allowed. All reading has to come before the report on unread settings at
 * the end. The two Build functions need no document, only finished settings, and the decoder chain
 * also takes the text of the source that it wraps.
 */
#include "Toolkits/Storage/Export/ExportSettings.h"

#include "Primitives/Common/Fips.h"
#include "Primitives/Common/Strings.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

using NmCommon::EqualsNoCase;
using NmXerces::CmXmlDocumentWrapper;
using NmXerces::CmXmlNodeWrapper;
using NmXerces::CmXmlWrapper;

namespace NmToolkit {
namespace {

using CmMissingValue = CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>;
using CmInvalidValue = CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>;

constexpr char Utf8[] = "UTF-8";
constexpr std::uint16_t DesStrength = 56, DefaultAesStrength = 256;
constexpr char White[] = " \t\r\n";

// A missing node, a node without a value and a value of nothing but white space all give the same
// error. The text is returned as it stands: " a " keeps its blanks.
std::string ReadRequiredText(CmXmlDocumentWrapper& document, const std::string& path, const char* details) {
    const auto node = document.SelectSingleNode(path);
    std::string text;
    if (!node || !node->GetValue(text) || text.find_first_not_of(White) == std::string::npos)
        throw CmMissingValue(path, details);
    return text;
}

std::string ReadMetaDataValue(const CmXmlNodeWrapper& entry) {
    std::string value;
    // Joins the children in their serialized form, so that nested markup is kept as text. The
    // value of the entry itself is asked for only if this gives nothing, and the entry is refused
    // only if that fails too.
    for (const auto& child : entry.GetChildNodes()) value += child->ToString(Utf8);
    if (value.empty() && !entry.GetValue(value))
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>("/toolkit/config/table/meta_data",
                                                                          "Could not parse value of meta_data node!");
    return value;
}

void ReadTable(CmXmlDocumentWrapper& document, SmStorageExportSettings& settings) {
    settings.tableName =
        ReadRequiredText(document, "/toolkit/config/table/name", "A table name node must be present and have a value!");
    // Not checked for null: the name was found below this node, so the node exists. Keep the name
    // as the first thing that is read.
    const auto table = document.SelectSingleNode("/toolkit/config/table");
    std::string reexport = "true";
    table->GetAttributeValue("reexport_enabled", reexport);
    // Only "false" in any case turns this off. A value such as "no" counts as true here and is
    // then reported as unknown.
    settings.reexportEnabled = !EqualsNoCase(reexport, "false");
    if (settings.reexportEnabled && !EqualsNoCase(reexport, "true"))
        ReportUnknownValue("/toolkit/config/table/reexport_enabled", reexport);
    if (const auto description = table->SelectSingleNode("description"))
        description->GetValue(settings.tableDescription);
    for (const auto& entry : table->SelectNodes("meta_data/entry")) {
        std::string key;
        if (!entry->GetAttributeValue("key", key))
            throw CmMissingValue("/toolkit/config/table/meta_data/key",
                                 "A key attribute must be present on a meta_data node!");
        // If a key occurs twice, the later entry replaces the earlier one.
        settings.metaData[key] = ReadMetaDataValue(*entry);
    }
}

std::optional<SmEncryptionSettings> ReadEncryption(CmXmlDocumentWrapper& document) {
    const std::string path = "/toolkit/config/encryption";
    const auto node = document.SelectSingleNode(path);
    // Without the element there is no encryption, which differs from an element without
    // attributes: that means AES with 256 bits and still needs a password.
    if (!node) return std::nullopt;

    SmEncryptionSettings settings;
    if (!node->GetAttributeValue("algorithm", settings.algorithm)) settings.algorithm = "AES";
    // The names are compared exactly, unlike the signature modes, so "aes" is refused.
    const bool isDes = settings.algorithm == "DES";
    if (!isDes && settings.algorithm != "AES")
        throw CmInvalidValue(path + "/algorithm", settings.algorithm, "The algorithm must be AES or DES.");
    // Checked while the settings are read, so an export with DES fails here in FIPS mode.
    if (isDes && NmCommon::IsFipsModeEnabled())
        NM_THROW(NmError::CmError, "Database can not be encrypted using the DES algorithm on a FIPS enabled machine.");
    if (!node->GetAttributeValue("strength", settings.strength))
        settings.strength = isDes ? DesStrength : DefaultAesStrength;
    const std::uint16_t strength = settings.strength;
    // The conditional binds weaker than && and ||, so DES is compared with 56 alone and AES with
    // its three strengths. AES with 56 differs from all three and is refused, as is DES with 128.
    if (isDes ? strength != DesStrength : strength != 128 && strength != 192 && strength != 256)
        throw CmInvalidValue(
            path + "/strength", std::to_string(strength),
            isDes ? "The strength of DES must be 56." : "The strength of AES must be 128, 192 or 256.");
    settings.password =
        ReadRequiredText(document, path + "/password",
                         "When export encryption is chosen a password node must be present and have a value!");
    return settings;
}

// A mistyped mode must not give an export without signatures.
SmSignatureMode ReadSignatureMode(const CmXmlNodeWrapper& node, const std::string& attribute, bool canGenerate) {
    std::string mode;
    // A missing attribute, an empty one and "none" mean the same. Whatever else is not recognized
    // below throws instead of falling back to None.
    if (!node.GetAttributeValue(attribute, mode) || mode.empty() || EqualsNoCase(mode, "none"))
        return SmSignatureMode::None;
    if (EqualsNoCase(mode, "include")) return SmSignatureMode::Include;
    // For recorded signatures canGenerate is false, so "generate" ends in the error below. This
    // keeps Generate out of the recorded mode.
    if (canGenerate && EqualsNoCase(mode, "generate")) return SmSignatureMode::Generate;
    throw CmInvalidValue(
        "/toolkit/config/signing/" + attribute, mode,
        canGenerate ? "The value must be include, generate or none." : "The value must be include or none.");
}

SmSigningSettings ReadSigning(const CmXmlNodeWrapper& node) {
    // A mistyped name must not give an export without signatures either.
    for (const auto& attribute : node.SelectNodes("@*"))
        if (const std::string name = attribute->GetName();
            name != "recorded_signatures" && name != "exported_signatures")
            throw CmInvalidValue("/toolkit/config/signing", name, "The element has no such attribute.");

    SmSigningSettings settings;
    settings.recorded = ReadSignatureMode(node, "recorded_signatures", /*canGenerate=*/false);
    settings.exported = ReadSignatureMode(node, "exported_signatures", /*canGenerate=*/true);
    // The certificate serves exported signatures only. Without them it is neither parsed nor
    // checked, so a bad one does not stop such an export.
    if (settings.exported == SmSignatureMode::None) return settings;

    if (const auto certificate = node.SelectSingleNode("./certificate")) {
        settings.certificate.ReadXMLString(certificate->ToString(Utf8));
        const std::string text = "Any text";
        // Signs a sample with the private key and verifies it with the public key. A pair that
        // does not match thus fails while the settings are read, and not after signatures have
        // been made that nobody can verify. The content of the sample does not matter.
        if (!settings.certificate.VerifySignature(settings.certificate.CreateSignature(text), text))
            NM_THROW(NmError::CmError, "The private key of the certificate does not belong to its public key!");
    } else {
        settings.certificate.GenerateWhenFirstUsed("Sorvane Client Certificate");
    }
    return settings;
}

SmStorageExportSettings ReadSettings(const CmToolkitDescription& document) {
    SmStorageExportSettings settings;
    settings.span = ReadExportSpan(document);
    settings.removableMasksLifted = ReadRemovableMasksLifted(document);

    const std::string sourcePath = "/toolkit/config/track/toolkit";
    const auto source = document->SelectSingleNode(sourcePath);
    if (!source) throw CmMissingValue(sourcePath, "An export toolkit must have an internal source toolkit!");
    // Keeps the whole subtree as text, because the inner source is configured from its own
    // description. BuildConditionalDecoderConfigXml parses such a text again to nest it.
    settings.source = source->ToString(Utf8);

    settings.bankPath =
        ReadRequiredText(*document, "/toolkit/config/bank_path", "A bank_path node must be present and have a value!");
    // Optional: without the element the bank password stays empty. Of what the authorization
    // contains, only the password is used.
    if (const auto authorization = document->SelectSingleNode("/toolkit/config/authorization"))
        settings.bankPassword = ReadAuthorizationConfiguration(authorization->ToString(Utf8)).password;
    ReadTable(*document, settings);
    settings.encryption = ReadEncryption(*document);
    if (const auto signing = document->SelectSingleNode("/toolkit/config/signing"))
        settings.signing = ReadSigning(*signing);
    return settings;
}

// Fills an empty <toolkit> document and returns its <config>.
boost::shared_ptr<CmXmlNodeWrapper> DescribeSource(CmXmlDocumentWrapper& document, const std::string& provider) {
    const auto root = document.GetDocumentElement();
    root->SetAttributeValue("type", "source");
    root->AddChild("provider")->SetValue(provider);
    return root->AddChild("config");
}

}  // namespace

SmStorageExportSettings ReadStorageExportSettings(const std::string& description) {
    try {
        const auto document = LoadDescription(description);
        SmStorageExportSettings settings = ReadSettings(document);
        // The result is dropped, as selecting the attribute is enough to count it as read. It must
        // therefore stay before the report.
        document->SelectNodes("/toolkit/config/track/@type");  // Hosts copy it from films, where it has a meaning.
        ReportUnreadSettings(*document);
        return settings;
    } catch (const NmXerces::CmXmlError& error) {
        // Only XML errors are translated here. The errors that the helpers throw for single
        // settings keep their own path and details.
        throw CmMissingValue("/toolkit", "Could not parse configuration: " + error.GetDescription());
    }
}

std::string BuildConditionalDecoderConfigXml(const std::string& source, const SmStorageExportSettings& settings) {
    try {
        const auto document = CmXmlWrapper::CreateDocument("toolkit");
        // The nesting runs against the flow of data: the source sits innermost, the decoder around
        // it and the JPEG encoder outermost. Pictures thus pass the decoder, which deals with the
        // masks, before they are encoded.
        const auto encoder = DescribeSource(*document, "zkr")->AddChild("jpeg_encoder");
        // Lets data that is not a bitmap through the encoder, which the chain needs in order to
        // pass on everything but masked video.
        encoder->SetAttributeValue("non_bitmap_pass_through", "true");
        encoder->SetAttributeValue("normalize", "true");
        const auto decoder = encoder->AddChild("conditional_video_decoder");
        decoder->SetAttributeValue("removable_masks_lifted", settings.removableMasksLifted ? "true" : "false");
        decoder->AddChild(CmXmlWrapper::LoadXml(source)->GetDocumentElement());
        return document->ToString(Utf8);
    } catch (const NmError::CmError&) {
        throw CmConfigurationError<ImConfigurationError::Invalid>(
            "Failed to inject the conditional video decoder configuration xml!");
    }
}

std::string BuildStorageSourceConfigXml(const SmStorageExportSettings& settings) {
    const auto document = CmXmlWrapper::CreateDocument("toolkit");
    const auto table = DescribeSource(*document, "qvks")->AddChild("table");
    table->AddChild("name")->SetValue(settings.tableName);
    const auto bank = table->AddChild("bank");
    bank->AddChild("path")->SetValue(settings.bankPath);
    // The password is that of the encryption, not bankPassword. An export without encryption gets
    // no authorization element at all.
    if (settings.encryption) {
        const auto authorization = bank->AddChild("authorization");
        authorization->SetAttributeValue("method", "anonymous");
        authorization->AddChild("password")->SetValue(settings.encryption->password);
    }
    // Serializes the root element and not the document, which is what leaves out the XML
    // declaration.
    return document->GetDocumentElement()->ToString(Utf8);
}

}  // namespace NmToolkit
