// Sends the last command of a closed stream or an ended session on a thread of its own, so that closing one waits for
// no server. The thread runs only while there is something to send.
//
// A server that has fallen silent gets no farewell: its own timeouts end the streams and sessions. When the process
// ends, the farewells that are due are still sent. That takes about a second for each silent server.
//
// Thread-safe. Failures are ignored.
#pragma once

#include <memory>

#include "Toolkits/MobileServerClient/ServerLink.h"

namespace NmMobileServerCommunication {

void SendFarewell(std::unique_ptr<CmServerLink> link, const CmCommandRequest& request) noexcept;
// Returns when all farewells have been sent. For tests; no other thread may send one meanwhile.
void AwaitFarewells();

}  // namespace NmMobileServerCommunication
