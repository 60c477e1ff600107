/*
 * Runs one client connection on behalf of a request dispatcher, and turns the interest of the
 * dispatcher into a wait on the socket or an event. Start stores the socket, OnServeStart
 * configures it and creates mDispatcher, and the wait and the two Ready calls rely on mDispatcher
 * until OnServeEnd destroys it.
 */
#include "Toolkits/MetadataSearch/Server/ServerConnectionGateway.h"

#include <poll.h>

#include <vector>

#include "Primitives/Error/Print.h"
#include "Primitives/Socket/SocketConnection.h"
#include "Primitives/Thread/DebugLine.h"
#include "Primitives/Thread/MultiWait.h"
#include "Toolkits/MetadataSearch/Results/QueryError.h"
#include "Toolkits/MetadataSearch/Wire/Protocol.h"

namespace NmToolkit {

using NmError::CmError;
using NmThread::CmMultiWaitOS;

std::unique_ptr<NmSocket::CmThreadSocketConnection> CmServerConnectionGateway::Clone() {
    return std::make_unique<CmServerConnectionGateway>(mCollection);
}

void CmServerConnectionGateway::Start(NmSocket::CmStreamSocketConnection& connection,
                                      NmSocket::SmFinishedConnections& owner) {
    // Must come before the call of the base class, because the serving thread uses mSocket in
    // OnServeStart.
    mSocket = &connection;
    CmThreadSocketConnection::Start(connection, owner);
}

bool CmServerConnectionGateway::Serve() {
    try {
        return CmThreadSocketConnection::Serve();
    } catch (...) {
        // A client that is still there learns no reason.
        const std::string cause = DescribeCurrentError();
        if (!HasPeerClosed()) NmThread::WriteDebugLine("Search server: a connection was closed: " + cause);
        // The base class survives only a std::exception.
        NM_THROW(CmError, cause);
    }
}

void CmServerConnectionGateway::OnServeStart() {
    NmError::PrintToOutput("Connection established");
    SetMode(Blocking);
    SetSendBufferSize(NmSearchWire::BufferSize);
    SetReceiveBufferSize(NmSearchWire::BufferSize);
    mSocket->SetTCPNoDelay(true);
    mDispatcher.emplace(*this, *this, mCollection);
}

bool CmServerConnectionGateway::OnServeEnd() {
    NmError::PrintToOutput("Connection disconnected");
    mDispatcher.reset();
    return true;
}

void CmServerConnectionGateway::WaitForActivity(bool& read, bool& write, bool& exception,
                                                NmTimeStamp::CmTimeSpan timeout) {
    const SmInterest interest = mDispatcher->GetInterest();
    write = exception = false;
    // The parser may already hold bytes that the client sent ahead. Polling the socket does not
    // report those, so a request that has arrived could otherwise wait for the next one.
    read = interest.read && mDispatcher->HasBufferedInput();
    if (read) return;

    // Input comes first, so that a stream of results cannot delay a stop request.
    std::vector<CmMultiWaitOS::SmSource> sources;
    if (interest.read) sources.emplace_back(mSocket->GetDescriptor(), POLLIN);
    if (interest.write) sources.emplace_back(mSocket->GetDescriptor(), POLLOUT);
    if (interest.event) sources.emplace_back(*interest.event);
    // A handler without any interest, such as one whose configuration failed, has nothing left to
    // do.
    if (sources.empty()) return Stop();
    // The result is an index into sources. Input, if wanted, is at 0; any other source counts as
    // write, even the event. With read and event, index 1 leads to ReadyForWrite, which collects
    // the results. After a timeout all flags are false.
    if (const auto ready = CmMultiWaitOS::WaitAny(sources, NmThread::CmDeadline::After(timeout))) {
        read = interest.read && *ready == 0;
        write = !read;
    }
}

}  // namespace NmToolkit
