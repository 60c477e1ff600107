/*
 * Unites, prints and orders slices, with an invalid slice treated as no interval.
 */
#include "Primitives/TimeStamp/TimeSlice.h"

#include <algorithm>

namespace NmTimeStamp {

CmTimeSlice CmTimeSlice::Unite(const CmTimeSlice& other) const {
    // Two invalid slices give the default one, not the ends of either.
    if (!IsValid()) return other.IsValid() ? other : CmTimeSlice();
    if (!other.IsValid()) return *this;
    return CmTimeSlice(std::min(mBegin, other.mBegin), std::max(mEnd, other.mEnd));
}

std::string CmTimeSlice::GetAsString() const {
    if (!IsValid()) return "[ invalid time slice ]";
    return "[ " + mBegin.GetAsString() + " ; " + mEnd.GetAsString() + " ]";
}

bool CmTimeSlice::operator<(const CmTimeSlice& other) const {
    // True only for valid before invalid. Two invalid slices give false both ways, which sorting
    // needs.
    if (!IsValid() || !other.IsValid()) return IsValid() && !other.IsValid();
    return mBegin != other.mBegin ? mBegin < other.mBegin : mEnd < other.mEnd;
}

}  // namespace NmTimeStamp
