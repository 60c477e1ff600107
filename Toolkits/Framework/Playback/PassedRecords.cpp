#include "Toolkits/Framework/Playback/PassedRecords.h"

#include <algorithm>
#include <set>

namespace NmToolkit {
namespace {

thread_local CmPassedRecords* innermost = nullptr;

}  // namespace

CmPassedRecords::CmPassedRecords(SmOthers others) : mOthers(others), mOuter(innermost) { innermost = this; }

CmPassedRecords::~CmPassedRecords() { innermost = mOuter; }

std::string CmPassedRecords::Describe(const NmTimeStamp::CmTimeSlice& span) const {
    std::string text;
    // Each track of a film passes over the same records.
    for (const NmTimeStamp::CmTimeSlice& record : std::set(mRecords.begin(), mRecords.end()))
        if (record.Overlaps(span))
            text += (text.empty() ? "" : " ") + record.GetBegin().GetAsRFC3339String(true) + "/" +
                    record.GetEnd().GetAsRFC3339String(true);
    return text;
}

CmPassedRecords* CmPassedRecords::Find() { return innermost; }

bool CmPassedRecords::MayPass(const ImStreamError& error) {
    return innermost == nullptr || innermost->mOthers == SmOthers::Pass ||
           dynamic_cast<const CmUnreadableRecordError*>(&error) != nullptr;
}

void CmPassedRecords::Note(const ImStreamError& error) {
    const auto* const unreadable = dynamic_cast<const CmUnreadableRecordError*>(&error);
    if (innermost == nullptr || unreadable == nullptr) return;
    std::vector<NmTimeStamp::CmTimeSlice>& records = innermost->mRecords;
    const auto isSame = [&](const NmTimeStamp::CmTimeSlice& each) {
        return each.GetBegin() == unreadable->GetRecord().GetBegin();
    };
    // A search can meet the last few records again.
    if (std::none_of(records.end() - std::min<std::ptrdiff_t>(std::ssize(records), 100), records.end(), isSame))
        records.push_back(unreadable->GetRecord());
}

}  // namespace NmToolkit
