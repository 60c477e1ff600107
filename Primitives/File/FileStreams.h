// Files as byte streams: what users of an open file see. CmFile::OpenFileStream and its kin open one.
//
// Read answers less than it was asked for only at the end of the file; Write answers the full count or throws. The
// mode argument of both is ignored. The file closes when the last pointer to its stream goes; its length stays.
//
// Threads: one at a time per stream. Failures: CmFileError.
#pragma once

#include <cstdint>

#include "Primitives/Common/Streams.h"

namespace NmFile {

struct SmOpenMode {
    enum : std::uint32_t {
        CreateNew = 0,        // an existing file is an error
        CreateOrReplace = 1,  // an existing file is emptied
        OpenExisting = 2,
        OpenOrCreate = 3,  // an existing file keeps its content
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
    // The offset may be negative; a position before the beginning is an error.
    virtual void Seek(std::int64_t offset, std::uint32_t origin) = 0;
    virtual std::uint64_t GetStreamOffset() = 0;
};

class ImInputFileStream : public virtual NmCommon::ImInputStream, public virtual ImSeekableStream {};

class ImOutputFileStream : public virtual NmCommon::ImOutputStream, public virtual ImSeekableStream {};

class ImFileStream : public virtual NmCommon::ImInputOutputStream,
                     public virtual ImInputFileStream,
                     public virtual ImOutputFileStream {};

}  // namespace NmFile
