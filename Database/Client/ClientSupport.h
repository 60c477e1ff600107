// What the sources of this module share. Callers of the client do not need it.
#pragma once

#include <algorithm>
#include <list>
#include <memory>
#include <string>
#include <type_traits>

#include "Database/Operations/ClientErrors.h"

namespace NmDatabase::NmClient {

// Returns what `work` returns. An NmError::CmError from it becomes the cause of an Error. The message is a string, or a
// function that makes one after the failure.
template <class Error, class Message, class Work>
auto Wrap(const std::string& location, typename Error::SmCode code, const Message& message, const Work& work) {
    try {
        return work();
    } catch (const NmError::CmError& cause) {
        if constexpr (std::is_invocable_v<Message>)
            throw Error(location, message(), code, cause);
        else
            throw Error(location, message, code, cause);
    }
}

// Returns the error that `close` throws, or null.
template <class Close>
std::unique_ptr<NmError::CmError> CatchError(const Close& close) {
    try {
        close();
        return nullptr;
    } catch (const NmError::CmError& error) {
        return std::unique_ptr<NmError::CmError>(error.Clone());
    }
}

// Returns the position of the element with that address, or the end.
template <class T, class Handle>
auto FindByAddress(std::list<T>& list, const Handle* handle) {
    return std::find_if(list.begin(), list.end(), [handle](const T& each) { return &each == handle; });
}

}  // namespace NmDatabase::NmClient
