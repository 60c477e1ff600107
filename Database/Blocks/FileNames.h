// Recognizes the numbered files of a column folder.
//
// The tests ignore case and accept leading zeros. Files are opened by number, so compare a name with GetBlockFileName
// or GetSecondaryIndexFileName before treating it as the file of that number.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace NmDatabase {

// Both return the file's number, or nothing for any other name.
std::optional<std::uint32_t> ParseBlockFileName(std::string_view name);
std::optional<std::uint32_t> ParseSecondaryIndexFileName(std::string_view name);

}  // namespace NmDatabase
