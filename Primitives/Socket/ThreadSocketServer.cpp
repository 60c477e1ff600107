#include "Primitives/Socket/ThreadSocketServer.h"

#include <exception>
#include <map>
#include <memory>
#include <utility>

#include "Primitives/Thread/Deadline.h"

using NmError::CmError;
using NmTimeStamp::CmTimeSpan;

namespace NmSocket {

static constexpr CmTimeSpan ListenTimeout = CmTimeSpan::FromMinutes(1);
static constexpr CmTimeSpan Pause = CmTimeSpan::FromMilliseconds(500);
static constexpr CmTimeSpan Grace = CmTimeSpan::FromSeconds(2);

// The connections that are being served. Only the server's thread uses this class.
class CmThreadSocketServer::CmServing {
public:
    explicit CmServing(CmStreamSocketServer& listener) : mListener(listener), mFinished(listener) {}

    // Returns false if the connection object refused the connection, or if no thread could be started.
    bool Start(CmStreamSocketConnection& connection, CmThreadSocketConnection& prototype) {
        try {
            std::unique_ptr<CmThreadSocketConnection>& serving = mConnections[&connection];
            serving = prototype.Clone();
            serving->Start(connection, mFinished);
            return true;
        } catch (const std::exception& error) {
            mConnections.erase(&connection);
            mListener.ReleaseConnection(&connection);
            prototype.OnNotServed(error);
            return false;
        }
    }

    // Waits until a connection has finished, but only for a short time.
    void AwaitFinished() { mFinished.changed.Wait(Pause); }

    void ReleaseFinished() {
        for (CmStreamSocketConnection* each : mFinished.TakeAll()) Release(each);
        for (auto next = mConnections.begin(); next != mConnections.end();) {
            const auto& [connection, serving] = *next++;
            if (!serving->IsRunning(false) && !serving->HasReported()) Release(connection);
        }
    }

    void StopAll() {
        const auto deadline = NmThread::CmDeadline::After(Grace);
        for (const auto& [connection, serving] : mConnections) {
            try {
                serving->Stop();
            } catch (const CmError&) {  // Thrown by an override.
                serving->CmThreadSocketConnection::Stop();
            }
        }
        do ReleaseFinished();
        while (!mConnections.empty() && mFinished.changed.WaitUntil(deadline));
        // The remaining threads wait for their peers. Closing the connections wakes them.
        for (const auto& [connection, serving] : mConnections) shutdown(connection->GetDescriptor(), SHUT_RDWR);
        while (!mConnections.empty()) Release(mConnections.begin()->first);
    }

private:
    void Release(CmStreamSocketConnection* connection) {
        const auto found = mConnections.find(connection);
        // Join before destroying anything, because the thread may still be running a hook.
        found->second->Join();
        mConnections.erase(found);
        mListener.ReleaseConnection(connection);
    }

    CmStreamSocketServer& mListener;
    SmFinishedConnections mFinished;
    std::map<CmStreamSocketConnection*, std::unique_ptr<CmThreadSocketConnection>> mConnections;
};

CmThreadSocketServer::~CmThreadSocketServer() {
    try {
        Stop();
    } catch (const std::exception&) {
    }
}

std::uint16_t CmThreadSocketServer::Start(std::uint16_t port, CmThreadSocketConnection& prototype, int addressFamily,
                                          const std::string& certificate, bool reusePort) {
    try {
        if (!mStopped)
            NM_THROW(NmError::CmIntegrityError, "The socket connection server is running already!",
                     NmError::CmIntegrityErrorCode::InvalidState);
        port = mListener.Open(port, addressFamily, certificate, reusePort);
        mStopping = false;
        mPrototype = &prototype;
        try {
            Run(nullptr);
        } catch (const CmError&) {
            mListener.Close();
            throw;
        }
        mStopped = false;
        return port;
    } catch (const CmError& cause) {
        NM_THROW(CmThreadSocketError, "Error starting socket connection server!", CmThreadSocketError::StartServer,
                 cause);
    }
}

void CmThreadSocketServer::Stop() {
    if (mStopped) return;
    try {
        if (IsRunning(true)) {
            mStopping = true;
            mListener.Cancel();
            Join();
        }
        mListener.Close();
        mStopped = true;
    } catch (const CmError& cause) {
        mStopping = false;
        NM_THROW(CmThreadSocketError, "Error stopping socket connection server!", CmThreadSocketError::StopServer,
                 cause);
    }
}

bool CmThreadSocketServer::ThreadFunction(void*) {
    CmServing serving(mListener);
    while (!mStopping) {
        // After a failure, wait until a connection finishes, which may free the missing resource.
        if (!ServeNext(serving)) serving.AwaitFinished();
        serving.ReleaseFinished();
    }
    serving.StopAll();
    return true;
}

bool CmThreadSocketServer::ServeNext(CmServing& serving) {
    try {
        auto activity = CmStreamSocketServer::TimedOut;
        CmStreamSocketConnection* const connection = mListener.Listen(ListenTimeout, activity);
        mCannotAccept = false;
        mPrototype->OnRound();
        return connection == nullptr || serving.Start(*connection, *mPrototype);
    } catch (const CmSocketError& error) {
        // After a failed handshake, continue with the next peer without a pause.
        const auto* cause = dynamic_cast<const CmSocketError*>(error.GetNestedError());
        if (cause != nullptr && cause->GetErrorCode() == CmSocketError::Tls) return true;
        // The attempts continue, so only the first of a series is reported.
        if (!std::exchange(mCannotAccept, true)) mPrototype->OnNotServed(error);
        return false;
    } catch (const std::exception&) {
        return false;  // There is no memory for the connection.
    }
}

}  // namespace NmSocket
