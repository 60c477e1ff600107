// One dynamic library: loads it, finds its functions and unloads it.
//
// The path is given whole, with ".so"; one without a directory is looked for where the system keeps its libraries. A
// library finds its own neighbours by its run path.
//
// Threads: one at a time per object. Failures: CmLibraryError.
#pragma once

#include <string>

#include "Primitives/Error/Error.h"
#include "Primitives/File/File.h"

namespace NmLibrary {

class CmLibraryError : public NmError::CmCodedError<CmLibraryError> {
public:
    enum SmCode : std::uint32_t { Load = 0, Unload = 1, NotLoaded = 3 };
    using CmCodedError::CmCodedError;
};

class CmLibraryOS {
public:
    CmLibraryOS(const CmLibraryOS&) = delete;
    CmLibraryOS& operator=(const CmLibraryOS&) = delete;
    virtual ~CmLibraryOS() = default;

    // Unloads what is loaded, then loads the file.
    void LoadEx(const NmFile::CmFile& file);

protected:
    CmLibraryOS() = default;
    void Free();

    std::string mName;
    void* mModule = nullptr;
};

class CmLibrary : public CmLibraryOS {
public:
    explicit CmLibrary(bool unloadAtDestruction) : mUnloadAtDestruction(unloadAtDestruction) {}
    ~CmLibrary() override;

    void Load(const NmFile::CmFile& file) { LoadEx(file); }
    // Null when the library has no such function.
    void* LookupFunctionPointer(const std::string& name) const;
    void Unload() { Free(); }
    // The name of the file loaded last, without its extension.
    std::string GetName() const { return mName; }

private:
    const bool mUnloadAtDestruction;
};

}  // namespace NmLibrary
