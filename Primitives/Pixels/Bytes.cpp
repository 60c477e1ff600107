// Kernels for plain bytes. They need only the C library or simple loops, which compilers vectorize.
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "Primitives/Pixels/Pixels.h"

namespace NmPixels {

std::int32_t Check(const SmSource& rows, SmPixel pixel) noexcept {
    constexpr std::uint32_t largest = 0x7FFFFFFF;
    if (rows.data == nullptr) return NullPointer;
    if (rows.width == 0 || rows.height == 0 || rows.width > largest || rows.height > largest) return WrongSize;
    const auto rowBytes = static_cast<std::int64_t>(rows.width) * BytesPerPixel(pixel);
    return std::abs(static_cast<std::int64_t>(rows.step)) < rowBytes ? WrongStep : Sound;
}

void Copy(const SmSource& source, const SmTarget& target) noexcept {
    const std::size_t width = target.width;
    if (width == 0) return;
    if (source.step != target.step || static_cast<std::size_t>(target.step) != width) {
        for (std::uint32_t y = 0; y < target.height; ++y) std::memmove(target.Row(y), source.Row(y), width);
        return;
    }
    // Copy in pieces, because the C library bypasses the cache for large copies. The picture's next user would then
    // have to fetch it from memory.
    constexpr std::size_t piece = 256 * 1024;
    const std::size_t size = width * target.height;
    for (std::size_t done = 0; done < size; done += piece)
        std::memmove(target.data + done, source.data + done, std::min(piece, size - done));
}

void Fill(const SmTarget& target, std::uint8_t value) noexcept {
    if (target.width == 0) return;
    for (std::uint32_t y = 0; y < target.height; ++y) std::memset(target.Row(y), value, target.width);
}

namespace {

template <class Operation>
void Combine(const SmSource& first, const SmSource& second, const SmTarget& target, Operation operation) {
    const std::size_t width =
        target
            .width;  // A local copy, because the compiler cannot vectorize a loop whose stores might change its limit.
    for (std::uint32_t y = 0; y < target.height; ++y) {
        const std::uint8_t *a = first.Row(y), *b = second.Row(y);
        std::uint8_t* to = target.Row(y);
        for (std::size_t x = 0; x < width; ++x) to[x] = static_cast<std::uint8_t>(operation(a[x], b[x]));
    }
}

}  // namespace

void And(const SmSource& first, const SmSource& second, const SmTarget& target) noexcept {
    Combine(first, second, target, [](std::uint8_t a, std::uint8_t b) { return a & b; });
}

void Or(const SmSource& first, const SmSource& second, const SmTarget& target) noexcept {
    Combine(first, second, target, [](std::uint8_t a, std::uint8_t b) { return a | b; });
}

void Not(const SmSource& source, const SmTarget& target) noexcept {
    Combine(source, source, target, [](std::uint8_t a, std::uint8_t) { return ~a; });
}

}  // namespace NmPixels
