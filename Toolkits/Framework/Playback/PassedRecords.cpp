/*
 * Collects the time slices of records that could not be read or decoded, and turns them into text.
 * The static functions find their collector through a thread-local chain of CmCall objects, so
 * code deep inside a source needs no reference to it. Unreadable records are stored at once,
 * whereas undecodable packets gather in the call and are stored as one slice when it ends.
 */
#include "Toolkits/Framework/Playback/PassedRecords.h"

#include <algorithm>
#include <set>
#include <utility>

using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSlice;

namespace NmToolkit {
namespace {

// The head of this thread's chain, linked through mOuter. Calls must end in the reverse order of
// their construction, or it would point to a destroyed one.
thread_local CmPassedRecords::CmCall* innermost = nullptr;

std::string DescribeAll(const std::set<CmTimeSlice>& records, const CmTimeSlice& span) {
    std::string text;
    // Records are listed whole, not cut to the span.
    for (const CmTimeSlice& record : records)
        if (record.Overlaps(span))
            text += (text.empty() ? "" : " ") + record.GetBegin().GetAsRFC3339String(true) + "/" +
                    record.GetEnd().GetAsRFC3339String(true);
    return text;
}

}  // namespace

CmPassedRecords::CmCall::CmCall(CmPassedRecords& records) : mRecords(records), mOuter(innermost) { innermost = this; }

CmPassedRecords::CmCall::~CmCall() {
    innermost = mOuter;
    // Packets without any picture are dropped here, so they do not raise Count.
    if (!mHasLostPicture) return;
    const CmScopedCriticalSectionLock lock(mRecords.mSection);
    mRecords.mUndecodable.push_back(mUndecodable);
}

void CmPassedRecords::Clear() {
    const CmScopedCriticalSectionLock lock(mSection);
    mUnreadable.clear();
    mUndecodable.clear();
}

void CmPassedRecords::ClearUndecodable() {
    const CmScopedCriticalSectionLock lock(mSection);
    mUndecodable.clear();
}

void CmPassedRecords::Add(const CmTimeSlice& record) {
    const CmScopedCriticalSectionLock lock(mSection);
    const auto isSame = [&](const CmTimeSlice& each) { return each.GetBegin() == record.GetBegin(); };
    // A search can meet the last few records again.
    if (std::none_of(mUnreadable.end() - std::min<std::ptrdiff_t>(std::ssize(mUnreadable), 100), mUnreadable.end(),
                     isSame))
        mUnreadable.push_back(record);
}

std::size_t CmPassedRecords::Count() const {
    const CmScopedCriticalSectionLock lock(mSection);
    return mUnreadable.size() + mUndecodable.size();
}

std::string CmPassedRecords::Describe(const CmTimeSlice& span) const {
    const CmScopedCriticalSectionLock lock(mSection);
    std::set<CmTimeSlice> all(mUnreadable.begin(), mUnreadable.end());
    CmTimeSlice stretch;  // Several searches can have met parts of it.
    for (const CmTimeSlice& each : std::set(mUndecodable.begin(), mUndecodable.end())) {
        // A gap ends the stretch: it is stored, and a new one starts with this slice.
        if (!each.Overlaps(stretch)) all.insert(std::exchange(stretch, {}));
        stretch = stretch.Unite(each);
    }
    // The loop stores a stretch only when the next one starts, so the last is still pending.
    all.insert(stretch);
    return DescribeAll(all, span);
}

std::string CmPassedRecords::DescribeUnreadable(const CmTimeSlice& span) const {
    const CmScopedCriticalSectionLock lock(mSection);
    return DescribeAll({mUnreadable.begin(), mUnreadable.end()}, span);
}

bool CmPassedRecords::IsInCall() { return innermost != nullptr; }

bool CmPassedRecords::MayPass(const ImStreamError& error) {
    return innermost == nullptr || innermost->mRecords.mOthers == SmOthers::Pass ||
           dynamic_cast<const CmUnreadableRecordError*>(&error) != nullptr;
}

void CmPassedRecords::Note(const ImStreamError& error) {
    const auto* const unreadable = dynamic_cast<const CmUnreadableRecordError*>(&error);
    // Other errors leave no trace here, even if MayPass lets them through.
    if (innermost != nullptr && unreadable != nullptr) innermost->mRecords.Add(unreadable->GetRecord());
}

void CmPassedRecords::NoteUndecodable(NmTimeStamp::CmTimeStamp packet, bool hasPicture) {
    if (innermost == nullptr) return;
    // Needs no lock, because the call belongs to this thread.
    innermost->mUndecodable = innermost->mUndecodable.Unite({packet, packet});
    innermost->mHasLostPicture = innermost->mHasLostPicture || hasPicture;
}

}  // namespace NmToolkit
