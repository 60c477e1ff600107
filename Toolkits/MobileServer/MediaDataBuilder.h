// Turns media responses into data objects with properties. The payloads are moved, so a response can be used only once.
//
// Not thread-safe. The result is null if the payloads are not usable packets. Failures: those of CmMediaDataFactory.
#pragma once

#include <cstdint>
#include <memory>

#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/MobileServerProtocol/MediaResponse.h"

namespace NmToolkit {

class CmMediaDataBuilder {
public:
    using Response = NmMobileServerCommunication::CmMediaResponse;

    // Returns true if the response says that there is no picture.
    static bool IsEmptyResponse(const Response& response);
    // Returns the time of the first picture. The response must not be empty.
    static NmTimeStamp::CmTimeStamp GetRecordTime(const Response& response);

    // `requested` is a set of SmSourceProperty flags.
    std::unique_ptr<ImData> BuildPicture(const Response& response, std::uint32_t requested);
    // Always builds a vector, which has the properties of its first picture.
    std::unique_ptr<ImData> BuildRecord(const Response& response, std::uint32_t requested);

private:
    CmMediaDataFactory mFactory;
};

}  // namespace NmToolkit
