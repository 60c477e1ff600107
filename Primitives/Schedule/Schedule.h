// A recurring schedule: every so many days, weeks or months, once a day or at an interval within a daily window.
//
// All calendar arithmetic is in the machine's zone, and days of clock changes keep their occurrences. The XML form is
// one "schedule" element: doc/schedule.md.
//
// Threads: a plain value. Failures: NmError::CmError.
#pragma once

#include <xercesc/util/XercesDefs.hpp>

#include <array>
#include <cstdint>
#include <optional>

#include "Primitives/TimeStamp/TimeStamp.h"

XERCES_CPP_NAMESPACE_BEGIN
class DOMNode;
XERCES_CPP_NAMESPACE_END

namespace NmXerces {
class CmXmlNodeWrapper;
}

namespace NmSchedule {

struct SmDay;

class CmSchedule {
public:
    // An undefined schedule.
    CmSchedule() = default;
    void Reset() { *this = CmSchedule(); }

    // Replaces the schedule by the content of a "schedule" element. After a failure it holds what was read before it.
    void ReadXML(const xercesc::DOMNode* element);
    void ReadXML(const NmXerces::CmXmlNodeWrapper& element);
    // Writes the "schedule" child of the element given, in place of the one that it has.
    void WriteXML(xercesc::DOMNode* parent) const;
    void WriteXML(const NmXerces::CmXmlNodeWrapper& parent) const;

    // The next occurrence after the time, seen from that time's day: "every 2 days" counts from there.
    NmTimeStamp::CmTimeStamp GetNextScheduleTime(NmTimeStamp::CmTimeStamp after) const;
    // The first occurrence after the time of those that follow each other from the creation time on.
    NmTimeStamp::CmTimeStamp GetNextScheduleTimeAfter(NmTimeStamp::CmTimeStamp after) const;

    NmTimeStamp::CmTimeStamp GetCreationTime() const { return mCreationTime; }
    bool IsDefined() const { return mFrequencyType != Undefined; }

private:
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;
    using CmTimeSpan = NmTimeStamp::CmTimeSpan;

    // The values are places in the lists of words in ScheduleXml.cpp.
    enum : std::uint32_t { Undefined = 0 };
    enum SmFrequency : std::uint32_t { Daily = 1, Weekly, Monthly };
    enum SmMonthly : std::uint32_t { AbsoluteDay = 1, RelativeDay };
    enum SmOffset : std::uint32_t { First = 1, Second, Third, Fourth, Last };
    enum SmDayKind : std::uint32_t { Monday = 1, Sunday = 7, AnyDay, Weekday, WeekendDay };
    enum SmSubday : std::uint32_t { Once = 1, Recurring };

    void ReadFrequency(const xercesc::DOMNode* element);
    void ReadMonthly(const xercesc::DOMNode* element);
    void ReadSubday(const xercesc::DOMNode* element);
    void WriteFrequency(xercesc::DOMNode* schedule) const;
    void WriteSubday(xercesc::DOMNode* schedule) const;

    SmDay GetStartDay(CmTimeStamp after) const;
    bool IsScheduledDay(const SmDay& day) const;
    SmDay GetNextScheduledDay(const SmDay& day) const;
    SmDay GetNextMonthlyDay(const SmDay& day) const;
    int GetRelativeDayOfMonth(const SmDay& firstOfMonth) const;
    std::optional<CmTimeStamp> FindOccurrenceInDay(const SmDay& day, CmTimeStamp after) const;

    CmTimeStamp mCreationTime;
    std::uint32_t mFrequencyType = Undefined;
    std::int32_t mDailyEvery = -1;
    std::int32_t mWeeklyEvery = -1;
    std::array<bool, 7> mWeekdays{};  // from Monday
    std::int32_t mMonthlyEvery = -1;
    std::uint32_t mMonthlyType = Undefined;
    std::int32_t mAbsoluteDay = -1;
    std::uint32_t mRelativeOffset = Undefined;
    std::uint32_t mRelativeDay = Undefined;
    std::uint32_t mSubdayType = Undefined;
    // Times of day count from local midnight.
    CmTimeSpan mOnceTimeOfDay = CmTimeSpan::FromDays(-1);
    CmTimeSpan mRecurringInterval = CmTimeSpan::FromDays(-1);
    CmTimeSpan mRecurringStart = CmTimeSpan::FromDays(-1);
    CmTimeSpan mRecurringEnd = CmTimeSpan::FromDays(-1);  // before the start: on the next day
};

}  // namespace NmSchedule
