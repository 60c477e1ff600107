// What the process is and may do: the file that holds this code, how many files may be open at once, and how it ends
// when nothing can be saved any more.
//
// Threads: any; the limit belongs to the whole process. Failures: CmProcessError.
#pragma once

#include <cstdint>

#include "Primitives/Error/Error.h"
#include "Primitives/File/File.h"

namespace NmProcess {

class CmProcessError : public NmError::CmCodedError<CmProcessError> {
public:
    enum SmCode : std::uint32_t { GetModuleFileName = 3, SetFileLimit = 5 };
    using CmCodedError::CmCodedError;
};

class CmProcess {
public:
    // The library or program file that this code was linked into.
    static NmFile::CmFile CurrentModule();
    static int GetUpperFileHandlesLimit();
    static void SetUpperFileHandlesLimit(int limit);
};

// Whether the system offers what came with that version of Windows. Linux has all that callers ask for this way.
inline bool IsSystemVersionAtLeast(std::uint32_t /*major*/, std::uint32_t /*minor*/, std::uint32_t /*servicePack*/) {
    return true;
}

}  // namespace NmProcess

// From now on an abort, which a call of a pure virtual function is too, ends the process at once and leaves its memory
// to the system's crash reports, whatever handler the host had set.
void InstallAbortHandlers();
// Does so now. Nothing after it runs: no destructor, no exit handler.
[[noreturn]] void RaiseFailFast();
