/*
 * Prints the text of a fatal error and then aborts or throws, as one process-wide atomic setting
 * demands.
 */
#include "Database/Errors/FatalError.h"

#include <atomic>
#include <cstdlib>
#include <stdexcept>

#include "Primitives/Error/Print.h"

namespace NmDatabase {

namespace {
// Initialised at compile time, so it is valid even while other static objects are being
// constructed.
constinit std::atomic<SmFatalErrorAction> fatalErrorAction{SmFatalErrorAction::Abort};
}

void RaiseFatalError(const std::string& text) {
    // Comes first, because nothing runs after the abort.
    NmError::PrintToError(text);
    if (fatalErrorAction == SmFatalErrorAction::Throw) throw std::runtime_error(text);
    std::abort();
}

SmFatalErrorAction SetFatalErrorAction(SmFatalErrorAction action) { return fatalErrorAction.exchange(action); }

}  // namespace NmDatabase
