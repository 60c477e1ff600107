/*
 * Turns the flagged hits of one query into spans. The concatenator widens one open span per object
 * id until an end flag completes it, while the expander holds samples of equal begin until a later
 * one shows how long they lasted. Both append to the caller's list, and Finish hands over what is
 * left.
 */
#include "Toolkits/MetadataSearch/Results/DataTransformers.h"

#include <algorithm>
#include <utility>

namespace NmToolkit {
namespace {

SmObjectSpan ToSpan(const CmSearchEngineData& hit) {
    const std::int64_t begin = hit.GetBeginTimeStamp();
    return {.begin = begin, .end = std::max(begin, hit.GetEndTimeStamp()), .objectId = hit.GetText()};
}

}  // namespace

void CmDataConcatenator::Transform(const CmSearchEngineData& hit, std::vector<SmObjectSpan>& spans) {
    const SmObjectSpan fragment = ToSpan(hit);
    auto open = mOpenConcatenations.find(fragment.objectId);
    if (open != mOpenConcatenations.end()) {
        // A start flag has no effect while the object is open. Hits of 10 to 20, 15 to 30 and 16
        // to 18 give 10 to 30.
        open->second.end = std::max(open->second.end, fragment.end);
    } else if (hit.IsSequenceStart()) {
        open = mOpenConcatenations.emplace(fragment.objectId, fragment).first;
        mOpenBegins.insert(fragment.begin);
    } else {
        return;
    }
    if (!hit.IsSequenceEnd()) return;

    // This copy is still needed after the span has been moved and its entry erased.
    const std::int64_t begin = open->second.begin;
    mCompleteConcatenations.emplace(begin, std::move(open->second));
    mOpenConcatenations.erase(open);
    // Erasing by value would also remove the other open spans with this begin time.
    mOpenBegins.erase(mOpenBegins.find(begin));
    Release(spans);
}

void CmDataConcatenator::Finish(std::vector<SmObjectSpan>& spans) {
    for (const auto& [objectId, span] : mOpenConcatenations) mCompleteConcatenations.emplace(span.begin, span);
    mOpenConcatenations.clear();
    mOpenBegins.clear();
    Release(spans);
}

void CmDataConcatenator::Release(std::vector<SmObjectSpan>& spans) {
    auto next = mCompleteConcatenations.begin();
    // Later spans wait, because the open one must come before them in the output. One with an
    // equal begin can go at once.
    while (next != mCompleteConcatenations.end() && (mOpenBegins.empty() || next->first <= *mOpenBegins.begin())) {
        spans.push_back(std::move(next->second));
        next = mCompleteConcatenations.erase(next);
    }
}

void CmDataExpander::Transform(const CmSearchEngineData& hit, std::vector<SmObjectSpan>& spans) {
    if (hit.IsSequenceStart()) ++mOpenSequences;
    if (mOpenSequences > 0) {
        SmObjectSpan sample = ToSpan(hit);
        if (!mHeldSamples.empty() && sample.begin > mHeldSamples.front().begin) {
            // All held samples get the same end, whatever their hits reported.
            for (SmObjectSpan& held : mHeldSamples) held.end = sample.begin;
            Finish(spans);
        }
        // A sample that is earlier than the held ones is dropped.
        if (mHeldSamples.empty() || sample.begin == mHeldSamples.front().begin)
            mHeldSamples.push_back(std::move(sample));
    }
    // The count goes down only after the sample was taken, so the hit that ends the sequence is
    // included and keeps its own end.
    if (hit.IsSequenceEnd() && --mOpenSequences == 0) Finish(spans);
}

void CmDataExpander::Finish(std::vector<SmObjectSpan>& spans) {
    for (SmObjectSpan& held : mHeldSamples) spans.push_back(std::move(held));
    mHeldSamples.clear();
}

}  // namespace NmToolkit
