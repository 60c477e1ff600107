// Interprets a client's request to an assistant.
#pragma once

#include <string>

#include "Toolkits/MetadataSearch/Engine/SearchEngineObjects.h"

namespace NmToolkit {

// <erase from="..." to="..."/> calls Erase and leaves the response unchanged. Any other XML document goes to the
// plug-in. Throws CmXmlError, ImInvalidArgumentError for a missing or invalid time, and the assistant's errors.
void ProcessAssistantRequest(CmSearchEngineAssistant& assistant, const std::string& request, std::string& response);

}  // namespace NmToolkit
