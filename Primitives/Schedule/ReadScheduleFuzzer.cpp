// Reads arbitrary text as a schedule. It must read the same after writing, and its next time must be later than the
// given one.
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <string>

#include "Primitives/Schedule/Schedule.h"
#include "Primitives/Xerces/Xerces.h"

namespace {

void Check(bool holds) {
    if (!holds) std::abort();
}

// A zone whose clocks change at midnight.
const int zoneIsSet = setenv("TZ", "America/Santiago", 1);

void CheckWriting(const NmSchedule::CmSchedule& schedule) {
    if (schedule.GetCreationTime().GetYear(true) > 9999) return;  // The offset led to a year that cannot be written.
    const auto document = NmXerces::CmXmlWrapper::CreateDocument("bank");
    schedule.WriteXML(*document->GetDocumentElement());
    const std::string written = document->ToString("UTF-8");
    NmSchedule::CmSchedule again;
    again.ReadXML(*document->SelectSingleNode("schedule"));
    again.WriteXML(*document->GetDocumentElement());
    Check(document->ToString("UTF-8") == written);
}

void CheckTimes(const NmSchedule::CmSchedule& schedule, NmTimeStamp::CmTimeStamp after) {
    try {
        Check(schedule.GetNextScheduleTime(after) > after);
        const NmTimeStamp::CmTimeStamp next = schedule.GetNextScheduleTimeAfter(after);
        Check(next > after && next > schedule.GetCreationTime());
    } catch (const NmError::CmError&) {
        // Not every schedule has occurrences.
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    NmSchedule::CmSchedule schedule;
    try {
        const auto document = NmXerces::CmXmlWrapper::LoadXml(std::string(reinterpret_cast<const char*>(data), size));
        schedule.ReadXML(*document->GetDocumentElement());
    } catch (const NmError::CmError&) {
        return 0;
    }
    CheckWriting(schedule);
    CheckTimes(schedule, schedule.GetCreationTime());
    CheckTimes(schedule, NmTimeStamp::CmTimeStamp(2021, 9, 4, 12, 0, 0, 0, true));  // The day before a clock change.
    return 0;
}
