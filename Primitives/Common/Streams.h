// The byte-stream interfaces that files, sockets, memory buffers and HTTP bodies implement and everyone else uses.
//
// Read stores at most count bytes and answers how many. Files and memory answer less than count only at the end of
// their data, 0 once nothing is left. A socket answers after at least one byte has arrived, in the non-blocking mode
// 0 when nothing waits, and throws when its peer has closed. Write answers the full count or throws; only a socket in
// the non-blocking mode takes less, down to nothing when it is full.
//
// Threads: one at a time for each direction, unless an implementer says more. Failures: the implementer's own errors.
#pragma once

#include <cstddef>
#include <cstdint>

namespace NmCommon {

class ImStreamTypes {
public:
    // How one call behaves, whatever the stream's own mode is.
    enum SmMode : std::uint32_t { OwnMode = 0, Blocking = 1, NonBlocking = 2 };
};

class ImInputStream : public virtual ImStreamTypes {
public:
    virtual ~ImInputStream() = default;
    virtual std::size_t Read(void* buffer, std::size_t count, std::uint32_t mode = OwnMode) = 0;
};

class ImOutputStream : public virtual ImStreamTypes {
public:
    virtual ~ImOutputStream() = default;
    virtual std::size_t Write(const void* data, std::size_t count, std::uint32_t mode = OwnMode) = 0;
    virtual void Flush() = 0;
};

class ImInputOutputStream : public virtual ImInputStream, public virtual ImOutputStream {};

}  // namespace NmCommon
