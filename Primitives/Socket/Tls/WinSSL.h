// The common base of client and server TLS sessions over a connected socket.
//
// Records are sent whole and in order. No thread waits for the socket while it holds the session's lock, so one thread
// can read while another writes. The session borrows the descriptor and works the same in both blocking modes.
//
// Threads: one reader, which may also call HasBufferedData, and one writer. Any thread may call Shutdown and
// IsEstablished. Failures are reported by return value and errno.
#pragma once

#include <openssl/types.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Socket/Tls/Certificate.h"
#include "Primitives/Socket/Tls/OpenSSLUse.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmSocket {

// What a handshake needs next.
enum class SmHandshake { Done, WantsRead, WantsWrite, Failed };

class CmWinSSLBase {
public:
    // A first-in, first-out queue of bytes.
    class CmExpandingBuffer {
    public:
        void Append(const void* data, std::size_t count);
        // Removes at most count bytes and returns how many it removed.
        std::size_t Read(void* buffer, std::size_t count);
        // Discards the first count bytes. Throws if there are fewer.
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

    // Performs one step of the handshake without blocking.
    SmHandshake ContinueHandshake();
    // Completes the handshake, blocking for at most its timeout.
    bool FinishHandshake();

    // Returns the number of bytes read, 0 if the peer has closed, or -1 on failure. On timeout, errno is EAGAIN. A
    // negative timeout means no limit.
    int Receive(void* buffer, int size, NmTimeStamp::CmTimeSpan timeout = NmTimeStamp::CmTimeSpan::FromSeconds(2));
    // Returns the full size, or -1, after which the session can send nothing more. It fails if the peer reads nothing
    // for the socket's send timeout, or for the handshake timeout if the socket has none.
    int Send(const void* data, int size);
    // Sends the close notification, if that is possible without blocking.
    void Shutdown();

    // Returns why the last handshake failed, or an empty string.
    std::string GetHandshakeFailure() const {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        return mHandshakeFailure;
    }
    bool IsEstablished() const { return mEstablished; }
    // Returns whether Receive would return immediately, with data, the end of the stream or an error. It processes any
    // input that has arrived.
    bool HasBufferedData();

protected:
    explicit CmWinSSLBase(int socket);
    // Replaces any earlier session. The handshake timeout is raised to at least 5 seconds.
    void Start(SSL* session, std::int64_t timeoutMilliseconds);
    // Called during the handshake to check the peer's certificate. Returning false aborts the handshake.
    virtual bool AcceptPeer(X509_STORE_CTX* chain) = 0;

private:
    friend struct SmSessionHooks;

    void ReportFailedHandshake();
    void LetSenderGoFirst() { const NmThread::CmScopedCriticalSectionLock pass(mTurnstile); }
    // Like Receive, but does not block.
    int ReceiveAvailable(void* buffer, int size);
    // Prepares the session for a step that may read up to receiveLimit bytes from the socket. Returns false and sets
    // errno if the handshake is incomplete, if the input was corrupt, or while the process exits.
    bool BeginStep(const CmOpenSSLUse& use, std::size_t receiveLimit) NM_REQUIRES(mSection);
    // Computes the result of Receive when the session produced no data.
    int ExplainEnd(int result) NM_REQUIRES(mSection);
    // Returns how long a write may go without progress.
    NmTimeStamp::CmTimeSpan GetPatience() const;
    bool Encrypt(const void* data, int size) NM_REQUIRES(mSendSection);
    // Like Encrypt, but does not block. Fails with EAGAIN while a protocol message from the peer is only partly
    // received.
    bool EncryptNow(const void* data, int size) NM_REQUIRES(mSendSection);
    // Sends all of the session's pending output.
    bool SendAll() NM_REQUIRES(mSendSection);
    void SendWithoutWaiting() NM_REQUIRES(mSendSection);
    // Returns false while mSending is not empty.
    bool SendTaken() NM_REQUIRES(mSendSection);
    // Sends the protocol replies that reading produced: a key update, or the refusal of a renegotiation.
    void SendReplies();

    const int mSocket;
    std::int64_t mHandshakeTimeout;  // In milliseconds.
    std::atomic<bool> mEstablished{false};

    // Held from encrypting until sending completes, including waits for the socket. It is taken before mSection.
    NmThread::CmCriticalSection mSendSection{"TLS send"};
    CmExpandingBuffer mSending NM_GUARDED_BY(mSendSection);
    bool mSendFailed NM_GUARDED_BY(mSendSection) = false;

    // A sender holds this while it waits for mSection, and the reader passes through it before each step. Otherwise the
    // reader could keep retaking mSection and starve the sender.
    NmThread::CmCriticalSection mTurnstile{"TLS turn"};

    // Held only during one step of the session, and never while waiting.
    mutable NmThread::CmCriticalSection mSection{"TLS session"};
    SSL* mSession NM_GUARDED_BY(mSection) = nullptr;
    std::string mHandshakeFailure NM_GUARDED_BY(mSection);
    CmExpandingBuffer mOutput NM_GUARDED_BY(mSection);  // Encrypted, but not yet moved to mSending.
    // Each step reads the socket only once, so a peer that floods it with non-data records cannot keep the lock held.
    std::size_t mReceiveLimit NM_GUARDED_BY(mSection) = 0;
    bool mPeerClosed NM_GUARDED_BY(mSection) = false;
    int mReceiveError NM_GUARDED_BY(mSection) = 0;
    bool mUsable NM_GUARDED_BY(mSection) = false;
};

}  // namespace NmSocket
