// What the tests of the exporters share. It uses only the public interfaces.
#pragma once

#include <Ostrakit/PropertyKeys.h>
#include <Ostrakit/WorkToolkits.h>

#include <cstdint>
#include <cstdio>
#include <ctime>
#include <memory>
#include <string>
#include <vector>

#include "Testing/ClipTimes.h"
#include "Testing/Clips.h"

namespace NmTesting {

// Returns a <span> element. The times are milliseconds from ClipBeginTime.
inline std::string DescribeSpan(std::int64_t begin, std::int64_t end) {
    const auto format = [](std::int64_t offset) {
        const std::time_t seconds = (ClipBeginTime + offset) / 1000;
        std::tm fields{};
        gmtime_r(&seconds, &fields);
        char text[64];
        const std::size_t length = std::strftime(text, sizeof text, "%FT%T", &fields);
        std::snprintf(text + length, sizeof text - length, ".%03dZ", static_cast<int>((ClipBeginTime + offset) % 1000));
        return std::string(text);
    };
    return "<span begin='" + format(begin) + "' end='" + format(end) + "'/>";
}

// Returns key frames that cannot be decoded. The time is in milliseconds from ClipBeginTime.
inline CmClip MakeDamagedPictures(std::int64_t begin, int count) {
    CmClip clip;
    for (std::int64_t time = ClipBeginTime + begin; count-- > 0; time += PictureInterval)
        clip.push_back(
            MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, std::vector<std::uint8_t>(50, 0x55), time, time));
    return clip;
}

// Returns recordings of one picture, white with a dark box at its top left, by cameras that do not store it upright.
inline std::vector<CmClip> MakeClipsToBeTurned(std::uint32_t codec) {
    using namespace NmMediaProcessing;
    constexpr std::uint16_t separateFields =
        SmPacketFlags::Interlaced | SmPacketFlags::TopFieldFirst | 1 << SmPacketFlags::FieldModeShift;
    const std::pair<std::string, std::uint16_t> cases[] = {
        {"vflip", SmPacketFlags::VerticalFlip},
        {"hflip,transpose=clock", SmPacketFlags::HorizontalMirror | SmPacketFlags::QuarterTurn},
        {"il=l=d:c=d", separateFields}};
    std::vector<CmClip> clips;
    for (const auto& [filter, flags] : cases) {
        CmClip clip = MakeVideoClip({.codec = codec,
                                     .width = 64,
                                     .height = 48,
                                     .pictures = 2,
                                     .source = "color=c=white",
                                     .filters = "drawbox=w=16:h=16:t=fill," + filter});
        for (SmClipPacket& packet : clip) {
            packet.bytes[SmPacketOffset::VideoFlags] |= flags >> 8;
            packet.bytes[SmPacketOffset::VideoFlags + 1] |= flags & 0xFF;
        }
        clips.push_back(std::move(clip));
    }
    return clips;
}

// Returns where a gray picture of 64 by 48 pixels is dark.
inline std::string FindDarkParts(const std::string& pixels) {
    if (pixels.size() < 64 * 48) return "too small";
    std::string parts;
    for (const auto& [name, x, y] : {std::tuple{"top left ", 8, 8},
                                     {"top right ", 56, 8},
                                     {"bottom left ", 8, 40},
                                     {"bottom right ", 56, 40},
                                     {"middle ", 8, 28}})
        if (static_cast<std::uint8_t>(pixels[static_cast<std::size_t>(y * 64 + x)]) < 100) parts += name;
    return parts;
}

inline std::string DescribeTrack(const std::string& source, const std::string& type = "video") {
    return "<track type='" + type + "'>" + source + "</track>";
}

inline std::string DescribeExport(const std::string& provider, const std::string& settings) {
    return "<toolkit type='export'><provider>" + provider + "</provider><config>" + settings + "</config></toolkit>";
}

// `missing` receives the times that the result names.
inline std::uint32_t RunExport(NmToolkit::ImExportToolkit& toolkit, std::string* missing = nullptr) {
    NmToolkit::ImData* result = nullptr;
    const std::uint32_t status = toolkit.Export(result, nullptr);
    const std::unique_ptr<NmToolkit::ImData> owned(result);
    const auto* const named = dynamic_cast<const NmToolkit::ImStringProperty*>(
        owned ? owned->GetProperty(NmToolkit::PropertyKeys::RecordsMissing) : nullptr);
    if (missing != nullptr) *missing = named != nullptr ? named->GetValue() : "";
    return status;
}

}  // namespace NmTesting
