// One packet as a data object. Clones share the packet and the properties, so the payload is never copied between the
// receiver and the host.
//
// Threads: an object is immutable, so any number of threads may read it.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <string>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteData.h"
#include "Primitives/CountedPtr/CountedPtr.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

using CmSharedPacket = NmCountedPtr::CmCountedPtrTSFast<NmMediaProcessing::CmGenericByteData>;
using CmSharedPropertySet = NmCountedPtr::CmCountedPtrTSFast<ImPropertySet>;

class CmMediaData : public ImMediaData {
public:
    // The body is the part of the packet that holds the encoded media.
    CmMediaData(CmSharedPacket packet, const std::uint8_t* body, std::uint64_t bodySize, CmSharedPropertySet properties,
                const NmTimeStamp::CmTimeStamp& begin, const NmTimeStamp::CmTimeStamp& end);
    // An overload for callers that already have the packet's pointer and size.
    CmMediaData(CmSharedPacket packet, const std::uint8_t* data, std::uint64_t size, const std::uint8_t* body,
                std::uint64_t bodySize, CmSharedPropertySet properties, const NmTimeStamp::CmTimeStamp& begin,
                const NmTimeStamp::CmTimeStamp& end)
        : mProperties(std::move(properties)),
          mPacket(std::move(packet)),
          mData(data),
          mSize(size),
          mBody(body),
          mBodySize(bodySize),
          mBegin(begin),
          mEnd(end) {}
    // Creates an object with no data and the time 1970-01-01.
    explicit CmMediaData(CmSharedPropertySet properties);

    std::int64_t GetBeginTimeStamp() const override { return mBegin.GetAsMilliseconds(); }
    std::int64_t GetEndTimeStamp() const override { return mEnd.GetAsMilliseconds(); }
    std::uint64_t GetDataSize() const override { return mSize; }
    const std::uint8_t* GetDataPointer() const override { return mData; }
    const ImProperty* GetProperty(const std::string& name) const override {
        return mProperties ? mProperties->GetProperty(name) : nullptr;
    }
    ImData* Clone() const override { return new CmMediaData(*this); }
    std::uint64_t GetMediaBodySize() const override { return mBodySize; }
    const std::uint8_t* GetMediaBodyPointer() const override { return mBody; }

private:
    CmSharedPropertySet mProperties;
    CmSharedPacket mPacket;  // Null if the object has no data.
    // Cached from the packet, so that reading them takes no lock.
    const std::uint8_t* mData = nullptr;
    std::uint64_t mSize = 0;
    const std::uint8_t* mBody = nullptr;
    std::uint64_t mBodySize = 0;
    NmTimeStamp::CmTimeStamp mBegin, mEnd;
};

}  // namespace NmToolkit
