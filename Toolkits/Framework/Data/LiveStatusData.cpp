/*
 * Parses a status document once, during construction, into the text, a time and eight item slots,
 * which the getters then read without further parsing.
 */
#include "Toolkits/Framework/Data/LiveStatusData.h"

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {

CmLiveStatusData::CmLiveStatusData(const std::string& text) : mText(text) {
    const auto document = NmXerces::CmXmlWrapper::LoadXml(text);
    const auto status = document->SelectSingleNode("/livepackage/status");
    if (!status) throw CmConfigurationError<ImConfigurationError::Invalid>("Could not find node /livepackage/status");
    if (const auto time = document->SelectSingleNode("/livepackage/status/statustime")) time->GetValue(mStatusTime);
    for (const auto& node : document->SelectNodes("/livepackage/status/statusitem")) {
        std::int32_t id = 0, value = 0;
        if (!node->GetAttributeValue("id", id) || !node->GetAttributeValue("value", value)) continue;
        // Ids 1 to 7 use slots 0 to 6 and id 100 uses slot 7, so id 3 lands in slot 2. Other ids
        // are skipped, which keeps the index inside the array.
        if ((id < 1 || id > 7) && id != 100) continue;
        mItems[id == 100 ? 7 : static_cast<std::size_t>(id) - 1] = value == 1 ? SmItem::On : SmItem::Off;
    }
}

}  // namespace NmToolkit
