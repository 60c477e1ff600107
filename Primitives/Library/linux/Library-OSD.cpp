#include <dlfcn.h>
#include <link.h>

#include <cerrno>
#include <cstring>
#include <exception>
#include <filesystem>
#include <fstream>

#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/Library/Library.h"

using NmError::CmError;
using NmError::CmSystemError;

namespace NmLibrary {

namespace {

// Returns true if the file is shorter than its ELF header says. The loader does not check this, and the process would
// crash when it accesses the missing part.
bool IsCutShort(const std::string& path) {
    std::error_code error;
    const std::uintmax_t size = std::filesystem::file_size(path, error);
    std::ifstream file(path, std::ios::binary);
    const auto read = [&file](std::uint64_t position, auto& record) {
        return file.seekg(static_cast<std::streamoff>(position)) &&
               file.read(reinterpret_cast<char*>(&record), sizeof record);
    };
    ElfW(Ehdr) header;
    constexpr unsigned char native = sizeof(void*) == 8 ? ELFCLASS64 : ELFCLASS32;
    if (!read(0, header) || std::memcmp(header.e_ident, ELFMAG, SELFMAG) != 0 || header.e_ident[EI_CLASS] != native)
        return false;  // The loader reports what is wrong.
    for (std::uint64_t i = 0; i < header.e_phnum; ++i) {
        ElfW(Phdr) part;
        if (!read(header.e_phoff + i * sizeof part, part)) return true;
        if (part.p_type == PT_LOAD && (part.p_offset > size || part.p_filesz > size - part.p_offset)) return true;
    }
    return false;
}

void* Open(const std::string& path) {
    // For an empty path, dlopen would return the program itself.
    errno = ENOENT;
    if (path.empty()) NM_THROW(CmSystemError, "LoadLibrary failed!");
    errno = ENOEXEC;
    if (path.find('/') != std::string::npos && IsCutShort(path))
        NM_THROW(CmSystemError, "LoadLibrary failed! " + path + ": the file is cut short");
    void* const module = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (module == nullptr) {
        errno = ELIBACC;  // The loader gives a message, but no error code.
        NM_THROW(CmSystemError, std::string("LoadLibrary failed! ") + ::dlerror());
    }
    return module;
}

}  // namespace

void CmLibraryOS::LoadEx(const NmFile::CmFile& file) {
    Free();
    try {
        mModule = Open(NmFile::SystemPath(file.GetPath()));
    } catch (const CmError& cause) {
        NM_THROW(CmLibraryError, "Error loading library '" + file.GetPath() + "'!", CmLibraryError::Load, cause);
    }
    mName = file.GetNameWithoutExtension();
}

void CmLibraryOS::Free() {
    if (mModule == nullptr) return;
    try {
        if (::dlclose(mModule) != 0) NM_THROW(CmSystemError, "FreeLibrary failed!");
    } catch (const CmError& cause) {
        NM_THROW(CmLibraryError, "Error unloading library '" + mName + "'!", CmLibraryError::Unload, cause);
    }
    mModule = nullptr;
}

CmLibrary::~CmLibrary() {
    try {
        if (mUnloadAtDestruction) Free();
    } catch (const std::exception&) {
        // The library stays loaded, as it would without the flag.
    }
}

void* CmLibrary::LookupFunctionPointer(const std::string& name) const {
    if (mModule == nullptr)
        NM_THROW(CmLibraryError, "Error looking up function '" + name + "'. The library is not loaded!",
                 CmLibraryError::NotLoaded);
    void* const found = ::dlsym(mModule, name.c_str());
    // dlsym also finds functions in the library's dependencies. Refuse those.
    Dl_info info;
    link_map *wanted = nullptr, *owner = nullptr;
    ::dlinfo(mModule, RTLD_DI_LINKMAP, &wanted);
    const bool known = ::dladdr1(found, &info, reinterpret_cast<void**>(&owner), RTLD_DL_LINKMAP) != 0;
    return known && owner == wanted ? found : nullptr;
}

}  // namespace NmLibrary
