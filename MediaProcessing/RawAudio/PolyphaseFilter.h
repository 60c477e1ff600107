// The low-pass filter that converts between two sampling rates: a Kaiser-windowed sinc of 256 input samples, with its
// cutoff at 0.95 of the lower Nyquist frequency and a gain of 0.98.
//
// The table has one row of taps for each position that an output sample can have between two input samples. If the
// rates have too many such positions, the filter interpolates between the rows of a table of fixed size.
//
// Filters are immutable and shared, and Get is thread-safe. Failures: only std::bad_alloc.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace NmMediaProcessing {

// The position of an output sample in the input. It consists of integers, so it cannot drift.
struct SmFilterPosition {
    std::size_t sample = 0;
    std::uint64_t phase = 0;  // The numerator of the fraction. The filter knows the denominator.
};

class CmPolyphaseFilter {
public:
    static constexpr std::size_t Length = 256;
    // An output sample depends on this many input samples before and after the one at its position.
    static constexpr std::size_t SamplesBefore = Length / 2 - 1, SamplesAfter = Length / 2;

    // Returns the shared filter for two rates, which must not be 0, and builds it on first use.
    static std::shared_ptr<const CmPolyphaseFilter> Get(std::uint64_t inputRate, std::uint64_t outputRate);

    // Writes 16-bit samples and advances the position until it has reached the input sample `end`. Returns the number
    // of samples written.
    std::size_t Run(const float* input, std::size_t end, SmFilterPosition& position, std::uint8_t* output) const;

    struct alignas(64) SmRow {
        float taps[Length];
    };
    struct SmTable {
        std::uint64_t step = 0, phases = 0;  // The input rate and the output rate, in lowest terms.
        bool interpolates = false;
        std::vector<SmRow> rows;
    };

private:
    CmPolyphaseFilter(std::uint64_t step, std::uint64_t phases);

    SmTable mTable;
};

}  // namespace NmMediaProcessing
