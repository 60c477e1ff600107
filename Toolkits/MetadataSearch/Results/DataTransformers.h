// The first stage of a search, which turns the hits of one query into the spans during which its property held.
//
// Each query has its own transformer. If the hits come in the order of their begin times, so do the spans.
//
// Not thread-safe. Failures: only std::bad_alloc.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "Toolkits/MetadataSearch/Results/SearchEngineData.h"

namespace NmToolkit {

// One property held for one object from begin up to, but not including, end. If they are equal, it held at that
// instant.
struct SmObjectSpan {
    std::int64_t begin = 0, end = 0;  // The end is never before the start.
    std::string objectId;             // Empty if the property describes the whole scene.
    std::size_t property = 0;         // The position among the properties of the search. The query group sets it.
};

class ImDataTransformer {
public:
    virtual ~ImDataTransformer() = default;
    // Appends the spans that this hit completes. A hit that ends before it begins counts as an instant.
    virtual void Transform(const CmSearchEngineData& hit, std::vector<SmObjectSpan>& spans) = 0;
    // Appends everything that is still held back. Call it after the last hit.
    virtual void Finish(std::vector<SmObjectSpan>& spans) = 0;
};

// For tracked objects: joins the hits of each appearance of an object into one span. A complete span is held back while
// an appearance that began earlier is still open.
class CmDataConcatenator : public ImDataTransformer {
public:
    void Transform(const CmSearchEngineData& hit, std::vector<SmObjectSpan>& spans) override;
    void Finish(std::vector<SmObjectSpan>& spans) override;

private:
    void Release(std::vector<SmObjectSpan>& spans);

    std::map<std::string, SmObjectSpan> mOpenConcatenations;            // By object id.
    std::multiset<std::int64_t> mOpenBegins;                            // Their begin times.
    std::multimap<std::int64_t, SmObjectSpan> mCompleteConcatenations;  // By begin time.
};

// For objects that are not tracked: extends each hit of a sequence to the begin time of the next later hit.
class CmDataExpander : public ImDataTransformer {
public:
    void Transform(const CmSearchEngineData& hit, std::vector<SmObjectSpan>& spans) override;
    void Finish(std::vector<SmObjectSpan>& spans) override;

private:
    std::int64_t mOpenSequences = 0;         // Negative after more ends than starts.
    std::vector<SmObjectSpan> mHeldSamples;  // They all have the same begin time.
};

}  // namespace NmToolkit
