// Text encodings and the order of case-insensitive maps.
//
// Texts inside the library are UTF-8. Wide texts hold one code point in each wchar_t here; where other systems count
// or store UTF-16 units, use Utf8ToUtf16. The system's own 8-bit encoding ("ANSI") is UTF-8 too.
//
// Threads: any; nothing keeps state. Failures: none are thrown; what is no text becomes U+FFFD.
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

// -1, 0 or 1. The text with fewer UTF-16 units comes first; equal lengths compare without regard to case.
int CompareStringsNoCase(std::string_view a, std::string_view b);
int CompareNoCase(std::string_view a, std::string_view b);

}  // namespace NmCommon
