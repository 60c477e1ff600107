#include "Database/SQLite/Pragmas.h"

#include <sqlite3.h>

#include <algorithm>
#include <initializer_list>
#include <memory>
#include <set>
#include <string_view>

namespace NmDatabase {

bool IsValidPragmaName(const NmCommon::cistring_t& name) {
    const auto isAllowed = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_'; };
    // all_of is true for an empty range, so the empty name needs its own test.
    return !name.GetText().empty() && std::all_of(name.GetText().begin(), name.GetText().end(), isAllowed);
}

bool IsPersistentPragma(const NmCommon::cistring_t& name) { return name == "page_size" || name == "auto_vacuum"; }

bool AreValidPragmas(const PragmaMap& pragmas) {
    const auto isOneOf = [&](const char* name, std::initializer_list<std::string_view> values) {
        const auto pragma = pragmas.find(name);
        const auto matches = [&](std::string_view value) { return NmCommon::EqualsNoCase(pragma->second, value); };
        return pragma != pragmas.end() && std::any_of(values.begin(), values.end(), matches);
    };
    const auto hasValidName = [](const auto& pragma) { return IsValidPragmaName(pragma.first); };
    return std::all_of(pragmas.begin(), pragmas.end(), hasValidName) &&
           isOneOf("journal_mode", {"truncate", "delete", "persist"}) && isOneOf("synchronous", {"FULL", "EXTRA"});
}

std::string FindUnknownPragma(const PragmaMap& pragmas) {
    using CmNames = std::set<NmCommon::cistring_t>;
    constexpr auto note = [](void* names, int, char** row, char**) {
        static_cast<CmNames*>(names)->insert(std::string(*row));
        return SQLITE_OK;
    };
    CmNames known;
    sqlite3* handle = nullptr;
    const bool isOpen = sqlite3_open(":memory:", &handle) == SQLITE_OK;
    const std::unique_ptr<sqlite3, decltype(&sqlite3_close)> owner(handle, &sqlite3_close);
    // If SQLite cannot be asked, the result is empty, just as when it knows the names.
    if (!isOpen || sqlite3_exec(handle, "PRAGMA pragma_list", note, &known, nullptr) != SQLITE_OK) return {};
    const auto unknown =
        std::ranges::find_if(pragmas, [&](const auto& pragma) { return !known.contains(pragma.first); });
    return unknown == pragmas.end() ? std::string() : unknown->first.GetText();
}

}  // namespace NmDatabase
