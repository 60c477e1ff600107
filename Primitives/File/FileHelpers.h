// Short forms of file and directory operations for callers that hold a path, and the stream factories with their
// result as an argument.
//
// Threads: any; nothing keeps state. Failures: those of the operations behind them, CmFileError for most.
#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <set>
#include <string>
#include <string_view>

#include "Primitives/File/Directory.h"
#include "Primitives/File/File.h"

namespace NmFile {

class CmFileHelpers {
public:
    using SmStreamOptions = CmFile::SmStreamOptions;
    using SmFileStreamOptions = CmFile::SmFileStreamOptions;

    static std::uint64_t GetDirectorySize(const std::string& path) { return CmDirectory(path).GetSize(); }
    static void IndexDirectory(const std::string& path, std::map<std::string, std::uint64_t>& files,
                               std::set<std::string>& subdirectories) {
        CmDirectory(path).Index(files, subdirectories);
    }
    static bool IsDirectoryWritable(const std::string& path) { return CmDirectory(path).IsWritable(); }
    static void ListDirectory(const std::string& path, std::list<CmFile>& files,
                              std::list<CmDirectory>& subdirectories) {
        CmDirectory(path).List(files, subdirectories);
    }
    static void MakeDirectory(const std::string& path, bool recursive) { CmDirectory(path).Make(recursive); }
    static void MoveDirectory(const std::string& source, const std::string& target) {
        CmDirectory(source).Move(CmDirectory(target));
    }
    static void DeleteDirectory(const std::string& path) { CmDirectory::RemoveTree(path); }
    // Every file below the directory, its path relative to it; a directory's files come before its subdirectories'.
    static void ListFilesRecursive(const CmDirectory& directory, std::list<CmFile>& files, bool clear);
    static void TouchFile(const CmDirectory& directory, const std::string& name) {
        CmFile(directory.GetPath(), name).Touch();
    }

    // Calls back for every entry, a directory before what it holds; false from the callback ends the walk and is the
    // result.
    using CmCallback =
        std::function<bool(const std::string& path, const std::string& name, std::uint64_t size, bool isDirectory)>;
    static bool Enumerate(const std::string& path, bool recursive, const CmCallback& callback);

    static void OpenFileStream(const CmFile& file, NmCountedPtr::CmCountedPtrTSFast<ImFileStream>& stream,
                               std::uint32_t openMode, const SmFileStreamOptions& options) {
        stream = file.OpenFileStream(openMode, options);
    }
    static void OpenInputFileStream(const CmFile& file, NmCountedPtr::CmCountedPtrTSFast<ImInputFileStream>& stream,
                                    const SmStreamOptions& options = SmStreamOptions::ForInput()) {
        stream = file.OpenInputFileStream(options);
    }
    static void OpenOutputFileStream(const CmFile& file, NmCountedPtr::CmCountedPtrTSFast<ImOutputFileStream>& stream,
                                     std::uint32_t openMode,
                                     const SmStreamOptions& options = SmStreamOptions::ForOutput()) {
        stream = file.OpenOutputFileStream(openMode, options);
    }

    // Gives the file this content so that, whatever fails and whenever the power goes, it holds either all of the old
    // or all of the new. Access rights stay. What cannot be replaced is written in place, without that promise: a
    // device, a pipe, and a file whose folder does not let us make another one.
    static void SaveFile(const CmFile& file, std::string_view content);
};

}  // namespace NmFile
