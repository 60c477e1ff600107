/*
 * Trims, compares and searches text byte by byte. Each trimming copy takes its argument by value
 * and runs the in-place function on it. The comparisons and searches share one letter test that
 * folds only a to z, so the bytes of other UTF-8 characters must match exactly.
 */
#include "Primitives/Common/Strings.h"

#include <algorithm>
#include <functional>

namespace NmCommon {
namespace {

constexpr const char* Blanks = " \t\n\v\f\r";

char ToUpper(char letter) { return letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 'a' + 'A') : letter; }
bool IsSameLetter(char a, char b) { return ToUpper(a) == ToUpper(b); }

}  // namespace

// In a text of blanks alone the search gives npos, and erase then removes everything.
void TrimLeft(std::string& text) { text.erase(0, text.find_first_not_of(Blanks)); }
// If nothing but blanks is found, npos + 1 wraps to 0 and the whole text goes.
void TrimRight(std::string& text) { text.erase(text.find_last_not_of(Blanks) + 1); }
void Trim(std::string& text) {
    TrimRight(text);
    TrimLeft(text);
}
std::string TrimLeftCopy(std::string text) {
    TrimLeft(text);
    return text;
}
std::string TrimRightCopy(std::string text) {
    TrimRight(text);
    return text;
}
std::string TrimCopy(std::string text) {
    Trim(text);
    return text;
}

bool EqualsNoCase(std::string_view a, std::string_view b) {
    return a == b || std::equal(a.begin(), a.end(), b.begin(), b.end(), IsSameLetter);
}

bool EndsWithNoCase(std::string_view text, std::string_view suffix) {
    return suffix.size() <= text.size() && EqualsNoCase(text.substr(text.size() - suffix.size()), suffix);
}

std::size_t FindLastNoCase(std::string_view text, std::string_view pattern, bool atStart) {
    if (text.empty()) return std::string_view::npos;
    // An empty pattern also makes find_end return the end, so that result means "not found" only
    // for a pattern with characters.
    const auto found = std::find_end(text.begin(), text.end(), pattern.begin(), pattern.end(), IsSameLetter);
    if (found == text.end() && !pattern.empty()) return std::string_view::npos;
    return static_cast<std::size_t>(found - text.begin()) + (atStart ? 0 : pattern.size());
}

std::string CutOut(std::string text, std::vector<std::string> secrets) {
    constexpr std::string_view Replacement = "***";
    std::ranges::sort(secrets, std::greater(), &std::string::size);  // One may be part of another.
    for (const std::string& secret : secrets) {
        // An empty secret would match at every step and insert asterisks forever. The position is
        // kept as an index because replace can invalidate iterators.
        for (std::size_t from = 0; !secret.empty();) {
            const auto found = std::search(text.begin() + static_cast<std::ptrdiff_t>(from), text.end(), secret.begin(),
                                           secret.end(), IsSameLetter);
            if (found == text.end()) break;
            from = static_cast<std::size_t>(found - text.begin());
            text.replace(from, secret.size(), Replacement);
            from += Replacement.size();
        }
    }
    return text;
}

}  // namespace NmCommon
