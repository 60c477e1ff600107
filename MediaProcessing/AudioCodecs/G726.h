// The ADPCM codec of ITU-T G.726 at 16, 24, 32 and 40 kbit/s, bit-exact, with linear input and output.
//
// It works on groups of 8 samples, whose code words fill exactly as many bytes as a code word has bits. PCM is
// little-endian and 16 bits wide, of which the codec uses the upper 14.
//
// An object holds the state of one stream in one direction. It is not thread-safe, and nothing throws.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace NmMediaProcessing {

struct SmG726Variant {
    static constexpr std::size_t SamplesPerGroup = 8;
    // This flag in the codec parameter selects the packing order. See doc/packets.md.
    static constexpr std::uint16_t MostSignificantFirstFlag = 0x8000;

    // Returns nothing unless the codec is G.721, G.723 or G.726 with a valid parameter.
    static std::optional<SmG726Variant> Find(std::uint32_t codec, std::uint16_t codecParameter);

    int bits = 4;  // Per code word, from 2 to 5.
    bool mostSignificantFirst = false;
};

class CmG726Coder {
public:
    explicit CmG726Coder(SmG726Variant variant = {}) : mVariant(variant) {}

    void Encode(const std::uint8_t* pcm, std::size_t groups, std::uint8_t* coded);
    void Decode(const std::uint8_t* coded, std::size_t groups, std::uint8_t* pcm);
    void Reset() { *this = CmG726Coder(mVariant); }

private:
    // The Recommendation's floating-point form of a past signal value.
    struct SmFloat {
        std::int16_t sign = 0;  // 0 or -1.
        std::uint8_t exponent = 0;
        std::uint8_t mantissa = 32;
    };
    struct SmPrediction {
        int signal;     // SE
        int fromZeros;  // SEZ
        int scale;      // Y
    };

    static SmFloat ToFloat(bool negative, int magnitude);
    static int Multiply(int coefficient, SmFloat value);
    SmPrediction Predict() const;
    int Quantize(int difference, int scale) const;
    // Updates the state with a code word and returns the reconstructed signal.
    int Advance(int code, const SmPrediction& prediction);
    void AdaptPredictor(bool negative, int magnitude, int partialSignal);
    void AdaptSpeed(int activity, int scale, bool transition);

    SmG726Variant mVariant;
    // The comments give the Recommendation's names.
    int mFastScale = 544;                   // YU
    int mSlowScale = 34816;                 // YL
    int mShortAverage = 0;                  // DMS
    int mLongAverage = 0;                   // DML
    int mSpeed = 0;                         // AP
    bool mTone = false;                     // TD
    std::array<int, 2> mPoles{};            // A1, A2
    std::array<std::int16_t, 6> mZeros{};   // B1 to B6
    std::array<bool, 2> mWasNegative{};     // PK1, PK2
    std::array<SmFloat, 2> mSignals{};      // SR1, SR2
    std::array<SmFloat, 6> mDifferences{};  // DQ1 to DQ6
};

}  // namespace NmMediaProcessing
