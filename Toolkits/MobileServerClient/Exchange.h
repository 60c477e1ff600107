// The error handling that the command channel and the media channel share.
#pragma once

#include "Toolkits/MobileServerClient/Channels.h"
#include "Toolkits/MobileServerProtocol/Errors.h"

namespace NmMobileServerCommunication {

// Runs a step of an exchange. If it fails, closes the connection and throws a channel error with the given message.
template <class Step>
auto RunOrClose(ImBaseCommunicationChannel& socket, const std::string& location, const char* failure,
                CmMobileServerChannelError::SmCode code, Step step) {
    try {
        return step();
    } catch (const NmError::CmError& cause) {
        socket.CloseConnection();
        throw CmMobileServerChannelError(location, failure, code, cause);
    } catch (...) {
        socket.CloseConnection();
        throw;
    }
}

}  // namespace NmMobileServerCommunication
