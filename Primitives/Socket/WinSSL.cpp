/*
 * Runs a TLS session over a socket without waiting for the socket while the session is locked. The
 * session writes its records into mOutput; SendWithoutWaiting swaps them into mSending and passes
 * them to the socket. mSection guards the session and mOutput, mSendSection guards mSending and
 * the order of the records, and a thread that needs both enters mSendSection first. Reading needs
 * only mSection, so it can go on while a sender waits for a slow peer. Data can pass only after
 * Start and a finished handshake.
 */
#include "Primitives/Socket/WinSSL.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "Primitives/Socket/SharedDescriptor.h"
#include "Primitives/Thread/DebugLine.h"

using NmThread::CmDeadline;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSpan;

namespace NmSocket {

static constexpr std::int64_t ShortestHandshakeTimeout = 5000;  // milliseconds
// Encrypted under the lock in one go, four records.
static constexpr int LargestStep = 64 * 1024;

void CmWinSSLBase::CmExpandingBuffer::Append(const void* data, std::size_t count) {
    const char* first = static_cast<const char*>(data);
    mData.insert(mData.end(), first, first + count);
}

std::size_t CmWinSSLBase::CmExpandingBuffer::Read(void* buffer, std::size_t count) {
    count = std::min(count, GetLength());
    if (count > 0) std::memcpy(buffer, GetData(), count);
    Truncate(count);
    return count;
}

// Drops bytes from the front without moving the rest: with 100 bytes in a fresh buffer,
// Truncate(30) sets mFirst to 30 and leaves 70. The offset goes back to 0 only once the buffer has
// run empty.
void CmWinSSLBase::CmExpandingBuffer::Truncate(std::size_t count) {
    if (count > GetLength()) NM_THROW(NmError::CmError, "Buffer not big enough");
    mFirst += count;
    if (!IsEmpty()) return;
    mData.clear();
    mFirst = 0;
}

CmWinSSLBase::CmWinSSLBase(int socket) : mSocket(socket), mHandshakeTimeout(ShortestHandshakeTimeout) {}

CmWinSSLBase::~CmWinSSLBase() {
    Shutdown();
    SSL_free(mSession);
}

// Takes ownership of the session, which may be null; ContinueHandshake then reports a failure.
void CmWinSSLBase::Start(SSL* session) {
    const CmScopedCriticalSectionLock lock(mSection);
    SSL_free(mSession);
    mSession = session;
}

SmHandshake CmWinSSLBase::ContinueHandshake() {
    const CmScopedCriticalSectionLock sending(mSendSection);
    int result;
    {
        const CmScopedCriticalSectionLock lock(mSection);
        if (mSession == nullptr) return SmHandshake::Failed;
        ERR_clear_error();
        result = SSL_get_error(mSession, SSL_do_handshake(mSession));
    }
    SendWithoutWaiting();  // after a failure it tells the peer why
    if (mSendFailed || (result != SSL_ERROR_NONE && result != SSL_ERROR_WANT_READ)) {
        ReportFailedHandshake();
        return SmHandshake::Failed;
    }
    // Unsent records come before missing input, since the peer cannot answer what it has not got.
    // Even a finished handshake gives WantsWrite until they are out; the next call finds it
    // finished and can return Done.
    if (!mSending.IsEmpty()) return SmHandshake::WantsWrite;
    if (result == SSL_ERROR_WANT_READ) return SmHandshake::WantsRead;
    mEstablished = true;
    return SmHandshake::Done;
}

void CmWinSSLBase::ReportFailedHandshake() {
    const CmScopedCriticalSectionLock lock(mSection);
    // The error queue belongs to the thread, so this finds what SSL_do_handshake has just left
    // there.
    const char* reason = ERR_reason_error_string(ERR_peek_last_error());
    const long verdict = SSL_get_verify_result(mSession);
    std::string line = std::string("TLS handshake failed: ") + (reason != nullptr ? reason : "connection lost");
    if (verdict != X509_V_OK) line += std::string(": ") + X509_verify_cert_error_string(verdict);
    NmThread::WriteDebugLine(line);
}

bool CmWinSSLBase::FinishHandshake(std::int64_t timeoutMilliseconds) {
    // A request for 1000 becomes 5000, while 30000 stays. SendAll uses the result too when the
    // socket has no send timeout.
    mHandshakeTimeout = std::max(timeoutMilliseconds, ShortestHandshakeTimeout);
    const CmDeadline deadline = CmDeadline::After(CmTimeSpan::FromMilliseconds(mHandshakeTimeout));
    for (;;) {
        const SmHandshake next = ContinueHandshake();
        if (next == SmHandshake::Done || next == SmHandshake::Failed) return next == SmHandshake::Done;
        if (WaitForDescriptor(mSocket, next == SmHandshake::WantsRead ? POLLIN : POLLOUT, deadline) == 0) return false;
    }
}

int CmWinSSLBase::Receive(void* buffer, int size, CmTimeSpan timeout) {
    const CmDeadline deadline = CmDeadline::After(timeout);
    for (;;) {
        const int count = ReceiveAvailable(buffer, size);
        if (count >= 0 || errno != EAGAIN) return count;
        // Reading can make the session write answers, and the peer may need them before it sends
        // more.
        SendReplies();
        if (deadline.IsOver() || WaitForDescriptor(mSocket, POLLIN, deadline) == 0) {
            errno = EAGAIN;
            return -1;
        }
    }
}

// Fills the buffer from several records when it can: with three full ones waiting and a size of
// 40000 it takes 16384, 16384 and 7232 bytes. The rest of the third stays in the session.
int CmWinSSLBase::ReceiveAvailable(void* buffer, int size) {
    const CmScopedCriticalSectionLock lock(mSection);
    if (!IsUsable()) return -1;
    int total = 0;
    // One record holds 16 KiB at most; others may have come with it.
    do {
        ERR_clear_error();
        const int count = SSL_read(mSession, static_cast<char*>(buffer) + total, size - total);
        if (count <= 0) return total > 0 ? total : ExplainEnd(count);
        total += count;
    } while (total < size && SSL_has_pending(mSession) == 1);
    return total;
}

// Returns true whenever a read would not have to wait, so also at the end of the stream and after
// an error.
bool CmWinSSLBase::HasBufferedData() {
    {
        const CmScopedCriticalSectionLock lock(mSection);
        if (!IsUsable()) return true;
        ERR_clear_error();
        char first;
        const int count = SSL_peek(mSession, &first, 1);
        if (count > 0 || ExplainEnd(count) == 0 || errno != EAGAIN) return true;
    }
    SendReplies();
    return false;
}

void CmWinSSLBase::SendReplies() {
    // Whoever is sending takes them along.
    if (!mSendSection.TryEnter()) return;
    SendWithoutWaiting();
    mSendSection.Leave();
}

bool CmWinSSLBase::IsUsable() {
    const bool usable = mSession != nullptr && !mDamaged && SSL_is_init_finished(mSession) == 1;
    if (!usable) errno = EPROTO;
    return usable;
}

// Turns a failed SSL_read or SSL_peek into the results of recv(): 0 for the end, otherwise -1 with
// errno. It must follow that call on the same thread and under the same lock, because
// SSL_get_error also looks at the thread's error queue.
int CmWinSSLBase::ExplainEnd(int result) {
    switch (SSL_get_error(mSession, result)) {
        case SSL_ERROR_WANT_READ:
            errno = EAGAIN;
            return -1;
        case SSL_ERROR_ZERO_RETURN:
            return 0;
        case SSL_ERROR_SYSCALL:
            // Many peers close without the notification.
            errno = mReceiveError;
            return mPeerClosed ? 0 : -1;
        default:
            mDamaged = true;
            errno = EPROTO;
            return -1;
    }
}

// mSendSection is held for the whole call, so that the data of two senders does not mix. 150000
// bytes go in steps of 65536, 65536 and 18928, and a receiver can use the session between them. A
// failure gives -1 even when earlier steps have gone out.
int CmWinSSLBase::Send(const void* data, int size) {
    const CmScopedCriticalSectionLock sending(mSendSection);
    for (int done = 0, step; done < size; done += step) {
        step = std::min(size - done, LargestStep);
        if (!Encrypt(static_cast<const char*>(data) + done, step) || !SendAll()) return -1;
    }
    return std::max(size, 0);
}

bool CmWinSSLBase::Encrypt(const void* data, int size) {
    const CmScopedCriticalSectionLock lock(mSection);
    if (!IsUsable()) return false;
    ERR_clear_error();
    // After a failed send a record is missing from the stream.
    if (!mSendFailed && SSL_write(mSession, data, size) == size) return true;
    errno = EPIPE;
    return false;
}

bool CmWinSSLBase::SendAll() {
    for (SendWithoutWaiting(); !mSendFailed && !mSending.IsEmpty(); SendWithoutWaiting()) {
        CmTimeSpan timeout = GetSendTimeout(mSocket);
        if (timeout.IsNegative()) timeout = CmTimeSpan::FromMilliseconds(mHandshakeTimeout);
        if (WaitForProgress(mSocket, timeout)) continue;
        // The loop calls SendWithoutWaiting once more, but that does nothing after a failure and
        // so leaves errno alone.
        mSendFailed = true;
        errno = ETIMEDOUT;
    }
    return !mSendFailed;
}

// The caller must hold mSendSection. What an earlier call left over goes first, as records must
// keep their order. Only when mSending is empty does it take mOutput, which gets the empty buffer
// in exchange.
void CmWinSSLBase::SendWithoutWaiting() {
    if (!SendTaken()) return;
    {
        const CmScopedCriticalSectionLock lock(mSection);
        std::swap(mSending, mOutput);
    }
    SendTaken();
}

bool CmWinSSLBase::SendTaken() {
    while (!mSendFailed && !mSending.IsEmpty()) {
        const auto count = send(mSocket, mSending.GetData(), mSending.GetLength(), MSG_DONTWAIT | MSG_NOSIGNAL);
        if (count >= 0) {
            mSending.Truncate(static_cast<std::size_t>(count));
        } else if (errno == EAGAIN) {
            return false;
        } else if (errno != EINTR) {
            mSendFailed = true;
        }
    }
    return !mSendFailed;
}

void CmWinSSLBase::Shutdown() {
    // While a write is in progress there is no room for the notification.
    if (!mEstablished.exchange(false) || !mSendSection.TryEnter()) return;
    if (!mSendFailed && mSending.IsEmpty()) {
        {
            const CmScopedCriticalSectionLock lock(mSection);
            // This only puts the notification into mOutput; SendWithoutWaiting sends it, and
            // nothing waits for the peer's answer.
            if (IsUsable()) SSL_shutdown(mSession);
        }
        SendWithoutWaiting();
    }
    mSendSection.Leave();
}

}  // namespace NmSocket
