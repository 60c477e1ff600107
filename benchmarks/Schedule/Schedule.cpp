// Compares finding the next occurrence of an old schedule with stepping through all earlier ones.
#include "Primitives/Schedule/Schedule.h"

#include "Primitives/Xerces/Xerces.h"
#include "benchmarks/Compare.h"

using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

int main() {
    NmSchedule::CmSchedule schedule;
    schedule.ReadXML(
        *NmXerces::CmXmlWrapper::LoadXml(
             "<schedule creationtime='2011-01-01T00:00:00Z'><frequency type='daily'><daily every='1'/></frequency>"
             "<subday type='recurring'><recurring frequency='60' starttimeofday='0' endtimeofday='86399'/></subday></schedule>")
             ->GetDocumentElement());
    const CmTimeStamp created = schedule.GetCreationTime(), after = created + CmTimeSpan(3652);
    // Ten years of steps take more than a second, so the peer goes through the first ten days only.
    const CmTimeStamp tenDays = created + CmTimeSpan(10);
    NmMeasure::Compare(
        "next time of a one-minute schedule, 10 years", 1,
        [&] { NmMeasure::Keep(schedule.GetNextScheduleTimeAfter(after).GetTicks()); }, "stepping, 10 days",
        [&] {
            CmTimeStamp time = schedule.GetNextScheduleTime(created);
            while (time <= tenDays) time = schedule.GetNextScheduleTime(time);
            NmMeasure::Keep(time.GetTicks());
        });
}
