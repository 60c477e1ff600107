// Trimming, case-insensitive searching and comparison, and a case-insensitive string type.
//
// cistring_t is ordered like CompareStringsNoCase, so the shorter string comes first. The other functions handle only
// ASCII letters and ASCII whitespace, regardless of the host's locale.
//
// Thread-safe. Nothing throws.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Primitives/Common/TextEncoding.h"

namespace NmCommon {

void TrimLeft(std::string& text);
void TrimRight(std::string& text);
void Trim(std::string& text);
std::string TrimLeftCopy(std::string text);
std::string TrimRightCopy(std::string text);
std::string TrimCopy(std::string text);

bool EqualsNoCase(std::string_view a, std::string_view b);
bool EndsWithNoCase(std::string_view text, std::string_view suffix);
// Finds the last occurrence of the pattern. Returns its start if atStart is true, otherwise the position just past it.
// Returns npos if there is none.
std::size_t FindLastNoCase(std::string_view text, std::string_view pattern, bool atStart);

// Replaces each occurrence of a secret by "***", in any case. Servers quote what they were sent in their error texts.
std::string CutOut(std::string text, std::vector<std::string> secrets);

// A string that preserves its case but ignores it in comparisons.
class cistring_t {
public:
    cistring_t() = default;
    cistring_t(std::string text) : mText(std::move(text)) {}
    cistring_t(const char* text) : mText(text) {}

    const std::string& GetText() const { return mText; }
    bool EqualsCString(const char* text) const { return CompareStringsNoCase(mText, text) == 0; }

    friend bool operator==(const cistring_t& a, const cistring_t& b) {
        return CompareStringsNoCase(a.mText, b.mText) == 0;
    }
    friend bool operator==(const cistring_t& a, const char* b) { return a.EqualsCString(b); }
    friend bool operator<(const cistring_t& a, const cistring_t& b) {
        return CompareStringsNoCase(a.mText, b.mText) < 0;
    }
    friend bool operator<(const cistring_t& a, const char* b) { return CompareStringsNoCase(a.mText, b) < 0; }
    friend bool operator<(const char* a, const cistring_t& b) { return CompareStringsNoCase(a, b.mText) < 0; }

private:
    std::string mText;
};

}  // namespace NmCommon
