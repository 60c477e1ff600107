/*
 * Finds three-byte start codes and cuts Annex B streams into units. Highway includes the code
 * again for each vector instruction set it builds for, so Search exists in several variants, and
 * FindStartCode picks one at run time. FindAnnexBUnit needs two searches: one for the unit's own
 * start code and one for the next.
 */
#include "Primitives/BitStream/StartCode.h"

#include <algorithm>
#include <cstddef>

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "Primitives/BitStream/StartCode.cpp"
#include <hwy/foreach_target.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace NmBitStream::HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

// Reads three bytes, so callers must keep at least that many in front of the end.
bool IsStartCode(const std::uint8_t* at, SmStartCode kind) {
    if (at[0] != 0 || at[1] != 0) return false;
    if (kind == SmStartCode::ThreeZeros) return at[2] == 0;
    // The mask keeps the upper six bits: 0x80 to 0x83 match, 0x84 does not.
    return (kind != SmStartCode::H263Picture && at[2] == 0x01) ||
           (kind != SmStartCode::Prefix && (at[2] & 0xFC) == 0x80);
}

// Two zero bytes in a row are rare in coded video, so whole vectors without such a pair are skipped.
std::size_t Search(const std::uint8_t* data, std::size_t size, std::size_t at, SmStartCode kind) {
    const hn::ScalableTag<std::uint8_t> tag;
    const std::size_t lanes = hn::Lanes(tag);
    // The last candidate of a step starts at end - 1 and reads two bytes beyond it. With 16 lanes,
    // a step therefore needs 35 bytes; the scalar loop below handles the rest.
    while (at + 2 * lanes + StartCodeLength <= size) {
        // A byte ORed with its successor is zero only if both are zero.
        const auto first = hn::Or(hn::LoadU(tag, data + at), hn::LoadU(tag, data + at + 1));
        const auto second = hn::Or(hn::LoadU(tag, data + at + lanes), hn::LoadU(tag, data + at + lanes + 1));
        const std::size_t end = at + 2 * lanes;
        if (HWY_UNLIKELY(!hn::AllFalse(tag, hn::Eq(hn::Min(first, second), hn::Zero(tag))))) {
            for (; at < end; ++at)
                if (IsStartCode(data + at, kind)) return at;
        }
        at = end;
    }
    for (; at + StartCodeLength <= size; ++at)
        if (IsStartCode(data + at, kind)) return at;
    return size;
}

}  // namespace NmBitStream::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace NmBitStream {

HWY_EXPORT(Search);

std::uint64_t FindStartCode(std::span<const std::uint8_t> bytes, std::uint64_t from, SmStartCode kind) {
    return HWY_DYNAMIC_DISPATCH(Search)(bytes.data(), bytes.size(), std::min<std::size_t>(from, bytes.size()), kind);
}

SmAnnexBUnit FindAnnexBUnit(std::span<const std::uint8_t> bytes, std::uint64_t from) {
    const std::uint64_t prefix = FindStartCode(bytes, from, SmStartCode::Prefix);
    if (prefix == bytes.size()) return {};
    const std::uint64_t begin = prefix > from && bytes[prefix - 1] == 0 ? prefix - 1 : prefix;
    std::uint64_t end = FindStartCode(bytes, prefix + StartCodeLength, SmStartCode::Prefix);
    // This cannot cut into the unit's own start code: if the next one follows directly, the byte
    // before it is 01.
    if (end != bytes.size() && bytes[end - 1] == 0) --end;
    return {begin, end - begin};
}

}  // namespace NmBitStream
#endif
