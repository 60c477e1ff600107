// The management interface of NVIDIA cards (NVML): their number, names, memory and load.
//
// Thread-safe. Failures are returned as a status.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace NmPlatform {

enum class SmNvmlStatus : std::int32_t { Success = 0, Uninitialized = 1, InvalidArgument = 2, Unknown = 999 };

enum class SmSampleKind : std::uint32_t { Gpu = 1, Memory = 2, Encoder = 3, Decoder = 4 };

struct SmCardMemory {
    std::uint64_t total = 0, used = 0;  // In bytes.
};

class ImNvidiaCards {
public:
    using Card = void*;

    virtual ~ImNvidiaCards() = default;

    [[nodiscard]] virtual SmNvmlStatus InitializeManagement() = 0;
    [[nodiscard]] virtual SmNvmlStatus GetCardCount(std::uint32_t& count) = 0;
    [[nodiscard]] virtual SmNvmlStatus GetCard(std::uint32_t index, Card& card) = 0;
    [[nodiscard]] virtual SmNvmlStatus GetBusId(Card card, std::string& busId) = 0;
    [[nodiscard]] virtual SmNvmlStatus GetName(Card card, std::string& name) = 0;
    [[nodiscard]] virtual SmNvmlStatus GetMemory(Card card, SmCardMemory& memory) = 0;
    [[nodiscard]] virtual SmNvmlStatus GetDecoderUtilization(Card card, std::uint32_t& percent) = 0;
    // Returns the percentages that were measured since the given time, which is in microseconds since 1970.
    [[nodiscard]] virtual SmNvmlStatus GetSamples(Card card, SmSampleKind kind, std::int64_t since,
                                                  std::vector<double>& samples) = 0;
    virtual std::string GetErrorText(SmNvmlStatus status) = 0;
};

}  // namespace NmPlatform
