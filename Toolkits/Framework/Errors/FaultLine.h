// Reports the errors that a toolkit catches and lives with, in the file that OSTRAKIT_DEBUG names. An error that lasts
// is reported once, and again when it changes or after Clear.
//
// Thread-safe. Nothing throws, so that a report cannot disturb what continues despite the error.
#pragma once

#include <string>
#include <utility>

#include "Primitives/Lock/CriticalSection.h"

namespace NmToolkit {

// Call this in an exception handler. Returns the exception's description, with its inner errors.
std::string DescribeCurrentException();

class CmFaultLine {
public:
    // The subject says whose errors these are, such as "Renderer, source 3".
    explicit CmFaultLine(std::string subject) : mSubject(std::move(subject)) {}

    void Report(const std::string& cause) noexcept;
    // Call this in an exception handler.
    void ReportCurrentException() noexcept;
    // Call this when things go well again.
    void Clear() noexcept;

private:
    const std::string mSubject;
    NmThread::CmCriticalSection mSection{"CmFaultLine"};
    std::string mLast NM_GUARDED_BY(mSection);
};

}  // namespace NmToolkit
