#include "Primitives/Log/Log.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <list>
#include <memory>
#include <optional>

#include "Primitives/Error/Attempt.h"
#include "Primitives/File/FileHelpers.h"
#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/Log/LogFormat.h"
#include "Primitives/Thread/Thread.h"

using NmError::CmError;
using NmFile::CmFile;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeStamp;

namespace NmLog {
namespace {

SmLogFileName NameOfDay(CmTimeStamp time) {
    return {static_cast<std::uint16_t>(time.GetYear(false)), static_cast<std::uint16_t>(time.GetMonth(false)),
            static_cast<std::uint16_t>(time.GetDay(false)), 0};
}

CmTimeStamp MidnightOf(const SmLogFileName& name) {
    return CmTimeStamp(name.year, name.month, name.day, 0, 0, 0, 0, false);
}

}  // namespace

CmLog::CmLog() : CmLog([] { return CmTimeStamp(NmTimeStamp::SmStampKind::Now); }) {}

void CmLog::Open(const NmFile::CmDirectory& directory, const std::string& prefix, std::uint32_t maxAgeInDays,
                 std::uint64_t maxBytesPerFile, std::uint64_t maxBytesPerDay) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mIsOpen) NM_THROW(CmLogError, "Opening log failed because it is already open!", CmLogError::Open);
    mDirectory = directory;
    mPrefix = prefix;
    mMaxAge = maxAgeInDays;
    mMaxSize = maxBytesPerFile;
    mMaxSizeOfDay = maxBytesPerDay;
    mDays.clear();
    mCheckedSecond = NotChecked;
    try {
        EnsureLogFolder(directory.GetPath());
        FindFiles();
    } catch (const CmError& cause) {
        NM_THROW(CmLogError, "Error creating log file directory!", CmLogError::Open, cause);
    }
    mIsOpen = true;
}

void CmLog::FindFiles() {
    std::list<CmFile> files;
    std::list<NmFile::CmDirectory> ignored;
    mDirectory.ListFilter(files, ignored, [](const std::string&, bool isDirectory) { return !isDirectory; });
    for (const CmFile& file : files) {
        const std::optional<SmLogFileName> name = ParseLogFileName(mPrefix, file.GetName());
        std::optional<CmTimeStamp> midnight;
        // Somebody may have named a file with a date that does not exist. It is not part of the log.
        if (name) NmError::Attempt([&] { midnight = MidnightOf(*name); });
        if (midnight) mDays[*midnight][name->number] = file;
    }
}

void CmLog::Close() {
    const CmScopedCriticalSectionLock lock(mLock);
    mFile.Close();
    mDays.clear();
    mIsOpen = false;
}

void CmLog::AddLogEntry(const std::string& level, const std::string& message) {
    AddLogEntryNoFormatting(FormatLogEntry(mClock(), NmThread::CmThread::GetCurrentThreadId(), level, message), true,
                            true);
}

void CmLog::AddLogEntryNoFormatting(const std::string& entry, bool newLineFirst, bool /*flush*/) {
    const CmScopedCriticalSectionLock lock(mLock);
    std::unique_ptr<CmError> failure;
    try {
        if (!mIsOpen) NM_THROW(CmError, "The log must be opened before an entry can be added");
        const CmTimeStamp now = mClock();
        const std::int64_t second = now.GetAsMilliseconds() / 1000;
        if (second != mCheckedSecond) {
            failure = CheckFiles(now);
            mCheckedSecond = failure ? NotChecked : second;
        }
        const auto lineEnds = static_cast<std::uint64_t>(std::count(entry.begin(), entry.end(), '\n'));
        if (mToday->empty() || GetSize(mToday->rbegin()->second) + entry.size() + lineEnds > mMaxSize) StartFile();
        if (!mFile.IsOpenOn(mToday->rbegin()->second)) OpenFile(mToday->rbegin()->second);
        // The file may belong to another user, for whom the host has run before.
        if (!mFile.IsOpen() && mToday->rbegin()->second.GetState() != NmFile::SmFileState::Missing) {
            StartFile();
            OpenFile(mToday->rbegin()->second);
        }
        if (mFile.IsOpen()) mFile.Write(EncodeLogEntry(entry, newLineFirst));
    } catch (const CmError& cause) {
        NM_THROW(CmLogError, "Error adding log entry!", CmLogError::AddEntry, cause);
    }
    // Report a problem with old files only now, so that the new entry is written in any case.
    if (failure) NM_THROW(CmLogError, "Error adding log entry!", CmLogError::AddEntry, *failure);
}

