#include "Database/Server/EventLogger.h"

#include <algorithm>
#include <cstdint>
#include <exception>

#include "Primitives/Thread/DebugLine.h"

namespace NmDatabase {

// Warnings that a sound server causes too, for example when it creates a bank, are only for the log.
bool CmEventLogger::IsProblem(const CmDatabaseEvent& event) {
    switch (event.GetId()) {
        case SmEventId::RecordIgnored: {
            // Two recorders that write to one table by mistake lose a record each time they overtake each other.
            const NmThread::CmScopedCriticalSectionLock lock(mSection);
            return mTablesWithIgnoredRecords.insert(event.GetTableName()).second;
        }
        case SmEventId::SettingIgnored:
        case SmEventId::SettingsWaitForBank:
        case SmEventId::LimitsWithoutSplit:
        case SmEventId::MediaWithoutPackets:
        case SmEventId::WaitingForStickers:
            return true;
        default:
            return event.GetSeverity() == SmSeverity::Error || event.GetSeverity() == SmSeverity::FatalError;
    }
}

void CmEventLogger::Open(const SmLoggingSettings& settings) {
    // Cutting a larger number to 32 bits could make it small, and the log would then delete files too early.
    const auto days = static_cast<std::uint32_t>(std::min<std::int64_t>(settings.daysToKeep, UINT32_MAX));
    mLog.Open(settings.path, settings.prefix, days, static_cast<std::uint64_t>(settings.maxSize));
    mOpen = true;
}

void CmEventLogger::Close() {
    try {
        if (mOpen.exchange(false)) mLog.Close();
    } catch (const std::exception&) {
        // There is nowhere left to report it.
    }
}

void CmEventLogger::OnEvent(const CmDatabaseEvent& event) {
    if (event.GetSeverity() == SmSeverity::Internal) return;
    Write(event.GetSeverityName(), event.GetMessage());
    if (IsProblem(event))
        NmThread::WriteDebugLine(std::string("Database ") + event.GetSeverityName() + ": " + event.GetMessage());
}

void CmEventLogger::Write(const char* level, const std::string& text) {
    try {
        if (mOpen) mLog.AddLogEntry(level, text);
    } catch (const std::exception&) {
        // A log that cannot be written must not stop the recording.
    }
}

}  // namespace NmDatabase
