#include "Database/Server/EventLogger.h"

#include <algorithm>
#include <cstdint>

namespace NmDatabase {

void CmEventLogger::Open(const SmLoggingSettings& settings) {
    // Cutting a larger number to 32 bits could make it small, and the log would then delete files too early.
    const auto days = static_cast<std::uint32_t>(std::min<std::int64_t>(settings.daysToKeep, UINT32_MAX));
    mLog.Open(settings.path, settings.prefix, days, static_cast<std::uint64_t>(settings.maxSize));
    mOpen = true;
}

void CmEventLogger::Close() {
    try {
        if (mOpen.exchange(false)) mLog.Close();
    } catch (const NmError::CmError&) {
        // There is nowhere left to report it.
    }
}

void CmEventLogger::OnEvent(const CmDatabaseEvent& event) {
    if (event.GetSeverity() != SmSeverity::Internal) Write(event.GetSeverityName(), event.GetMessage());
}

void CmEventLogger::Write(const char* level, const std::string& text) {
    try {
        if (mOpen) mLog.AddLogEntry(level, text);
    } catch (const NmError::CmError&) {
        // A log that cannot be written must not stop the recording.
    }
}

}  // namespace NmDatabase
