// The error messages of the XML readers are part of their contract, and so is the order in which they nest.
#pragma once

#include <string>

#include "Primitives/Error/Error.h"

namespace NmTesting {

// Returns the messages of the error that `work` throws, the outermost first and separated by " / ". Returns an empty
// string if it throws nothing.
template <class Work>
std::string MessagesOf(Work&& work) {
    std::string messages;
    try {
        work();
    } catch (const NmError::CmError& error) {
        for (const NmError::CmError* each = &error; each != nullptr; each = each->GetNestedError())
            messages += (each == &error ? "" : " / ") + each->GetMessage();
    }
    return messages;
}

}  // namespace NmTesting
