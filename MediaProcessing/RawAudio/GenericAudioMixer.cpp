/*
 * Averages audio blocks of one shape sample by sample. The two Mix overloads that do the work run
 * CheckInputs first and then hand Average a function that looks up the weight of an input; without
 * weights, that function returns a constant 1.0. Because CheckInputs has compared each block with
 * the first one, Average takes the output layout and its loop bounds from the first block alone.
 */
#include "MediaProcessing/RawAudio/GenericAudioMixer.h"

#include <algorithm>

#include "MediaProcessing/RawAudio/Samples.h"
#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {
namespace {

void Require(bool condition, const char* message) {
    if (!condition) NM_THROW(NmError::CmIntegrityError, message, NmError::CmIntegrityErrorCode::InvalidState);
}

void CheckInputs(const std::vector<CmSharedRawAudio>& inputs, std::size_t weightCount) {
    constexpr char nullInput[] = "All input data must be valid allocated (counted) pointers audio data";
    Require(!inputs.empty() && weightCount != 0, "Input data and input weights cannot be empty");
    Require(inputs.size() == weightCount, "Input data and input weights have different length");
    Require(inputs.front().Get() != nullptr, nullInput);
    const CmRawAudioData& first = *inputs.front();
    Require(first.GetBitsPerSample() == 8 || first.GetBitsPerSample() == 16,
            "Only mixing of either 8 or 16 bit samples is supported");
    for (const CmSharedRawAudio& input : inputs) {
        Require(input.Get() != nullptr, nullInput);
        // Average indexes all inputs with bounds taken from the first, so a shorter block would be
        // read past its end.
        Require(input->GetFormat() == first.GetFormat() && input->GetSize() == first.GetSize(),
                "Input data is of different types");
    }
}

// getWeight returns the weight of the input with that index.
template <class GetWeight>
void Average(const std::vector<CmSharedRawAudio>& inputs, GetWeight getWeight, CmRawAudioData& output) {
    const CmRawAudioData& first = *inputs.front();
    output.Allocate(first.GetSize());
    output.SetSize(first.GetSize());
    output.SetFormat(first.GetFormat());

    double total = 0;
    for (std::size_t k = 0; k < inputs.size(); ++k) total += getWeight(k);
    // With all weights 0 the quotient would be 0 / 0, and converting NaN to an integer is
    // undefined. Dividing by 1 gives 0 instead.
    if (total == 0) total = 1;

    const bool wide = first.GetBitsPerSample() == 16;
    const std::size_t count = first.GetChannels() * first.GetSampleCount();
    std::uint8_t* const mixed = output.GetData();
    for (std::size_t i = 0; i < count; ++i) {
        double sum = 0;
        for (std::size_t k = 0; k < inputs.size(); ++k) {
            const std::uint8_t* const samples = inputs[k]->GetData();
            sum += (wide ? LoadSample(samples, i) : samples[i]) * getWeight(k);
        }
        // A weighted mean lies between the smallest and the largest input sample, so it fits the
        // sample type without clamping. Samples 300 and -100 with weights 1 and 0.5 give 250 / 1.5
        // = 166.67, stored as 166.
        const int mean = static_cast<int>(sum / total);
        if (wide)
            StoreSample(mixed, i, mean);
        else
            mixed[i] = static_cast<std::uint8_t>(mean);
    }
    // The bytes of an incomplete last sample would otherwise be uninitialized.
    std::fill(mixed + first.GetByteCountForSamples(first.GetSampleCount()), mixed + output.GetSize(), 0);
}

}  // namespace

void CmGenericAudioMixer::Mix(const std::vector<CmSharedRawAudio>& inputs, const std::vector<double>& weights,
                              CmRawAudioData& output) const {
    CheckInputs(inputs, weights.size());
    // NaN fails the comparison with 0, so it is refused as well.
    for (const double weight : weights)
        Require(weight >= 0 && weight <= 1, "Mixing weights must be larger or equal to 0 and less than or equal to 1");
    const auto getWeight = [&](std::size_t k) { return weights[k]; };
    Average(inputs, getWeight, output);
}

void CmGenericAudioMixer::Mix(const std::vector<CmSharedRawAudio>& inputs, CmRawAudioData& output) const {
    // The input count stands in for the weight count: the length check then passes, and an empty
    // list is still refused.
    CheckInputs(inputs, inputs.size());
    const auto getWeight = [](std::size_t) { return 1.0; };
    Average(inputs, getWeight, output);
}

void CmGenericAudioMixer::Mix(const std::vector<CmSharedRawAudio>& inputs, CmSharedRawAudio& output) const {
    if (!output) output = CmSharedRawAudio::Make();
    Mix(inputs, *output);
}

}  // namespace NmMediaProcessing
