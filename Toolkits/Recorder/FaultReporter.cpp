#include "Toolkits/Recorder/FaultReporter.h"

#include <Ostrakit/ToolkitError.h>

#include <exception>

#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"
#include "Toolkits/Recorder/RecorderStatistics.h"

namespace NmToolkit {
namespace {

std::string DescribeException() {
    try {
        throw;
    } catch (const ImToolkitError& error) {
        return error.GetDescription();
    } catch (const NmError::CmError& error) {
        return error.GetDescription();
    } catch (const std::exception& error) {
        return error.what();
    } catch (...) {
        return "An exception of an unknown type";
    }
}

}  // namespace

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
    Report(id, text, DescribeException());
} catch (...) {
}

void CmFaultReporter::Clear(const char* id) noexcept { mCauses.erase(id); }

}  // namespace NmToolkit
