// A rolling text log: one file for each local day and each step of size, all in one directory; files older than the
// greatest age are deleted as new entries come. doc/log-files.md shows their names and lines.
//
// An entry that the disk does not take is lost without an error, so that a full disk stops nobody who only reports;
// the next entry tries again.
//
// Threads: any; entries are written whole, one after the other. Failures: CmLogError.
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
    // With a clock of the caller's own.
    explicit CmLog(const CmClock& clock) : mClock(clock) {}
    CmLog(const CmLog&) = delete;
    CmLog& operator=(const CmLog&) = delete;
    virtual ~CmLog() = default;

    // Makes the directory when it is missing, and goes on in the files that it finds there.
    void Open(const NmFile::CmDirectory& directory, const std::string& prefix, std::uint32_t maxAgeInDays,
              std::uint64_t maxBytesPerFile);
    void Close();
    // Adds a line with the time, the thread and the level.
    void AddLogEntry(const std::string& level, const std::string& message);
    // The text as it is. Entries reach the system at once, whether the caller asks to flush or not.
    virtual void AddLogEntryNoFormatting(const std::string& entry, bool newLineFirst, bool flush);

private:
    using CmFilesOfDay = std::map<std::uint32_t, NmFile::CmFile>;  // by number
    static constexpr std::int64_t NotChecked = INT64_MIN;

    void FindFiles() NM_REQUIRES(mLock);
    std::unique_ptr<NmError::CmError> CheckFiles(NmTimeStamp::CmTimeStamp now) NM_REQUIRES(mLock);
    std::unique_ptr<NmError::CmError> DeleteOldFiles(NmTimeStamp::CmTimeStamp now, NmTimeStamp::CmTimeStamp today)
        NM_REQUIRES(mLock);
    std::uint64_t GetSize(const NmFile::CmFile& file) const NM_REQUIRES(mLock);
    void StartFile() NM_REQUIRES(mLock);
    void OpenFile(const NmFile::CmFile& file) NM_REQUIRES(mLock);

    const CmClock mClock;
    NmThread::CmCriticalSection mLock{"Log"};
    bool mIsOpen NM_GUARDED_BY(mLock) = false;
    std::uint32_t mMaxAge NM_GUARDED_BY(mLock) = 0;
    std::uint64_t mMaxSize NM_GUARDED_BY(mLock) = 0;
    std::string mPrefix NM_GUARDED_BY(mLock);
    NmFile::CmDirectory mDirectory NM_GUARDED_BY(mLock);
    std::map<NmTimeStamp::CmTimeStamp, CmFilesOfDay> mDays NM_GUARDED_BY(mLock);  // by local midnight
    std::int64_t mCheckedSecond NM_GUARDED_BY(mLock) = NotChecked;
    SmLogFileName mDay NM_GUARDED_BY(mLock);              // of the second checked
    CmFilesOfDay* mToday NM_GUARDED_BY(mLock) = nullptr;  // in mDays
    CmLogFile mFile NM_GUARDED_BY(mLock);
};

}  // namespace NmLog
