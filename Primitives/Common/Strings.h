// Trimming, searching and comparing without regard to case, and the text type that always compares that way.
//
// The order of cistring_t is that of CompareStringsNoCase: the shorter text first. The other functions know ASCII
// letters and ASCII white space only, whatever the host's locale is.
//
// Threads: any. Failures: none.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <utility>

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
// The last occurrence: its first character with atStart, else the place just past it; npos when there is none.
std::size_t FindLastNoCase(std::string_view text, std::string_view pattern, bool atStart);

// A text that keeps its case and compares without regard to it.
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
