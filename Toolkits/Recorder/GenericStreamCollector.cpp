#include "Toolkits/Recorder/GenericStreamCollector.h"

namespace NmToolkit {

using namespace NmMediaProcessing;

CmGenericStreamCollector::CmGenericStreamCollector()
    : mTracker({UINT64_MAX, UINT64_MAX, NmTimeStamp::CmTimeSpan::FromTicks(INT64_MAX)}) {}

CmGenericStreamCollector::SmResult CmGenericStreamCollector::Collect(const std::uint8_t* packet, std::uint64_t length) {
    mTracker.ClearFlags();
    SmResult result;
    result.accepted = mTracker.HandleData(CmGenericByteData(packet, length, SmAttach::OneThread));
    result.groupBoundary = mTracker.WasGroupClosed();
    if (!result.accepted) result.error = mTracker.GetLastError()->what();
    return result;
}

}  // namespace NmToolkit
