// The names of the folders that recovery and splitting move tables to. doc/database-recovery.md describes their use.
//
// Thread-safe. The time is local. Suffixes are recognized in any letter case.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmDatabase {

// Followed by a time, this marks the name of a copy that archiving has made of a table.
inline constexpr std::string_view CopyInfix = "_ARCHIVE_";
// Appended to a bank's path, this names the folder that receives the tables that cannot be loaded.
inline constexpr char UnrepairableFolderSuffix[] = "_unrepairable_tables";
// Ends the name under which a split parks the live table's folder.
inline constexpr std::string_view SplitSuffix = "_TEMP";

// Returns a string such as "2024-03-03_14-05-09".
std::string FormatRepairTimeStamp(NmTimeStamp::CmTimeStamp time);
// Returns true if the text begins with such a string.
bool BeginsWithTime(std::string_view text);
// Appends "_REPAIR_" and the time. In a name that has them already, it replaces the time and what follows.
// A name that would become too long for a folder is cut; "repair.txt" holds the whole name.
std::string MakeRepairName(const std::string& name, NmTimeStamp::CmTimeStamp time);
bool IsRepairName(std::string_view name);
bool IsNameOfCopy(std::string_view name);

// Returns the first of "stem", "stem_1", "stem_2" and so on that is not taken when the suffix is appended.
std::string FindFreeName(const std::string& stem, std::string_view suffix,
                         const std::function<bool(const std::string&)>& isTaken);
// Returns true if FindFreeName can return the name for the live table's name and SplitSuffix.
bool IsSplitName(std::string_view name, std::string_view liveName);

}  // namespace NmDatabase
