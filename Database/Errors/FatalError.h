// Ends the process when the database finds itself in a state that only a bug can produce.
//
// Nothing that a client or a disk can cause may lead here: such failures are thrown as errors. Thread-safe.
#pragma once

#include <string>

namespace NmDatabase {

enum class SmFatalErrorAction { Abort, Throw };

// Writes the text to standard error and aborts without running destructors or exit handlers. If the action is Throw,
// it throws std::runtime_error with the text instead of aborting.
[[noreturn]] void RaiseFatalError(const std::string& text);

// Sets the action for the whole process and returns the previous one. The default is Abort.
SmFatalErrorAction SetFatalErrorAction(SmFatalErrorAction action);

}  // namespace NmDatabase
