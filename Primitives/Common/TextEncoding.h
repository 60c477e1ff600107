// Conversions between text encodings, and the ordering used by case-insensitive maps.
//
// Strings inside the library are UTF-8. Wide strings hold one code point in each wchar_t; use Utf8ToUtf16 for formats
// and peers that count or store UTF-16 units. The system's 8-bit ("ANSI") encoding is also UTF-8.
//
// Thread-safe. Nothing throws; invalid sequences become U+FFFD.
#pragma once

#include <string>
#include <string_view>

namespace NmCommon {

std::wstring Utf8ToWide(const std::string& text);
std::string WideToUtf8(const std::wstring& text);
std::string WideCStringToUtf8(const wchar_t* text);
std::u16string Utf8ToUtf16(const std::string& text);
std::string Utf16ToUtf8(std::u16string_view text);
std::string Utf8ToAnsi(const std::string& text);
std::string AnsiToUtf8(const std::string& text);
std::wstring AnsiToWide(const std::string& text);

// Returns -1, 0 or 1. The string with fewer UTF-16 units comes first; strings of equal length compare ignoring case.
int CompareStringsNoCase(std::string_view a, std::string_view b);
int CompareNoCase(std::string_view a, std::string_view b);

}  // namespace NmCommon
