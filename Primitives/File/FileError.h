// What every operation of this module throws, with the failed step's error as its cause.
//
//  0 nothing, or something of the wrong kind     10 truncating a file            20 moving a directory
//  1 unexpected drive type                       11 deleting a file              21 copying a directory
//  2 length of a file                            12 overwriting a file           22 removing a directory
//  3 size of a directory tree                    13 access rights of a file      23 display name of a folder
//  4 space of a file system                      14 reading a file               24 attributes of an open file
//  5 time stamp of a file                        15 writing a file               25 seeking
//  6 opening a file                              16 listing a directory          26 setting an open file's length
//  7 touching a file                             17 indexing a directory         27 position in an open file
//  8 moving a file                               18 making a directory           28 flushing
//  9 copying a file                              19 the temporary directory      29 volume name of a directory
//
// Other modules throw it with 0, 6, 10, 14 and 15 for files of their own.
#pragma once

#include "Primitives/Error/Error.h"

namespace NmFile {

class CmFileError : public NmError::CmCodedError<CmFileError> {
    using CmCodedError::CmCodedError;
};

}  // namespace NmFile