// Runs once a second. Deletes old files, and notices a new day and files that others have removed.
std::unique_ptr<CmError> CmLog::CheckFiles(CmTimeStamp now) {
    mDay = NameOfDay(now);
    const CmTimeStamp midnight = MidnightOf(mDay);
    mToday = &mDays[midnight];
    mFile.Check();
    return DeleteOldFiles(now, midnight);
}

// Returns the last error, if any. Files that could not be deleted are tried again later.
std::unique_ptr<CmError> CmLog::DeleteOldFiles(CmTimeStamp now, CmTimeStamp today) {
    std::unique_ptr<CmError> failure;
    const auto isGone = [&](const CmFilesOfDay::value_type& entry) {
        try {
            entry.second.Delete();
        } catch (const CmError& error) {
            if (entry.second.GetState() == NmFile::SmFileState::Missing)
                return true;  // Another process has deleted it.
            failure.reset(error.Clone());
            return false;
        }
        return true;
    };
    // A clock that is months ahead is often corrected soon. So after days without entries, the files of the days before
    // stay until tomorrow.
    const auto previous = std::find_if(std::make_reverse_iterator(mDays.lower_bound(today)), mDays.rend(),
                                       [](const auto& day) { return !day.second.empty(); });
    if (previous == mDays.rend()) return failure;
    const CmTimeStamp latest = previous->first + NmTimeStamp::CmTimeSpan::FromDays(2);
    // Today's files are in use, so they stay even if the maximum age is 0.
    for (auto day = mDays.begin(); day != mDays.end() && day->first < today;) {
        if ((std::min(now, latest) - day->first).GetDays() < std::int64_t{mMaxAge}) break;
        std::erase_if(day->second, isGone);
        day = day->second.empty() ? mDays.erase(day) : std::next(day);
    }
    return failure;
}

// Returns 0 if the file no longer exists.
std::uint64_t CmLog::GetSize(const CmFile& file) const {
    if (mFile.IsOpenOn(file)) return mFile.GetSize();
    return file.GetState() == NmFile::SmFileState::File ? file.GetSize() : 0;
}

void CmLog::StartFile() {
    LimitDay();
    SmLogFileName name = mDay;
    name.number = mToday->empty() ? 1 : mToday->rbegin()->first + 1;
    mToday->emplace(name.number, CmFile(mDirectory.GetPath(), FormatLogFileName(mPrefix, name)));
}

// Called before a new file is started, so none of the day's files is still in use.
void CmLog::LimitDay() {
    const CmTimeStamp day = MidnightOf(mDay);
    if (mWithoutDetail.first != day) mWithoutDetail = {day, 0};
    std::uint64_t total = 0;
    for (const auto& [number, file] : *mToday) total += GetSize(file);
    auto next = mToday->upper_bound(mWithoutDetail.second);
    while (next != mToday->end() && total > mMaxSizeOfDay) {
        const auto each = next++;
        total -= GetSize(each->second);
        mWithoutDetail.second = each->first;
        try {
            RemoveDetail(each->second);
        } catch (const CmError&) {
            // The file stays as it is, because the new entry must be written.
        }
        const bool isGone = each->second.GetState() == NmFile::SmFileState::Missing;
        if (!isGone) total += GetSize(each->second);
        if (isGone && next != mToday->end()) mToday->erase(each);  // The last one tells the next number.
    }
}

// Keeps the entries of all levels but INFO, and deletes the file if there are none.
void CmLog::RemoveDetail(const CmFile& file) {
    std::string kept;
    bool isDetail = false;
    if (!file.IsRegular()) return;
    std::ifstream lines(NmFile::SystemPath(file.GetPath()));
    for (std::string line; std::getline(lines, line);) {
        if (line.ends_with('\r')) line.pop_back();
        if (const auto level = ReadLogLevel(line)) isDetail = *level == "INFO";
        const bool isStartOfFile = kept.empty() && line.empty();
        if (!isDetail && !isStartOfFile) kept += "\r\n" + line;
    }
    if (!lines.eof()) return;  // Not all of it could be read.
    if (kept.empty())
        file.Delete();
    else
        NmFile::CmFileHelpers::SaveFile(file, kept);
}

void CmLog::OpenFile(const CmFile& file) {
    try {
        // The folder may have been deleted together with its files.
        EnsureLogFolder(mDirectory.GetPath());
        mFile.Open(file);
    } catch (const CmError&) {
        // The next entry tries again.
    }
}

}  // namespace NmLog
