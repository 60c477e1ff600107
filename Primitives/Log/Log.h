// A rolling text log in one directory. It starts a new file on each local day and when the size limit is reached, and
// deletes files beyond the maximum age as new entries arrive. If a day's files exceed a limit together, the oldest
// entries of the level INFO are removed, so that nobody can fill the disk by causing entries. doc/log-files.md
// describes the names and lines.
//
// An entry that cannot be written is dropped silently, so a full disk does not stop code that only logs. The next entry
// tries again.
//
// Thread-safe; entries are never interleaved. Failures: CmLogError.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "Primitives/Error/Error.h"
#include "Primitives/File/Directory.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Log/LogFile.h"
#include "Primitives/Log/LogFormat.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmLog {

class CmLogError : public NmError::CmCodedError<CmLogError> {
public:
    enum SmCode : std::uint32_t { Open = 0, AddEntry = 1 };
    using CmCodedError::CmCodedError;
};

class CmLog {
public:
    using CmClock = std::function<NmTimeStamp::CmTimeStamp()>;

    CmLog();
    // Uses the given clock instead of the current time.
    explicit CmLog(const CmClock& clock) : mClock(clock) {}
    CmLog(const CmLog&) = delete;
    CmLog& operator=(const CmLog&) = delete;
    virtual ~CmLog() = default;

    // Creates the directory if it is missing, and continues any log files that it contains.
    void Open(const NmFile::CmDirectory& directory, const std::string& prefix, std::uint32_t maxAgeInDays,
              std::uint64_t maxBytesPerFile, std::uint64_t maxBytesPerDay = 256 << 20);
    void Close();
    // Adds a line with the time, the thread and the level.
    void AddLogEntry(const std::string& level, const std::string& message);
    // Writes the string unformatted. Entries are always passed to the system immediately, even without a flush request.
    virtual void AddLogEntryNoFormatting(const std::string& entry, bool newLineFirst, bool flush);

private:
    using CmFilesOfDay = std::map<std::uint32_t, NmFile::CmFile>;  // Keyed by file number.
    static constexpr std::int64_t NotChecked = INT64_MIN;

    void FindFiles() NM_REQUIRES(mLock);
    std::unique_ptr<NmError::CmError> CheckFiles(NmTimeStamp::CmTimeStamp now) NM_REQUIRES(mLock);
    std::unique_ptr<NmError::CmError> DeleteOldFiles(NmTimeStamp::CmTimeStamp now, NmTimeStamp::CmTimeStamp today)
        NM_REQUIRES(mLock);
    std::uint64_t GetSize(const NmFile::CmFile& file) const NM_REQUIRES(mLock);
    void StartFile() NM_REQUIRES(mLock);
    void LimitDay() NM_REQUIRES(mLock);
    static void RemoveDetail(const NmFile::CmFile& file);
    void OpenFile(const NmFile::CmFile& file) NM_REQUIRES(mLock);

    const CmClock mClock;
    NmThread::CmCriticalSection mLock{"Log"};
    bool mIsOpen NM_GUARDED_BY(mLock) = false;
    std::uint32_t mMaxAge NM_GUARDED_BY(mLock) = 0;
    std::uint64_t mMaxSize NM_GUARDED_BY(mLock) = 0;
    std::uint64_t mMaxSizeOfDay NM_GUARDED_BY(mLock) = 0;
    std::string mPrefix NM_GUARDED_BY(mLock);
    NmFile::CmDirectory mDirectory NM_GUARDED_BY(mLock);
    std::map<NmTimeStamp::CmTimeStamp, CmFilesOfDay> mDays NM_GUARDED_BY(mLock);  // Keyed by local midnight.
    std::int64_t mCheckedSecond NM_GUARDED_BY(mLock) = NotChecked;
    SmLogFileName mDay NM_GUARDED_BY(mLock);              // The day of the second that was checked last.
    CmFilesOfDay* mToday NM_GUARDED_BY(mLock) = nullptr;  // Points into mDays.
    // The last file without detail, on the day whose files were limited last.
    std::pair<NmTimeStamp::CmTimeStamp, std::uint32_t> mWithoutDetail NM_GUARDED_BY(mLock);
    CmLogFile mFile NM_GUARDED_BY(mLock);
};

}  // namespace NmLog
