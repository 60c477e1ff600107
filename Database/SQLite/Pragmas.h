// The SQLite pragmas that the server configuration gives the catalogue.
#pragma once

#include <map>
#include <string>

#include "Primitives/Common/Strings.h"

namespace NmDatabase {

// Maps the name of a pragma, in any letter case, to its value.
using PragmaMap = std::map<NmCommon::cistring_t, std::string>;

// Returns true if the name consists of letters and underscores only. No other name ever becomes part of a statement.
bool IsValidPragmaName(const NmCommon::cistring_t& name);

// Returns true for "page_size" and "auto_vacuum", which are properties of a file rather than of a connection.
bool IsPersistentPragma(const NmCommon::cistring_t& name);

// Returns true if the catalogue is safe with these pragmas: only a rollback journal that is synced makes a transaction
// over two files atomic and durable.
bool AreValidPragmas(const PragmaMap& pragmas);

// Returns the name of a pragma that SQLite does not know and would silently ignore, or an empty string.
std::string FindUnknownPragma(const PragmaMap& pragmas);

}  // namespace NmDatabase
