// The byte stream interfaces that files, sockets, memory buffers and HTTP bodies implement.
//
// Read stores at most count bytes and returns how many it stored. Files and memory buffers return less than count only
// at the end of their data, and 0 when nothing is left. A socket returns as soon as at least one byte has arrived,
// returns 0 in non-blocking mode if no data is available, and throws if the peer has closed the connection.
//
// Write returns the full count or throws. Only a socket in non-blocking mode may accept less, or nothing if its buffer
// is full.
//
// Threads: one reader and one writer at a time, unless an implementation allows more. Failures: each implementation
// throws its own errors.
#pragma once

#include <cstddef>
#include <cstdint>

namespace NmCommon {

class ImStreamTypes {
public:
    // The mode of a single call. OwnMode uses the stream's setting, and the others override it.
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
