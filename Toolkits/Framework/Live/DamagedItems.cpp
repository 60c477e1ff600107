/*
 * Repeats a live read until it gives a status other than StatusNone or the deadline has passed,
 * and reads on after a damaged item.
 */
#include "Toolkits/Framework/Live/DamagedItems.h"

#include "Primitives/Thread/Deadline.h"
#include "Primitives/Thread/DebugLine.h"
#include "Primitives/Thread/Thread.h"

namespace NmToolkit {

std::uint32_t AwaitLiveData(ImLiveSourceToolkit& source, ImData*& data, std::int64_t timeout) {
    const auto deadline = NmThread::CmDeadline::After(NmTimeStamp::CmTimeSpan::FromMilliseconds(timeout));
    for (bool isReported = false;;) {
        // Reset in each round, so that no pointer from the caller or an earlier round is left.
        data = nullptr;
        try {
            const std::uint32_t status = source.GetLiveData(data, timeout);
            if (status != StatusNone || deadline.IsOver()) return status;
        } catch (const CmDamagedItemError& error) {
            if (!isReported) NmThread::WriteDebugLine("A live item is left out: " + error.GetDescription());
            isReported = true;
            if (deadline.IsOver()) return StatusNone;
        }
        NmThread::CmThread::Sleep(1);  // Some sources do not wait at all.
        // The next read may use only the time that remains.
        if (!deadline.IsNever()) timeout = deadline.GetRemaining().GetMilliseconds();
    }
}

}  // namespace NmToolkit
