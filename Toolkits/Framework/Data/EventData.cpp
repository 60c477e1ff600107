/*
 * Keeps an event as text, as a packet or as both. The constructor sets one form, and the first
 * request for the other builds and stores it under mSection. Because a stored form is not
 * replaced, the reference that GetPacket returns stays valid after the lock is released, for as
 * long as the event lives.
 */
#include "Toolkits/Framework/Data/EventData.h"

#include <new>
#include <utility>

namespace NmToolkit {

using NmMediaProcessing::CmGenericMetaDataStreamPacket;

CmEventData::CmEventData(const CmGenericMetaDataStreamPacket& packet, std::unique_ptr<ImPropertySet> properties)
    : mProperties(std::move(properties)),
      mTime(packet.GetTimeStamp()),
      mPacket(std::make_unique<CmGenericMetaDataStreamPacket>(packet)) {}

CmEventData::CmEventData(std::string text, const NmTimeStamp::CmTimeStamp& time,
                         std::unique_ptr<ImPropertySet> properties)
    : mProperties(std::move(properties)), mTime(time), mText(std::make_unique<std::string>(std::move(text))) {}

ImData* CmEventData::Clone() const {
    std::unique_ptr<ImPropertySet> properties(mProperties ? mProperties->Clone() : nullptr);
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    // The packet is preferred because it also carries its own time. Without a packet, mText must
    // be set.
    if (mPacket) return new CmEventData(*mPacket, std::move(properties));
    return new CmEventData(*mText, mTime, std::move(properties));
}

const CmGenericMetaDataStreamPacket& CmEventData::GetPacket() const {
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    if (!mPacket) {
        // Built in a local variable, so that a failure leaves mPacket empty and a later call
        // starts afresh.
        auto packet = std::make_unique<CmGenericMetaDataStreamPacket>();
        if (!packet->Allocate(mText->size())) throw std::bad_alloc();
        packet->SetReleaseOnDestruction(true);
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(mText->data());
        if (!packet->SetPayload(bytes, mText->size()) ||
            !packet->SetMetadataKind(NmMediaProcessing::SmMetaDataKind::Event) || !packet->SetSequenceNumber(0) ||
            !packet->SetTimeStamp(mTime))
            throw std::bad_alloc();
        mPacket = std::move(packet);
    }
    return *mPacket;
}

std::string CmEventData::GetEventText() const {
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    if (!mText) {
        const auto* bytes = reinterpret_cast<const char*>(mPacket->GetPayload());
        // The length marks the end, so zero bytes within the payload stay in the text.
        mText = std::make_unique<std::string>(bytes, bytes + mPacket->GetPayloadLength());
    }
    return *mText;
}

}  // namespace NmToolkit
