// One hit as a search engine's query reported it. Not thread-safe.
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "Toolkits/Framework/Data/SearchData.h"

namespace NmToolkit {

// A hit while the engine is still writing it.
struct SmSearchEngineResult {
    NmTimeStamp::CmTimeStamp begin, end;
    bool sequenceStart = false;
    bool sequenceEnd = false;
    std::string objectId;
    std::unique_ptr<CmPropertySet> properties;  // May be null.
    CmSearchData::Bytes payload;                // May be null.
};

// GetText returns the object id. A clone is a plain CmSearchData without the sequence flags.
class CmSearchEngineData : public CmSearchData {
public:
    explicit CmSearchEngineData(SmSearchEngineResult&& result)
        : CmSearchData(result.begin, result.end, result.objectId, std::move(result.payload),
                       std::move(result.properties)),
          mSequenceStart(result.sequenceStart),
          mSequenceEnd(result.sequenceEnd) {}

    bool IsSequenceStart() const { return mSequenceStart; }
    bool IsSequenceEnd() const { return mSequenceEnd; }

private:
    const bool mSequenceStart, mSequenceEnd;
};

}  // namespace NmToolkit
