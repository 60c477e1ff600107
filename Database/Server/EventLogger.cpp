#include "Database/Server/EventLogger.h"

#include <algorithm>
#include <cstdint>

#include "Primitives/Error/Attempt.h"
#include "Primitives/Thread/DebugLine.h"

using NmError::Attempt;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSpan;

namespace NmDatabase {
namespace {

// The log deletes old files, so whatever lasts has to be written again.
const CmTimeSpan TimeToRepetition = CmTimeSpan::FromDays(1);

// Warnings that a sound server causes too, for example when it creates a bank, are only for the log.
bool IsProblem(const CmDatabaseEvent& event) {
    switch (event.GetId()) {
        case SmEventId::AuthenticationFailed:
        case SmEventId::RecordIgnored:
        case SmEventId::SettingIgnored:
        case SmEventId::UnknownName:
        case SmEventId::LimitsWithoutSplit:
        case SmEventId::MediaWithoutPackets:
        case SmEventId::WaitingForStickers:
            return true;
        default:
            return event.GetSeverity() == SmSeverity::Error || event.GetSeverity() == SmSeverity::FatalError;
    }
}

// If an archive disk fails, thousands of archives stay where they are, and are tried again each hour. One entry for
// each camera says so. Whatever else happens to an archive, such as a loss of records, is said of each.
bool IsTriedAgain(SmEventId id) {
    return id == SmEventId::ArchivingForDiskSpace || id == SmEventId::ArchivingTableFailed ||
           id == SmEventId::MovingTableFailed || id == SmEventId::DeletingTableFailed;
}

// Cursors and times differ at each repetition, but the number in a quoted name tells one camera from another. The names
// of a camera's archives end with a time.
std::string WithoutNumbers(const std::string& message) {
    std::string text;
    bool isQuoted = false, isCamera = false;
    for (const char each : message) {
        if (each == '\'') isCamera = isQuoted = !isQuoted;
        if (text.ends_with("_LOCAL_") || text.ends_with("_ARCHIVE_")) isCamera = false;
        if (isCamera || each < '0' || each > '9')
            text += each;
        else if (!text.ends_with('#'))
            text += '#';
    }
    return text;
}

}  // namespace

// The period is longer than any between two attempts to open a bank.
CmEventLogger::CmEventLogger()
    : mErrors({.quiet = CmTimeSpan::FromMinutes(2),
               .longest = TimeToRepetition,
               .most = 10'000,
               .otherReason = "Other errors",
               .otherSource = ""}),
      mNextRepetition(NmThread::CmDeadline::After(TimeToRepetition)) {}

void CmEventLogger::Open(const SmLoggingSettings& settings) {
    // Cutting a larger number to 32 bits could make it small, and the log would then delete files too early.
    const auto days = static_cast<std::uint32_t>(std::min<std::int64_t>(settings.daysToKeep, UINT32_MAX));
    mLog.Open(settings.path, settings.prefix, days, static_cast<std::uint64_t>(settings.maxSize));
    mOpen = true;
}

void CmEventLogger::Close() {
    {
        const CmScopedCriticalSectionLock lock(mTimerLock);
        Attempt([this] { Cancel(); });
        mHasTimer = false;
    }
    WriteEnds(mErrors.TakeAll());
    // If that fails, there is nowhere left to report it.
    if (mOpen.exchange(false)) Attempt([this] { mLog.Close(); });
}

void CmEventLogger::OnEvent(const CmDatabaseEvent& event) {
    RepeatProblems();
    if (event.GetSeverity() == SmSeverity::Internal) return;
    // The event that ends a lasting problem would otherwise be the last word if the problem begins again.
    const bool isRepeatable = event.GetSeverity() != SmSeverity::Info && !CmLastingProblems::IsAbout(event.GetId());
    // An archive's second name is its camera.
    const bool isOfCamera = IsTriedAgain(event.GetId()) && !event.GetTableText().empty();
    const std::string& table = isOfCamera ? event.GetTableText() : event.GetTableName();
    if (isRepeatable &&
        !BeginsSeries(event.GetId(), event.GetMessage(), event.GetBankDirectory().GetPath() + '\n' + table))
        return;
    Write(event.GetSeverityName(), event.GetMessage());
    if (IsProblem(event))
        NmThread::WriteDebugLine(std::string("Database ") + event.GetSeverityName() + ": " + event.GetMessage());
}

void CmEventLogger::LogError(const std::string& text) {
    if (BeginsSeries({}, text, {})) Write("ERROR", text);
}

bool CmEventLogger::BeginsSeries(SmEventId id, const std::string& message, const std::string& source) {
    if (mErrors.Add(id, WithoutNumbers(message), source)) return true;
    if (mHasTimer.exchange(true)) return false;
    const CmScopedCriticalSectionLock lock(mTimerLock);
    if (!Attempt([this] { Start(CmTimeSpan::FromSeconds(30), nullptr); })) mHasTimer = false;
    return false;
}

bool CmEventLogger::OnTimer(void*) {
    WriteEnds(mErrors.TakeEnded());
    mHasTimer = false;  // First, so that a repetition that comes now starts the timer again.
    if (mErrors.IsEmpty()) return false;
    mHasTimer = true;
    return true;
}

void CmEventLogger::WriteEnds(const std::list<CmEventSeries::SmSeries>& ended) {
    for (const CmEventSeries::SmSeries& each : ended)
        Write("INFO", "It happened " + std::to_string(each.count) + " more times until " +
                          each.latest.GetAsRFC3339String(false) + ": " + each.reason.substr(0, each.reason.find('\n')));
}

void CmEventLogger::RepeatProblems() {
    const CmLastingProblems* problems = nullptr;
    {
        const NmThread::CmScopedPlainLock lock(mRepetitionLock);
        if (!mNextRepetition.IsOver()) return;
        mNextRepetition = NmThread::CmDeadline::After(TimeToRepetition);
        problems = mProblems;
    }
    if (problems == nullptr) return;
    for (const CmDatabaseEvent& each : problems->GetAll())
        Write(each.GetSeverityName(), "Since " + each.GetTime().GetAsRFC3339String(false) + ": " + each.GetMessage());
}

void CmEventLogger::Write(const char* level, const std::string& text) {
    // A log that cannot be written must not stop the recording.
    Attempt([&] {
        if (mOpen) mLog.AddLogEntry(level, text);
    });
}

}  // namespace NmDatabase
