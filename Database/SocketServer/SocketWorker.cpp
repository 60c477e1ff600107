#include "Database/SocketServer/SocketWorker.h"

#include <algorithm>
#include <chrono>
#include <exception>

#include "Database/SocketServer/NameLookup.h"
#include "Primitives/Process/Process.h"

using NmError::CmError;

namespace NmDatabase {
CmSocketWorker::CmSocketWorker(ImSessionFactory& sessions, ImEventSink& events, const SmLogins& logins,
                               const SmClientTimeouts& timeouts, std::size_t readBufferSize,
                               std::size_t writeBufferSize)
    : CmThreadSocketConnection(readBufferSize, writeBufferSize),
      mSessions(sessions),
      mEvents(events),
      mShared(std::make_shared<SmShared>(logins, timeouts)) {
    SetWaitForRead(true);
}

CmSocketWorker::CmSocketWorker(const CmSocketWorker& prototype)
    : ImStreamTypes(),
      ImInputStream(),
      ImOutputStream(),
      CmThreadSocketConnection(prototype),
      ImPeer(),
      mSessions(prototype.mSessions),
      mEvents(prototype.mEvents),
      mShared(prototype.mShared) {
    mHandler.emplace(mSessions.CreateSession(), mShared->logins, mEvents, static_cast<ImPeer&>(*this));
}

CmSocketWorker::~CmSocketWorker() {
    // If no thread could be started, nobody else has done this.
    mShared->pendingLogins.Remove(*this);
    mShared->refused.Remove(*this);
}

std::unique_ptr<NmSocket::CmThreadSocketConnection> CmSocketWorker::Clone() {
    ThrowIfServerIsStopping();
    return std::unique_ptr<CmSocketWorker>(new CmSocketWorker(*this));
}

void CmSocketWorker::OnNotServed(const std::exception& error) {
    const std::string reason = "A client could not be connected";
    if (mSessions.IsStopping() || !mShared->refusals.Add(SmEventId::ConnectionRefused, reason, "any address")) return;
    const auto* const own = dynamic_cast<const CmError*>(&error);
    mEvents.PostEvent({SmEventId::ConnectionRefused, SmSeverity::Error,
                       reason + "!\n\n" + (own != nullptr ? own->GetDescription() : error.what())});
}

void CmSocketWorker::Start(NmSocket::CmStreamSocketConnection& connection, NmSocket::SmFinishedConnections& owner) {
    MakeRoom(connection.GetDescriptor());
    if (mShared->pendingLogins.GetCount() == 0) mShared->mostPendingLogins = MostPendingLogins;
    mShared->pendingLogins.EndSurplus(mShared->mostPendingLogins);
    StartThread(connection, owner);
}

void CmSocketWorker::StartThread(NmSocket::CmStreamSocketConnection& connection,
                                 NmSocket::SmFinishedConnections& owner) {
    CmPendingLogins& clients = mReasonToRefuse.empty() ? mShared->pendingLogins : mShared->refused;
    const auto deadline = NmThread::CmDeadline::After(NmTimeStamp::CmTimeSpan::FromSeconds(1));
    for (bool hasMadeRoom = false;; hasMadeRoom = true) {
        clients.Add(*this, connection.GetRemoteAddress());
        try {
            return CmThreadSocketConnection::Start(connection, owner);
        } catch (const CmError&) {
            clients.Remove(*this);
            const std::size_t pending = mShared->pendingLogins.GetCount();
            if (deadline.IsOver() || (pending == 0 && !hasMadeRoom)) throw;
            // The recordings need threads too, so from now on they get a quarter of those that the pending logins hold.
            if (!hasMadeRoom) mShared->mostPendingLogins = std::max<std::size_t>(pending / 4 * 3, 1);
            mShared->pendingLogins.EndSurplus(mShared->mostPendingLogins);
        }
        NmThread::CmClock::Sleep(std::chrono::milliseconds(5));  // The threads of those clients need a moment to end.
    }
}

void CmSocketWorker::OnRound() {
    for (const CmEventSeries::SmSeries& each : mShared->refusals.TakeEnded())
        mEvents.PostEvent(
            {each.id, SmSeverity::Info,
             each.reason + ", " + std::to_string(each.count) + " more times (CLIENT : " + each.source + ")"});
}

void CmSocketWorker::MakeRoom(int descriptor) {
    const int limit = NmProcess::CmProcess::GetUpperFileHandlesLimit(), most = limit / 4 * 3;
    const int used = CountDescriptors(descriptor, most);
    if (used < most || mShared->pendingLogins.EndOne()) return;
    mReasonToRefuse = "The server has no room for another client, because it uses " + std::to_string(used) + " of " +
                      std::to_string(limit) + " possible file descriptors.";
    // Those that are being refused must not take the rest.
    if (used >= limit / 8 * 7) mShared->refused.EndOne();
}

int CmSocketWorker::CountDescriptors(int newest, int most) {
    int& used = mShared->usedDescriptors;
    // Counting takes long. The system gives a new connection the smallest number that is free, so at least that many
    // are in use.
    used = std::max(used + 1, newest);
    if (used >= most) used = NmProcess::CmProcess::GetOpenFileHandlesCount();
    return used;
}

void CmSocketWorker::Stop() {
    mStopped.Set();
    CmThreadSocketConnection::Stop();
    ShutdownRead();
}

bool CmSocketWorker::Serve() {
    try {
        return CmThreadSocketConnection::Serve();
    } catch (const CmError&) {
        throw;
    } catch (const std::exception& error) {
        // The base class would not log this. The session goes first, in case memory has run out.
        OnServeEnd();
        mEvents.LogError("The connection of " + mClient.remoteAddress + ":" + std::to_string(mClient.remotePort) +
                         " ended with an unexpected error: " + error.what());
        return false;
    }
}

void CmSocketWorker::OnServeStart() {
    mClient = {{}, GetRemoteAddress(), GetRemotePort(), /*served=*/true};
    TraceSocketWorkerServeStart(this, DescribeForTrace(*this));
    ThrowIfServerIsStopping();
    SetThreadName("SocketWorker:" + mClient.remoteAddress);
    SetTCPNoDelay(true);
    SetMode(Blocking);
    if (mReasonToRefuse.empty())
        AwaitLogin();
    else
        Refuse();
}

void CmSocketWorker::AwaitLogin() {
    const SmClientTimeouts& timeouts = mShared->timeouts;
    mLoginDeadline = NmThread::CmDeadline::After(timeouts.login);
    SetPeerTimeout(timeouts.login, NmSocket::SmPeerMust::Read);
    while (!mHandler->IsAuthenticated()) mHandler->Process(*this, *this);
    mShared->pendingLogins.Remove(*this);
    SetPeerTimeout(timeouts.vanished, NmSocket::SmPeerMust::Read);
    mLoginDeadline.reset();
}

// A client that has closed its sending side may still read the answer, so only Stop shortens the delay.
void CmSocketWorker::DelayFailedLogin() { mStopped.Wait(mShared->timeouts.failedLogin); }

bool CmSocketWorker::BeginsRefusals(SmEventId event, const std::string& reason) {
    return mShared->refusals.Add(event, reason, mClient.remoteAddress);
}

// Ends the connection as soon as the client has been told, or is silent.
void CmSocketWorker::Refuse() {
    if (mShared->refusals.Add(SmEventId::ConnectionRefused, "A client was refused for lack of descriptors",
                              "any address"))
        mEvents.PostEvent({SmEventId::ConnectionRefused, SmSeverity::Error,
                           "The client at " + mClient.remoteAddress + ":" + std::to_string(mClient.remotePort) +
                               " was refused. " + mReasonToRefuse +
                               " Raise the limit of open files of the system's service or user."});
    mHandler->RefuseClient(mReasonToRefuse);
    mLoginDeadline = NmThread::CmDeadline::After(mShared->timeouts.login);
    while (!mHandler->HasToldReason()) mHandler->Process(*this, *this);
    CmThreadSocketConnection::Stop();
}

bool CmSocketWorker::OnServeEnd() {
    mShared->pendingLogins.Remove(*this);
    mShared->refused.Remove(*this);
    mHandler.reset();
    TraceSocketWorkerServeEnd(this, DescribeForTrace(*this));
    return true;
}

// Only an exception ends this, usually the one for the end of the stream.
void CmSocketWorker::ReadyForRead() {
    for (;;) {
        mHandler->Process(*this, *this);
        if (mHandler->IsAuthenticated()) continue;
        mShared->pendingLogins.Add(*this, mClient.remoteAddress);
        AwaitLogin();
    }
}

std::size_t CmSocketWorker::Read(void* buffer, std::size_t count, std::uint32_t mode) {
    // Checking afterwards also refuses a request that arrives during a long wait.
    const std::size_t done = mLoginDeadline ? ReadUntil(*mLoginDeadline, buffer, count)
                                            : CmThreadSocketConnection::Read(buffer, count, mode);
    ThrowIfServerIsStopping();
    return done;
}

std::size_t CmSocketWorker::ReadUntil(const NmThread::CmDeadline& deadline, void* buffer, std::size_t count) {
    for (;;) {
        if (deadline.IsOver()) NM_THROW(CmError, "The client has not logged in in time");
        bool read = true, write = false, exception = false;
        WaitForActivity(read, write, exception, deadline.GetRemaining());
        // Over TLS, the bytes that have arrived may be too few for a result.
        if (const std::size_t done = CmThreadSocketConnection::Read(buffer, count, NonBlocking); done > 0) return done;
    }
}

const SmConnectionDescription* CmSocketWorker::Describe() {
    if (!mClient.remoteHostName.empty()) return &mClient;
    mClient.remoteHostName = mClient.remoteAddress;
    if (mSessions.IsStopping()) return &mClient;
    ShortenNameLookups();  // Nothing can cancel a lookup, and Stop waits for this thread.
    try {
        mClient.remoteHostName = GetRemoteHostname();
    } catch (const CmError&) {
        // The address serves as the name.
    }
    return &mClient;
}

void CmSocketWorker::ThrowIfServerIsStopping() const {
    if (mSessions.IsStopping()) NM_THROW(CmError, "Connection refused, server stopping");
}

}  // namespace NmDatabase
