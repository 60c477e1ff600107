// Shorthands for file and directory operations on path strings, and stream factories with out-parameters.
//
// Thread-safe. Failures: those of the underlying operations, mostly CmFileError.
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
    // Lists every file in the tree with a path relative to the directory. A directory's own files come before those of
    // its subdirectories.
    static void ListFilesRecursive(const CmDirectory& directory, std::list<CmFile>& files, bool clear);
    static void TouchFile(const CmDirectory& directory, const std::string& name) {
        CmFile(directory.GetPath(), name).Touch();
    }

    // Calls the callback for every entry, visiting a directory before its contents. If the callback returns false, the
    // walk stops and returns false.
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

    // Replaces the file's content atomically: after any failure or power cut it holds either the old or the new
    // content. Permissions are preserved. Devices, pipes, and files in a directory where no other file can be created
    // are written in place, without that guarantee. Without a sync, the content may be lost in a power cut.
    enum class SmSync { Yes, No };
    static void SaveFile(const CmFile& file, std::string_view content, SmSync sync = SmSync::Yes);
};

}  // namespace NmFile
