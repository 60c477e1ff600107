// A time-stamped string that is delivered along with the media, such as a log entry or a configuration change.
//
// It is created from either a string or a metadata packet, and builds the other form on demand.
//
// Thread-safe. An event with an empty string has no serialized form, so GetDataSize and GetDataPointer throw
// std::bad_alloc. Code that sends events must therefore catch std::exception.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <memory>
#include <string>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

class CmEventData : public ImEventData {
public:
    // Copies the packet and uses its time.
    CmEventData(const NmMediaProcessing::CmGenericMetaDataStreamPacket& packet,
                std::unique_ptr<ImPropertySet> properties);
    CmEventData(std::string text, const NmTimeStamp::CmTimeStamp& time, std::unique_ptr<ImPropertySet> properties);

    std::int64_t GetBeginTimeStamp() const override { return mTime.GetAsMilliseconds(); }
    std::int64_t GetEndTimeStamp() const override { return mTime.GetAsMilliseconds(); }
    std::uint64_t GetDataSize() const override { return GetPacket().GetLength(); }
    const std::uint8_t* GetDataPointer() const override { return GetPacket().GetData(); }
    const ImProperty* GetProperty(const std::string& name) const override {
        return mProperties ? mProperties->GetProperty(name) : nullptr;
    }
    ImData* Clone() const override;
    std::string GetEventText() const override;

private:
    const NmMediaProcessing::CmGenericMetaDataStreamPacket& GetPacket() const;

    const std::unique_ptr<ImPropertySet> mProperties;
    const NmTimeStamp::CmTimeStamp mTime;
    mutable NmThread::CmCriticalSection mSection{"CmEventData"};
    // At least one of the two forms is set. Once set, a form never changes.
    mutable std::unique_ptr<const std::string> mText NM_GUARDED_BY(mSection);
    mutable std::unique_ptr<const NmMediaProcessing::CmGenericMetaDataStreamPacket> mPacket NM_GUARDED_BY(mSection);
};

}  // namespace NmToolkit
