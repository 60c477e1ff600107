#include "Toolkits/Framework/Configuration/Description.h"

#include <set>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/DebugLine.h"
#include "Primitives/Xerces/Xerces.h"

namespace NmToolkit {
namespace {

constexpr char ProviderPath[] = "/toolkit/provider";

// A source that connects again and again reads its description each time.
void ReportOnce(const std::string& line) {
    // Never destroyed, because hosts may delete toolkits while the process exits.
    static auto& section = *new NmThread::CmCriticalSection("ReportedSettings");
    static auto& reported = *new std::set<std::string>;
    const NmThread::CmScopedCriticalSectionLock lock(section);
    if (reported.insert(line).second) NmThread::WriteDebugLine(line);
}

}  // namespace

boost::shared_ptr<NmXerces::CmXmlDocumentWrapper> LoadDescription(const std::string& text) {
    auto document = NmXerces::CmXmlWrapper::LoadXml(text);
    if (!NmThread::AreDebugLinesWritten()) return document;
    document->TrackReading();
    // CreateInstance has used the first two to choose the toolkit, and an empty <config> sets nothing.
    for (const char* path : {"/toolkit/@type", ProviderPath, "/toolkit/config"}) document->SelectSingleNode(path);
    return document;
}

void ReportUnreadSettings(NmXerces::CmXmlDocumentWrapper& description) {
    for (const std::string& path : description.GetUnreadPaths()) {
        std::string provider;
        if (const auto node = description.SelectSingleNode(ProviderPath)) node->GetValue(provider);
        ReportOnce("Setting without effect: " + path + (provider.empty() ? "" : " of the toolkit '" + provider + "'"));
    }
}

void ReportUnknownValue(const std::string& path, const std::string& value) {
    if (NmThread::AreDebugLinesWritten()) ReportOnce("Unknown value '" + value + "' of the setting " + path);
}

void ReportMistake(const std::string& sentence) {
    if (NmThread::AreDebugLinesWritten()) ReportOnce(sentence);
}

}  // namespace NmToolkit
