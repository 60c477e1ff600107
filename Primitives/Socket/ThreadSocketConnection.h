// Serves one accepted connection on its own thread. Derive from this class, choose the events to wait for in
// OnServeStart or on the prototype, and read and write in the hooks. CmThreadSocketServer creates and destroys the
// objects.
//
// The connection is also a buffered byte stream. It starts in non-blocking mode, where Read may return 0 and Write
// accepts only what fits. In blocking mode, Write accepts everything. The write buffer is sent when it is full and by
// Flush, which waits for the peer. A read or write of 64 KiB or more bypasses an empty buffer.
//
// Threads: the hooks, Read, Write and Flush run on the serving thread. Any thread may set the wait flags and call Stop.
// Failures: if a hook throws a std::exception, only that connection ends.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <list>
#include <memory>
#include <string>

#include "Primitives/Common/Streams.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Socket/SocketConnection.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/Mutex.h"
#include "Primitives/Thread/Thread.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmSocket {

class CmThreadSocketTypes {
public:
    virtual ~CmThreadSocketTypes() = default;
};

class CmThreadSocketError : public NmError::CmCodedError<CmThreadSocketError> {
public:
    enum SmCode : std::uint32_t { StartServer = 0, StopServer = 1, StartConnection = 2 };
    using CmCodedError::CmCodedError;
};

class CmStreamSocketServer;

// The list to which connection threads add themselves when they finish.
struct SmFinishedConnections {
    explicit SmFinishedConnections(CmStreamSocketServer& listener) : listener(listener) {}
    // Also wakes the server's thread.
    void Add(CmStreamSocketConnection* connection);
    std::list<CmStreamSocketConnection*> TakeAll();

    CmStreamSocketServer& listener;
    NmThread::CmCondition changed{false, true};
    NmThread::CmMutex mutex;
    std::list<CmStreamSocketConnection*> connections NM_GUARDED_BY(mutex);
};

class CmThreadSocketConnection : public NmThread::CmThread,
                                 public CmThreadSocketTypes,
                                 public NmCommon::ImInputOutputStream {
public:
    // The sizes are in bytes; 0 means unbuffered.
    CmThreadSocketConnection(std::size_t readBufferSize, std::size_t writeBufferSize);
    // Copies only the buffer sizes and wait flags. It is meant for implementing Clone.
    CmThreadSocketConnection(const CmThreadSocketConnection& other);
    ~CmThreadSocketConnection() override;

    // Creates an object of the derived class for an accepted connection. If it throws a std::exception, that connection
    // is refused.
    virtual std::unique_ptr<CmThreadSocketConnection> Clone() = 0;
    // The server calls this on the prototype, on its own thread, if it could not accept or serve a connection. The
    // default prints the error.
    virtual void OnNotServed(const std::exception& error);
    // The server calls this on the prototype, on its own thread, with each new connection and at least once a minute.
    virtual void OnRound() {}

    virtual void SetWaitForRead(bool wait) { mWaitForRead = wait; }
    virtual void SetWaitForWrite(bool wait) { mWaitForWrite = wait; }
    virtual void SetWaitForException(bool wait) { mWaitForException = wait; }
    // Bytes that are already in the buffer are kept.
    void SetReadBufferSize(std::size_t size);
    void SetWriteBufferSize(std::size_t size);

    std::size_t Read(void* buffer, std::size_t count, std::uint32_t mode = OwnMode) override;
    std::size_t Write(const void* data, std::size_t count, std::uint32_t mode = OwnMode) override;
    void Flush() override;
    // On entry, each flag selects an event to wait for. On return, it says whether that event occurred. Buffered input
    // counts as readable.
    virtual void WaitForActivity(bool& read, bool& write, bool& exception, NmTimeStamp::CmTimeSpan timeout);

    void SetMode(int mode) { mConnection->SetMode(mode); }
    void SetPeerTimeout(NmTimeStamp::CmTimeSpan timeout, SmPeerMust must) {
        mConnection->SetPeerTimeout(timeout, must);
    }
    void SetReceiveBufferSize(std::uint32_t bytes) { mConnection->SetReceiveBufferSize(bytes); }
    void SetSendBufferSize(std::uint32_t bytes) { mConnection->SetSendBufferSize(bytes); }
    void SetTCPNoDelay(bool on) { mConnection->SetTCPNoDelay(on); }
    // Returns whether the peer has ended its side of the connection, even if its last bytes are still unread.
    bool HasPeerClosed() const;
    int GetDescriptor() const { return mConnection->GetDescriptor(); }
    std::string GetRemoteHostname() const { return mConnection->GetRemoteHostname(); }
    std::string GetRemoteAddress() const { return mConnection->GetRemoteAddress(); }
    std::uint16_t GetRemotePort() const { return mConnection->GetRemotePort(); }

    // The server calls this to start serving. Throws CmThreadSocketError (StartConnection).
    virtual void Start(CmStreamSocketConnection& connection, SmFinishedConnections& owner);
    // Asks the connection to end and returns without waiting. It ends after the running hook, or immediately if it is
    // waiting for input.
    virtual void Stop();
    // Ends the connection at once, whatever it is waiting for, and closes its descriptor. Only the server's thread may
    // call this, which is the one that calls Clone and Start.
    void Abort();
    // Returns whether the server has been notified of the end. It is not notified if PreThreadFunction throws.
    bool HasReported() const { return mReported; }

protected:
    virtual void OnServeStart() {}
    // Called when serving ends, even after a hook has thrown. Its result is the thread's result. The peer then sees the
    // connection close.
    virtual bool OnServeEnd() { return true; }
    virtual void ReadyForRead();
    // Flush is called after this hook.
    virtual void ReadyForWrite();
    virtual void ExceptionRaised();

    // For an override of Stop: a hook that is blocked in Read, or blocks later, sees the end of the stream.
    void ShutdownRead();

    virtual bool Serve();
    bool ThreadFunction(void* argument) override;

private:
    // A block of memory with a read position and a write position. It is allocated when it is needed, because many
    // peers of an open port never say anything.
    struct SmBuffer {
        explicit SmBuffer(std::size_t capacity) : capacity(capacity) {}
        // Call this before using `data`.
        void Allocate();
        // Keeps the buffered bytes, even if they exceed the new capacity.
        void Resize(std::size_t newCapacity);
        std::size_t GetHeld() const { return fill - position; }

        std::size_t capacity;
        std::unique_ptr<char[]> data;
        std::size_t position = 0;
        std::size_t fill = 0;
    };

    // Returns false if not everything could be sent now.
    bool SendBuffered(std::uint32_t mode);

    std::atomic<bool> mStop{false};
    std::atomic<bool> mIdle{false};  // True between hooks.
    std::atomic<bool> mReported{false};
    std::atomic<bool> mWaitForRead{false};
    std::atomic<bool> mWaitForWrite{false};
    std::atomic<bool> mWaitForException{false};
    SmBuffer mReadBuffer;
    SmBuffer mWriteBuffer;
    CmStreamSocketConnection* mConnection = nullptr;  // Owned by the listener.
    SmFinishedConnections* mOwner = nullptr;
};

}  // namespace NmSocket
