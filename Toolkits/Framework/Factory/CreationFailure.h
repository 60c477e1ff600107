// Why CreateInstance has returned null. It is kept for each thread, because the exported function has no other way to
// tell the factory that calls it.
//
// Thread-safe. Failures: only std::bad_alloc.
#pragma once

#include <Ostrakit/ToolkitError.h>

#include <memory>

namespace NmToolkit {

void SetCreationFailure(std::unique_ptr<ImToolkitError> reason);
// Returns null if the thread has set none since the last call.
std::unique_ptr<ImToolkitError> TakeCreationFailure();

}  // namespace NmToolkit
