#include "Toolkits/Recorder/FaultReporter.h"

#include "Primitives/Thread/DebugLine.h"
#include "Toolkits/Framework/Errors/FaultLine.h"
#include "Toolkits/Recorder/RecorderStatistics.h"

namespace NmToolkit {

void CmFaultReporter::Report(const char* id, const char* text, const std::string& cause) noexcept try {
    if (const auto [known, isNew] = mCauses.try_emplace(id, cause); !isNew) {
        if (known->second == cause) return;
        known->second = cause;
    }
    NmThread::WriteDebugLine("Channel recorder: " + std::string(text) + ": " + cause);
    WriteRecorderEvent(mLog, id, text, {{"error", cause}});
} catch (...) {
}

void CmFaultReporter::ReportException(const char* id, const char* text) noexcept try {
    Report(id, text, DescribeCurrentException());
} catch (...) {
}

void CmFaultReporter::Clear(const char* id) noexcept { mCauses.erase(id); }

}  // namespace NmToolkit
