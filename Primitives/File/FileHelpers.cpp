#include "Primitives/File/FileHelpers.h"

#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/PathText.h"

namespace NmFile {
namespace {

void AppendFiles(const CmDirectory& directory, const std::string& prefix, std::list<CmFile>& files) {
    std::list<CmFile> own;
    std::list<CmDirectory> subdirectories;
    directory.List(own, subdirectories);
    for (const CmFile& each : own) files.emplace_back(prefix, each.GetName());
    for (const CmDirectory& each : subdirectories)
        if (!CmFileHelpersOS::IsLink(each.GetPath())) AppendFiles(each, JoinPath(prefix, each.GetName()), files);
}

}  // namespace

void CmFileHelpers::ListFilesRecursive(const CmDirectory& directory, std::list<CmFile>& files, bool clear) {
    if (clear) files.clear();
    AppendFiles(directory, std::string(), files);
}

bool CmFileHelpers::Enumerate(const std::string& path, bool recursive, const CmCallback& callback) {
    return CmFileHelpersOS::Enumerate(path, recursive, callback);
}

}  // namespace NmFile
