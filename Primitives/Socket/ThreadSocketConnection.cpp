/*
 * Serves one connection in a thread of its own, with optional buffers in both directions. Start
 * launches the thread, and Serve waits for activity and calls ReadyForRead, ReadyForWrite or
 * ExceptionRaised, which subclasses override. At the end the thread shuts the connection down and
 * puts it on the list of finished ones, whose first entry wakes the server's Listen. The
 * connection itself is released by the server's thread. Stop and Abort act from outside through
 * mStop and mIdle.
 */
#include "Primitives/Socket/ThreadSocketConnection.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstring>

#include "Primitives/Error/Print.h"
#include "Primitives/Socket/SharedDescriptor.h"
#include "Primitives/Socket/SocketServer.h"

using NmError::CmError;
using NmThread::CmScopedMutexLock;
using NmTimeStamp::CmTimeSpan;

namespace NmSocket {

// Limits each wait in Serve, so that changed wait flags take effect within two seconds even if the
// peer stays silent.
static constexpr CmTimeSpan LongestWait = CmTimeSpan::FromSeconds(2);
// For larger transfers, copying into the buffer would cost more than the system call that it saves.
static constexpr std::size_t BypassSize = 65536;

// Only the entry that ends the emptiness sends a signal. If three connections finish before
// TakeAll runs, there is one Cancel, and TakeAll returns all three.
void SmFinishedConnections::Add(CmStreamSocketConnection* connection) {
    bool first;
    {
        const CmScopedMutexLock lock(mutex);
        first = connections.empty();
        connections.push_back(connection);
    }
    if (!first) return;
    // Signals after the lock is released, so the woken thread does not run into it at once.
    changed.Set();
    listener.Cancel();
}

std::list<CmStreamSocketConnection*> SmFinishedConnections::TakeAll() {
    const CmScopedMutexLock lock(mutex);
    // Leaves an empty list behind, which makes the next Add signal again.
    return std::exchange(connections, {});
}

void CmThreadSocketConnection::SmBuffer::Allocate() {
    // Does nothing if there is memory already. A copied connection thus gets its buffers only when
    // it first needs them.
    if (data == nullptr) data = std::make_unique_for_overwrite<char[]>(capacity);
}

// Moves the unread or unsent bytes to the front and loses none, even if they exceed the new
// capacity. With 100 bytes held and a new capacity of 10, the memory has 100 bytes and fill is
// 100, so Write sends them before it adds more.
void CmThreadSocketConnection::SmBuffer::Resize(std::size_t newCapacity) {
    const std::size_t held = GetHeld();
    auto newData = std::make_unique_for_overwrite<char[]>(std::max(newCapacity, held));
    std::copy_n(data.get() + position, held, newData.get());
    data = std::move(newData);
    capacity = newCapacity;
    position = 0;
    fill = held;
}

CmThreadSocketConnection::CmThreadSocketConnection(std::size_t readBufferSize, std::size_t writeBufferSize)
    : mReadBuffer(readBufferSize), mWriteBuffer(writeBufferSize) {
    // A prototype with impossible sizes must fail here, and not with the first peer.
    mReadBuffer.Allocate();
    mWriteBuffer.Allocate();
}

// Takes over only the wait flags and the buffer sizes. The copy has no buffered data, connection
// or owner until Start sets them.
CmThreadSocketConnection::CmThreadSocketConnection(const CmThreadSocketConnection& other)
    : ImStreamTypes(),
      ImInputStream(),
      ImOutputStream(),
      CmThread(),
      CmThreadSocketTypes(),
      ImInputOutputStream(),
      mWaitForRead(other.mWaitForRead.load()),
      mWaitForWrite(other.mWaitForWrite.load()),
      mWaitForException(other.mWaitForException.load()),
      mReadBuffer(other.mReadBuffer.capacity),
      mWriteBuffer(other.mWriteBuffer.capacity) {}

CmThreadSocketConnection::~CmThreadSocketConnection() { mStop = true; }

// The buffers have no lock, so the sizes may change only in the serving thread or while it is not
// running.
void CmThreadSocketConnection::SetReadBufferSize(std::size_t size) { mReadBuffer.Resize(size); }
void CmThreadSocketConnection::SetWriteBufferSize(std::size_t size) { mWriteBuffer.Resize(size); }

void CmThreadSocketConnection::OnNotServed(const std::exception& error) {
    if (const auto* own = dynamic_cast<const CmError*>(&error))
        own->Print();
    else
        NmError::PrintToError(std::string("Refused a connection: ") + error.what());
}

// Returns what is there and does not wait for the full count: with 10 bytes held, a request for 50
// returns 10.
std::size_t CmThreadSocketConnection::Read(void* buffer, std::size_t count, std::uint32_t mode) {
    if (count == 0) return 0;
    if (mReadBuffer.GetHeld() == 0) {
        // Bypassing is possible only while the buffer is empty. Otherwise newer bytes would
        // overtake those that are held.
        if (mReadBuffer.capacity == 0 || count >= BypassSize) return mConnection->Read(buffer, count, mode);
        mReadBuffer.Allocate();
        // Emptied before the call, so that a failing Read does not leave old positions behind.
        mReadBuffer.position = mReadBuffer.fill = 0;
        mReadBuffer.fill = mConnection->Read(mReadBuffer.data.get(), mReadBuffer.capacity, mode);
    }
    count = std::min(count, mReadBuffer.GetHeld());
    std::memcpy(buffer, mReadBuffer.data.get() + mReadBuffer.position, count);
    mReadBuffer.position += count;
    return count;
}

// Returns how many bytes were sent or buffered, which is less than count if the connection takes
// no more. With an empty buffer of 8192 bytes, a write of 10000 fills it, sends it and keeps 1808,
// if the connection accepts everything.
std::size_t CmThreadSocketConnection::Write(const void* data, std::size_t count, std::uint32_t mode) {
    const char* const bytes = static_cast<const char*>(data);
    std::size_t done = 0;
    while (done < count) {
        // Stops when a full buffer cannot be emptied. The caller must offer the remaining bytes
        // again.
        if (mWriteBuffer.fill >= mWriteBuffer.capacity && !SendBuffered(mode)) break;
        // Writes directly only when nothing is buffered, to keep the order. If 40000 of 100000
        // bytes are sent this way, the code below buffers as much of the rest as fits.
        if (mWriteBuffer.fill == 0 && (mWriteBuffer.capacity == 0 || count - done >= BypassSize)) {
            done += mConnection->Write(bytes + done, count - done, mode);
            if (mWriteBuffer.capacity == 0) break;
        }
        mWriteBuffer.Allocate();
        const std::size_t fitting = std::min(count - done, mWriteBuffer.capacity - mWriteBuffer.fill);
        std::memcpy(mWriteBuffer.data.get() + mWriteBuffer.fill, bytes + done, fitting);
        mWriteBuffer.fill += fitting;
        done += fitting;
    }
    return done;
}

// After a partial send, position moves on but fill stays, so a full buffer still counts as full.
// The space is free again only when everything has been sent.
bool CmThreadSocketConnection::SendBuffered(std::uint32_t mode) {
    const std::size_t held = mWriteBuffer.GetHeld();
    if (held > 0) {
        const std::size_t sent = mConnection->Write(mWriteBuffer.data.get() + mWriteBuffer.position, held, mode);
        mWriteBuffer.position += sent;
        if (sent < held) return false;
    }
    mWriteBuffer.position = mWriteBuffer.fill = 0;
    return true;
}

void CmThreadSocketConnection::Flush() {
    // Asks for blocking explicitly, because ThreadFunction switches the connection to
    // non-blocking.
    SendBuffered(Blocking);
    mConnection->Flush();
}

void CmThreadSocketConnection::WaitForActivity(bool& read, bool& write, bool& exception, CmTimeSpan timeout) {
    // Bytes in the buffer are no longer visible to the system, so waiting could stall although
    // there is data to read. The other activities get their turn in a later round.
    if (read && mReadBuffer.GetHeld() > 0)
        write = exception = false;
    else
        mConnection->Wait(read, write, exception, timeout);
}

bool CmThreadSocketConnection::HasPeerClosed() const {
    // Has a timeout of zero and therefore only looks. POLLRDHUP also reports a peer that closed
    // its sending side while data is still unread.
    return WaitForDescriptor(mConnection->GetDescriptor(), POLLRDHUP, NmThread::CmDeadline::After(CmTimeSpan())) != 0;
}

// Everything is set before Run, because the new thread uses it at once. Emptying the buffers keeps
// bytes of an earlier peer from reaching this one.
void CmThreadSocketConnection::Start(CmStreamSocketConnection& connection, SmFinishedConnections& owner) {
    mStop = mReported = false;
    mReadBuffer.position = mReadBuffer.fill = 0;
    mWriteBuffer.position = mWriteBuffer.fill = 0;
    mConnection = &connection;
    mOwner = &owner;
    try {
        Run(nullptr);
    } catch (const CmError& cause) {
        NM_THROW(CmThreadSocketError, "Error starting socket connection thread!", CmThreadSocketError::StartConnection,
                 cause);
    }
}

void CmThreadSocketConnection::Stop() {
    mStop = true;
    // Only a waiting thread needs to be woken. A busy one finishes its current handler undisturbed
    // and then sees mStop.
    if (mIdle) ShutdownRead();
}

void CmThreadSocketConnection::Abort() {
    Stop();
    mConnection->Close();
}

// Ends a wait in the serving thread, since the socket now reports the end of input. Sending
// remains possible, so OnServeEnd can still say goodbye.
void CmThreadSocketConnection::ShutdownRead() { shutdown(mConnection->GetDescriptor(), SHUT_RD); }

bool CmThreadSocketConnection::ThreadFunction(void*) {
    bool result = false;
    try {
        mConnection->SetMode(NonBlocking);
        result = Serve();
    } catch (const std::exception&) {
        try {
            // Serve did not get to its normal end, so the subclass is told here. A second failure
            // must not keep the connection from being reported below.
            OnServeEnd();
        } catch (const std::exception&) {
        }
    }
    // Tell the peer now, instead of when the server's thread releases the connection.
    mConnection->Shutdown();
    try {
        // Set before Add, because the server's thread may take the connection as soon as it is on
        // the list.
        mReported = true;
        mOwner->Add(mConnection);
    } catch (const std::exception&) {
        mReported = false;  // The server's thread finds it the next time that it looks.
    }
    return result;
}

bool CmThreadSocketConnection::Serve() {
    OnServeStart();
    for (;;) {
        // The stopping thread sets mStop and then reads mIdle. This thread sets mIdle and then reads mStop, so at least
        // one of them sees the other's change.
        mIdle = true;
        if (mStop) break;
        bool read = mWaitForRead, write = mWaitForWrite, exception = mWaitForException;
        WaitForActivity(read, write, exception, LongestWait);
        mIdle = false;
        if (mStop) break;

        if (read) ReadyForRead();
        if (write) {
            ReadyForWrite();
            // Sends what the handler wrote, which could otherwise stay in a buffer that is not
            // full.
            Flush();
        }
        if (exception) ExceptionRaised();
    }
    return OnServeEnd();
}

// This and the next two are reached only if a subclass waits for an activity without overriding
// its handler. The exception ends the service for this peer.
void CmThreadSocketConnection::ReadyForRead() {
    NM_THROW(NmError::CmIntegrityError, "Error: incoming data is not dealt with!",
             NmError::CmIntegrityErrorCode::InvalidState);
}
void CmThreadSocketConnection::ReadyForWrite() {
    NM_THROW(NmError::CmIntegrityError, "Error: outgoing data is not dealt with!",
             NmError::CmIntegrityErrorCode::InvalidState);
}
void CmThreadSocketConnection::ExceptionRaised() {
    NM_THROW(NmError::CmIntegrityError, "Error: out-of-band data is not dealt with!",
             NmError::CmIntegrityErrorCode::InvalidState);
}

}  // namespace NmSocket
