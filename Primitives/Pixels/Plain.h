// Scalar versions of the kernels. They are used on processors without SSSE3, and as the reference in tests.
#pragma once

#include "Primitives/Pixels/Pixels.h"

namespace NmPixels::NmPlain {

void Shuffle(const SmSource& source, SmPixel from, const SmTarget& target, SmPixel to, bool exchangeRedBlue,
             SmFourth fourth);
// Works in place. There is no source, so whatever is not filled must already be in `target`.
void FillFourth(const SmTarget& target, std::uint8_t value);
// The mask is output here and input for CopyWhere and Tint.
void Compare(const SmSource& source, SmPixel pixel, const SmColor& constant, SmComparison comparison,
             const SmTarget& mask);
void ColorKey(const SmSource& first, const SmColor& key, const SmSource& second, const SmTarget& target, SmPixel pixel);
void CopyWhere(const SmSource& source, const SmSource& mask, const SmTarget& target, SmPixel pixel);
void Compose(const SmSource& first, const SmSource& second, const SmTarget& target, SmComposition composition);
void BlendSamples(const SmSource& first, const SmSource& alpha, const SmSource& second, const SmTarget& target,
                  std::uint8_t zero);
void Tint(const SmSource& source, const SmSource& mask, const SmTarget& target, SmPixel pixel, const SmTint& tint);
void Mirror(const SmSource& source, const SmTarget& target, SmPixel pixel, SmAxis axis);
// Rows become columns, so the sides of `target` must be those of `source` swapped: 128 by 64
// pixels need a target of 64 by 128.
void Transpose(const SmSource& source, const SmTarget& target, SmPixel pixel);
void Median(const SmSource& source, const SmTarget& target, SmPixel pixel);
void Wiener(const SmSource& source, const SmTarget& target, SmPixel pixel);
void Deinterlace(const SmSource& source, const SmTarget& target, std::uint32_t threshold);
void ToPlanar(const SmSource& source, SmPixel pixel, bool blueFirst, SmMatrix matrix, const SmTargetPlanes& target);
// The opposite direction of ToPlanar. A round trip needs the same `matrix` and `blueFirst` in both
// calls.
void ToPacked(const SmSourcePlanes& source, SmMatrix matrix, const SmTarget& target, SmPixel pixel, bool blueFirst);
void ToBT601(const SmSourcePlanes& source, bool fullRange, const SmTargetPlanes& target);
// Resize uses the kernel of this name for one-byte pixels if each side stays the same or is
// exactly halved, such as 1920 by 1080 to 960 by 1080. This version has to accept the same
// combinations.
void ReduceChroma(const SmSource& source, const SmTarget& target);
void ExpandChroma(const SmSource& source, const SmTarget& target);
void SplitPairs(const SmSource& pairs, const SmTarget& first, const SmTarget& second);
// The counterpart of SplitPairs, with the two single-sample pictures as input and the pairs as
// output.
void JoinPairs(const SmSource& first, const SmSource& second, const SmTarget& pairs);
void ExpandRange(const SmSource& source, const SmTarget& target, SmSamples samples);
void CompressRange(const SmSource& source, const SmTarget& target, SmSamples samples);

}  // namespace NmPixels::NmPlain
