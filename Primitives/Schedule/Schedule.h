// A recurring schedule. It fires every n days, weeks or months, either once a day or at an interval within a daily
// window.
//
// All calendar arithmetic uses the machine's time zone, and no occurrence is lost on the day of a clock change.
// doc/schedule.md describes the XML form.
//
// This is a value type. Failures: NmError::CmError.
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
    // Creates an undefined schedule.
    CmSchedule() = default;
    void Reset() { *this = CmSchedule(); }

    // Replaces the schedule with the content of a "schedule" element. After a failure, it keeps the values read so far.
    void ReadXML(const xercesc::DOMNode* element);
    void ReadXML(const NmXerces::CmXmlNodeWrapper& element);
    // Writes a "schedule" child of the given element, replacing any existing one.
    void WriteXML(xercesc::DOMNode* parent) const;
    void WriteXML(const NmXerces::CmXmlNodeWrapper& parent) const;

    // Returns the next occurrence after the time. An interval such as "every 2 days" is counted from that time's day.
    NmTimeStamp::CmTimeStamp GetNextScheduleTime(NmTimeStamp::CmTimeStamp after) const;
    // Returns the next occurrence after the time. Intervals are counted from the schedule's creation time.
    NmTimeStamp::CmTimeStamp GetNextScheduleTimeAfter(NmTimeStamp::CmTimeStamp after) const;

    NmTimeStamp::CmTimeStamp GetCreationTime() const { return mCreationTime; }
    bool IsDefined() const { return mFrequencyType != Undefined; }

private:
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;
    using CmTimeSpan = NmTimeStamp::CmTimeSpan;

    // The values are indices into the keyword lists in ScheduleXml.cpp.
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
    std::array<bool, 7> mWeekdays{};  // Index 0 is Monday.
    std::int32_t mMonthlyEvery = -1;
    std::uint32_t mMonthlyType = Undefined;
    std::int32_t mAbsoluteDay = -1;
    std::uint32_t mRelativeOffset = Undefined;
    std::uint32_t mRelativeDay = Undefined;
    std::uint32_t mSubdayType = Undefined;
    // Times of day are measured from local midnight.
    CmTimeSpan mOnceTimeOfDay = CmTimeSpan::FromDays(-1);
    CmTimeSpan mRecurringInterval = CmTimeSpan::FromDays(-1);
    CmTimeSpan mRecurringStart = CmTimeSpan::FromDays(-1);
    CmTimeSpan mRecurringEnd = CmTimeSpan::FromDays(-1);  // An end before the start is on the next day.
};

}  // namespace NmSchedule
