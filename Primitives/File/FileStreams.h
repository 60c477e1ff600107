// The stream interfaces of open files. CmFile::OpenFileStream and the related methods create them.
//
// Read returns less than requested only at the end of the file. Write returns the full count or throws. Both ignore
// their mode argument. The file is closed, without being truncated, when the last pointer to the stream is released.
//
// Threads: not thread-safe. Failures: CmFileError.
#pragma once

#include <cstdint>

#include "Primitives/Common/Streams.h"

namespace NmFile {

struct SmOpenMode {
    enum : std::uint32_t {
        CreateNew = 0,        // Fails if the file exists.
        CreateOrReplace = 1,  // An existing file is truncated.
        OpenExisting = 2,
        OpenOrCreate = 3,  // An existing file keeps its content.
        EmptyExisting = 4,
    };
};

struct SmAccess {
    enum : std::uint32_t { Read = 0, Write = 1, ReadWrite = 2 };
};

struct SmSeekOrigin {
    enum : std::uint32_t { Begin = 0, Current = 1, End = 2 };
};

class ImSeekableStream {
public:
    virtual ~ImSeekableStream() = default;
    virtual std::uint64_t GetSize() = 0;
    // The offset may be negative. Seeking before the start of the file throws.
    virtual void Seek(std::int64_t offset, std::uint32_t origin) = 0;
    virtual std::uint64_t GetStreamOffset() = 0;
};

class ImInputFileStream : public virtual NmCommon::ImInputStream, public virtual ImSeekableStream {};

class ImOutputFileStream : public virtual NmCommon::ImOutputStream, public virtual ImSeekableStream {
public:
    // Closes the file and throws if that fails, which releasing the stream does not. Network file systems may report a
    // failed write only here. The stream is closed in either case, and a second call does nothing.
    virtual void Close() = 0;
};

class ImFileStream : public virtual NmCommon::ImInputOutputStream,
                     public virtual ImInputFileStream,
                     public virtual ImOutputFileStream {};

}  // namespace NmFile
