// Everything about files that needs no system calls. The rest is in linux/File-OSD.cpp.
#include "Primitives/File/File.h"

#include <memory>

#include "Primitives/Common/TextEncoding.h"
#include "Primitives/File/PathText.h"
#include "Primitives/File/STLFileStream.h"
#include "Primitives/File/SystemFileStream.h"

using NmCountedPtr::CmCountedPtrTSFast;

namespace NmFile {
namespace {

template <class Stream, class Interface>
CmCountedPtrTSFast<Interface> Open(const std::string& path, std::uint32_t openMode,
                                   const CmFile::SmFileStreamOptions& options) {
    // The unique_ptr owns the stream until Open has succeeded, so an exception from Open frees it.
    // The constructor takes maxWrite before maxRead; both are plain integers, so swapping them
    // would still compile.
    auto stream = std::make_unique<Stream>(path, openMode, options.access, options.offlineReadRetries,
                                           options.preallocation, options.maxWrite, options.maxRead);
    stream->Open();
    return CmCountedPtrTSFast<Interface>(stream.release());
}

template <class Interface>
CmCountedPtrTSFast<Interface> OpenAs(const std::string& path, std::uint32_t openMode,
                                     const CmFile::SmFileStreamOptions& options) {
    switch (options.implementation) {
        case SmStreamImplementation::Standard:
            return Open<CmSTLFileStream, Interface>(path, openMode, options);
        case SmStreamImplementation::System:
            return Open<CmSystemFileStream, Interface>(path, openMode, options);
        // The implementation is a plain integer, so values outside the enum can get here. The
        // result is then null and the path is not touched, so callers must check before using it.
        default:
            return {};
    }
}

}  // namespace

CmFile::CmFile(const std::string& directoryPath, const std::string& name) : CmFileOS(JoinPath(directoryPath, name)) {}

std::string CmFile::GetName() const { return LastComponent(mPath); }

std::string CmFile::GetNameWithoutExtension() const {
    const std::string name = GetName();
    // Without a dot, rfind returns npos and substr keeps the whole name. "a.tar.gz" gives "a.tar",
    // and ".profile" gives an empty string.
    return name.substr(0, name.rfind('.'));
}

std::string CmFile::GetDirectoryPath() const {
    const std::size_t separator = mPath.find_last_of(Separators);
    if (separator == std::string::npos) return std::string();
    // A separator at index 0 is kept, so "/f" gives "/" rather than an empty string, which would
    // mean that the path has no directory. "a/f" gives "a".
    return mPath.substr(0, separator == 0 ? 1 : separator);
}

std::string CmFile::GetExtension() const {
    const std::size_t dot = mPath.rfind('.');
    // "v1.2/readme" gives "2/readme", because the search covers the whole path. A trailing dot
    // gives an empty string, just like no dot at all.
    return dot == std::string::npos ? std::string() : mPath.substr(dot + 1);
}

// Uses the same comparison as operator<, so the two agree: in a sorted container, "A" and "a" are
// one key, even where the disk holds two files.
bool CmFile::operator==(const CmFile& other) const { return NmCommon::CompareStringsNoCase(mPath, other.mPath) == 0; }

bool CmFile::operator<(const CmFile& other) const { return NmCommon::CompareStringsNoCase(mPath, other.mPath) < 0; }

CmCountedPtrTSFast<ImFileStream> CmFile::OpenFileStream(std::uint32_t openMode,
                                                        const SmFileStreamOptions& options) const {
    return OpenAs<ImFileStream>(mPath, openMode, options);
}

CmCountedPtrTSFast<ImInputFileStream> CmFile::OpenInputFileStream(const SmStreamOptions& options) const {
    // For input, first is the retry count and second is maxRead: ForInput(3, 4096) retries 3 times
    // and reads at most 4096 bytes per call. The zeros turn off the options for writing.
    return OpenAs<ImInputFileStream>(
        mPath, SmOpenMode::OpenExisting,
        SmFileStreamOptions(options.implementation, SmAccess::Read, options.first, 0, 0, options.second));
}

CmCountedPtrTSFast<ImOutputFileStream> CmFile::OpenOutputFileStream(std::uint32_t openMode,
                                                                    const SmStreamOptions& options) const {
    // For output, first is the preallocation and second is maxWrite, so options made with ForInput
    // would turn a retry count into a file size.
    return OpenAs<ImOutputFileStream>(
        mPath, openMode,
        SmFileStreamOptions(options.implementation, SmAccess::Write, 0, options.first, options.second, 0));
}

}  // namespace NmFile
