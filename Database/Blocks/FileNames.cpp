/*
 * Reads the number out of a file name made of a fixed prefix, digits and a fixed suffix.
 */
#include "Database/Blocks/FileNames.h"

#include <charconv>

#include "Primitives/Common/Strings.h"

namespace NmDatabase {
namespace {

std::optional<std::uint32_t> ParseName(std::string_view name, std::string_view prefix, std::string_view suffix) {
    // Requires at least one character between the two, which rejects "block.blk" and keeps both
    // `substr` calls within the name.
    if (name.size() <= prefix.size() + suffix.size() ||
        !NmCommon::EqualsNoCase(name.substr(0, prefix.size()), prefix) ||
        !NmCommon::EqualsNoCase(name.substr(name.size() - suffix.size()), suffix))
        return std::nullopt;
    const char* const end = name.data() + name.size() - suffix.size();
    std::int64_t number = 0;
    const std::from_chars_result result = std::from_chars(name.data() + prefix.size(), end, number);
    // `from_chars` stops at the first character that is no digit, so "block1a.blk" leaves `ptr`
    // before `end`. It accepts a minus sign, hence the test for negative numbers.
    if (result.ec != std::errc() || result.ptr != end || number < 0) return std::nullopt;
    return static_cast<std::uint32_t>(number);
}

}  // namespace

std::optional<std::uint32_t> ParseBlockFileName(std::string_view name) { return ParseName(name, "block", ".blk"); }

std::optional<std::uint32_t> ParseSecondaryIndexFileName(std::string_view name) {
    return ParseName(name, "sindex", ".idx");
}

}  // namespace NmDatabase
