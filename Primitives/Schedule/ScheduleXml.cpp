// Reads and writes the XML form of a schedule, which doc/schedule.md describes.
#include <xercesc/dom/DOM.hpp>

#include <algorithm>
#include <initializer_list>
#include <string>

#include "Primitives/Schedule/Schedule.h"
#include "Primitives/Xerces/DomReaders.h"
#include "Primitives/Xerces/Xerces.h"

using NmTimeStamp::CmTimeSpan;
using xercesc::DOMElement;
using xercesc::DOMNode;

namespace NmSchedule {
namespace {

// The value of each word is its position in the list, starting with 1.
using CmWords = std::initializer_list<const char*>;
// The positions must agree with the constants Daily, Weekly and Monthly, which the writing code
// compares with: "weekly" is 2. Reordering a list changes what stored values mean.
constexpr CmWords frequencyTypes = {"daily", "weekly", "monthly"};
constexpr CmWords monthlyTypes = {"absoluteday", "relativeday"};
constexpr CmWords relativeOffsets = {"first", "second", "third", "fourth", "last"};
// The first seven words are also the names of the weekday attributes, where index i belongs to
// mWeekdays[i], so Monday to Sunday must stay in front and in this order.
constexpr CmWords relativeDays = {"monday",   "tuesday", "wednesday", "thursday", "friday",
                                  "saturday", "sunday",  "day",       "weekday",  "weekendday"};
constexpr CmWords subdayTypes = {"once", "recurring"};

// The reverse of ReadWord: 2 in frequencyTypes gives begin()[1], "weekly". A value that was never
// set, or is too large, becomes "undefined", which can be written but is refused by ReadWord.
const char* ToWord(std::uint32_t value, CmWords words) {
    return value == 0 || value > words.size() ? "undefined" : words.begin()[value - 1];
}

// An element that is being read, with its name for error messages, such as "'monthly' 'relativeday'".
class CmElement {
public:
    // The node is only borrowed, so the document must outlive this object. It must be an element,
    // because FindAttribute casts it without a check; ReadXML and ForEachChild see to that.
    CmElement(const DOMNode* node, std::string name) : mNode(node), mName(std::move(name)) {}

