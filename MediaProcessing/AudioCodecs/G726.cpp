// Names in capitals are the blocks of G.726, section 4.2, from which the constants are taken.
#include "MediaProcessing/AudioCodecs/G726.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "MediaProcessing/GenericByteData/PacketFormat.h"
#include "MediaProcessing/RawAudio/Samples.h"

namespace NmMediaProcessing {
namespace {

constexpr int FewestBits = 2, MostBits = 5, UnusedPcmBits = 2;

// The tables of one bit rate, indexed by the magnitude of a code word.
struct SmRateTables {
    std::int16_t thresholds[15];  // QUAN
    std::int16_t levels[16];      // RECONST
    std::int16_t weights[16];     // FUNCTW
    std::int16_t activities[16];  // FUNCTF
};
// The rows are for 2, 3, 4 and 5 bits, and the unused tail of a shorter row stays zero. Thresholds
// and levels are base-2 logarithms in units of 1/128. The level -2048 stays negative after any
// scale is added, so Advance turns it into a difference of zero.
constexpr SmRateTables RateTables[] = {
    {{261}, {116, 365}, {-22, 439}, {0, 7}},
    {{8, 218, 331}, {-2048, 135, 273, 373}, {-4, 30, 137, 582}, {0, 1, 2, 7}},
    {{-124, 80, 178, 246, 300, 349, 400},
     {-2048, 4, 135, 213, 273, 323, 373, 425},
     {-12, 18, 41, 64, 112, 198, 355, 1122},
     {0, 0, 0, 1, 1, 1, 3, 7}},
    {{-122, -16, 68, 139, 198, 250, 298, 339, 378, 413, 445, 475, 502, 528, 553},
     {-2048, -66, 28, 104, 169, 224, 274, 318, 358, 395, 429, 459, 488, 514, 539, 566},
     {14, 14, 24, 39, 40, 41, 58, 100, 141, 179, 219, 280, 358, 440, 529, 696},
     {0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 2, 3, 4, 5, 6, 6}}};

// Like std::bit_width, but the extra low bit spares the test for zero.
int BitWidth(int value) { return 31 - std::countl_zero(static_cast<unsigned>(value) << 1 | 1); }

// The Recommendation's sums have 16 bits and wrap around.
std::int16_t Wrap(int value) { return static_cast<std::int16_t>(value); }

// Signs are as good as random, so this avoids a branch.
int NegateIf(bool condition, int value) { return (value ^ -int{condition}) + condition; }

// Returns the position of a group's index-th item, counted in items from the least significant end.
int GetPosition(SmG726Variant variant, int index, int count) {
    // Serves both the code words in a group and its bytes. The first of eight items gets position
    // 0, or 7 if the most significant comes first.
    return variant.mostSignificantFirst ? count - 1 - index : index;
}

}  // namespace

std::optional<SmG726Variant> SmG726Variant::Find(std::uint32_t codec, std::uint16_t codecParameter) {
    // For G.726, the parameter 0x8003 means 4 bits with the most significant first. Bits stays 0
    // for a codec that does not match, so the range check refuses it as well.
    const int rate = codecParameter & ~MostSignificantFirstFlag;
    int bits = 0;
    if (codec == SmAudioCodec::G721 && (rate == 1 || codecParameter == 0)) bits = 4;
    if (codec == SmAudioCodec::G723 && (rate == 1 || rate == 2)) bits = rate == 1 ? 3 : 5;
    if (codec == SmAudioCodec::G726) bits = rate + 1;
    if (bits < FewestBits || bits > MostBits) return std::nullopt;
    return SmG726Variant{bits, (codecParameter & MostSignificantFirstFlag) != 0};
}

// FLOATA and FLOATB.
inline CmG726Coder::SmFloat CmG726Coder::ToFloat(bool negative, int magnitude) {
    // The mantissa is scaled to 32 through 63: 100 gives exponent 7 and mantissa 50. The final OR
    // changes only zero, which gets mantissa 32.
    const int exponent = BitWidth(magnitude);
    return {Wrap(-int{negative}), static_cast<std::uint8_t>(exponent),
            static_cast<std::uint8_t>(magnitude << 6 >> exponent | 32)};
}

// FMULT.
inline int CmG726Coder::Multiply(int coefficient, SmFloat value) {
    // Coefficients have 14 fractional bits, and the result is twice the product, which Predict
    // halves after summing. For 16384, which is 1.0, and a value of 100, the mantissas 32 and 50
    // give 103, and 103 << 20 >> 19 is 206. The shifted value can exceed 32 bits, hence the 64-bit
    // type.
    const SmFloat factor = ToFloat(coefficient < 0, std::abs(coefficient >> 2) & 0x1FFF);
    const auto mantissa = static_cast<std::uint64_t>((factor.mantissa * value.mantissa + 48) >> 4);
    const int magnitude = static_cast<int>(mantissa << (factor.exponent + value.exponent) >> 19) & 0x7FFF;
    const int sign = factor.sign ^ value.sign;
    return (magnitude ^ sign) - sign;
}

// ACCUM, LIMA and MIX.
inline CmG726Coder::SmPrediction CmG726Coder::Predict() const {
    int zeros = 0;
#pragma GCC unroll 6
    for (std::size_t i = 0; i < mZeros.size(); ++i) zeros += Multiply(mZeros[i], mDifferences[i]);
    const int all = zeros + Multiply(mPoles[0], mSignals[0]) + Multiply(mPoles[1], mSignals[1]);
    // A speed of 0 uses the slow scale alone, and 256 or more the fast one. With slow 600, fast
    // 1000 and speed 128, the share is 32 and the scale 800. Dividing rounds a negative difference
    // toward zero, which a shift would not.
    const int slow = mSlowScale >> 6, share = std::min(mSpeed >> 2, 64);
    return {Wrap(all) >> 1, Wrap(zeros) >> 1, slow + (mFastScale - slow) * share / 64};
}

// LOG, SUBTB and QUAN.
int CmG726Coder::Quantize(int difference, int scale) const {
    // Compares logarithms, so that dividing by the scale becomes a subtraction. At 4 bits, a
    // difference of 100 with scale 2176 gives 768 + 72 - 544 = 296, which reaches four thresholds:
    // level 4. A difference of -100 sends the complement, 11.
    const int magnitude = std::abs(difference), exponent = BitWidth(magnitude >> 1);
    const int logarithm = (exponent << 7) + (magnitude << 7 >> exponent & 127) - (scale >> 2);
    const int allOnes = (1 << mVariant.bits) - 1;
    const std::int16_t* const thresholds = RateTables[mVariant.bits - FewestBits].thresholds;
    const auto level = static_cast<int>(
        std::count_if(thresholds, thresholds + allOnes / 2, [&](int threshold) { return logarithm >= threshold; }));
    // Except at 16 kbit/s, level 0 means no difference and is always sent as all ones.
    return difference < 0 || (level == 0 && mVariant.bits != FewestBits) ? allOnes - level : level;
}

// UPA1, UPA2, LIMC, LIMD and UPB.
inline void CmG726Coder::AdaptPredictor(bool negative, int magnitude, int partialSignal) {
    // Both poles first leak toward zero. The new values stay in locals because the update of the
    // second still needs the old first pole.
    int first = mPoles[0] - (mPoles[0] >> 8), second = mPoles[1] - (mPoles[1] >> 7);
    if (partialSignal != 0) {
        const bool flipped = (partialSignal < 0) != mWasNegative[0];
        first += NegateIf(flipped, 192);
        second += (NegateIf((partialSignal < 0) != mWasNegative[1], 16384) +
                   NegateIf(!flipped, std::clamp(mPoles[0], -8191, 8191) * 4)) >>
                  7;
    }
    // The second pole is limited first, as it sets the range of the first: at 12288 it leaves only
    // -3072 to 3072. This keeps the recursive filter stable.
    mPoles[1] = std::clamp(second, -12288, 12288);
    mPoles[0] = std::clamp(first, mPoles[1] - 15360, 15360 - mPoles[1]);

    // Each zero moves up by 128 if the new difference and the past one have the same sign, and
    // down if not. A new difference of zero leaves only the leak.
    const int leak = mVariant.bits == MostBits ? 9 : 8, gain = NegateIf(negative, magnitude != 0 ? 128 : 0);
#pragma GCC unroll 6
    for (std::size_t i = 0; i < mZeros.size(); ++i)
        mZeros[i] = Wrap(mZeros[i] - (mZeros[i] >> leak) + (gain ^ mDifferences[i].sign) - mDifferences[i].sign);
}

// FILTA, FILTB, SUBTC, FILTC and TRIGA.
inline void CmG726Coder::AdaptSpeed(int activity, int scale, bool transition) {
    // The short average follows over about 32 samples and the long one over 128. The long one is
    // kept at four times the scale, hence the factor 4 in the comparison.
    mShortAverage += ((activity << 9) - mShortAverage) >> 5;
    mLongAverage += ((activity << 11) - mLongAverage) >> 7;
    const bool unsteady = std::abs(mShortAverage * 4 - mLongAverage) >= mLongAverage >> 3;
    // Unsteady, quiet or tonal signals pull the speed toward 512. From 256 on, Predict relies on
    // the fast scale alone.
    const int target = unsteady || scale < 1536 || mTone ? 512 : 0;
    mSpeed = transition ? 256 : mSpeed + ((target - mSpeed) >> 4);
}

// Encode and Decode both update their state here and from the code word alone, which keeps the two
// sides in step. The prediction must come from Predict on the state before this call.
int CmG726Coder::Advance(int code, const SmPrediction& prediction) {
    const SmRateTables& tables = RateTables[mVariant.bits - FewestBits];
    const bool negative = code >> (mVariant.bits - 1);
    // Negative codes are complemented: 11 of 4 bits gives level 4, and 15 gives level 0.
    const int level = (code ^ -int{negative}) & ((1 << mVariant.bits) - 1);

    // ADDA, ANTILOG, ADDB and ADDC.
    const int logarithm = tables.levels[level] + (prediction.scale >> 2);
    // Goes back from the logarithm. Level 4 with scale 2176 gives 273 + 544 = 817, and (128 + 49)
    // << 7 >> 8 is 88, the decoded value for the 100 in Quantize's example.
    const int magnitude = logarithm < 0 ? 0 : (128 + (logarithm & 127)) << 7 >> (14 - (logarithm >> 7));
    const int difference = NegateIf(negative, magnitude);
    const int signal = Wrap(prediction.signal + difference), partialSignal = Wrap(prediction.fromZeros + difference);

    // TRANS: a large difference during a tone means that the tone has ended.
    const int exponent = mSlowScale >> 15;
    const int threshold = exponent > 9 ? 31 << 10 : (32 + (mSlowScale >> 10 & 31)) << exponent;
    // Compares with three quarters of the threshold. The initial slow scale of 34816 gives 34 << 1
    // = 68, so a magnitude above 51 counts. The tone flag is still that of the preceding sample.
    const bool transition = mTone && magnitude > (threshold + (threshold >> 1)) >> 1;

    // FILTD, LIMB and FILTE.
    mFastScale = std::clamp(prediction.scale + ((tables.weights[level] * 32 - prediction.scale) >> 5), 544, 5120);
    // Kept at 64 times the scale, so this moves it by 1/64 of the distance to the fast scale.
    mSlowScale += mFastScale + (-mSlowScale >> 6);

    if (transition) {  // TRIGB
        mPoles = {};
        mZeros = {};
    } else {
        AdaptPredictor(negative, magnitude, partialSignal);
    }
    // Needs the adapted pole and must precede AdaptSpeed, which reads the flag.
    mTone = mPoles[1] < -11776;  // TONE
    AdaptSpeed(tables.activities[level], prediction.scale, transition);

    const auto& past = mDifferences;
    // The histories shift only now, because the adaptation above needs the old entries. Although
    // past refers to the same array, the new one is complete before it is assigned.
    mDifferences = {ToFloat(negative, magnitude), past[0], past[1], past[2], past[3], past[4]};
    mSignals = {ToFloat(signal < 0, std::abs(signal) & 0x7FFF), mSignals[0]};
    mWasNegative = {partialSignal < 0, mWasNegative[0]};
    return signal;
}

void CmG726Coder::Encode(const std::uint8_t* pcm, std::size_t groups, std::uint8_t* coded) {
    constexpr int count = SmG726Variant::SamplesPerGroup;
    const int bits = mVariant.bits;
    for (; groups > 0; --groups, pcm += count * BytesPerSample16, coded += bits) {
        std::uint64_t group = 0;
        for (int i = 0; i < count; ++i) {
            const SmPrediction prediction = Predict();
            const int code = Quantize((LoadSample(pcm, i) >> UnusedPcmBits) - prediction.signal, prediction.scale);
            // The encoder goes on from the decoded value, not from its input, so that its
            // predictions match the decoder's.
            Advance(code, prediction);
            // At 3 bits, the eight codes fill 24 bits. The first lands in the lowest bits of the
            // first byte or, with the most significant first, at bit 21, which is the top of the
            // first byte.
            group |= static_cast<std::uint64_t>(code) << GetPosition(mVariant, i, count) * bits;
        }
        for (int i = 0; i < bits; ++i)
            coded[i] = static_cast<std::uint8_t>(group >> GetPosition(mVariant, i, bits) * 8);
    }
}

void CmG726Coder::Decode(const std::uint8_t* coded, std::size_t groups, std::uint8_t* pcm) {
    constexpr int count = SmG726Variant::SamplesPerGroup;
    const int bits = mVariant.bits;
    for (; groups > 0; --groups, pcm += count * BytesPerSample16, coded += bits) {
        std::uint64_t group = 0;
        for (int i = 0; i < bits; ++i) group |= std::uint64_t{coded[i]} << GetPosition(mVariant, i, bits) * 8;
        for (int i = 0; i < count; ++i) {
            const auto code = static_cast<int>(group >> GetPosition(mVariant, i, count) * bits & ((1u << bits) - 1));
            // Loud sound overshoots 14 bits. Only the output is limited; the state must follow the encoder's.
            const int signal =
                std::clamp(Advance(code, Predict()), INT16_MIN >> UnusedPcmBits, INT16_MAX >> UnusedPcmBits);
            // The limits -8192 and 8191 become -32768 and 32764, so the result fits 16 bits.
            StoreSample(pcm, i, signal * (1 << UnusedPcmBits));
        }
    }
}

}  // namespace NmMediaProcessing
