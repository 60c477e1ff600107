/*
 * Picks the erase command out of the XML sent to an assistant, by the root element's name alone,
 * and hands any other document on verbatim. Both times are parsed before Erase runs, so a faulty
 * "to" erases nothing.
 */
#include "Toolkits/MetadataSearch/Collection/AssistantRequest.h"

#include "Primitives/TimeStamp/TimeStamp.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

std::int64_t ReadTime(const NmXerces::CmXmlNodeWrapper& erase, const std::string& attribute) {
    std::string text;
    if (!erase.GetAttributeValue(attribute, text))
        throw CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>(
            attribute, "The 'erase' node of the request does not have a '" + attribute + "' attribute!");
    NmTimeStamp::CmTimeStamp time;
    if (!NmTimeStamp::FromString(time, text))
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>(
            attribute, text, "The time stamp is not a valid RFC3339 time stamp or the time zone is missing!");
    return time.GetAsMilliseconds();
}

}  // namespace

void ProcessAssistantRequest(CmSearchEngineAssistant& assistant, const std::string& request, std::string& response) {
    const auto root = NmXerces::CmXmlWrapper::LoadXml(request)->GetDocumentElement();
    if (!root || root->GetName() != "erase") return assistant.ProcessRequest(request, response);
    // A separate statement fixes the order: as two arguments of one call, either could be read
    // first, and the error for a request that lacks both would vary.
    const std::int64_t from = ReadTime(*root, "from");
    assistant.Erase(from, ReadTime(*root, "to"));
    response.clear();
}

}  // namespace NmToolkit
