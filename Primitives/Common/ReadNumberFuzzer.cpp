// Reads numbers. All integer types must read the same value, and writing and reading it again must not change it.
#include <cstdlib>
#include <utility>

#include "Primitives/Common/ValueText.h"

template <class T>
static void Check(const std::string& text) {
    T value = 0, again = 0;
    if (!NmCommon::FromString(value, text)) return;
    if (!NmCommon::FromString(again, NmCommon::ToString(value)) || again != value) std::abort();
    const bool wraps = std::is_unsigned_v<T> && text[0] == '-';
    std::int64_t widest = 0;
    if (sizeof(T) < 8 && !wraps && !(NmCommon::FromString(text, widest) && std::cmp_equal(widest, value))) std::abort();
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string text(data, data + size);
    Check<std::int16_t>(text);
    Check<std::uint16_t>(text);
    Check<std::int32_t>(text);
    Check<std::uint32_t>(text);
    Check<std::int64_t>(text);
    Check<std::uint64_t>(text);
    double wide = 0;
    float narrow = 0;
    if (NmCommon::FromString(narrow, text) && !NmCommon::FromString(wide, text)) std::abort();
    return 0;
}
