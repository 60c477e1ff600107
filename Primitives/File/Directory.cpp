// Everything about directories that needs no system calls. The rest is in linux/.
#include "Primitives/File/Directory.h"

#include "Primitives/Common/TextEncoding.h"
#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/PathText.h"

namespace NmFile {
namespace {

bool HasDriveLetter(const std::string& path) { return path.size() >= 2 && path[1] == ':'; }

}  // namespace

// A path of one character is kept, so "/" stays the root. Only one separator goes: "a\\" becomes
// "a\", and "D:\" becomes "D:".
CmDirectory::CmDirectory(const std::string& path) : mPath(path) {
    if (path.size() > 1 && EndsWithSeparator(path)) mPath.pop_back();
}

CmDirectory::CmDirectory(const std::string& parentPath, const std::string& name)
    : CmDirectory(JoinPath(parentPath, name)) {}

std::string CmDirectory::GetName() const { return LastComponent(mPath); }

std::string CmDirectory::GetParentPath() const {
    const std::size_t separator = mPath.find_last_of(Separators);
    if (separator == std::string::npos) return std::string();
    // The parent of "/x" is "/", which has no parent itself.
    return separator == 0 && mPath[0] == '/' && mPath.size() > 1 ? "/" : mPath.substr(0, separator);
}

std::string CmDirectory::GetRoot() const {
    if (!mPath.empty() && mPath[0] == '/') return "/";
    // Puts back the separator that the constructor took from "D:\".
    if (HasDriveLetter(mPath)) return mPath.substr(0, 2) + "\\";
    if (mPath.starts_with("\\\\")) {  // \\server\share
        // For "\\server\share\x", the separator after the server is at 8 and the one after the
        // share at 14, so the first 14 characters are the root. The check for npos matters, since
        // npos + 1 would wrap to 0 and find the leading backslash.
        const std::size_t share = mPath.find('\\', 2);
        return mPath.substr(0, share == std::string::npos ? share : mPath.find('\\', share + 1));
    }
    return mPath.starts_with('\\') ? "\\" : ".\\";
}

bool CmDirectory::IsAbsolute() const {
    return !mPath.empty() && (mPath[0] == '/' || mPath[0] == '\\' || mPath[0] == '%' || HasDriveLetter(mPath));
}

bool CmDirectory::IsSubdirectoryOf(const CmDirectory& ancestor) const {
    // Starting at the parent keeps a directory from being its own subdirectory. The path is then
    // shortened by whole components until it is no longer than the ancestor's, so "D:\ab" is not
    // taken for a child of "D:\a".
    CmDirectory each(GetParentPath());
    while (each.mPath.size() > ancestor.mPath.size()) each = CmDirectory(each.GetParentPath());
    return each.mPath.size() == ancestor.mPath.size() && each == ancestor;
}

bool CmDirectory::operator==(const CmDirectory& other) const {
    return NmCommon::CompareStringsNoCase(mPath, other.mPath) == 0;
}

// Uses the same comparison as operator==, so that map keys and equality agree.
bool CmDirectory::operator<(const CmDirectory& other) const {
    return NmCommon::CompareStringsNoCase(mPath, other.mPath) < 0;
}

std::uint64_t CmDirectory::GetSize() const {
    try {
        std::list<SmFileInfo> files;
        std::list<CmDirectory> subdirectories;
        List(files, subdirectories);
        std::uint64_t total = 0;
        for (const SmFileInfo& each : files) total += each.size;
        // Links are skipped, so what lies outside the tree is not counted and a link to a parent
        // cannot cause endless recursion.
        for (const CmDirectory& each : subdirectories)
            if (!CmFileHelpersOS::IsLink(each.mPath)) total += each.GetSize();
        return total;
    } catch (const NmError::CmError& cause) {
        // Each level of the recursion adds an error with its own path, so the chain leads down to
        // the directory that failed.
        NM_THROW(CmFileError, "Error getting size of directory '" + mPath + "'!", CmFileError::GetDirectorySize, cause);
    }
}

void CmDirectory::ListFilter(std::list<CmFile>& files, std::list<CmDirectory>& subdirectories,
                             const CmFilter& filter) const {
    ListFilter(mPath, files, subdirectories, filter);
}

bool CmDirectory::Enumerate(const std::string& path, bool recursive, const CmWideCallback& callback) {
    return CmFileHelpersOS::Enumerate(
        path, recursive,
        [&](const std::string& directory, const std::string& name, std::uint64_t size, bool isDirectory) {
            // The wide strings are temporaries that live until the callback returns, so it must
            // copy what it wants to keep.
            return callback(NmCommon::Utf8ToWide(directory).c_str(), NmCommon::Utf8ToWide(name).c_str(), size,
                            isDirectory);
        });
}

bool CmDirectory::CopyTo(const CmDirectory& target, const CmCopyCallback& callback) const {
    return CmFileHelpersOS::CopyDirectory(mPath, target.mPath, callback);
}

void CmDirectory::RemoveTree(const std::string& path) { CmFileHelpersOS::DeleteDirectory(path); }

}  // namespace NmFile
