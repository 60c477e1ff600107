// What the tests of the exporters share. It uses only the public interfaces.
#pragma once

#include <Ostrakit/WorkToolkits.h>

#include <cstdint>
#include <cstdio>
#include <ctime>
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

inline std::string DescribeTrack(const std::string& source, const std::string& type = "video") {
    return "<track type='" + type + "'>" + source + "</track>";
}

inline std::string DescribeExport(const std::string& provider, const std::string& settings) {
    return "<toolkit type='export'><provider>" + provider + "</provider><config>" + settings + "</config></toolkit>";
}

inline std::uint32_t RunExport(NmToolkit::ImExportToolkit& toolkit) {
    NmToolkit::ImData* result = nullptr;
    return toolkit.Export(result, nullptr);
}

}  // namespace NmTesting
