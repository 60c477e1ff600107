#include "Database/SQLite/Pragmas.h"

#include <algorithm>

namespace NmDatabase {

bool IsValidPragmaName(const NmCommon::cistring_t& name) {
    const auto isAllowed = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_'; };
    return !name.GetText().empty() && std::all_of(name.GetText().begin(), name.GetText().end(), isAllowed);
}

bool IsPersistentPragma(const NmCommon::cistring_t& name) { return name == "page_size" || name == "auto_vacuum"; }

}  // namespace NmDatabase
