// Builds NAL units from a short notation, and lists the header fields of real streams as ffmpeg reads them.
#pragma once

#include <bit>
#include <cstdint>
#include <sstream>
#include <string>
#include <vector>

#include "MediaProcessing/GenericByteData/PacketsForTests.h"
#include "Testing/Clips.h"
#include "Testing/TemporaryFolder.h"

namespace NmMediaProcessing {

// Returns a unit with a four-byte start code, a stop bit and emulation prevention. Each word of `fields` is a run of
// bits ("101"), a number with its width ("8:66"), or an unsigned or signed Exp-Golomb code ("u5", "s-3").
inline Bytes NalUnit(const std::string& fields) {
    std::string bits;
    const auto put = [&](std::uint64_t value, std::uint64_t width) {
        while (width-- > 0) bits += width < 64 && (value >> width & 1) != 0 ? '1' : '0';
    };
    std::istringstream words(fields);
    for (std::string word; words >> word;) {
        if (word[0] == 'u' || word[0] == 's') {
            const std::int64_t value = std::stoll(word.substr(1));
            const std::uint64_t code = 1 + (word[0] == 'u' ? value : value > 0 ? 2 * value - 1 : -2 * value);
            put(code, 2 * std::bit_width(code) - 1);
        } else if (const std::size_t colon = word.find(':'); colon != std::string::npos) {
            put(std::stoull(word.substr(colon + 1)), std::stoull(word));
        } else {
            bits += word;
        }
    }
    bits += '1';
    bits.resize((bits.size() + 7) / 8 * 8, '0');
    Bytes unit{0, 0, 0, 1};
    for (std::size_t at = 0; at < bits.size(); at += 8) {
        const auto byte = static_cast<std::uint8_t>(std::stoul(bits.substr(at, 8), nullptr, 2));
        if (byte <= 3 && unit.back() == 0 && unit[unit.size() - 2] == 0) unit.push_back(3);
        unit.push_back(byte);
    }
    return unit;
}

struct SmTracedField {
    std::string name;  // With its index, as in "cbr_flag[0]".
    std::int64_t value;
};

// Returns the fields of each NAL unit of the stream, in order.
inline std::vector<std::vector<SmTracedField>> TraceHeaders(const std::string& stream, const std::string& format) {
    const NmTesting::CmTemporaryFolder folder;
    NmTesting::WriteText(folder / "stream", stream);
    const std::string trace = NmTesting::RunFfmpeg({"-v", "info", "-nostats", "-f", format, "-i", folder / "stream",
                                                    "-c", "copy", "-bsf:v", "trace_headers", "-f", "null", "-"});
    std::vector<std::vector<SmTracedField>> units;
    // What comes before the first packet is a copy of the parameter sets.
    std::istringstream lines(trace.substr(trace.find("] Packet:")));
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line.substr(line.find(']') + 1));
        std::string bits, equals;
        std::uint64_t position;
        SmTracedField field;
        if (!(words >> position >> field.name >> bits >> equals >> field.value)) continue;
        if (field.name == "forbidden_zero_bit") units.emplace_back();
        units.back().push_back(field);
    }
    return units;
}

}  // namespace NmMediaProcessing
