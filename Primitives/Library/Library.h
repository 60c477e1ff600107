// Loads a shared library, looks up its functions and unloads it.
//
// The path must include the ".so". A name without a directory is searched for in the system's library path. A library
// finds its own dependencies through its run path.
//
// Threads: not thread-safe. Failures: CmLibraryError.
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

    // Unloads the current library, if any, and loads the file.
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
    // Returns null if the library has no such function.
    void* LookupFunctionPointer(const std::string& name) const;
    void Unload() { Free(); }
    // Returns the name of the file that was loaded last, without its extension.
    std::string GetName() const { return mName; }

private:
    const bool mUnloadAtDestruction;
};

}  // namespace NmLibrary
