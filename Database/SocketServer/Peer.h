// What the request handlers know about the client at the other end of their streams.
//
// It is called on the thread that serves the client, and does not throw NmError::CmError.
#pragma once

#include <string>

#include "Database/Events/DatabaseTrace.h"
#include "Database/Events/EventId.h"

namespace NmDatabase {

class ImPeer {
public:
    virtual ~ImPeer() = default;
    // Returns null if nothing is known. It may ask the name service, so call it only when the result is needed.
    virtual const SmConnectionDescription* Describe() = 0;
    virtual bool HasLeft() = 0;
    // Called before a failed login is answered, so that nobody can guess tokens quickly.
    virtual void DelayFailedLogin() {}
    // Returns whether an event has to report that the peer was refused. Later refusals of a series are only counted.
    virtual bool BeginsRefusals(SmEventId /*event*/, const std::string& /*reason*/) { return true; }
};

// Returns the description if a trace session would record it, and null otherwise.
inline const SmConnectionDescription* DescribeForTrace(ImPeer& peer) {
    return AreConnectionsTraced() ? peer.Describe() : nullptr;
}

}  // namespace NmDatabase
