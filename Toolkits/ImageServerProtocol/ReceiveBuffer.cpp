#include "Toolkits/ImageServerProtocol/ReceiveBuffer.h"

#include <algorithm>
#include <cstring>

#include "Primitives/Error/Error.h"
#include "Toolkits/ImageServerProtocol/ProtocolFormat.h"

namespace NmImageServer {
namespace {

using NmThread::CmDeadline;

// The second half is only used, and its memory only touched, when bytes are put back.
constexpr std::size_t Capacity = 2 * MaxBlockSize;
// For less than this, a copy is cheaper than the additional system call that the bytes after the body would need.
constexpr std::size_t SmallestDirectRead = 16 * 1024;
// A slow line needs longer for a large body, but it makes progress.
constexpr std::size_t BytesPerTimeout = 64 * 1024;

}  // namespace

CmReceiveBuffer::CmReceiveBuffer(ImTimedInputStream& source, NmTimeStamp::CmTimeSpan bodyTimeout)
    : mSource(source), mBodyTimeout(bodyTimeout), mBytes(new char[Capacity]) {}

std::string_view CmReceiveBuffer::ReadBlock() {
    ThrowIfStreamFailed();
    mBodyFailed = false;
    for (std::size_t searchFrom = 0;;) {
        const std::string_view window = GetAvailable().substr(0, MaxBlockSize);
        if (const std::size_t end = window.find(Terminator, searchFrom); end != std::string_view::npos) {
            mBegin += end + Terminator.size();
            return window.substr(0, end + Terminator.size());
        }
        if (window.size() == MaxBlockSize) {
            mBegin += MaxBlockSize / 2;
            searchFrom = 0;
            continue;
        }
        // The terminator may begin in the last bytes of the window.
        searchFrom = window.size() - std::min(window.size(), Terminator.size() - 1);
        if (mBegin > 0) std::memmove(mBytes.get(), window.data(), window.size());
        mBegin = 0;
        mEnd = window.size();
        mEnd += mSource.Read(mBytes.get() + mEnd, MaxBlockSize - mEnd, CmDeadline::Never());
    }
}

std::size_t CmReceiveBuffer::Read(void* buffer, std::size_t count, std::uint32_t) {
    char* const destination = static_cast<char*>(buffer);
    if (count == 1 && mBegin < mEnd) {  // The multipart parser reads its headers byte by byte.
        *destination = mBytes[mBegin++];
        return 1;
    }
    const std::size_t done = TakeAvailable(destination, count);
    return done == count || mBodyFailed ? done : done + ReadFromSource(destination + done, count - done);
}

std::size_t CmReceiveBuffer::TakeAvailable(char* destination, std::size_t count) {
    const std::size_t taken = GetAvailable().copy(destination, count);
    mBegin += taken;
    return taken;
}

std::size_t CmReceiveBuffer::ReadFromSource(char* destination, std::size_t count) {
    CmDeadline deadline = CmDeadline::After(mBodyTimeout);
    std::size_t done = 0, renewedAt = 0;
    try {
        while (done < count) {
            std::size_t received = 0;
            if (count - done >= SmallestDirectRead) {
                received = mSource.Read(destination + done, count - done, deadline);
            } else {
                mBegin = mEnd = 0;
                mEnd = mSource.Read(mBytes.get(), MaxBlockSize, deadline);
                received = TakeAvailable(destination + done, count - done);
            }
            if (received == 0) break;
            done += received;
            if (done - renewedAt < BytesPerTimeout) continue;
            renewedAt = done;
            deadline = CmDeadline::After(mBodyTimeout);
        }
    } catch (const NmError::CmError&) {
        // The multipart parser would turn the error into one of its own, which looks like a damaged body.
        mStreamError = std::current_exception();
    }
    mBodyFailed = done < count;
    return done;
}

void CmReceiveBuffer::ThrowIfStreamFailed() const {
    if (mStreamError) std::rethrow_exception(mStreamError);
}

void CmReceiveBuffer::PutBack(std::string_view first, std::string_view second) {
    first.remove_prefix(first.size() - std::min(first.size(), MaxBlockSize - second.size()));
    // This fits. Either all of these bytes came out of the buffer, or it has run empty since and holds at most one
    // read of MaxBlockSize.
    const std::size_t count = first.size() + second.size();
    const std::string_view available = GetAvailable();
    std::memmove(mBytes.get() + count, available.data(), available.size());
    first.copy(mBytes.get(), first.size());
    second.copy(mBytes.get() + first.size(), second.size());
    mBegin = 0;
    mEnd = count + available.size();
}

}  // namespace NmImageServer
