/*
 * Translates commands and their answers to and from XML documents with the root "Communication".
 * Requests and responses share one writer, which takes the two names that differ between them.
 * Reading goes the other way: the header fields are checked one after the other, the parameters
 * are collected in document order, and the response factory then picks the class. The public
 * methods wrap a CmError from these steps in a serializer error that keeps the cause.
 */
#include "Toolkits/MobileServerProtocol/CommandXml.h"

#include "Primitives/Common/Strings.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/MobileServerProtocol/Errors.h"

namespace NmMobileServerCommunication {
namespace {

using NmError::CmError;
using NmXerces::CmXmlDocumentWrapper;
using NmXerces::CmXmlWrapper;

// The two names in which a written request and a written response differ.
struct SmDocumentKind {
    const char* type;
    const char* paramsElement;
};

// Puts the connection id directly under the root and the rest under "Command", where ParseResponse
// looks for them.
std::string WriteDocument(SmDocumentKind kind, const std::string& connectionId, std::uint32_t sequenceId,
                          const std::string& commandName, const CmParameterList& params) {
    const auto document = CmXmlWrapper::CreateDocument("Communication");
    const auto root = document->GetDocumentElement();
    root->AddChild("ConnectionId")->SetValue(connectionId);
    const auto command = root->AddChild("Command");
    command->SetAttributeValue("SequenceId", sequenceId);
    command->AddChild("Type")->SetValue(std::string(kind.type));
    command->AddChild("Name")->SetValue(commandName);
    const auto list = command->AddChild(kind.paramsElement);
    // Each entry gets its own "Param" element, so repeated names and their order survive.
    for (const auto& [name, value] : params) {
        const auto param = list->AddChild("Param");
        param->SetAttributeValue("Name", name);
        param->SetAttributeValue("Value", value);
    }
    return document->ToString("UTF-8");
}

// Says whether a missing element is an error.
enum class SmPresence { Required, Optional };

// Reads a child of "Command". Even an optional one must have text if it is present.
template <class Value>
Value ParseField(CmXmlDocumentWrapper& document, const char* name, SmPresence presence, const char* failure) {
    const auto node = document.SelectSingleNode(std::string("/Communication/Command/") + name);
    Value value{};
    // A present element must be readable in either case. A missing one throws only if it is
    // required; otherwise the result is zero or empty text.
    if (node ? !node->GetValue(value) : presence == SmPresence::Required) NM_THROW(CmError, failure);
    return value;
}

// No matching elements give an empty list, which is not an error. The direction is used only in
// the messages.
CmParameterList ParseParams(CmXmlDocumentWrapper& document, const char* path, const std::string& direction) {
    CmParameterList params;
    for (const auto& node : document.SelectNodes(path)) {
        // The entry is appended first and filled in place. If an attribute is missing, the
        // exception discards the whole list, so no half-filled entry gets out.
        auto& [name, value] = params.emplace_back();
        if (!node->GetAttributeValue("Name", name))
            NM_THROW(CmError, "Unable to retrieve name from " + direction + " parameter!");
        if (!node->GetAttributeValue("Value", value))
            NM_THROW(CmError, "Unable to retrieve value from " + direction + " parameter!");
    }
    return params;
}

// Case does not matter here, but any word other than these two is an error, so a garbled result is
// not taken for success.
SmResult ParseResult(CmXmlDocumentWrapper& document) {
    const auto text =
        ParseField<std::string>(document, "Result", SmPresence::Required, "Unable to retrieve result parameter!");
    if (NmCommon::EqualsNoCase(text, "OK")) return SmResult::Ok;
    if (NmCommon::EqualsNoCase(text, "ERROR")) return SmResult::Error;
    NM_THROW(CmError, "Illegal command response result value!");
}

// The order of the checks decides which error is reported when several things are wrong.
std::unique_ptr<CmCommandResponse> ParseResponse(CmXmlDocumentWrapper& document) {
    SmCommandResponseHeader header;
    // The connection id is optional: if it is missing, the header keeps its default.
    if (const auto id = document.SelectSingleNode("/Communication/ConnectionId")) id->GetValue(header.ConnectionId);
    const auto command = document.SelectSingleNode("/Communication/Command");
    // The null test must come first, because the attribute is read through the same pointer.
    if (!command || !command->GetAttributeValue("SequenceId", header.SequenceId))
        NM_THROW(CmError, "No sequence id attribute on command node!");
    const auto type =
        ParseField<std::string>(document, "Type", SmPresence::Required, "No type value in command response!");
    header.CommandName =
        ParseField<std::string>(document, "Name", SmPresence::Required, "No command name in command response!");
    ParseParams(document, "/Communication/Command/InputParams/Param", "input");  // Checked, but not needed.
    CmParameterList output = ParseParams(document, "/Communication/Command/OutputParams/Param", "output");
    // Returns before the result is read, so an interim answer needs no "Result" element. Its
    // output parameters must be well formed but are dropped, and the result stays Ok.
    if (type == "Processing") return std::make_unique<CmStatusResponse>(std::move(header), CmParameterList());
    header.Result = ParseResult(document);
    // An answer without this element gets the code 0, and without the next one an empty text.
    header.ErrorCode = ParseField<std::uint32_t>(document, "ErrorCode", SmPresence::Optional,
                                                 "Unable to retrieve error code parameter");
    header.ErrorString = ParseField<std::string>(document, "ErrorString", SmPresence::Optional,
                                                 "Unable to retrieve error string parameter");

    // Compared with exact case, unlike the result. Since this comes last, a document of another
    // type that also lacks a result is reported for the missing result.
    if (type == "Response") return CmResponseFactory::BuildCommandResponse(std::move(header), std::move(output));
    NM_THROW(CmError, "Wrong response type!");
}

}  // namespace

// The caller sees one error type for a failed write, with the XML error nested inside.
std::string CmCommandXmlRequestSerializer::SerializeRequest(const CmCommandRequest& request) {
    try {
        return WriteDocument({"Request", "InputParams"}, request.GetConnectionId(), request.GetSequenceId(),
                             request.GetCommandName(), request.GetInputParams());
    } catch (const CmError& cause) {
        NM_THROW(CmMobileServerRequestSerializerError, "Failed to serialize command request!",
                 CmMobileServerRequestSerializerError::WriteCommand, cause);
    }
}

// Requests are only written here, so this throws for any input.
void CmCommandXmlRequestSerializer::DeserializeRequest(const std::string&) { NM_THROW(CmError, "Not implemented!"); }

std::string CmCommandXmlResponseSerializer::SerializeCommandResponse(const CmCommandResponse& response) {
    try {
        // The response holds its connection id as a GUID, while the writer takes text.
        return WriteDocument({"Response", "OutputParams"}, response.GetConnectionId().GetAsString(),
                             response.GetSequenceId(), response.GetCommandName(), response.GetOutputParams());
    } catch (const CmError& cause) {
        NM_THROW(CmMobileServerResponseSerializerError, "Failed to serialize command response!",
                 CmMobileServerResponseSerializerError::WriteCommand, cause);
    }
}

// Loading is inside the try block too, so malformed XML and a missing field both arrive as
// ReadCommand errors. The nested cause tells them apart.
std::unique_ptr<CmCommandResponse> CmCommandXmlResponseSerializer::DeserializeCommandResponse(const std::string& text) {
    try {
        return ParseResponse(*CmXmlWrapper::LoadXml(text));
    } catch (const CmError& cause) {
        NM_THROW(CmMobileServerResponseSerializerError, "Failed to deserialize response!",
                 CmMobileServerResponseSerializerError::ReadCommand, cause);
    }
}

}  // namespace NmMobileServerCommunication
