/*
 * Sorts out whether a response holds pictures, when they begin, and what data objects and
 * properties they give. A response is either single or a composite, whose parts are responses
 * themselves; a dynamic cast tells them apart. Callers check for emptiness first, may then read
 * the time, and build last. Each packet gets a property set made from its own response, so what
 * one part carries does not leak into another.
 */
#include "Toolkits/MobileServer/MediaDataBuilder.h"

#include <vector>

#include "Toolkits/Framework/Properties/SourcePropertySet.h"

namespace NmToolkit {
namespace {

using NmMobileServerCommunication::CmCompositeMediaResponse;
using NmMobileServerCommunication::CmMediaResponse;
using NmTimeStamp::CmTimeStamp;

// The properties that are both requested and present in a response.
class CmMobileServerPropertySet final : public CmSourcePropertySet {
public:
    CmMobileServerPropertySet(const CmMediaResponse& response, std::uint32_t requested) {
        if (const auto* times = response.GetNativeSyncPointTimes()) {
            // A default time stamp stands for a missing neighbour, so the property stays unset
            // instead of reporting that time.
            if ((requested & SmSourceProperty::PreviousBeginTime) && times->PreviousSyncPoint != CmTimeStamp())
                mPreviousBeginTime.emplace(times->PreviousSyncPoint.GetAsMilliseconds());
            if ((requested & SmSourceProperty::NextBeginTime) && times->NextSyncPoint != CmTimeStamp())
                mNextBeginTime.emplace(times->NextSyncPoint.GetAsMilliseconds());
        }
        if (const auto* playback = response.GetNativePlayback()) {
            if (requested & SmSourceProperty::HasMotion) mHasMotion.emplace(playback->HasMotion != 0);
            if (requested & SmSourceProperty::SequenceNumber)
                mSequenceNumber.emplace(static_cast<std::int64_t>(playback->SequenceNumber));
        }
        if (const auto* signature = response.GetSignature();
            signature && (requested & SmSourceProperty::RecordedSignatures))
            mSignatures.emplace(signature->Data);
        if (const auto& mask = response.GetPrivacyMask(); mask && (requested & SmSourceProperty::PrivacyMask))
            mPrivacyMask = {mask, &mask->Property};
    }
};

CmMediaDataFactory::Properties CreatePropertySet(const CmMediaResponse& response, std::uint32_t requested) {
    return std::make_unique<CmMobileServerPropertySet>(response, requested);
}

}  // namespace

bool CmMediaDataBuilder::IsEmptyResponse(const Response& response) {
    // Without a main header, only a composite with at least one part counts as having a picture.
    if (const auto* main = response.GetMainHeader()) return main->DataLength == 0;
    const auto* composite = dynamic_cast<const CmCompositeMediaResponse*>(&response);
    return composite == nullptr || composite->GetResponses().empty();
}

CmTimeStamp CmMediaDataBuilder::GetRecordTime(const Response& response) {
    const auto* composite = dynamic_cast<const CmCompositeMediaResponse*>(&response);
    // front() of an empty list is undefined, which is why IsEmptyResponse has to be asked first.
    return (composite ? *composite->GetResponses().front() : response).GetMainHeader()->TimeStamp;
}

std::unique_ptr<ImData> CmMediaDataBuilder::BuildPicture(const Response& response, std::uint32_t requested) {
    return mFactory.CreateMediaDataFromPacket(response.GetMediaData(), response.GetMainHeader()->TimeStamp,
                                              CreatePropertySet(response, requested));
}

std::unique_ptr<ImData> CmMediaDataBuilder::BuildRecord(const Response& response, std::uint32_t requested) {
    const auto* composite = dynamic_cast<const CmCompositeMediaResponse*>(&response);
    if (composite == nullptr)
        return mFactory.CreateMediaData(std::vector{response.GetMediaData()}, response.GetMainHeader()->TimeStamp, {},
                                        CreatePropertySet(response, requested));
    std::vector<CmSharedByteBuffer> packets;
    CmMediaDataFactory::SubProperties properties;
    for (const auto& part : composite->GetResponses()) {
        // Packets and property sets are pushed in step, so that entry i of both lists belongs to
        // the same part.
        packets.push_back(part->GetMediaData());
        properties.push_back(CreatePropertySet(*part, requested));
    }
    // The first part's set moves away with the list, so the whole gets a second one made from the
    // same part. Its time stays the default one.
    return mFactory.CreateMediaData(packets, CmTimeStamp(), std::move(properties),
                                    CreatePropertySet(*composite->GetResponses().front(), requested));
}

}  // namespace NmToolkit
