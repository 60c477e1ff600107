// The common base of everything that a mobile server answers.
#pragma once

#include <cstdint>

namespace NmMobileServerCommunication {

enum class SmResponseType : std::uint32_t { Command = 0, Media = 1 };

class ImResponse {
public:
    virtual ~ImResponse() = default;
    virtual SmResponseType GetResponseType() const = 0;
};

}  // namespace NmMobileServerCommunication
