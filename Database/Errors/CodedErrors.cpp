/*
 * Judges an error by its causes: a block error means damage unless the chain also holds a system
 * error other than EIO.
 */
#include "Database/Errors/CodedErrors.h"

#include <cerrno>

namespace NmDatabase {

bool IsAboutDamagedRecord(const NmError::CmError& error) {
    const auto* const system = NmError::FindCause<NmError::CmSystemError>(error);
    return NmError::FindCause<CmBlockError>(error) != nullptr && (system == nullptr || system->GetErrorCode() == EIO);
}

}  // namespace NmDatabase
