// One media response, which is a set of headers and a payload, or the several responses of one pulled body.
//
// A response is filled by one thread and then handed over whole. Failures: only std::bad_alloc.
#pragma once

#include <memory>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

#include "Toolkits/Framework/Data/MediaDataByteBuffer.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"
#include "Toolkits/MobileServerProtocol/MediaHeaders.h"
#include "Toolkits/MobileServerProtocol/Response.h"

namespace NmMobileServerCommunication {

// A valid mask as it was received and as it was parsed. All responses that it applies to share one object.
struct SmMaskInForce : SmNativePrivacyMask {
    NmToolkit::CmPrivacyMaskProperty Property;
};
using CmSharedMask = std::shared_ptr<const SmMaskInForce>;

class CmMediaResponse : public ImResponse {
public:
    SmResponseType GetResponseType() const override { return SmResponseType::Media; }

    // These return null if the response does not have that header.
    const SmMainHeader* GetMainHeader() const { return Find<SmMainHeader>(); }
    const SmMainHeaderEx* GetMainHeaderEx() const { return Find<SmMainHeaderEx>(); }
    const SmSizesHeader* GetSizesHeader() const { return Find<SmSizesHeader>(); }
    const SmLiveEventsHeader* GetLiveEventsHeader() const { return Find<SmLiveEventsHeader>(); }
    const SmPlaybackHeader* GetPlaybackHeader() const { return Find<SmPlaybackHeader>(); }
    const SmNativeMainHeader* GetNativeMainHeader() const { return Find<SmNativeMainHeader>(); }
    const SmNativeSyncPointTimes* GetNativeSyncPointTimes() const { return Find<SmNativeSyncPointTimes>(); }
    const SmNativePlayback* GetNativePlayback() const { return Find<SmNativePlayback>(); }
    const SmNativeSignature* GetSignature() const { return Find<SmNativeSignature>(); }
    // Returns the mask that is in force for this response, which may have arrived with an earlier one.
    const CmSharedMask& GetPrivacyMask() const { return mMask; }
    // Returns null if there is no payload.
    const NmToolkit::CmSharedByteBuffer& GetMediaData() const { return mMediaData; }

    template <class Header>
    const Header& SetHeader(Header header) {
        return std::get<std::optional<Header>>(mHeaders).emplace(std::move(header));
    }
    void SetPrivacyMask(CmSharedMask mask) { mMask = std::move(mask); }
    void SetMediaData(NmToolkit::CmSharedByteBuffer data) { mMediaData = std::move(data); }

private:
    template <class... Headers>
    using Optionals = std::tuple<std::optional<Headers>...>;

    template <class Header>
    const Header* Find() const {
        const auto& header = std::get<std::optional<Header>>(mHeaders);
        return header ? &*header : nullptr;
    }

    Optionals<SmMainHeader, SmMainHeaderEx, SmSizesHeader, SmLiveEventsHeader, SmPlaybackHeader, SmNativeMainHeader,
              SmNativeSyncPointTimes, SmNativePlayback, SmNativeSignature>
        mHeaders;
    CmSharedMask mMask;
    NmToolkit::CmSharedByteBuffer mMediaData;
};

// It has no headers and no payload of its own.
class CmCompositeMediaResponse : public CmMediaResponse {
public:
    void AddResponse(std::unique_ptr<CmMediaResponse> response) { mResponses.push_back(std::move(response)); }
    const std::vector<std::unique_ptr<CmMediaResponse>>& GetResponses() const { return mResponses; }

private:
    std::vector<std::unique_ptr<CmMediaResponse>> mResponses;
};

}  // namespace NmMobileServerCommunication
