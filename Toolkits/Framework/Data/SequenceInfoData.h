// The recorded sequence that contains a position. Not thread-safe.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "Primitives/TimeStamp/TimeSlice.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

// Carries two time ranges, its own and that of the sequence, and no payload. The sequence is
// reached only through the two sequence getters.
class CmSequenceInfoData : public ImSequenceInfoData {
public:
    CmSequenceInfoData(const NmTimeStamp::CmTimeStamp& begin, const NmTimeStamp::CmTimeStamp& end,
                       const NmTimeStamp::CmTimeSlice& sequence, std::unique_ptr<ImPropertySet> properties)
        : mBegin(begin), mEnd(end), mProperties(std::move(properties)), mSequence(sequence) {}

    std::int64_t GetBeginTimeStamp() const override { return mBegin.GetAsMilliseconds(); }
    std::int64_t GetEndTimeStamp() const override { return mEnd.GetAsMilliseconds(); }
    // Goes with the null pointer below: a reader that copies this many bytes never touches the
    // pointer.
    std::uint64_t GetDataSize() const override { return 0; }
    const std::uint8_t* GetDataPointer() const override { return nullptr; }
    const ImProperty* GetProperty(const std::string& name) const override {
        return mProperties ? mProperties->GetProperty(name) : nullptr;
    }
    // The property set has a single owner, so the clone needs a copy of it. A missing set stays
    // missing.
    ImData* Clone() const override {
        return new CmSequenceInfoData(mBegin, mEnd, mSequence,
                                      std::unique_ptr<ImPropertySet>(mProperties ? mProperties->Clone() : nullptr));
    }
    // Reads the sequence, not mBegin, which may be a different time.
    std::int64_t GetSequenceBeginTimeStamp() const override { return mSequence.GetBegin().GetAsMilliseconds(); }
    std::int64_t GetSequenceEndTimeStamp() const override { return mSequence.GetEnd().GetAsMilliseconds(); }

private:
    NmTimeStamp::CmTimeStamp mBegin, mEnd;
    std::unique_ptr<ImPropertySet> mProperties;
    // Held by value, so the caller's slice may go away after construction.
    NmTimeStamp::CmTimeSlice mSequence;
};

}  // namespace NmToolkit
