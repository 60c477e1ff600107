// The error that every operation of this module throws. The code names the operation, and the nested error names the
// step that failed, usually a system call. Other modules throw it for their own files too.
#pragma once

#include <cstdint>

#include "Primitives/Error/Error.h"

namespace NmFile {

class CmFileError : public NmError::CmCodedError<CmFileError> {
public:
    enum SmCode : std::uint32_t {
        WrongKind = 0,  // The path names nothing, or the wrong kind of object.
        UnexpectedDriveType = 1,
        GetFileSize = 2,
        GetDirectorySize = 3,
        GetSpace = 4,
        GetTimeStamp = 5,
        OpenFile = 6,
        TouchFile = 7,
        MoveFile = 8,
        CopyFile = 9,
        TruncateFile = 10,
        DeleteFile = 11,
        OverwriteFile = 12,
        ModifyAccessRights = 13,
        ReadFile = 14,
        WriteFile = 15,
        ListDirectory = 16,
        IndexDirectory = 17,
        MakeDirectory = 18,
        GetTemporaryDirectory = 19,
        MoveDirectory = 20,
        CopyDirectory = 21,
        RemoveDirectory = 22,
        SetDisplayName = 23,
        GetAttributes = 24,
        Seek = 25,
        SetFileSize = 26,
        GetPosition = 27,
        Flush = 28,  // Also syncing a file, a directory or a tree.
        GetVolumeName = 29,
    };
    using CmCodedError::CmCodedError;
};

}  // namespace NmFile
