// The buffer between a server's byte stream and the message reader. It hands out blocks, which end with the
// terminator, and the bytes of bodies.
//
// What it returns does not depend on how the stream is cut into reads. Large reads bypass the buffer, so most of a
// body goes from the socket straight into its final memory. Not thread-safe.
#pragma once

#include <exception>
#include <memory>
#include <string_view>

#include "Primitives/Common/Streams.h"
#include "Primitives/Thread/Deadline.h"

namespace NmImageServer {

class ImTimedInputStream {
public:
    virtual ~ImTimedInputStream() = default;
    // Returns at least one byte, or 0 if the deadline passed first. Throws when the stream has ended or failed.
    virtual std::size_t Read(void* buffer, std::size_t count, const NmThread::CmDeadline& deadline) = 0;
};

class CmReceiveBuffer final : public NmCommon::ImInputStream {
public:
    CmReceiveBuffer(ImTimedInputStream& source, NmTimeStamp::CmTimeSpan bodyTimeout);

    // Waits without limit for the next block and returns it with its terminator. It is valid until the next call of
    // any method. Throws the stream's error, also one that an earlier Read met.
    std::string_view ReadBlock();

    // Returns fewer than `count` bytes only if the stream failed, or took longer than the body timeout for 64 KB. After
    // that it returns 0 until the next block has been read.
    std::size_t Read(void* buffer, std::size_t count, std::uint32_t mode = OwnMode) override;
    void ThrowIfStreamFailed() const;

    // Makes the last bytes that were read since the block available again, at most MaxBlockSize of them. They are
    // given in two pieces.
    void PutBack(std::string_view first, std::string_view second);

private:
    std::string_view GetAvailable() const { return {mBytes.get() + mBegin, mEnd - mBegin}; }
    std::size_t TakeAvailable(char* destination, std::size_t count);
    std::size_t ReadFromSource(char* destination, std::size_t count);

    ImTimedInputStream& mSource;
    const NmTimeStamp::CmTimeSpan mBodyTimeout;
    const std::unique_ptr<char[]> mBytes;
    std::size_t mBegin = 0, mEnd = 0;  // the bytes that have not been handed out yet
    bool mBodyFailed = false;
    std::exception_ptr mStreamError;
};

}  // namespace NmImageServer
