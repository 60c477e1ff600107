// A setting that an update may leave alone. Unlike std::optional, reading it while it is unset throws the library's
// integrity error, which the callers' handlers for NmError::CmError catch.
#pragma once

#include <optional>
#include <utility>

#include "Primitives/Error/Error.h"

namespace NmDatabase {

template <class T>
class optional {
public:
    optional& operator=(T value) {
        mValue = std::move(value);
        return *this;
    }
    bool has_value() const { return mValue.has_value(); }
    const T& value() const {
        if (!mValue)
            NM_THROW(NmError::CmIntegrityError, "Property not set", NmError::CmIntegrityErrorCode::InvalidState);
        return *mValue;
    }
    // Copies the value to `target` and returns true if it is set; otherwise leaves `target` alone.
    template <class Target>
    bool CopyTo(Target& target) const {
        if (mValue) target = *mValue;
        return mValue.has_value();
    }

private:
    std::optional<T> mValue;
};

}  // namespace NmDatabase
