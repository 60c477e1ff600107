#include "Platform/Video/H265ParameterSets.h"

#include <algorithm>
#include <utility>

namespace NmPlatform {
namespace {

using NmBitStream::CmHeaderBits;

void SkipCodes(CmHeaderBits& bits, std::uint32_t count) {
    while (count-- > 0) bits.Unsigned();
}

// Returns whether this many bits precede the stop bit, which is the last bit that is set.
bool HasBits(CmHeaderBits bits, std::uint32_t count) {
    bits.Skip(count);
    while (!bits.IsOverrun())
        if (bits.Flag()) return true;
    return false;
}

// H.265 7.3.3.
void SkipProfileTierLevel(CmHeaderBits& bits, std::uint32_t subLayers) {
    constexpr std::uint32_t profileBits = 88, levelBits = 8;
    bits.Skip(profileBits + levelBits);
    std::uint32_t subLayerBits = 0;
    for (std::uint32_t i = 1; i < subLayers; ++i) {
        if (bits.Flag()) subLayerBits += profileBits;
        if (bits.Flag()) subLayerBits += levelBits;
    }
    if (subLayers > 1) bits.Skip(2 * (9 - subLayers) + subLayerBits);
}

// Returns the number of reference pictures that the highest sub-layer needs.
std::uint32_t ReadSubLayerOrdering(CmHeaderBits& bits, std::uint32_t subLayers) {
    std::uint32_t references = 0;
    for (std::uint32_t layers = bits.Flag() ? subLayers : 1; layers > 0; --layers) {
        references = std::max(references, bits.Unsigned());
        SkipCodes(bits, 2);  // The numbers of reordered pictures and of those that delay others.
    }
    return references;
}

void SkipTiming(CmHeaderBits& bits) {
    bits.Skip(32 + 32);                // num_units_in_tick and time_scale
    if (bits.Flag()) bits.Unsigned();  // num_ticks_poc_diff_one_minus1
}

// E.2.2. Returns false if a number of buffers is out of range or missing.
bool SkipHrdParameters(CmHeaderBits& bits, bool hasCommonPart, std::uint32_t subLayers) {
    constexpr std::uint32_t mostBuffers = 32;
    std::uint32_t kinds = 0;  // NAL and VCL parameters.
    for (int kind = 0; hasCommonPart && kind < 2; ++kind) kinds += bits.Flag();
    const bool subPictures = kinds > 0 && bits.Flag();
    if (kinds > 0) bits.Skip((subPictures ? 23 : 0) + 23);  // Scales and field lengths.

    for (std::uint32_t layer = 0; layer < subLayers; ++layer) {
        const bool fixedEverywhere = bits.Flag(), fixedRate = fixedEverywhere || bits.Flag();
        if (fixedRate) bits.Unsigned();  // elemental_duration_in_tc_minus1
        const bool lowDelay = !fixedRate && bits.Flag();
        const std::uint32_t buffers = lowDelay ? 1 : bits.Unsigned() + 1;
        if (buffers > mostBuffers || !HasBits(bits, 0)) return false;
        for (std::uint32_t left = kinds * buffers; left > 0; --left) {
            SkipCodes(bits, subPictures ? 4 : 2);
            bits.Flag();  // cbr_flag
        }
    }
    return true;
}

// H.265 7.3.4.
void SkipScalingLists(CmHeaderBits& bits) {
    for (int size = 0; size < 4; ++size) {
        const std::uint32_t coefficients = size == 0 ? 16 : size == 1 ? 64 : 1 + 64;
        for (int lists = size == 3 ? 2 : 6; lists > 0; --lists) SkipCodes(bits, bits.Flag() ? coefficients : 1);
    }
}

// H.265 7.3.7, and the long-term pictures of 7.3.2.2.1. Returns false for a count out of range.
bool SkipReferencePictureSets(CmHeaderBits& bits, std::uint32_t orderCountBits) {
    constexpr std::uint32_t mostSets = 64, mostShortTerm = 16, mostLongTerm = 32;
    const std::uint32_t sets = bits.Unsigned();
    if (sets > mostSets) return false;
    for (std::uint32_t set = 0, pictures = 0; set < sets; ++set) {
        if (set > 0 && bits.Flag()) {  // Predicted from the previous set.
            bits.Flag();               // delta_rps_sign
            bits.Unsigned();           // abs_delta_rps_minus1
            for (std::uint32_t left = std::exchange(pictures, 0) + 1; left > 0; --left) {
                const bool used = bits.Flag();
                if (used || bits.Flag()) ++pictures;
            }
            continue;
        }
        const std::uint32_t before = bits.Unsigned(), after = bits.Unsigned();
        if (before > mostShortTerm || after > mostShortTerm) return false;
        pictures = before + after;
        for (std::uint32_t picture = 0; picture < pictures; ++picture) {
            bits.Unsigned();  // delta_poc_minus1
            bits.Flag();      // used_by_curr_pic_flag
        }
    }
    const std::uint32_t longTerm = bits.Flag() ? bits.Unsigned() : 0;
    if (longTerm > mostLongTerm) return false;
    bits.Skip(longTerm * (orderCountBits + 1));
    return true;
}

// The part of E.2.1 that follows the video signal type. Some encoders follow a draft without the default display
// window. libavcodec reads the rest again in that form if the bits run out, and so does this function.
bool IsSoundRestOfVui(CmHeaderBits& bits, std::uint32_t subLayers) {
    constexpr std::uint32_t timingBits = 66, draftTimingStart = 0x100000;
    if (bits.Flag()) SkipCodes(bits, 2);  // The chroma sample locations.
    bits.Skip(3);                         // Neutral chroma and the two field flags.

    CmHeaderBits draft = bits;
    const auto readDraft = [&] {
        if (!draft.Flag()) return true;
        SkipTiming(draft);
        return !draft.Flag() || SkipHrdParameters(draft, true, subLayers);
    };
    const bool lacksWindow = HasBits(bits, 2 + timingBits) && CmHeaderBits(bits).Bits(21) == draftTimingStart;
    if (!lacksWindow && bits.Flag()) SkipCodes(bits, 4);
    if (bits.Flag()) {
        if (!HasBits(bits, timingBits)) return readDraft();
        SkipTiming(bits);
        if (bits.Flag() && !SkipHrdParameters(bits, true, subLayers)) return false;
    }
    if (bits.Flag()) {  // bitstream_restriction_flag
        bits.Skip(3);
        SkipCodes(bits, 5);
    }
    return HasBits(bits, 1) || readDraft();
}

// The part of H.265 7.3.2.2.1 that follows the bit depths.
bool IsSoundRestOfSequenceSet(CmHeaderBits& bits, std::uint32_t subLayers, SmStreamFormat& format) {
    constexpr std::uint32_t largestBlockExponent = 6;
    const std::uint32_t extraOrderCountBits = bits.Unsigned();
    if (extraOrderCountBits > 12) return false;
    format.references = ReadSubLayerOrdering(bits, subLayers);
    const std::uint32_t smallestBlockExponent = bits.Unsigned() + 3, extraBlockExponent = bits.Unsigned();
    if (smallestBlockExponent > largestBlockExponent ||
        extraBlockExponent > largestBlockExponent - smallestBlockExponent)
        return false;
    SkipCodes(bits, 4);  // Transform sizes and depths.
    const bool scales = bits.Flag();
    if (scales && bits.Flag()) SkipScalingLists(bits);
    bits.Skip(2);       // amp_enabled_flag and sample_adaptive_offset_enabled_flag
    if (bits.Flag()) {  // pcm_enabled_flag
        bits.Skip(4 + 4);
        SkipCodes(bits, 2);
        bits.Flag();
    }
    if (!SkipReferencePictureSets(bits, 4 + extraOrderCountBits)) return false;
    bits.Skip(2);  // sps_temporal_mvp_enabled_flag and strong_intra_smoothing_enabled_flag
    const bool hasVui = bits.Flag();
    if (bits.IsOverrun() || !hasVui) return !bits.IsOverrun();
    ReadVideoSignalType(bits, format);
    return IsSoundRestOfVui(bits, subLayers);
}

}  // namespace

// E.2.1
void ReadVideoSignalType(CmHeaderBits& bits, SmStreamFormat& format) {
    constexpr std::uint32_t extendedAspect = 255, bt709 = 1;
    if (bits.Flag() && bits.Bits(8) == extendedAspect) bits.Skip(16 + 16);
    if (bits.Flag()) bits.Flag();  // Overscan.
    if (!bits.Flag()) return;      // There is no video signal type.
    bits.Skip(3);
    format.fullRange = bits.Flag();
    if (!bits.Flag()) return;
    bits.Skip(8 + 8);  // The colour primaries and the transfer characteristics.
    format.usesBT709 = bits.Bits(8) == bt709;
}

// H.265 7.3.2.1.
bool IsSoundH265VideoSet(std::span<const std::uint8_t> payload) {
    constexpr std::uint32_t mostLayerSets = 1024;
    CmHeaderBits bits(payload, CmHeaderBits::SmEscapes::Remove);
    bits.Skip(4 + 2 + 6);  // The id, the base layer's flags and the number of layers.
    const std::uint32_t subLayers = bits.Bits(3) + 1;
    bits.Skip(1 + 16);  // The nesting flag and reserved bits.
    SkipProfileTierLevel(bits, subLayers);
    ReadSubLayerOrdering(bits, subLayers);
    const std::uint32_t layers = bits.Bits(6) + 1, layerSets = bits.Unsigned() + 1;
    if (layerSets > mostLayerSets) return false;
    for (std::uint32_t set = 1; set < layerSets && !bits.IsOverrun(); ++set) bits.Skip(layers);
    if (!bits.Flag()) return !bits.IsOverrun();
    SkipTiming(bits);
    const std::uint32_t count = bits.Unsigned();
    if (count > layerSets) return false;
    for (std::uint32_t i = 0; i < count; ++i) {
        bits.Unsigned();  // hrd_layer_set_idx
        if (!SkipHrdParameters(bits, i == 0 || bits.Flag(), subLayers)) return false;
    }
    return true;
}

// H.265 7.3.2.2.1.
std::optional<SmH265SequenceSet> ReadH265SequenceSet(std::span<const std::uint8_t> payload) {
    CmHeaderBits bits(payload, CmHeaderBits::SmEscapes::Remove);
    bits.Skip(4);  // sps_video_parameter_set_id
    const std::uint32_t subLayers = bits.Bits(3) + 1;
    bits.Flag();  // sps_temporal_id_nesting_flag
    SkipProfileTierLevel(bits, subLayers);

    constexpr std::uint32_t mostSets = 16;
    SmH265SequenceSet set{.id = bits.Unsigned(), .format = {}};
    const std::uint32_t chroma = bits.Unsigned();
    if (set.id >= mostSets || chroma > 3) return std::nullopt;
    SmStreamFormat& format = set.format;
    format.chroma = static_cast<SmChroma>(chroma);
    if (format.chroma == SmChroma::Planar444) bits.Flag();  // separate_colour_plane_flag
    format.width = bits.Unsigned();
    format.height = bits.Unsigned();
    if (bits.Flag()) SkipCodes(bits, 4);  // The conformance window.
    const std::uint32_t extraLumaBits = bits.Unsigned();
    format.bitsPerSample = bits.Unsigned() == extraLumaBits ? 8 + extraLumaBits : 0;
    if (!IsSoundRestOfSequenceSet(bits, subLayers, format)) return std::nullopt;
    return set;
}

}  // namespace NmPlatform
