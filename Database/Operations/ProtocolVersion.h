// The version of the database protocol, which the server reports to its clients.
#pragma once

#include <cstdint>
#include <utility>

namespace NmDatabase {

using CmProtocolVersion = std::pair<std::uint32_t, std::uint32_t>;
inline constexpr CmProtocolVersion ProtocolVersion{114, 126};

}  // namespace NmDatabase
