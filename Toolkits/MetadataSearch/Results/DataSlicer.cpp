/*
 * Cuts overlapping spans into slices where spans begin or end, then removes the parts whose object
 * lacks a property. Adding a span first emits the slices up to its begin and then inserts it by
 * end time, so the next cut is always at the front of the pending list. Slices point into that
 * list, so a consumer must be done with them when its Add returns.
 */
#include "Toolkits/MetadataSearch/Results/DataSlicer.h"

#include <absl/container/flat_hash_map.h>
#include <absl/container/flat_hash_set.h>

#include <algorithm>
#include <limits>
#include <string_view>
#include <tuple>
#include <utility>

namespace NmToolkit {

std::string CmSlicedData::GetObjectId() const {
    if (parts.size() == 1) return parts.front()->objectId;
    std::string text;
    absl::flat_hash_set<std::string_view> seen;
    for (const SmObjectSpan* part : parts) {
        if (!seen.insert(part->objectId).second) continue;
        // An empty id leaves no trace if it comes first, but leaves its separator if it comes
        // later.
        if (!text.empty()) text += ", ";
        text += part->objectId;
    }
    return text;
}

void CmDataSlicer::Add(SmObjectSpan span) {
    if (!mSliceStart) mSliceStart = span.begin;
    // A span that ends exactly at the start is kept and becomes an instant there.
    if (span.end < *mSliceStart) return;
    const std::int64_t begin = std::max(span.begin, *mSliceStart);

    if (!mPendingObjects.empty() && begin < mSlice.begin) {
        // The span is late, but falls into the gap before the pending ones, so it can still take its proper place.
        std::vector<SmObjectSpan> later = std::exchange(mPendingObjects, {});
        // The pending list is empty now, so this call cannot take the same branch again.
        Add(std::move(span));
        for (SmObjectSpan& each : later) Add(std::move(each));
        return;
    }

    SliceUntil(begin);
    // This changes the value only if nothing is pending, and then skips the gap. mSliceStart stays
    // behind, so that a late span can still use the gap.
    mSlice.begin = begin;
    const auto place = std::upper_bound(mPendingObjects.begin(), mPendingObjects.end(), span,
                                        [](const SmObjectSpan& a, const SmObjectSpan& b) {
                                            return std::tie(a.end, a.begin) < std::tie(b.end, b.begin);
                                        });
    mPendingObjects.insert(place, std::move(span));
}

void CmDataSlicer::Finish() {
    SliceUntil(std::numeric_limits<std::int64_t>::max());
    mNext.Finish();
}

void CmDataSlicer::SliceUntil(std::int64_t time) {
    // An instant gives a slice of no length and is then erased, so the loop still advances. With 7
    // to 7 and 0 to 10 pending at 7, it passes on 7 to 7 with both and then 7 to 10 with one.
    while (!mPendingObjects.empty() && mSlice.begin < time) {
        const std::int64_t end = std::min(time, mPendingObjects.front().end);
        mSlice.end = end;
        // The list is built anew each time, because the consumer may have removed parts.
        mSlice.parts.clear();
        for (const SmObjectSpan& span : mPendingObjects) mSlice.parts.push_back(&span);
        mNext.Add(mSlice);

        mSliceStart = mSlice.begin = end;
        const auto firstKept = std::find_if(mPendingObjects.begin(), mPendingObjects.end(),
                                            [end](const SmObjectSpan& span) { return span.end > end; });
        mPendingObjects.erase(mPendingObjects.begin(), firstKept);
    }
}

void CmDataFilter::Add(CmSlicedData& slice) {
    // Each part brings one property, so fewer parts than properties can never be enough.
    if (slice.parts.size() < mPropertyCount) return;
    if (mPropertyCount > 1) FilterSlice(slice);
    if (!slice.parts.empty()) mNext.Add(slice);
}

void CmDataFilter::FilterSlice(CmSlicedData& slice) {
    constexpr std::size_t Scene = 0;  // The row of the empty object id.
    absl::flat_hash_map<std::string_view, std::size_t> rows(slice.parts.size() + 1);
    rows.emplace("", Scene);
    mObjectOfPart.clear();
    mHasProperty.assign((slice.parts.size() + 1) * mPropertyCount, false);
    for (const SmObjectSpan* part : slice.parts) {
        // The argument rows.size() is evaluated before the insertion, so a new id gets the next
        // free row. A known id keeps its row, and the empty id finds Scene.
        const std::size_t row = rows.try_emplace(part->objectId, rows.size()).first->second;
        mObjectOfPart.push_back(row);
        mHasProperty[row * mPropertyCount + part->property] = true;
    }

    // If a has property 0 and the scene has property 1, a passes with the help of the scene's row,
    // but the scene's own part fails for lack of property 0.
    const auto hasAll = [this](std::size_t row) {
        for (std::size_t property = 0; property < mPropertyCount; ++property)
            if (!mHasProperty[row * mPropertyCount + property] && !mHasProperty[Scene * mPropertyCount + property])
                return false;
        return true;
    };
    std::size_t kept = 0;
    // kept never exceeds i, so no part is overwritten before it is read.
    for (std::size_t i = 0; i < slice.parts.size(); ++i)
        if (hasAll(mObjectOfPart[i])) slice.parts[kept++] = slice.parts[i];
    slice.parts.resize(kept);
}

}  // namespace NmToolkit
