// Writes the server's events and log lines to its log files. Internal events are left out. Errors, warnings of settings
// without effect, and the first record of each table that is ignored also go to the file that OSTRAKIT_DEBUG names,
// because a server may have no log.
//
// Thread-safe. Only Open throws (NmLog::CmLogError). Whatever arrives while the log is closed is dropped.
#pragma once

#include <atomic>
#include <set>
#include <string>

#include "Database/Documents/ServerSections.h"
#include "Database/Events/EventSink.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Log/Log.h"

namespace NmDatabase {

class CmEventLogger final : public ImEventListener, public ILogger {
public:
    void Open(const SmLoggingSettings& settings);
    void Close();

    void OnEvent(const CmDatabaseEvent& event) override;
    void OnRemoved() override {}
    void LogInfo(const std::string& text) override { Write("INFO", text); }
    void LogError(const std::string& text) override { Write("ERROR", text); }
    void LogFatal(const std::string& text) override { Write("FATAL", text); }

private:
    bool IsProblem(const CmDatabaseEvent& event);
    void Write(const char* level, const std::string& text);

    NmThread::CmCriticalSection mSection{"EventLogger"};
    std::set<std::string> mTablesWithIgnoredRecords NM_GUARDED_BY(mSection);
    std::atomic<bool> mOpen{false};
    NmLog::CmLog mLog;
};

}  // namespace NmDatabase
