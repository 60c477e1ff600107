#include "Database/SocketServer/SocketWorker.h"

#include <exception>

using NmError::CmError;

namespace NmDatabase {

static constexpr auto StopCheckInterval = NmTimeStamp::CmTimeSpan::FromSeconds(2);

CmSocketWorker::CmSocketWorker(ImSessionFactory& sessions, ImEventSink& events, std::uint16_t authenticationMethods,
                               std::size_t readBufferSize, std::size_t writeBufferSize)
    : CmThreadSocketConnection(readBufferSize, writeBufferSize),
      mSessions(sessions),
      mEvents(events),
      mAuthenticationMethods(authenticationMethods) {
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
      mAuthenticationMethods(prototype.mAuthenticationMethods) {
    mHandler.emplace(mSessions.CreateSession(), mAuthenticationMethods, mEvents, static_cast<ImPeer&>(*this));
}

std::unique_ptr<NmSocket::CmThreadSocketConnection> CmSocketWorker::Clone() {
    ThrowIfServerIsStopping();
    return std::unique_ptr<CmSocketWorker>(new CmSocketWorker(*this));
}

bool CmSocketWorker::Serve() {
    try {
        return CmThreadSocketConnection::Serve();
    } catch (const CmError&) {
        throw;
    } catch (const std::exception& error) {
        // The thread would end the host's process for this. The session goes first, in case memory has run out.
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
}

bool CmSocketWorker::OnServeEnd() {
    mHandler.reset();
    TraceSocketWorkerServeEnd(this, DescribeForTrace(*this));
    return true;
}

void CmSocketWorker::ReadyForRead() { mHandler->Process(mStream, mStream); }

const SmConnectionDescription* CmSocketWorker::Describe() {
    if (!mClient.remoteHostName.empty()) return &mClient;
    mClient.remoteHostName = mClient.remoteAddress;
    try {
        if (!mSessions.IsStopping()) mClient.remoteHostName = GetRemoteHostname();
    } catch (const CmError&) {
        // The address serves as the name.
    }
    return &mClient;
}

void CmSocketWorker::ThrowIfServerIsStopping() const {
    if (mSessions.IsStopping()) NM_THROW(CmError, "Connection refused, server stopping");
}

void CmSocketWorker::WaitFor(SmDirection direction) {
    ThrowIfServerIsStopping();
    bool read = direction == SmDirection::Read, write = !read, exception = false;
    WaitForActivity(read, write, exception, StopCheckInterval);
}

std::size_t CmSocketWorker::StreamHelper::Read(void* buffer, std::size_t count, std::uint32_t) {
    for (;;) {
        mWorker.ThrowIfServerIsStopping();
        if (const std::size_t done = mWorker.Read(buffer, count); done > 0 || count == 0) return done;
        mWorker.WaitFor(SmDirection::Read);
    }
}

// An operation that has run is still answered while the server stops, if the client keeps reading. That is how a
// listener gets its last event.
std::size_t CmSocketWorker::StreamHelper::Write(const void* data, std::size_t count, std::uint32_t) {
    for (;;) {
        if (const std::size_t done = mWorker.Write(data, count); done > 0 || count == 0) return done;
        mWorker.WaitFor(SmDirection::Write);
    }
}

}  // namespace NmDatabase
