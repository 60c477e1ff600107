/*
 * Builds and recognizes the folder names that recovery and splitting use. Recognition and
 * construction must agree: BeginsWithTime accepts what FormatRepairTimeStamp writes, and
 * IsSplitName accepts what FindFreeName makes with SplitSuffix. A change to one side of such a
 * pair needs the same change to the other.
 */
#include "Database/Recovery/RepairNames.h"

#include <algorithm>

#include "Primitives/Common/Strings.h"

namespace NmDatabase {
namespace {

constexpr std::string_view RepairInfix = "_REPAIR_";
// A folder's name may have 255 bytes, and FindFreeName may append a number.
constexpr std::size_t LongestRepairName = 245;

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// Returns the position of the time behind the infix, or npos.
std::size_t FindTimeBehind(std::string_view infix, std::string_view name) {
    // Only the last infix is tried. If no time follows that one, an earlier infix with a time does
    // not count.
    const std::size_t position = NmCommon::FindLastNoCase(name, infix, /*atStart=*/false);
    const bool isFound = position != std::string_view::npos && BeginsWithTime(name.substr(position));
    return isFound ? position : std::string_view::npos;
}

}  // namespace

std::string FormatRepairTimeStamp(NmTimeStamp::CmTimeStamp time) {
    return time.GetAsFormattedString("YYYY'-'MM'-'DD'_'HH'-'mm'-'SS", /*utc=*/false);
}

bool BeginsWithTime(std::string_view text) {
    // A zero in the shape stands for any digit and other characters stand for themselves. Only the
    // shape is checked, so a month of 99 passes.
    constexpr std::string_view shape = "0000-00-00_00-00-00";
    return text.size() >= shape.size() && std::equal(shape.begin(), shape.end(), text.begin(), [](char wanted, char c) {
               return wanted == '0' ? IsDigit(c) : c == wanted;
           });
}

std::string MakeRepairName(const std::string& name, NmTimeStamp::CmTimeStamp time) {
    const std::string timeText = FormatRepairTimeStamp(time);
    const std::size_t position = FindTimeBehind(RepairInfix, name);
    // The infix stays as it was written, and the name is not cut on this path.
    if (position != std::string::npos) return name.substr(0, position) + timeText;
    // This is 245 - 8 - 19 = 218 bytes, which leaves ten of the 255 for the number of
    // FindFreeName.
    const std::size_t longestStem = LongestRepairName - RepairInfix.size() - timeText.size();
    std::size_t length = std::min(name.size(), longestStem);
    // Do not cut inside a character, whose further bytes all begin with the bits 10.
    while (length != 0 && length < name.size() && (name[length] & 0xC0) == 0x80) --length;
    return name.substr(0, length) + std::string(RepairInfix) + timeText;
}

bool IsRepairName(std::string_view name) { return FindTimeBehind(RepairInfix, name) != std::string_view::npos; }

bool IsNameOfCopy(std::string_view name) { return FindTimeBehind(CopyInfix, name) != std::string_view::npos; }

std::string FindFreeName(const std::string& stem, std::string_view suffix,
                         const std::function<bool(const std::string&)>& isTaken) {
    std::string name = stem + std::string(suffix);
    // The number goes in front of the suffix, so "Cam_1_TEMP" still ends as IsSplitName expects.
    // The loop ends only when isTaken returns false.
    for (unsigned counter = 1; isTaken(name); ++counter)
        name = stem + "_" + std::to_string(counter) + std::string(suffix);
    return name;
}

bool IsSplitName(std::string_view name, std::string_view liveName) {
    if (liveName.empty() || !NmCommon::EndsWithNoCase(name, SplitSuffix)) return false;
    name.remove_suffix(SplitSuffix.size());
    if (!NmCommon::EqualsNoCase(name.substr(0, liveName.size()), liveName)) return false;
    name.remove_prefix(liveName.size());
    // What is left is empty for the first name, or "_1" and the like for later ones. A lone
    // underscore is refused by the size test.
    return name.empty() || (name.size() > 1 && name[0] == '_' && std::all_of(name.begin() + 1, name.end(), IsDigit));
}

}  // namespace NmDatabase
