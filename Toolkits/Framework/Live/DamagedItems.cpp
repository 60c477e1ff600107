#include "Toolkits/Framework/Live/DamagedItems.h"

#include "Primitives/Thread/Deadline.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmToolkit {

std::uint32_t GetSoundLiveData(ImLiveSourceToolkit& source, ImData*& data, std::int64_t timeout) {
    const auto deadline = NmThread::CmDeadline::After(NmTimeStamp::CmTimeSpan::FromMilliseconds(timeout));
    for (bool isReported = false;;) {
        try {
            return source.GetLiveData(data, timeout);
        } catch (const CmDamagedItemError& error) {
            if (!isReported) NmThread::WriteDebugLine("A live item is left out: " + error.GetDescription());
            isReported = true;
        }
        data = nullptr;
        if (deadline.IsOver()) return StatusNone;
        if (!deadline.IsNever()) timeout = deadline.GetRemaining().GetMilliseconds();
    }
}

}  // namespace NmToolkit
