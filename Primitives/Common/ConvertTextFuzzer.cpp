// Converts arbitrary bytes as text. The result must match ICU's and convert back unchanged, and the fast comparison of
// ASCII texts must agree with the general one.
#include <unicode/ustring.h>

#include <cstdlib>

#include "Primitives/Common/TextEncoding.h"

static std::u16string ConvertByIcu(const std::string& text) {
    std::u16string result(text.size(), 0);
    std::int32_t length = 0;
    UErrorCode error = U_ZERO_ERROR;
    u_strFromUTF8WithSub(result.data(), static_cast<std::int32_t>(result.size()), &length, text.data(),
                         static_cast<std::int32_t>(text.size()), 0xFFFD, nullptr, &error);
    result.resize(static_cast<std::size_t>(length));
    return result;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace NmCommon;
    const std::string text(data, data + size);
    const std::u16string units = Utf8ToUtf16(text);
    if (units != ConvertByIcu(text)) std::abort();
    const std::string cleaned = Utf16ToUtf8(units);
    if (Utf8ToUtf16(cleaned) != units || WideToUtf8(Utf8ToWide(text)) != cleaned) std::abort();

    const std::string a = text.substr(0, size / 2), b = text.substr(size / 2), beyondAscii = "é";
    const int order = CompareStringsNoCase(a, b);
    if (order != CompareStringsNoCase(a + beyondAscii, b + beyondAscii)) std::abort();
    if (order != -CompareStringsNoCase(b, a)) std::abort();
    return 0;
}
