/*
 * Carries the bytes of one client connection, plain or over TLS, and lets another thread interrupt
 * it. Opening drops the previous connection first, and SendRequest opens again by itself when the
 * old connection cannot serve a new exchange. Answers come in through Receive, either into a
 * shared buffer or straight to the caller, under the limits last given to SetReadLimits. Cancel
 * sets a flag and breaks the registered connect attempt or connection. The flag makes further use
 * fail until ClearCancel resets it and closes the connection.
 */
#include <algorithm>
#include <atomic>
#include <cstring>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Socket/SocketClient.h"
#include "Toolkits/MobileServerClient/Channels.h"
#include "Toolkits/MobileServerProtocol/Errors.h"

namespace NmMobileServerCommunication {
namespace {

using NmError::CmError;
using NmSocket::CmSocketError;
using NmThread::CmDeadline;
using NmTimeStamp::CmTimeSpan;
using Error = CmMobileServerChannelError;
using Lock = NmThread::CmScopedCriticalSectionLock;

constexpr std::size_t BufferSize = 32 << 10;
// Once the buffer is empty, a read of this size goes straight to the caller's memory.
constexpr std::size_t SmallestDirectRead = 4 << 10;
// A TLS write blocks until it is complete. A socket that is reported writable has room for this much.
constexpr std::size_t LargestWrite = 8 << 10;

// The only receive buffer of a connection is here, because the command and media channels share the connection and
// would swallow each other's bytes if they read ahead themselves.
class CmSocketCommunicationChannel final : public ImBaseCommunicationChannel {
public:
    // Nothing connects here. The first Open, OpenSecure or SendRequest does that.
    CmSocketCommunicationChannel(const std::string& host, std::uint16_t port, CmTimeSpan peerTimeout)
        : mHost(host), mPort(port), mPeerTimeout(peerTimeout) {}
    ~CmSocketCommunicationChannel() override { CloseConnection(); }

    void Open(const CmDeadline& deadline) override {
        OpenConnection(deadline, "Failed to open base communication channel with a timeout!", Error::Open);
    }
    void OpenSecure(const SmSecureChannelSettings* settings, const CmDeadline& deadline) override;
    void CloseConnection() noexcept override;
    std::string GetRemoteAddress() const override { return mHost + ":" + std::to_string(mPort); }
    std::string GetRemoteIP() const override;

    void SendRequest(std::span<const std::uint8_t> request, const CmDeadline& deadline) override;
    // The deadline is one fixed point for all following reads, while the idle span starts anew
    // with each Receive. With 30 seconds to the deadline and an idle span of 5, a silent server
    // ends the read after 5 seconds. SendRequest takes its own deadline and ignores both.
    void SetReadLimits(const CmDeadline& deadline, CmTimeSpan idle) override {
        mDeadline = deadline;
        mIdle = idle;
    }
    void Wait() override;
    bool HasTimedOut() const override { return mHasTimedOut; }
    std::size_t Read(void* buffer, std::size_t count, std::uint32_t mode) override;

    void Cancel() override;
    // Cancel has shut the connection down, so it cannot be used again. If nothing was cancelled,
    // the connection stays open for the next exchange.
    void ClearCancel() override {
        if (mIsCancelled.exchange(false)) CloseConnection();
    }

private:
    enum class SmActivity { Read, Write };

    void OpenConnection(const CmDeadline& deadline, const char* failure, Error::SmCode code);
    void ConnectAndSetupSocket(const CmDeadline& deadline);
    void SetCancelTargets(NmSocket::CmSocketCancelObject* attempt, NmSocket::CmStreamSocketConnection* connection);
    // Throws if the channel is cancelled or not connected, or the deadline has passed.
    void CheckUsable(const CmDeadline& deadline);
    bool WaitFor(SmActivity activity, const CmDeadline& deadline);
    // Reads at least one byte from the socket.
    std::size_t Receive(void* buffer, std::size_t count);

    const std::string mHost;
    const std::uint16_t mPort;
    const CmTimeSpan mPeerTimeout;
    NmSocket::CmStreamSocketClient mClient;
    // Null means not connected.
    NmSocket::CmStreamSocketConnection* mConnection = nullptr;  // Owned by mClient.
    CmDeadline mDeadline = CmDeadline::Never();
    CmTimeSpan mIdle = NoTimeout;
    // Tells a timeout from other failures. A successful connect or any received bytes clear it
    // again.
    bool mHasTimedOut = false;
    const std::unique_ptr<std::uint8_t[]> mBuffer{new std::uint8_t[BufferSize]};
    std::size_t mNext = 0, mEnd = 0;  // The unread part of mBuffer.