    // Returns null for a missing attribute, for those that are optional, such as the weekdays.
    // GetAttribute throws instead.
    const DOMNode* FindAttribute(const char* name) const {
        return static_cast<const DOMElement*>(mNode)->getAttributeNode(NmXerces::CmXmlString(name).GetXmlCh());
    }
    const DOMNode* GetAttribute(const char* name) const {
        const DOMNode* const attribute = FindAttribute(name);
        if (attribute == nullptr) NM_THROW(NmError::CmError, mName + " '" + name + "' attribute not found!");
        return attribute;
    }
    std::int32_t ReadNumber(const char* name) const {
        const DOMNode* const attribute = GetAttribute(name);
        const std::int64_t number = NmXerces::ReadNodeNumber(attribute);
        // The number is read with 64 bits and must survive the cast to 32: 4294967297 would become
        // 1, so the two differ and it is refused.
        if (number != static_cast<std::int32_t>(number))
            throw NmXerces::XMLExceptionUtils("Error reading number: '" + NmXerces::GetNodeValue(attribute) + "'!");
        return static_cast<std::int32_t>(number);
    }
    // Sets no range of its own, so 86400, the midnight at the end of a day, is accepted as a time
    // of day.
    CmTimeSpan ReadSeconds(const char* name) const { return CmTimeSpan::FromSeconds(ReadNumber(name)); }
    // Compares the whole word, including case, and returns its position plus one, which leaves 0
    // for "not set".
    std::uint32_t ReadWord(const char* name, CmWords words) const {
        const auto word = std::find(words.begin(), words.end(), NmXerces::GetNodeValue(GetAttribute(name)));
        if (word != words.end()) return static_cast<std::uint32_t>(word - words.begin() + 1);
        // Builds the choices for the message, such as 'daily'/'weekly'/'monthly', from the same
        // list, so the message follows when a word is added.
        std::string expected;
        for (const char* each : words) expected += (expected.empty() ? "'" : "/'") + std::string(each) + "'";
        NM_THROW(NmError::CmError, mName + " '" + name + "' attribute must be " + expected + "!");
    }

private:
    const DOMNode* mNode;
    std::string mName;
};

template <class Visit>
void ForEachChild(const DOMNode* element, Visit&& visit) {
    // Passes over text and comments, so line breaks and indentation between elements do no harm.
    for (const DOMNode* child = element->getFirstChild(); child != nullptr; child = child->getNextSibling())
        if (child->getNodeType() == DOMNode::ELEMENT_NODE) visit(child, NmXerces::GetNodeName(child));
}

// Throws if there is no child element with the name of the selected type.
void RequireSection(const char* what, const char* type, const std::string& found) {
    // The found names stand between spaces, as in " daily weekly ", and the search includes the
    // spaces, so a name can't match as a part of a longer one.
    if (found.find(std::string(" ") + type + " ") == std::string::npos)
        NM_THROW(NmError::CmError, std::string(what) + " was " + type + " but '" + type + "' section was not found!");
}

DOMElement* Append(DOMNode* parent, const char* name) {
    // A DOM node can only be appended within the document that created it. The parent must not be
    // the document node itself, whose owner document is null. The document owns the new element,
    // so callers don't free it.
    DOMNode* const child = parent->getOwnerDocument()->createElement(NmXerces::CmXmlString(name).GetXmlCh());
    return static_cast<DOMElement*>(parent->appendChild(child));
}

void Set(DOMElement* element, const char* name, const std::string& value) {
    element->setAttribute(NmXerces::CmXmlString(name).GetXmlCh(), NmXerces::CmXmlString(value).GetXmlCh());
}
// Plain 32-bit members such as mDailyEvery widen to this overload.
void Set(DOMElement* element, const char* name, std::int64_t value) { Set(element, name, std::to_string(value)); }
void Set(DOMElement* element, const char* name, CmTimeSpan value) { Set(element, name, value.GetSeconds()); }

}  // namespace

void CmSchedule::ReadXML(const NmXerces::CmXmlNodeWrapper& element) { ReadXML(element.GetDomNode()); }

void CmSchedule::ReadXML(const DOMNode* element) {
    // Clears the earlier schedule first, so nothing of it remains where the new XML has no value.
    // After an error the object is not restored: it keeps whatever was read before the failure.
    Reset();
    try {
        if (element == nullptr || element->getNodeType() != DOMNode::ELEMENT_NODE ||
            NmXerces::GetNodeName(element) != "schedule")
            NM_THROW(NmError::CmError, "Input node is not a 'schedule' element!");
        const CmElement schedule(element, "'schedule'");
        // Read before the children, so a missing creation time is reported ahead of a missing
        // frequency.
        mCreationTime.SetFromRFC3339String(NmXerces::GetNodeValue(schedule.GetAttribute("creationtime")));
        bool hasFrequency = false, hasSubday = false;
        // The children may come in any order and unknown ones are ignored. If one is repeated, the
        // later values overwrite the earlier ones.
        ForEachChild(element, [&](const DOMNode* child, const std::string& name) {
            if (name == "frequency") {
                hasFrequency = true;
                ReadFrequency(child);
            } else if (name == "subday") {
                hasSubday = true;
                ReadSubday(child);
            }
        });
        if (!hasFrequency) NM_THROW(NmError::CmError, "Node 'frequency' not found!");
        if (!hasSubday) NM_THROW(NmError::CmError, "Node 'subday' not found!");
    } catch (const NmXerces::XMLExceptionUtils& exception) {
        // Errors from the XML helpers are added to the message itself, while the handler below
        // keeps a CmError as the nested cause.
        NM_THROW(NmError::CmError, "Error reading 'schedule' node! " + exception.GetMessage());
    } catch (const NmError::CmError& error) {
        NM_THROW(NmError::CmError, "Error reading 'schedule' node!", error);
    }
}

void CmSchedule::ReadFrequency(const DOMNode* element) {
    mFrequencyType = CmElement(element, "'frequency'").ReadWord("type", frequencyTypes);
    std::string found = " ";
    // Reads each known section, even one that the type doesn't select. A bad number in an unused
    // section is therefore still an error.
    ForEachChild(element, [&](const DOMNode* child, const std::string& name) {
        found += name + " ";
        const CmElement section(child, "'" + name + "'");
        if (name == "daily") {
            mDailyEvery = section.ReadNumber("every");
        } else if (name == "weekly") {
            mWeeklyEvery = section.ReadNumber("every");
            for (std::size_t i = 0; i < mWeekdays.size(); ++i) {
                const DOMNode* const enabled = section.FindAttribute(relativeDays.begin()[i]);
                // A missing attribute and any value other than "true" both switch the day off.
                mWeekdays[i] = enabled != nullptr && NmXerces::GetNodeValue(enabled) == "true";
            }
        } else if (name == "monthly") {
            ReadMonthly(child);
        }
    });
    // Has to wait until all children are seen, since the selected section may be the last.
    RequireSection("'frequence' type", ToWord(mFrequencyType, frequencyTypes), found);
}

// Works like ReadFrequency one level down: the type selects a section that must exist, and the
// other one is read too if it is there.
void CmSchedule::ReadMonthly(const DOMNode* element) {
    const CmElement monthly(element, "'monthly'");
    mMonthlyType = monthly.ReadWord("type", monthlyTypes);
    mMonthlyEvery = monthly.ReadNumber("every");
    std::string found = " ";
    ForEachChild(element, [&](const DOMNode* child, const std::string& name) {
        found += name + " ";
        const CmElement section(child, "'monthly' '" + name + "'");
        if (name == "absoluteday") {
            mAbsoluteDay = section.ReadNumber("day");
        } else if (name == "relativeday") {
            // Both words are stored as positions: "last" is 5 and "weekendday" is 10.
            mRelativeOffset = section.ReadWord("offset", relativeOffsets);
            mRelativeDay = section.ReadWord("day", relativeDays);
        }
    });
    RequireSection("'monthly' 'type'", ToWord(mMonthlyType, monthlyTypes), found);
}

void CmSchedule::ReadSubday(const DOMNode* element) {
    mSubdayType = CmElement(element, "'subday'").ReadWord("type", subdayTypes);
    std::string found = " ";
    ForEachChild(element, [&](const DOMNode* child, const std::string& name) {
        found += name + " ";
        const CmElement section(child, "'subday' '" + name + "'");
        if (name == "once") {
            mOnceTimeOfDay = section.ReadSeconds("timeofday");
        } else if (name == "recurring") {
            // An interval of 0 passes here, as does a start later than the end; reading sets no
            // rule between the three values.
            mRecurringInterval = section.ReadSeconds("frequency");
            mRecurringStart = section.ReadSeconds("starttimeofday");
            mRecurringEnd = section.ReadSeconds("endtimeofday");
        }
    });
    RequireSection("'subday' 'type'", ToWord(mSubdayType, subdayTypes), found);
}

void CmSchedule::WriteXML(const NmXerces::CmXmlNodeWrapper& parent) const { WriteXML(parent.GetDomNode()); }

// Replaces the first schedule child of the parent, or appends one if there is none. The parent has
// to be an element, which also guarantees the owner document that Append needs.
void CmSchedule::WriteXML(DOMNode* parent) const {
    if (parent == nullptr || parent->getNodeType() != DOMNode::ELEMENT_NODE)
        NM_THROW(NmError::CmIntegrityError, "Error writing 'schedule' node. Invalid DOM tree node given!",
                 NmError::CmIntegrityErrorCode::InvalidState);
    // Reusing the element keeps its place among its siblings, as well as any attributes other than
    // creationtime.
    DOMElement* schedule = nullptr;
    for (DOMNode* child = parent->getFirstChild(); child != nullptr && schedule == nullptr;
         child = child->getNextSibling())
        if (child->getNodeType() == DOMNode::ELEMENT_NODE && NmXerces::GetNodeName(child) == "schedule")
            schedule = static_cast<DOMElement*>(child);
    if (schedule == nullptr) schedule = Append(parent, "schedule");
    // Do not release the removed nodes, because wrappers may still refer to them. The document frees them.
    while (DOMNode* const old = schedule->getFirstChild()) schedule->removeChild(old);
    Set(schedule, "creationtime", mCreationTime.GetAsRFC3339String(false));
    WriteFrequency(schedule);
    WriteSubday(schedule);
}

// Writes only the section of the selected type, so values read from other sections are not carried
// over. Without a valid type the element gets type "undefined" and no section.
void CmSchedule::WriteFrequency(DOMNode* schedule) const {
    DOMElement* const frequency = Append(schedule, "frequency");
    Set(frequency, "type", ToWord(mFrequencyType, frequencyTypes));
    if (mFrequencyType == Daily) {
        Set(Append(frequency, "daily"), "every", mDailyEvery);
    } else if (mFrequencyType == Weekly) {
        DOMElement* const weekly = Append(frequency, "weekly");
        Set(weekly, "every", mWeeklyEvery);
        // Leaves out the days that are off, which ReadFrequency takes to mean the same.
        for (std::size_t i = 0; i < mWeekdays.size(); ++i)
            if (mWeekdays[i]) Set(weekly, relativeDays.begin()[i], "true");
    } else if (mFrequencyType == Monthly) {
        DOMElement* const monthly = Append(frequency, "monthly");
        Set(monthly, "type", ToWord(mMonthlyType, monthlyTypes));
        Set(monthly, "every", mMonthlyEvery);
        // An absolute day is written as a plain number, a relative one as two words looked up from
        // their positions.
        if (mMonthlyType == AbsoluteDay) Set(Append(monthly, "absoluteday"), "day", mAbsoluteDay);
        if (mMonthlyType == RelativeDay) {
            DOMElement* const relative = Append(monthly, "relativeday");
            Set(relative, "offset", ToWord(mRelativeOffset, relativeOffsets));
            Set(relative, "day", ToWord(mRelativeDay, relativeDays));
        }
    }
}

// Times go out as whole seconds, the unit that ReadSubday expects.
void CmSchedule::WriteSubday(DOMNode* schedule) const {
    DOMElement* const subday = Append(schedule, "subday");
    Set(subday, "type", ToWord(mSubdayType, subdayTypes));
    if (mSubdayType == Once) Set(Append(subday, "once"), "timeofday", mOnceTimeOfDay);
    if (mSubdayType == Recurring) {
        DOMElement* const recurring = Append(subday, "recurring");
        Set(recurring, "frequency", mRecurringInterval);
        Set(recurring, "starttimeofday", mRecurringStart);
        Set(recurring, "endtimeofday", mRecurringEnd);
    }
}

}  // namespace NmSchedule
