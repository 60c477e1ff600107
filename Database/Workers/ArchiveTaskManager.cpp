#include "Database/Workers/ArchiveTaskManager.h"

#include <memory>
#include <xercesc/dom/DOM.hpp>

#include "Database/Errors/DatabaseError.h"
#include "Primitives/Xerces/Xerces.h"

namespace NmDatabase {
namespace {

using NmError::CmError;
using NmXerces::CmXmlNodeWrapper;

void AddBank(CmXmlNodeWrapper& parent, const char* role, const NmFile::CmDirectory& bank,
             const std::string& alternateId) {
    const auto element = parent.AddChild(role);
    element->AddChild("path")->SetValue(bank.GetPath());
    if (!alternateId.empty()) element->AddChild("alternate_id")->SetValue(alternateId);
}

// Serializes the document with indentation, which CmXmlDocumentWrapper::ToString does not offer.
std::string ToIndentedUtf16(const NmXerces::CmXmlDocumentWrapper& wrapper) {
    const xercesc::DOMDocument* const document = wrapper.GetDomDocument();
    const auto releaseSerializer = [](xercesc::DOMLSSerializer* serializer) { serializer->release(); };
    const std::unique_ptr<xercesc::DOMLSSerializer, decltype(releaseSerializer)> serializer(
        document->getImplementation()->createLSSerializer());
    serializer->setNewLine(u"\n");
    serializer->getDomConfig()->setParameter(xercesc::XMLUni::fgDOMWRTFormatPrettyPrint, true);
    const auto releaseString = [](XMLCh* string) { xercesc::XMLString::release(&string); };
    const std::unique_ptr<XMLCh, decltype(releaseString)> units(serializer->writeToString(document));
    if (!units) NM_THROW(CmError, "Error writting XML document to string!");
    return {reinterpret_cast<const char*>(units.get()), xercesc::XMLString::stringLen(units.get()) * sizeof(XMLCh)};
}

std::string Describe(const CmArchiveProgressMap& progress,
                     const ImArchiveTaskManager::CmAlternateIdOfBank& alternateIdOf) {
    try {
        const auto document = NmXerces::CmXmlWrapper::CreateDocument("archive_info");
        for (const auto& [banks, pools] : progress) {
            const auto pair = document->GetDocumentElement()->AddChild("bank_pair_progress");
            AddBank(*pair, "source_bank", banks.first, alternateIdOf(banks.first));
            AddBank(*pair, "destination_bank", banks.second, alternateIdOf(banks.second));
            for (const auto& [poolName, state] : pools) {
                const auto pool = pair->AddChild(poolName);
                pool->AddChild("progress")->SetValue(std::to_string(static_cast<int>(state.percent)));
                pool->AddChild("begin_time")->SetValue(state.beginTime.GetAsRFC3339String(/*withFraction=*/false));
            }
        }
        return ToIndentedUtf16(*document);
    } catch (const CmError& error) {
        NM_THROW(CmError, "Error getting archive info!", error);
    } catch (const xercesc::DOMException&) {
        NM_THROW(CmError, "Error getting archive info!");
    }
}

}  // namespace

std::string CmArchiveTaskManager::GetArchiveInfo(const CmAlternateIdOfBank& alternateIdOf) const {
    try {
        CmArchiveProgressMap progress;
        mLowPriority.GetArchiveProgress("low_priority", progress);
        mHighPriority.GetArchiveProgress("high_priority", progress);
        return Describe(progress, alternateIdOf);
    } catch (const CmError& error) {
        NM_THROW(CmDatabaseError, "Error getting archive info of database!", SmErrorKind::GetArchiveInformation, error);
    }
}

}  // namespace NmDatabase
