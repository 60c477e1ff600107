// A text with a time that travels with the media: a log entry, a changed configuration.
//
// It is made from a text or from a metadata packet and turns into the other form when somebody asks for it.
// Threads: any number may ask. Failures: an event without text has no byte form, so GetDataSize and GetDataPointer
// then throw std::bad_alloc; whoever sends events catches std::exception.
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
    // Copies the packet and takes its time.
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
    // At least one form is there, and neither goes once it is.
    mutable std::unique_ptr<const std::string> mText NM_GUARDED_BY(mSection);
    mutable std::unique_ptr<const NmMediaProcessing::CmGenericMetaDataStreamPacket> mPacket NM_GUARDED_BY(mSection);
};

}  // namespace NmToolkit
