// The times of one camera's pictures whose storing the database has acknowledged, in order.
//
// They are kept in a file, so they survive a kill and take no memory from the process that is being measured.
// One thread may append while others read. Failures: std::exception.
#pragma once

#include <cstdint>
#include <vector>

#include "Setup.h"
#include "Testing/Network.h"

namespace NmLoad {

using Times = std::vector<std::int64_t>;

class CmLedger {
public:
    // Continues the camera's ledger if it has one.
    CmLedger(const SmSetup& setup, int camera);

    void Append(const Times& times);
    std::size_t GetCount() const;
    Times Read(std::size_t first, std::size_t count) const;
    // The number of pictures of this time or later.
    std::size_t CountFrom(std::int64_t time) const;

private:
    NmTesting::CmDescriptor mFile;
};

}  // namespace NmLoad
