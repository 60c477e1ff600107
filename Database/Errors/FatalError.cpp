#include "Database/Errors/FatalError.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>

namespace NmDatabase {

namespace {
constinit std::atomic<SmFatalErrorAction> fatalErrorAction{SmFatalErrorAction::Abort};
}

void RaiseFatalError(const std::string& text) {
    std::fprintf(stderr, "%s\n", text.c_str());
    std::fflush(stderr);
    if (fatalErrorAction == SmFatalErrorAction::Throw) throw std::runtime_error(text);
    std::abort();
}

SmFatalErrorAction SetFatalErrorAction(SmFatalErrorAction action) { return fatalErrorAction.exchange(action); }

}  // namespace NmDatabase
