// Lets an export move past records that cannot be read, and tells it which ones are missing.
//
//     CmPassedRecords passed;
//     ... read from a source ...
//     if (!passed.GetRecords().empty()) ... the copy is incomplete ...
//
// While the object exists, the searches of its thread pass over such records, even in stages that otherwise fail at
// them. The objects can be nested; the innermost one counts. Create, use and destroy an object on one thread.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "Primitives/TimeStamp/TimeSlice.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {

// A source throws this for a record that is there but cannot be read.
class CmUnreadableRecordError final : public CmStreamError<ImStreamError::Read> {
public:
    CmUnreadableRecordError(const NmTimeStamp::CmTimeSlice& record, const std::string& details)
        : CmNumberedToolkitError(details), mRecord(record) {}
    ImToolkitError* Clone() const override { return new CmUnreadableRecordError(*this); }
    const NmTimeStamp::CmTimeSlice& GetRecord() const { return mRecord; }

private:
    const NmTimeStamp::CmTimeSlice mRecord;
};

class CmPassedRecords {
public:
    // Whether the searches also pass over what cannot be decoded, for example. Otherwise they end there.
    enum class SmOthers { Fail, Pass };

    explicit CmPassedRecords(SmOthers others = SmOthers::Fail);
    ~CmPassedRecords();
    CmPassedRecords(const CmPassedRecords&) = delete;
    CmPassedRecords& operator=(const CmPassedRecords&) = delete;

    // Returns the times of the records, in the order in which they were first met.
    const std::vector<NmTimeStamp::CmTimeSlice>& GetRecords() const { return mRecords; }
    // Returns those that overlap the span, in the order of their times, each as "begin/end", separated by spaces.
    std::string Describe(const NmTimeStamp::CmTimeSlice& span) const;

    // --- For searches and sources. The first returns null if this thread has no object. ---

    static CmPassedRecords* Find();
    static bool MayPass(const ImStreamError& error);
    static void Note(const ImStreamError& error);

private:
    const SmOthers mOthers;
    CmPassedRecords* const mOuter;
    std::vector<NmTimeStamp::CmTimeSlice> mRecords;
};

}  // namespace NmToolkit
