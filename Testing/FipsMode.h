// Switches FIPS mode on or off for the whole process while the object lives.
#pragma once

#include <optional>

#include "Primitives/Common/Fips.h"

namespace NmTesting {

class CmFipsMode {
public:
    explicit CmFipsMode(bool enabled = true) : mPrevious(NmCommon::ReplaceFipsMode(enabled)) {}
    ~CmFipsMode() { NmCommon::ReplaceFipsMode(mPrevious); }
    CmFipsMode(const CmFipsMode&) = delete;
    CmFipsMode& operator=(const CmFipsMode&) = delete;

private:
    const std::optional<bool> mPrevious;
};

}  // namespace NmTesting
