#include "Toolkits/ImageServerProtocol/CommandRequestBuilder.h"

#include <xercesc/dom/DOMException.hpp>

#include "Primitives/Common/Strings.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Live/LiveStreamSelection.h"
#include "Toolkits/ImageServerProtocol/ProtocolFormat.h"

namespace NmImageServer {
namespace {

using NmXerces::CmXmlError;
using NmXerces::CmXmlNodeWrapper;
using NmXerces::CmXmlWrapper;

bool Append(CmXmlNodeWrapper& parent, const RequestElements& elements) {
    for (const SmRequestElement& element : elements) {
        const auto node = parent.AddChild(element.name);
        if (!node || !(element.children.empty() ? node->SetValue(element.text) : Append(*node, element.children)))
            return false;
    }
    return true;
}

bool AppendSelection(CmXmlNodeWrapper& root, const CmCommandRequestBuilder::Selection* selection) {
    return selection == nullptr || selection->WriteToXml(root.shared_from_this());
}

// Returns the children of the new element.
RequestElements& AddContainer(RequestElements& elements, const char* name) {
    return elements.emplace_back(name, std::string()).children;
}

}  // namespace

std::string CmCommandRequestBuilder::Build(std::uint32_t id, const std::string& method, const RequestElements& elements,
                                           const std::function<bool(CmXmlNodeWrapper&)>& finish) const {
    const auto document = CmXmlWrapper::CreateDocument("methodcall");
    const auto root = document->GetDocumentElement();
    try {
        if (!root || !Append(*root, {{"requestid", static_cast<std::int32_t>(id)}, {"methodname", method}}) ||
            !Append(*root, elements) || (finish && !finish(*root)))
            return {};
    } catch (const xercesc::DOMException&) {
        NM_THROW(CmXmlError, "Error adding an element to the request!", CmXmlError::AddNode);
    }
    std::string text = document->ToString(mEncoding);
    // Escaping covers neither copied CDATA sections nor every encoding. A terminator would start a second request.
    if (text.find(Terminator) != std::string::npos) return {};
    text += Terminator;
    return text;
}

std::string CmCommandRequestBuilder::BuildRequest(std::uint32_t id, const std::string& method,
                                                  const RequestElements& elements) const {
    return Build(id, method, elements, nullptr);
}

std::string CmCommandRequestBuilder::BuildGenericRequest(std::uint32_t id, const std::string& method,
                                                         const std::map<std::string, std::string>& elements) const {
    RequestElements list;
    for (const auto& [name, text] : elements) list.emplace_back(name, text);
    return BuildRequest(id, method, list);
}

std::string CmCommandRequestBuilder::BuildConnectRequest(std::uint32_t id, const std::string& cameraId,
                                                         const CmConnectParams& params, const SmImageFormat& format,
                                                         const SmClientCapabilities& capabilities,
                                                         const SmImageServerConnectOptions& options) const {
    RequestElements elements = {{"username", std::string()},
                                {"password", std::string()},
                                {"cameraid", cameraId},
                                {"alwaysstdjpeg", format.alwaysStandardJpeg}};
    if (format.transcode) {
        RequestElements& transcode = AddContainer(elements, "transcode");
        transcode.emplace_back("allframes", true);
        if (format.width > 0) transcode.emplace_back("width", format.width);
        if (format.height > 0) transcode.emplace_back("height", format.height);
    }
    elements.emplace_back("connectparam", FormatConnectParams(params));
    elements.emplace_back("includesequencenumber", options.includeSequenceNumber);
    elements.emplace_back("includehasmotionflags", options.includeHasMotionFlags);
    elements.emplace_back("includesignatures", options.includeSignatures);
    if (options.timeRestriction) {
        RequestElements& period = AddContainer(elements, "timerestriction");
        period.emplace_back("starttime", options.timeRestriction->GetBegin().GetAsMilliseconds());
        period.emplace_back("endtime", options.timeRestriction->GetEnd().GetAsMilliseconds());
    }
    if (capabilities.privacyMask || capabilities.multipartData) {
        RequestElements& client = AddContainer(elements, "clientcapabilities");
        client.emplace_back("privacymask", capabilities.privacyMask);
        if (capabilities.privacyMask) client.emplace_back("privacymaskversion", ClientMaskVersion);
        client.emplace_back("multipartdata", capabilities.multipartData || options.includeSignatures);
    }
    return BuildRequest(id, "connect", elements);
}

std::string CmCommandRequestBuilder::BuildConnectUpdateRequest(std::uint32_t id, const CmConnectParams& params) const {
    return BuildRequest(id, "connectupdate", {{"connectparam", FormatConnectParams(params)}});
}

std::string CmCommandRequestBuilder::BuildLiveRequest(std::uint32_t id, std::int32_t compressionRate,
                                                      const std::string& attributes, bool sendInitialImage,
                                                      const Selection* selection) const {
    const std::string trimmed = NmCommon::TrimCopy(attributes);
    return Build(id, "live", {{"compressionrate", compressionRate}, {"sendinitialimage", sendInitialImage}},
                 [&](CmXmlNodeWrapper& root) {
                     if (!trimmed.empty() &&
                         !root.AddChild(CmXmlWrapper::LoadXml("<attributes " + trimmed + "/>")->GetDocumentElement()))
                         return false;
                     return AppendSelection(root, selection);
                 });
}

std::string CmCommandRequestBuilder::BuildChangeLiveAdaptiveStreamingRequest(std::uint32_t id,
                                                                             const Selection* selection) const {
    return Build(id, "changeliveadaptivestreaming", {},
                 [&](CmXmlNodeWrapper& root) { return AppendSelection(root, selection); });
}

std::string CmCommandRequestBuilder::BuildPtzCommandListRequest(std::uint32_t id,
                                                                const std::string& commandList) const {
    return Build(id, "ptzcommand", {}, [&](CmXmlNodeWrapper& root) {
        const auto list = CmXmlWrapper::LoadXml(commandList)->SelectSingleNode("/commandlist");
        return list && root.AddChild(list);
    });
}

}  // namespace NmImageServer
