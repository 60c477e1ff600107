// The result of an operation that reports failure without throwing: either a value, or a code with a message.
//
// This is a value type. Reading the value of a failed result throws CmIntegrityError (InvalidState).
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "Primitives/Error/Error.h"

namespace NmCommon {

template <class T>
class CmResult {
public:
    static constexpr std::uint64_t SuccessCode = 0x49d3e64173f46fcc;

    CmResult(T value) : mCode(SuccessCode), mValue(std::move(value)) {}
    static CmResult Failure(std::uint64_t code, std::string message = "Unspecified error.\n") {
        return CmResult(code, std::move(message));
    }

    bool IsSuccess() const { return mValue.has_value(); }
    std::uint64_t GetResultCode() const { return mCode; }
    const std::string& GetMessage() const { return mMessage; }  // Empty on success.
    operator const T&() const {
        if (!mValue)
            NM_THROW(NmError::CmIntegrityError, "Tried to retrieve value of failed result.",
                     NmError::CmIntegrityErrorCode::InvalidState);
        return *mValue;
    }

private:
    CmResult(std::uint64_t code, std::string message) : mCode(code), mMessage(std::move(message)) {}

    std::uint64_t mCode;
    std::string mMessage;
    std::optional<T> mValue;
};

}  // namespace NmCommon
