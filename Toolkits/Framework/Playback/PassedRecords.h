// What an export cannot read or decode, and so leaves out.
//
//     CmPassedRecords passed;
//     {
//         const CmPassedRecords::CmCall call(passed);
//         source.MoveNext();
//     }
//     if (!passed.Describe(span).empty()) ... the copy is incomplete ...
//
// During such a call, the searches of its thread pass over damage of any length. Make one around each call into a
// source, on whichever thread that is, as CmExportSource does. Calls can be nested; the innermost one counts.
//
// Thread-safe, except that a CmCall belongs to its thread.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"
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
    // Whether the searches also pass over what a source does not deliver for another reason. Otherwise they end there.
    enum class SmOthers { Fail, Pass };

    explicit CmPassedRecords(SmOthers others = SmOthers::Fail) : mOthers(others) {}

    class CmCall {
    public:
        explicit CmCall(CmPassedRecords& records);
        ~CmCall();
        CmCall(const CmCall&) = delete;
        CmCall& operator=(const CmCall&) = delete;

    private:
        friend class CmPassedRecords;

        CmPassedRecords& mRecords;
        CmCall* const mOuter;
        NmTimeStamp::CmTimeSlice mUndecodable;  // From the first to the last of several packets in a row.
        bool mHasLostPicture = false;
    };

    void Clear();
    // Call this after a source was only examined. The export may copy what could not be decoded then.
    void ClearUndecodable();
    // Notes a record that cannot be read.
    void Add(const NmTimeStamp::CmTimeSlice& record);
    // Returns a number that grows with each loss.
    std::size_t Count() const;
    // These return the times that overlap the span, in their order, each as "begin/end", separated by spaces. The
    // second one leaves out the pictures that were read, but could not be decoded.
    std::string Describe(const NmTimeStamp::CmTimeSlice& span) const;
    std::string DescribeUnreadable(const NmTimeStamp::CmTimeSlice& span) const;

    // --- For searches, sources and decoders. Outside a call, the last two do nothing. ---

    static bool IsInCall();
    static bool MayPass(const ImStreamError& error);
    static void Note(const ImStreamError& error);
    // Some cameras send their parameter sets in a packet without a picture. That is no loss of its own.
    static void NoteUndecodable(NmTimeStamp::CmTimeStamp packet, bool hasPicture);

private:
    const SmOthers mOthers;
    mutable NmThread::CmCriticalSection mSection{"CmPassedRecords"};
    std::vector<NmTimeStamp::CmTimeSlice> mUnreadable NM_GUARDED_BY(mSection), mUndecodable NM_GUARDED_BY(mSection);
};

}  // namespace NmToolkit
