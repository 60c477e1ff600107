/*
 * Describes caught exceptions and writes a cause only if it differs from the last one, which
 * Report and Clear share under the lock.
 */
#include "Toolkits/Framework/Errors/FaultLine.h"

#include <Ostrakit/ToolkitError.h>

#include <exception>

#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmToolkit {

std::string DescribeCurrentException() {
    try {
        // Rethrowing lets the handlers sort by type. With no exception being handled, this would
        // end the program.
        throw;
    } catch (const ImToolkitError& error) {
        return error.GetDescription();
    } catch (const NmError::CmError& error) {
        return error.GetDescription();
    } catch (const std::exception& error) {
        return error.what();
    } catch (...) {
        return "An exception of an unknown type";
    }
}

void CmFaultLine::Report(const std::string& cause) noexcept try {
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    // After Clear the last cause is empty, so an empty cause is not written either.
    if (cause == mLast) return;
    mLast = cause;
    NmThread::WriteDebugLine(mSubject + ": " + cause);
} catch (...) {
}

void CmFaultLine::ReportCurrentException() noexcept try { Report(DescribeCurrentException()); } catch (...) {
}

void CmFaultLine::Clear() noexcept try {
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    mLast.clear();
} catch (...) {
}

}  // namespace NmToolkit
