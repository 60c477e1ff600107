// Any text as a schedule: what is read can be written, reads the same again, and gives times later than asked for.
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

void Use(const NmSchedule::CmSchedule& schedule) {
    const auto document = NmXerces::CmXmlWrapper::CreateDocument("bank");
    schedule.WriteXML(*document->GetDocumentElement());
    const std::string written = document->ToString("UTF-8");
    NmSchedule::CmSchedule again;
    again.ReadXML(*document->SelectSingleNode("schedule"));
    again.WriteXML(*document->GetDocumentElement());
    Check(document->ToString("UTF-8") == written);

    const NmTimeStamp::CmTimeStamp now(1631875019000);
    Check(schedule.GetNextScheduleTime(now) > now);
    const NmTimeStamp::CmTimeStamp next = schedule.GetNextScheduleTimeAfter(now);
    Check(next > now && next > schedule.GetCreationTime());
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    NmSchedule::CmSchedule schedule;
    try {
        const auto document = NmXerces::CmXmlWrapper::LoadXml(std::string(reinterpret_cast<const char*>(data), size));
        schedule.ReadXML(*document->GetDocumentElement());
        Use(schedule);
    } catch (const NmError::CmError&) {
    }
    return 0;
}
