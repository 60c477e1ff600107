/*
 * Runs a TLS session over a socket and does the sending itself: outgoing bytes move from mOutput
 * to mSending and from there to the socket. Start installs a session, the handshake must be done
 * before Receive and Send work, and Shutdown sends the closing alert. mSection guards the session,
 * and mSendSection keeps the outgoing bytes in order. A thread that needs several locks takes
 * mSendSection first, then mTurnstile, then mSection. Once mSendFailed is set, nothing more is
 * sent.
 */
#include "Primitives/Socket/Tls/WinSSL.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "Primitives/Socket/SharedDescriptor.h"
#include "Primitives/Thread/DebugLine.h"

using NmThread::CmDeadline;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSpan;

namespace NmSocket {

static constexpr std::int64_t ShortestHandshakeTimeout = 5000;  // Milliseconds.
// The amount that is encrypted at once under the lock, which is four records.
static constexpr int LargestStep = 64 * 1024;
static constexpr std::size_t AllThatHasArrived = SIZE_MAX;

void CmWinSSLBase::CmExpandingBuffer::Append(const void* data, std::size_t count) {
    const char* first = static_cast<const char*>(data);
    mData.insert(mData.end(), first, first + count);
}

// Hands out what is there, up to count, and removes it. For zero bytes memcpy is skipped, because
// it does not permit null pointers even then.
std::size_t CmWinSSLBase::CmExpandingBuffer::Read(void* buffer, std::size_t count) {
    count = std::min(count, GetLength());
    if (count > 0) std::memcpy(buffer, GetData(), count);
    Truncate(count);
    return count;
}

// Moves the start forward instead of shifting the data. After 40 of 100 bytes are removed, mFirst
// is 40, and all 100 stay in mData until the other 60 are gone.
void CmWinSSLBase::CmExpandingBuffer::Truncate(std::size_t count) {
    if (count > GetLength()) NM_THROW(NmError::CmError, "Buffer not big enough");
    mFirst += count;
    if (!IsEmpty()) return;
    mData.clear();
    mFirst = 0;
}

CmWinSSLBase::CmWinSSLBase(int socket) : mSocket(socket), mHandshakeTimeout(ShortestHandshakeTimeout) {}

// The closing alert needs the session, so Shutdown comes before the release.
CmWinSSLBase::~CmWinSSLBase() {
    Shutdown();
    if (const CmOpenSSLUse use; use) SSL_free(mSession);
}

// Takes ownership of the session and frees the one before it. A timeout of 3000 is raised to 5000,
// while 8000 stays. Until the new handshake is done, mUsable keeps reads and writes out.
void CmWinSSLBase::Start(SSL* session, std::int64_t timeoutMilliseconds) {
    mHandshakeTimeout = std::max(timeoutMilliseconds, ShortestHandshakeTimeout);
    const CmOpenSSLUse use;
    const CmScopedCriticalSectionLock lock(mSection);
    if (use) SSL_free(mSession);
    mSession = session;
    mUsable = false;
}

// Takes one step without waiting for the socket. The caller waits for the activity that the result
// names and calls again.
SmHandshake CmWinSSLBase::ContinueHandshake() {
    const CmOpenSSLUse use;
    if (!use) return SmHandshake::Failed;
    const CmScopedCriticalSectionLock sending(mSendSection);
    int result;
    {
        const CmScopedCriticalSectionLock lock(mSection);
        if (mSession == nullptr) return SmHandshake::Failed;
        // SSL_get_error also looks at the thread's error queue, where an old entry would make a
        // good step look like a failure.
        ERR_clear_error();
        mReceiveLimit = AllThatHasArrived;
        result = SSL_get_error(mSession, SSL_do_handshake(mSession));
        mUsable = result == SSL_ERROR_NONE;
    }
    SendWithoutWaiting();  // After a failure, this sends the alert with the reason.
    if (mSendFailed || (result != SSL_ERROR_NONE && result != SSL_ERROR_WANT_READ)) {
        ReportFailedHandshake();
        return SmHandshake::Failed;
    }
    // Unsent output comes before both other results. The peer cannot answer a message that it has
    // only in part, and the last message must be out before the handshake counts as done.
    if (!mSending.IsEmpty()) return SmHandshake::WantsWrite;
    if (result == SSL_ERROR_WANT_READ) return SmHandshake::WantsRead;
    // From now on Shutdown has an alert to send.
    mEstablished = true;
    return SmHandshake::Done;
}

void CmWinSSLBase::ReportFailedHandshake() {
    const CmScopedCriticalSectionLock lock(mSection);
    // The queue belongs to the thread, so this must run on the one that took the failed step. An
    // empty queue gives no reason, hence the text about the connection. A failed check of the
    // peer's certificate is appended.
    const char* reason = ERR_reason_error_string(ERR_peek_last_error());
    const long verdict = SSL_get_verify_result(mSession);
    std::string line = std::string("TLS handshake failed: ") + (reason != nullptr ? reason : "connection lost");
    if (verdict != X509_V_OK) line += std::string(": ") + X509_verify_cert_error_string(verdict);
    NmThread::WriteDebugLine(line);
    mHandshakeFailure = std::move(line);
}

bool CmWinSSLBase::FinishHandshake() {
    // One deadline covers the whole handshake, however many steps it takes.
    const CmDeadline deadline = CmDeadline::After(CmTimeSpan::FromMilliseconds(mHandshakeTimeout));
    for (;;) {
        const SmHandshake next = ContinueHandshake();
        if (next == SmHandshake::Done || next == SmHandshake::Failed) return next == SmHandshake::Done;
        const short activity = next == SmHandshake::WantsRead ? POLLIN : POLLOUT;
        if (deadline.IsOver() || WaitForDescriptor(mSocket, activity, deadline) == 0) return false;
    }
}

// Returns the number of bytes, 0 at the end of the stream, or -1 with errno, which is EAGAIN after
// the timeout.
int CmWinSSLBase::Receive(void* buffer, int size, CmTimeSpan timeout) {
    const CmDeadline deadline = CmDeadline::After(timeout);
    for (;;) {
        // Reads before waiting, because data already held by the session does not make the socket
        // readable.
        const int count = ReceiveAvailable(buffer, size);
        if (count >= 0 || errno != EAGAIN) return count;
        // Reading can make the session answer the peer, which may send nothing more until it has
        // that answer.
        SendReplies();
        if (deadline.IsOver() || WaitForDescriptor(mSocket, POLLIN, deadline) == 0) {
            errno = EAGAIN;
            return -1;
        }
    }
}

int CmWinSSLBase::ReceiveAvailable(void* buffer, int size) {
    LetSenderGoFirst();
    const CmOpenSSLUse use;
    const CmScopedCriticalSectionLock lock(mSection);
    if (!BeginStep(use, AllThatHasArrived)) return -1;
    int total = 0;
    // SSL_read returns at most one record of 16 KiB, but more may have arrived with it.
    do {
        const int count = SSL_read(mSession, static_cast<char*>(buffer) + total, size - total);
        if (count <= 0) {
            // If some data was read before the end, it is returned first, and the next call deals
            // with the end.
            const int end = ExplainEnd(count);
            return total > 0 ? total : end;
        }
        // With three full records at hand, a buffer of 40000 bytes takes 16384, 16384 and 7232.
        // The rest stays in the session.
        total += count;
    } while (total < size && SSL_has_pending(mSession) == 1);
    return total;
}

// Returns true also for a session that has ended or failed, so that the caller reads and learns of
// it there. Only a session that needs more input gives false.
bool CmWinSSLBase::HasBufferedData() {
    LetSenderGoFirst();
    {
        const CmOpenSSLUse use;
        const CmScopedCriticalSectionLock lock(mSection);
        if (!BeginStep(use, AllThatHasArrived)) return true;
        char first;
        const int count = SSL_peek(mSession, &first, 1);
        if (count > 0 || ExplainEnd(count) == 0 || errno != EAGAIN) return true;
    }
    SendReplies();
    return false;
}

// A reader must not block here, because the thread that is sending may itself be waiting for the
// peer.
void CmWinSSLBase::SendReplies() {
    // If another thread is sending, it also sends the replies.
    if (!mSendSection.TryEnter()) return;
    SendWithoutWaiting();
    mSendSection.Leave();
}

// Needs mSection, which must stay locked until the result of the OpenSSL call has been examined.
bool CmWinSSLBase::BeginStep(const CmOpenSSLUse& use, std::size_t receiveLimit) {
    if (!use || !mUsable) {
        errno = EPROTO;
        return false;
    }
    ERR_clear_error();
    mReceiveLimit = receiveLimit;
    return true;
}

// Must directly follow the failed call on the same thread. Returns 0 for the end of the stream,
// otherwise -1 with errno.
int CmWinSSLBase::ExplainEnd(int result) {
    switch (SSL_get_error(mSession, result)) {
        case SSL_ERROR_WANT_READ:
            errno = EAGAIN;
            return -1;
        case SSL_ERROR_ZERO_RETURN:
            return 0;
        case SSL_ERROR_SYSCALL:
            // Many peers close the connection without a close_notify alert.
            errno = mReceiveError;
            return mPeerClosed ? 0 : -1;
        default:
            // OpenSSL does not permit further use of a session after such an error, so BeginStep
            // refuses it from now on.
            mUsable = false;
            errno = EPROTO;
            return -1;
    }
}

// Holds mSendSection throughout, so the data of two threads cannot mix.
int CmWinSSLBase::Send(const void* data, int size) {
    const CmScopedCriticalSectionLock sending(mSendSection);
    // 150000 bytes go out as 65536, 65536 and 18928. Each step is sent in full before the next is
    // encrypted, which limits the buffered output and lets readers have the session in between.
    for (int done = 0, step; done < size; done += step) {
        step = std::min(size - done, LargestStep);
        if (!Encrypt(static_cast<const char*>(data) + done, step) || !SendAll()) return -1;
    }
    return std::max(size, 0);
}

// A negative timeout would set no limit, so the handshake's timeout replaces it.
CmTimeSpan CmWinSSLBase::GetPatience() const {
    const CmTimeSpan timeout = GetSendTimeout(mSocket);
    return timeout.IsNegative() ? CmTimeSpan::FromMilliseconds(mHandshakeTimeout) : timeout;
}

bool CmWinSSLBase::Encrypt(const void* data, int size) {
    if (EncryptNow(data, size)) return true;
    if (errno != EAGAIN) return false;
    for (const CmDeadline deadline = CmDeadline::After(GetPatience()); !deadline.IsOver();) {
        // Wait only briefly, because the reading thread may receive the rest of the message instead.
        WaitForDescriptor(mSocket, POLLIN, CmDeadline::After(CmTimeSpan::FromMilliseconds(10)));
        // After SSL_ERROR_WANT_READ, SSL_write must be repeated with the same data and size.
        if (EncryptNow(data, size)) return true;
        if (errno != EAGAIN) return false;
    }
    // The session may still hold the unfinished write, so sending is given up for good.
    mSendFailed = true;
    errno = ETIMEDOUT;
    return false;
}

bool CmWinSSLBase::EncryptNow(const void* data, int size) {
    const CmOpenSSLUse use;
    const CmScopedCriticalSectionLock turn(mTurnstile);
    const CmScopedCriticalSectionLock lock(mSection);
    // Read the rest of a message byte by byte. Otherwise the session could buffer the data after it, and a reader that
    // waits for the socket would not notice.
    if (!BeginStep(use, 1)) return false;
    // After a failed send, a record is missing in the stream, so no further write can succeed.
    const int result = mSendFailed ? SSL_ERROR_SYSCALL : SSL_get_error(mSession, SSL_write(mSession, data, size));
    // Only EAGAIN makes Encrypt try again. Other results end the send.
    errno = result == SSL_ERROR_WANT_READ ? EAGAIN : EPIPE;
    return result == SSL_ERROR_NONE;
}

bool CmWinSSLBase::SendAll() {
    for (SendWithoutWaiting(); !mSendFailed && !mSending.IsEmpty(); SendWithoutWaiting()) {
        // Each wait gets the full patience, so a slow peer that keeps taking data is not cut off.
        if (WaitForProgress(mSocket, GetPatience())) continue;
        mSendFailed = true;
        errno = ETIMEDOUT;
    }
    return !mSendFailed;
}

void CmWinSSLBase::SendWithoutWaiting() {
    // Older bytes must be gone before the swap, which would otherwise put them back into mOutput,
    // behind newer ones.
    if (!SendTaken()) return;
    {
        const CmScopedCriticalSectionLock turn(mTurnstile);
        const CmScopedCriticalSectionLock lock(mSection);
        // The swap is quick, and the sending happens after the locks are released, so readers can
        // use the session meanwhile.
        std::swap(mSending, mOutput);
    }
    SendTaken();
}

// Returns false if the socket is full or has failed. Only a failure sets mSendFailed, which is how
// SendAll tells them apart.
bool CmWinSSLBase::SendTaken() {
    while (!mSendFailed && !mSending.IsEmpty()) {
        // MSG_DONTWAIT keeps the call from blocking whatever the mode of the descriptor, and
        // MSG_NOSIGNAL turns a SIGPIPE into an error. The socket may take only part of the data,
        // and the loop goes on with the rest.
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
    // The close_notify alert cannot be sent in the middle of another write.
    if (!mEstablished.exchange(false) || !mSendSection.TryEnter()) return;
    // With earlier bytes still unsent the alert is left out, because it could only follow them.
    if (!mSendFailed && mSending.IsEmpty()) {
        {
            const CmOpenSSLUse use;
            const CmScopedCriticalSectionLock turn(mTurnstile);
            const CmScopedCriticalSectionLock lock(mSection);
            // Called once, SSL_shutdown produces this side's alert without waiting for the peer's,
            // so nothing has to be received.
            if (BeginStep(use, 0)) SSL_shutdown(mSession);
        }
        SendWithoutWaiting();
    }
    mSendSection.Leave();
}

}  // namespace NmSocket
