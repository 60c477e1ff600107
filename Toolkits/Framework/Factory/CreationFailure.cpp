/*
 * Holds one failure for each thread, so it must be taken on the thread that set it. Taking leaves
 * null.
 */
#include "Toolkits/Framework/Factory/CreationFailure.h"

#include <utility>

namespace NmToolkit {

static thread_local std::unique_ptr<ImToolkitError> failure;

void SetCreationFailure(std::unique_ptr<ImToolkitError> reason) { failure = std::move(reason); }

std::unique_ptr<ImToolkitError> TakeCreationFailure() { return std::move(failure); }

}  // namespace NmToolkit