    // Atomic because CheckUsable reads it without the lock while another thread may be in Cancel.
    std::atomic<bool> mIsCancelled{false};
    NmThread::CmCriticalSection mCancelLock{"CmSocketCommunicationChannel"};
    // At most one of these two pointers is set: the first during a connect, the second afterwards.
    NmSocket::CmSocketCancelObject* mAttemptToCancel NM_GUARDED_BY(mCancelLock) = nullptr;
    NmSocket::CmStreamSocketConnection* mConnectionToCancel NM_GUARDED_BY(mCancelLock) = nullptr;
};

void CmSocketCommunicationChannel::OpenSecure(const SmSecureChannelSettings* settings, const CmDeadline& deadline) {
    if (settings != nullptr && !(settings->certificateStore.empty() && settings->certificateName.empty()))
        mClient.SetServerName(settings->serverName);
    // The TLS handshake is part of connecting, so this must come before OpenConnection.
    mClient.UseWinSSL();
    OpenConnection(deadline, "Failed to open secure base communication channel!", Error::OpenSecure);
}

void CmSocketCommunicationChannel::OpenConnection(const CmDeadline& deadline, const char* failure, Error::SmCode code) {
    CloseConnection();
    try {
        ConnectAndSetupSocket(deadline);
    } catch (const CmError& cause) {
        // The failure may come from a socket option, after mConnection was already set. Closing
        // here means that a failed open leaves no half-configured connection behind.
        CloseConnection();
        NM_THROW(Error, failure, code, cause);
    }
}

void CmSocketCommunicationChannel::ConnectAndSetupSocket(const CmDeadline& deadline) {
    mClient.Open();
    NmSocket::CmSocketCancelObject attempt;  // It holds a descriptor, so it does not outlive the attempt.
    // Registered before the connect starts, so that Cancel can break a connect that is still
    // waiting.
    SetCancelTargets(&attempt, nullptr);
    try {
        mConnection = mClient.Connect(mPort, mHost, deadline, &attempt);
    } catch (...) {
        // The attempt is a local variable. Its address must be withdrawn before the exception
        // destroys it, or Cancel could use a dead object.
        SetCancelTargets(nullptr, nullptr);
        mHasTimedOut = deadline.IsOver();  // The server may have left the TLS handshake unanswered.
        throw;
    }
    // Replaces the attempt by the connection under one lock. If Cancel came just before,
    // SetCancelTargets repeats it on the new connection.
    SetCancelTargets(nullptr, mConnection);
    // Connect can also return null instead of throwing, and that counts as a timeout.
    mHasTimedOut = mConnection == nullptr;
    if (mConnection == nullptr)
        NM_THROW(CmSocketError, "Failed to obtain socket connection to: " + mHost + " on port " + std::to_string(mPort),
                 CmSocketError::Connect);
    mConnection->SetLingerValue(false, CmTimeSpan::FromSeconds(1));
    mConnection->SetTCPNoDelay(true);
    mConnection->SetPeerTimeout(mPeerTimeout, NmSocket::SmPeerMust::Read);
}

// May be called repeatedly. Unread bytes are dropped even without a connection, since they must
// not pass for the start of a later answer.
void CmSocketCommunicationChannel::CloseConnection() noexcept {
    mNext = mEnd = 0;
    if (mConnection == nullptr) return;
    // Withdrawn before the disconnect, so that Cancel on another thread cannot reach a connection
    // that is being released.
    SetCancelTargets(nullptr, nullptr);
    mClient.Disconnect(*std::exchange(mConnection, nullptr));
}

// Needs a live connection, unlike GetRemoteAddress, which just joins the configured host and port.
std::string CmSocketCommunicationChannel::GetRemoteIP() const {
    if (mConnection == nullptr) NM_THROW(Error, "You must be connected to request server IP.", Error::Open);
    return mConnection->GetPeerAddress();
}

void CmSocketCommunicationChannel::SetCancelTargets(NmSocket::CmSocketCancelObject* attempt,
                                                    NmSocket::CmStreamSocketConnection* connection) {
    const Lock lock(mCancelLock);
    mAttemptToCancel = attempt;
    mConnectionToCancel = connection;
    // Handles a Cancel that came before the new targets were known. It takes mCancelLock a second
    // time on this thread, so the lock has to be re-entrant.
    if (mIsCancelled) Cancel();
}

// Because the flag and the targets change under one lock, either Cancel sees the target or
// SetCancelTargets sees the flag. The connection is only shut down here; the thread that uses the
// channel closes it.
void CmSocketCommunicationChannel::Cancel() {
    const Lock lock(mCancelLock);
    mIsCancelled = true;
    if (mAttemptToCancel != nullptr) mAttemptToCancel->Cancel(true);
    if (mConnectionToCancel != nullptr) mConnectionToCancel->Shutdown();
}

void CmSocketCommunicationChannel::CheckUsable(const CmDeadline& deadline) {
    // Checked before the deadline, so that a cancelled exchange is not recorded as a timeout.
    if (mIsCancelled) NM_THROW(Error, "Cancelled while waiting for response!", Error::InputOutput);
    if (mConnection == nullptr) NM_THROW(Error, "The communication channel is not connected.", Error::InputOutput);
    if (!deadline.IsOver()) return;
    mHasTimedOut = true;
    NM_THROW(CmError, "Timed out before response was received!");
}

bool CmSocketCommunicationChannel::WaitFor(SmActivity activity, const CmDeadline& deadline) {
    // The flags are passed as variables that say what to wait for; exactly one of read and write
    // is set.
    bool read = activity == SmActivity::Read, write = !read, exception = false;
    try {
        return mConnection->Wait(read, write, exception, deadline);
    } catch (const CmSocketError& cause) {
        NM_THROW(Error, "Error while waiting on base communication channel.", Error::InputOutput, cause);
    }
}

// Writes the whole request in pieces of at most 8192 bytes. If each piece is taken in full, 20000
// bytes go out as 8192, 8192 and 3616. The deadline covers a reconnect as well as the writing.
void CmSocketCommunicationChannel::SendRequest(std::span<const std::uint8_t> request, const CmDeadline& deadline) {
    // Between exchanges, input means that the server has closed the connection or sent something that nobody asked for.
    if (mConnection == nullptr || mNext != mEnd || WaitFor(SmActivity::Read, CmDeadline::After(CmTimeSpan())))
        OpenConnection(deadline, "Error connecting to server!", Error::Open);
    try {
        while (!request.empty()) {
            CheckUsable(deadline);
            // Not writable yet. The next pass runs CheckUsable, which ends the loop once the
            // deadline has passed or Cancel was called.
            if (!WaitFor(SmActivity::Write, deadline)) continue;
            // Moves on by what was really written, which may be less than what was offered.
            request = request.subspan(
                mConnection->Write(request.data(), std::min(request.size(), LargestWrite), NonBlocking));
        }
    } catch (const CmSocketError& cause) {
        NM_THROW(Error, "Error while writing to base communication channel.", Error::InputOutput, cause);
    }
}

std::size_t CmSocketCommunicationChannel::Receive(void* buffer, std::size_t count) {
    // Whichever limit comes first applies.
    const CmDeadline deadline = std::min(mDeadline, CmDeadline::After(mIdle));
    try {
        // The wait stands in the loop's last clause, so the first pass tries to read at once and
        // waits only if nothing was there.
        for (;; WaitFor(SmActivity::Read, deadline)) {
            CheckUsable(deadline);  // Also before a read that would not wait, or a flood of input could never be ended.
            if (const std::size_t received =
                    mConnection->Read(buffer, count, deadline.IsNever() ? Blocking : NonBlocking)) {
                mHasTimedOut = false;
                return received;
            }
        }
    } catch (const CmSocketError& cause) {
        CheckUsable(CmDeadline::Never());  // Cancel looks like a closed connection to the socket.
        NM_THROW(Error, "Error while raeding from base communication channel.", Error::InputOutput, cause);
    }
}

void CmSocketCommunicationChannel::Wait() {
    if (mNext != mEnd) return;
    // If Receive throws, mNext and mEnd keep their equal values and the buffer still counts as
    // empty.
    mEnd = Receive(mBuffer.get(), BufferSize);
    mNext = 0;
}

// May return less than asked. With 100 unread bytes, a read of 5000 returns those 100, and the
// next large read goes straight to the socket.
std::size_t CmSocketCommunicationChannel::Read(void* buffer, std::size_t count, std::uint32_t) {
    if (count == 0) return 0;
    // Only with an empty buffer, or newer bytes would overtake the buffered ones.
    if (mNext == mEnd && count >= SmallestDirectRead) return Receive(buffer, count);
    Wait();
    count = std::min(count, mEnd - mNext);
    std::memcpy(buffer, mBuffer.get() + mNext, count);
    mNext += count;
    return count;
}

}  // namespace

std::unique_ptr<ImBaseCommunicationChannel> CmChannelFactory::CreateSocketChannel(const std::string& host,
                                                                                  std::uint16_t port,
                                                                                  CmTimeSpan peerTimeout) {
    return std::make_unique<CmSocketCommunicationChannel>(host, port, peerTimeout);
}

}  // namespace NmMobileServerCommunication
