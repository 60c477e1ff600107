// What the background workers share.
#pragma once

#include <functional>
#include <set>
#include <string>

#include "Database/Events/Logger.h"
#include "Database/Table/NameOrder.h"

namespace NmDatabase {

// Runs one piece of a worker's work. If it throws, this logs the exception and returns false, so that the worker can
// continue.
bool RunAndLogFailure(ILogger& logger, const char* worker, const std::function<void()>& work);

// The names of the tables whose tasks wait or run in a pool. The pool's lock guards it.
using CmQueuedNames = std::multiset<std::string, CmNameLess>;

}  // namespace NmDatabase
