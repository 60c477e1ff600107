// A TLS session over a connected socket: what its client's and its server's side share.
//
// Records leave whole and in order. Nothing waits for the socket while it holds the session: one thread may read while
// another writes. The session borrows the descriptor and makes no difference between its blocking modes.
//
// Threads: one reader, who may also ask HasBufferedData, and one writer; Shutdown and IsEstablished from any thread.
// Failures: by result, with errno set.
#pragma once

#include <openssl/types.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Socket/Tls/Certificate.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmSocket {

// What a handshake needs next.
enum class SmHandshake { Done, WantsRead, WantsWrite, Failed };

class CmWinSSLBase {
public:
    // Bytes in a queue: appended at the end, taken from the front.
    class CmExpandingBuffer {
    public:
        void Append(const void* data, std::size_t count);
        // Takes at most count bytes and answers how many.
        std::size_t Read(void* buffer, std::size_t count);
        // Drops the first count bytes; throws when there are fewer.
        void Truncate(std::size_t count);
        bool IsEmpty() const { return mFirst == mData.size(); }
        std::size_t GetLength() const { return mData.size() - mFirst; }
        const char* GetData() const { return mData.data() + mFirst; }

    private:
        std::vector<char> mData;
        std::size_t mFirst = 0;
    };

    virtual ~CmWinSSLBase();
    CmWinSSLBase(const CmWinSSLBase&) = delete;
    CmWinSSLBase& operator=(const CmWinSSLBase&) = delete;

    // One step of the handshake, without waiting.
    SmHandshake ContinueHandshake();
    // All of it, within its time-out.
    bool FinishHandshake();

    // The number of bytes read, 0 when the peer has closed, -1 on failure. When nothing came within the time-out, errno
    // is EAGAIN. Negative is no limit.
    int Receive(void* buffer, int size, NmTimeStamp::CmTimeSpan timeout = NmTimeStamp::CmTimeSpan::FromSeconds(2));
    // The full size, or -1: the session then sends nothing any more. Gives up when the peer takes nothing for as long
    // as the socket's send time-out says, or the handshake's when that is not set.
    int Send(const void* data, int size);
    // Tells the peer that nothing more will come, if that is possible without waiting.
    void Shutdown();

    bool IsEstablished() const { return mEstablished; }
    // Whether Receive would answer at once: with bytes, the end or a failure. Takes in what has arrived.
    bool HasBufferedData();

protected:
    explicit CmWinSSLBase(int socket);
    // Replaces any earlier session. The handshake has the time given, but at least 5 seconds.
    void Start(SSL* session, std::int64_t timeoutMilliseconds);
    // Decides inside the handshake on the certificate that the peer showed; false ends it.
    virtual bool AcceptPeer(X509_STORE_CTX* chain) = 0;

private:
    friend struct SmSessionHooks;

    void ReportFailedHandshake();
    void LetSenderGoFirst() { const NmThread::CmScopedCriticalSectionLock pass(mTurnstile); }
    // As Receive, without waiting.
    int ReceiveAvailable(void* buffer, int size);
    // Readies the session for a step that may fetch so many bytes from the socket. False, with errno set, before the
    // handshake's end and after damaged input.
    bool BeginStep(std::size_t receiveLimit) NM_REQUIRES(mSection);
    // What Receive answers when the session gave no bytes.
    int ExplainEnd(int result) NM_REQUIRES(mSection);
    // How long a write may make no progress.
    NmTimeStamp::CmTimeSpan GetPatience() const;
    bool Encrypt(const void* data, int size) NM_REQUIRES(mSendSection);
    // As Encrypt, without waiting. Fails with EAGAIN while the peer is in the middle of a message to the session.
    bool EncryptNow(const void* data, int size) NM_REQUIRES(mSendSection);
    // Sends what the session has put out.
    bool SendAll() NM_REQUIRES(mSendSection);
    void SendWithoutWaiting() NM_REQUIRES(mSendSection);
    // False while mSending is not empty.
    bool SendTaken() NM_REQUIRES(mSendSection);
    // What reading made the session answer: that it has new keys, or that it does not negotiate again.
    void SendReplies();

    const int mSocket;
    std::int64_t mHandshakeTimeout;  // milliseconds
    std::atomic<bool> mEstablished{false};

    // Held from encrypting to sending, and so while waiting for the socket. Taken before mSection.
    NmThread::CmCriticalSection mSendSection{"TLS send"};
    CmExpandingBuffer mSending NM_GUARDED_BY(mSendSection);
    bool mSendFailed NM_GUARDED_BY(mSendSection) = false;

    // Held by who sends, on the way to mSection. The reader passes through it before each step: else it could take the
    // session again and again before a sender has woken up.
    NmThread::CmCriticalSection mTurnstile{"TLS turn"};

    // Held only for a step of the session, never while waiting.
    NmThread::CmCriticalSection mSection{"TLS session"};
    SSL* mSession NM_GUARDED_BY(mSection) = nullptr;
    CmExpandingBuffer mOutput NM_GUARDED_BY(mSection);  // encrypted, not yet in mSending
    // A step fetches from the socket once: a peer that sends all but data, and never pauses, cannot hold the session.
    std::size_t mReceiveLimit NM_GUARDED_BY(mSection) = 0;
    bool mPeerClosed NM_GUARDED_BY(mSection) = false;
    int mReceiveError NM_GUARDED_BY(mSection) = 0;
    bool mUsable NM_GUARDED_BY(mSection) = false;
};

}  // namespace NmSocket
