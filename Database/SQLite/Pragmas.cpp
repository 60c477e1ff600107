#include "Database/SQLite/Pragmas.h"

#include <algorithm>
#include <initializer_list>
#include <string_view>

namespace NmDatabase {

bool IsValidPragmaName(const NmCommon::cistring_t& name) {
    const auto isAllowed = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_'; };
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

}  // namespace NmDatabase
