#include <dlfcn.h>

#include <cerrno>

#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/Library/Library.h"

using NmError::CmError;
using NmError::CmSystemError;

namespace NmLibrary {

void CmLibraryOS::LoadEx(const NmFile::CmFile& file) {
    Free();
    try {
        const std::string path = NmFile::SystemPath(file.GetPath());
        errno = 0;
        // The loader takes an empty path for the program itself.
        mModule = path.empty() ? nullptr : ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
        if (mModule == nullptr) {
            if (errno == 0) errno = path.empty() ? ENOENT : ENOEXEC;
            const char* const reason = ::dlerror();
            NM_THROW(CmSystemError, std::string("LoadLibrary failed!") + (reason != nullptr ? " " : "") +
                                        (reason != nullptr ? reason : ""));
        }
    } catch (const CmError& cause) {
        NM_THROW(CmLibraryError, "Error loading library '" + file.GetPath() + "'!", 0, cause);
    }
    mName = file.GetNameWithoutExtension();
}

void CmLibraryOS::Free() {
    if (mModule == nullptr) return;
    try {
        if (::dlclose(mModule) != 0) NM_THROW(CmSystemError, "FreeLibrary failed!");
    } catch (const CmError& cause) {
        NM_THROW(CmLibraryError, "Error unloading library '" + mName + "'!", 1, cause);
    }
    mModule = nullptr;
}

CmLibrary::~CmLibrary() {
    try {
        if (mUnloadAtDestruction) Free();
    } catch (const CmError&) {
        // It stays loaded, as it would without the flag.
    }
}

void* CmLibrary::LookupFunctionPointer(const std::string& name) const {
    if (mModule == nullptr)
        NM_THROW(CmLibraryError, "Error looking up function '" + name + "'. The library is not loaded!", 3);
    return ::dlsym(mModule, name.c_str());
}

}  // namespace NmLibrary
