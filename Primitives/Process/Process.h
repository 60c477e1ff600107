// Process-level services: the path of the current module, the limit on open files, and fail-fast termination.
//
// Thread-safe. The limit applies to the whole process. Failures: CmProcessError.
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
    // Returns the shared library or executable that this code is linked into.
    static NmFile::CmFile CurrentModule();
    static int GetUpperFileHandlesLimit();
    // Returns the limit if no descriptor is left for counting.
    static int GetOpenFileHandlesCount();
    // Returns the largest value that SetUpperFileHandlesLimit accepts.
    static int GetHardFileHandlesLimit();
    static void SetUpperFileHandlesLimit(int limit);
};

}  // namespace NmProcess

// After this call, an abort ends the process immediately with a core dump, regardless of any handler that the host had
// installed. A pure virtual call also aborts.
void InstallAbortHandlers();
// Ends the process immediately in the same way. No destructors or exit handlers run.
[[noreturn]] void RaiseFailFast();
