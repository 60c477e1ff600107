// Clips whose pictures show their own number, and a copy of BGRA pixels to read that number from. It needs only the
// public headers and toolkit::TestClips, so the tests of hosts use it too.
#pragma once

#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <vector>

#include "Testing/Clips.h"

namespace NmTesting {

inline constexpr std::int64_t FrameInterval = 40;
constexpr std::int64_t TimeOfPicture(std::int64_t number) { return ClipBeginTime + number * FrameInterval; }

// The left half of each picture is a gray that encodes its number modulo 24. The right half is red above and blue
// below. With `first`, the clip continues another one.
inline SmVideoClipOptions DrawNumbers(SmVideoClipOptions options, int first = 0) {
    options.beginTime = TimeOfPicture(first);
    options.source = "color";
    const auto part = [](const std::string& left, const char* top, const char* bottom) {
        return "'if(lt(X,W/2)," + left + ",if(lt(Y,H/2)," + top + "," + bottom + "))'";
    };
    options.filters = "geq=lum=" + part("32+8*mod(N+" + std::to_string(first) + ",24)", "81", "41") +
                      ":cb=" + part("128", "90", "240") + ":cr=" + part("128", "240", "110") +
                      (options.filters.empty() ? "" : "," + options.filters);
    return options;
}

// Packets are stamped in the order of their arrival, so with B pictures a packet does not carry the picture of its own
// time.
inline CmClip MakeNumberedClip(const SmVideoClipOptions& options = {}, int first = 0) {
    CmClip clip;
    std::int64_t keyTime = 0;
    for (const SmClipPacket& packet : MakeVideoClip(DrawNumbers(options, first))) {
        const std::int64_t time = TimeOfPicture(first + std::ssize(clip));
        if (packet.keyFrame) keyTime = time;
        clip.push_back(MakeVideoPacket(options.codec, packet.GetPayload(), time, keyTime));
    }
    return clip;
}

struct SmTestPicture {
    SmTestPicture() = default;
    SmTestPicture(const std::uint8_t* data, std::uint64_t rowStride, std::int64_t columns, std::int64_t rows)
        : width(columns), height(rows) {
        for (std::int64_t y = 0; y < height; ++y)
            pixels.insert(pixels.end(), data + y * rowStride, data + y * rowStride + width * 4);
    }

    // The point is given in fractions of the sides.
    const std::uint8_t* At(double x, double y) const {
        return &pixels.at((static_cast<std::size_t>(y * height) * width + static_cast<std::size_t>(x * width)) * 4);
    }
    // Returns "red", "green", "blue", "black" or "other".
    std::string GetColor(double x, double y) const {
        const std::uint8_t* pixel = At(x, y);
        const auto isNear = [&](int blue, int green, int red) {
            return std::abs(pixel[0] - blue) + std::abs(pixel[1] - green) + std::abs(pixel[2] - red) < 45 &&
                   pixel[3] == 255;
        };
        if (isNear(0, 0, 255)) return "red";
        if (isNear(0, 255, 0)) return "green";
        if (isNear(255, 0, 0)) return "blue";
        return isNear(0, 0, 0) ? "black" : "other";
    }
    int GetNumber(double x = 0.25, double y = 0.75) const {
        return static_cast<int>(std::lround((At(x, y)[1] * 219.0 / 255 + 16 - 32) / 8));
    }

    std::int64_t width = 0, height = 0;
    std::vector<std::uint8_t> pixels;
};

inline constexpr char CeilingLens[] =
    "<panoramiclens><enabled>yes</enabled><cameramount>ceiling</cameramount><type>immervision</type>"
    "<immervision><lensprofile><rpl>Generic</rpl></lensprofile></immervision></panoramiclens>";

}  // namespace NmTesting
