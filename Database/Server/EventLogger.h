// Writes the server's events and log lines to its log files. Internal events are left out. Errors, and warnings of
// settings without effect, also go to the file that OSTRAKIT_DEBUG names, because a server may have no log.
//
// An error that repeats itself is written once a day, and its end with the number of repetitions. Two errors are the
// same if they differ only in numbers outside quotes. Lasting problems are written again each day, too.
//
// Thread-safe. Only Open throws (NmLog::CmLogError). Whatever arrives while the log is closed is dropped.
#pragma once

#include <atomic>
#include <list>
#include <string>

#include "Database/Documents/ServerSections.h"
#include "Database/Events/EventSeries.h"
#include "Database/Events/EventSink.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Lock/PlainLock.h"
#include "Primitives/Log/Log.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/Thread/ThreadTimer.h"

namespace NmDatabase {

class CmEventLogger final : public ImEventListener, public ILogger, private NmThread::CmThreadTimer {
public:
    CmEventLogger();
    ~CmEventLogger() override { Close(); }

    // No event may arrive after their end.
    void SetProblems(const CmLastingProblems& problems) {
        const NmThread::CmScopedPlainLock lock(mRepetitionLock);
        mProblems = &problems;
    }
    void Open(const SmLoggingSettings& settings);
    void Close();

    void OnEvent(const CmDatabaseEvent& event) override;
    void OnRemoved() override {}
    void LogInfo(const std::string& text) override { Write("INFO", text); }
    void LogError(const std::string& text) override;
    void LogFatal(const std::string& text) override { Write("FATAL", text); }

private:
    // Returns whether the error has to be written.
    bool BeginsSeries(SmEventId id, const std::string& message, const std::string& source);
    // The timer runs only while errors repeat themselves.
    bool OnTimer(void*) override;
    void WriteEnds(const std::list<CmEventSeries::SmSeries>& ended);
    void Write(const char* level, const std::string& text);
    void RepeatProblems();

    CmEventSeries mErrors;
    NmThread::CmCriticalSection mTimerLock{"EventLogger"};  // Held while the timer is started or cancelled.
    std::atomic<bool> mHasTimer{false};
    std::atomic<bool> mOpen{false};
    NmThread::CmPlainLock mRepetitionLock;
    NmThread::CmDeadline mNextRepetition NM_GUARDED_BY(mRepetitionLock);
    const CmLastingProblems* mProblems NM_GUARDED_BY(mRepetitionLock) = nullptr;
    NmLog::CmLog mLog;
};

}  // namespace NmDatabase
