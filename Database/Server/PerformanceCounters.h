// Counts the calls of one server's sessions, and keeps the numbers in a file in Prometheus's text format. See
// doc/database-server.md.
//
// A timer replaces the file once a second if a number has changed, and the destructor does so a last time. A failure to
// write is ignored. Counting is thread-safe and takes no lock. Only the constructor throws (CmThreadTimerError).
#pragma once

#include <array>
#include <atomic>
#include <iterator>
#include <string>

#include "Database/Session/OperationTable.h"
#include "Database/Session/SessionServices.h"
#include "Primitives/File/File.h"
#include "Primitives/Thread/ThreadTimer.h"

namespace NmDatabase {

// The value of "performance_counter_method" that switches the counters on.
inline constexpr char FilePerformanceCounterMethod[] = "windows";

class CmFilePerformanceCounterManager final : public ImPerformanceCounterManager, private NmThread::CmThreadTimer {
public:
    explicit CmFilePerformanceCounterManager(NmFile::CmFile file);
    ~CmFilePerformanceCounterManager() override;

    void UpdateCallCounters(std::size_t operation, std::uint64_t milliseconds) override;

private:
    struct SmCounters {
        std::atomic<std::uint64_t> calls{0};
        std::atomic<std::uint64_t> lastMilliseconds{0};
    };

    bool OnTimer(void*) override;
    std::string Format() const;
    void SaveIfChanged();

    const NmFile::CmFile mFile;
    std::array<SmCounters, std::size(SessionOperations)> mCounters;
    std::string mSaved;  // Belongs to the timer's thread while that runs.
};

}  // namespace NmDatabase
