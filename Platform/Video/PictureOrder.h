// Tells in which order the pictures of a stream are shown, which differs from the decoding order if there are B
// pictures. Nothing is decoded.
//
// Not thread-safe. Any bytes are accepted; only std::bad_alloc is thrown. Nothing is written to standard error.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

namespace NmPlatform {

enum class SmReorderingCodec { H264, H265, MPEG2, MPEG4 };

class CmPictureOrder {
public:
    static std::unique_ptr<CmPictureOrder> Create(SmReorderingCodec codec);
    virtual ~CmPictureOrder() = default;

    // Reads the headers of the next picture in decoding order. Pictures are shown in the order of these numbers, and
    // those with equal numbers in decoding order. Returns nothing if the bytes have no picture, if they are damaged, or
    // if the parameter sets are missing. Those may come without a picture.
    virtual std::optional<std::int64_t> Read(std::span<const std::uint8_t> picture) = 0;
};

}  // namespace NmPlatform
