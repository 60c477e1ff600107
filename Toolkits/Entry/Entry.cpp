#include <Ostrakit/Ostrakit.h>

#include <string>

#include "Primitives/Common/Strings.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Factory/CreationFailure.h"
#include "Toolkits/ToolkitCreators.h"

namespace NmToolkit {
namespace {

// There is one row for each toolkit. A description that matches no row gives no toolkit.
struct SmToolkitRow {
    const char* type;
    const char* provider;
    ImToolkit* (*create)(const std::string& description);
};
constexpr SmToolkitRow toolkits[] = {
    {"audio", "aud", CreateAudioToolkit},
    {"generic", "chrec", CreateChRecCompositeToolkit},
    {"export", "qvks", CreateQVKStorageExportToolkit},
    {"generic", "qtd", CreateQTDToolkit},
    {"export", "mkv", CreateMKVExportToolkit},
    {"export", "qvsi", CreateQVStillImageExportToolkit},
    {"renderer", "vr", CreateVideoRendererToolkit},
    {"search", "metadata", CreateMetadataSearchToolkit},
    {"source", "dd", CreateDeviceDriverSourceToolkit},
    {"source", "imagefolder", CreateImageFolderSourceToolkit},
    {"source", "is", CreateImageServerSourceToolkit},
    {"source", "tav", CreateMobileServerSourceToolkit},
    {"source", "zfork", CreateZFORKToolkit},
    {"source", "qvks", CreateQVKStorageToolkit},
    {"source", "zkr", CreateProcessingSourceToolkit},
};

// A host only gets a null pointer, so the debug output is where it can find the reason. A toolkit that asked for a
// nested one gets the reason itself.
void ReportFailure(const ImToolkitError& reason) {
    NmThread::WriteDebugLine("CreateInstance: " + reason.GetDescription());
    SetCreationFailure(std::unique_ptr<ImToolkitError>(reason.Clone()));
}
void ReportFailure(const std::string& reason) {
    NmThread::WriteDebugLine("CreateInstance: " + reason);
    SetCreationFailure(std::make_unique<CmConfigurationError<ImConfigurationError::Invalid>>(reason));
}

const SmToolkitRow* FindRow(const std::string& description) {
    try {
        const auto document = NmXerces::CmXmlWrapper::LoadXml(description);
        const auto root = document->SelectSingleNode("/toolkit");
        const auto providerNode = document->SelectSingleNode("/toolkit/provider");
        std::string type, provider;
        if (root) root->GetAttributeValue("type", type);
        if (providerNode) providerNode->GetValue(provider);
        // Providers are compared without the blanks around them and the case of their letters, types as they are
        // written.
        NmCommon::Trim(provider);
        for (const SmToolkitRow& row : toolkits)
            if (row.type == type && NmCommon::EqualsNoCase(row.provider, provider)) return &row;
        ReportFailure("There is no toolkit of type '" + type + "' with provider '" + provider + "'.");
    } catch (const NmXerces::CmXmlError&) {
        // The parser's message is left out because it may quote the description, which can hold a password.
        ReportFailure(
            "The description is not well-formed XML, or it has an entity declaration, an unknown encoding, or more than "
            "1000 nested elements or attributes.");
    }
    return nullptr;
}

}  // namespace
}  // namespace NmToolkit

NmToolkit::ImToolkit* CreateInstance(const char* description) {
    const std::string text(description);
    const NmToolkit::SmToolkitRow* row = NmToolkit::FindRow(text);
    if (row == nullptr) return nullptr;
    try {
        return row->create(text);
    } catch (const NmError::CmError& error) {
        NmToolkit::ReportFailure(error.GetDescription());
    } catch (const NmToolkit::ImToolkitError& error) {
        NmToolkit::ReportFailure(error);
    }
    return nullptr;
}

void DeleteInstance(NmToolkit::ImToolkit* toolkit) { delete toolkit; }
