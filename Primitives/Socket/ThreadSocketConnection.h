// Serves one accepted connection on a thread of its own. Derive from it, say in OnServeStart or on the prototype what
// to wait for, and read and write in the hooks; CmThreadSocketServer makes and destroys the objects.
//
// The connection is also a byte stream with buffers. In the non-blocking mode, in which serving begins, Read may answer
// 0, and Write takes what fits; in the blocking mode Write takes everything. Bytes leave the write buffer when it is
// full and at Flush, which waits for the peer.
//
// Threads: the hooks, Read, Write and Flush belong to the serving thread; the wait flags and Stop to everybody.
// Failures: an NmError::CmError that leaves a hook ends the connection, and nothing else.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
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

// Where the threads of a server's connections report that they are done.
struct SmFinishedConnections {
    explicit SmFinishedConnections(CmStreamSocketServer& listener) : listener(listener) {}
    // Wakes up the server's thread.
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
    // Sizes in bytes; 0 is unbuffered.
    CmThreadSocketConnection(std::size_t readBufferSize, std::size_t writeBufferSize);
    // A new connection object with the other's buffer sizes and wait flags, for Clone.
    CmThreadSocketConnection(const CmThreadSocketConnection& other);
    ~CmThreadSocketConnection() override;

    // A new object of the derived class for an accepted connection. What it throws refuses that connection.
    virtual std::unique_ptr<CmThreadSocketConnection> Clone() = 0;

    virtual void SetWaitForRead(bool wait) { mWaitForRead = wait; }
    virtual void SetWaitForWrite(bool wait) { mWaitForWrite = wait; }
    virtual void SetWaitForException(bool wait) { mWaitForException = wait; }
    // Bytes that a buffer still holds are kept.
    void SetReadBufferSize(std::size_t size);
    void SetWriteBufferSize(std::size_t size);

    std::size_t Read(void* buffer, std::size_t count, std::uint32_t mode = OwnMode) override;
    std::size_t Write(const void* data, std::size_t count, std::uint32_t mode = OwnMode) override;
    void Flush() override;
    // Each flag says whether to wait for that, and afterwards whether it occurred. Buffered bytes count as readable.
    virtual void WaitForActivity(bool& read, bool& write, bool& exception, NmTimeStamp::CmTimeSpan timeout);

    void SetMode(int mode) { mConnection->SetMode(mode); }
    void SetReceiveBufferSize(std::uint32_t bytes) { mConnection->SetReceiveBufferSize(bytes); }
    void SetSendBufferSize(std::uint32_t bytes) { mConnection->SetSendBufferSize(bytes); }
    std::string GetRemoteHostname() const { return mConnection->GetRemoteHostname(); }
    std::string GetRemoteAddress() const { return mConnection->GetRemoteAddress(); }
    std::uint16_t GetRemotePort() const { return mConnection->GetRemotePort(); }

    // For the server: begins to serve. Throws code 2.
    virtual void Start(CmStreamSocketConnection& connection, SmFinishedConnections& owner);
    // Serving ends after the hook that runs, or at once when the connection waits for something to read. Returns
    // without waiting for that.
    virtual void Stop();
    // Whether the owner was told of the end. A thread whose first hook throws ends without a word.
    bool HasReported() const { return mReported; }

protected:
    virtual void OnServeStart() {}
    // Its result is that of the thread. Also called after a hook has thrown. The peer then sees the end.
    virtual bool OnServeEnd() { return true; }
    virtual void ReadyForRead();
    // Flush follows it.
    virtual void ReadyForWrite();
    virtual void ExceptionRaised();

    virtual bool Serve();
    bool ThreadFunction(void* argument) override;

private:
    // Bytes between two positions of a block of memory.
    struct SmBuffer {
        explicit SmBuffer(std::size_t capacity);
        // What is held stays, even if it is more than the capacity.
        void Resize(std::size_t newCapacity);
        std::size_t GetHeld() const { return fill - position; }

        std::size_t capacity;
        std::unique_ptr<char[]> data;
        std::size_t position = 0;
        std::size_t fill = 0;
    };

    // False when the peer does not take all of it now.
    bool SendBuffered(std::uint32_t mode);

    std::atomic<bool> mStop{false};
    std::atomic<bool> mIdle{false};  // between hooks
    std::atomic<bool> mReported{false};
    std::atomic<bool> mWaitForRead{false};
    std::atomic<bool> mWaitForWrite{false};
    std::atomic<bool> mWaitForException{false};
    SmBuffer mReadBuffer;
    SmBuffer mWriteBuffer;
    CmStreamSocketConnection* mConnection = nullptr;  // the listener's
    SmFinishedConnections* mOwner = nullptr;
};

}  // namespace NmSocket
