// The constants of the image-server protocol and the limits that this client sets. See doc/image-server-protocol.md.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmImageServer {

// Ends every request, XML message, header block and single body.
constexpr std::string_view Terminator = "\r\n\r\n";

// A block is recognized by the first of these markers that it contains.
constexpr std::string_view ImageResponseMarker = "ImageResponse";
constexpr std::string_view MethodResponseMarker = "<methodresponse>";
constexpr std::string_view LiveStatusMarker = "<livepackage>";

// Request ids run from 0 to RequestIdCount - 1 and then start again.
constexpr std::uint32_t RequestIdCount = 10000;
constexpr std::uint32_t NoRequestId = 0xFFFF'FFFF;
// The request id of multicast frames and live status packages, which answer no request.
constexpr std::uint32_t UnrequestedId = 0;

// Masks are sent as XML from this privacy-mask version on, and in the text form before it.
constexpr std::int32_t FirstXmlMaskVersion = 1;
constexpr std::int32_t ClientMaskVersion = 2;
constexpr std::int32_t NoMaskVersion = -1;
constexpr std::int32_t EmptyMaskVersion = -2;  // The server sent the element without a number.

constexpr std::size_t MaxBlockSize = 30000;  // A longer block loses its front.
constexpr std::uint64_t MaxResponseSize = std::uint64_t{256} << 20;
constexpr std::size_t MaxPartCount = 65535;

enum class SmRtpPayloadType : std::uint8_t { Media = 110, LiveStatus = 111, MaskedMedia = 112 };
constexpr std::size_t MaxFragmentCount = 65535;
constexpr std::size_t MaxFrameSize = std::size_t{64} << 20;

// Only tests use other values.
struct SmTimeouts {
    using Span = NmTimeStamp::CmTimeSpan;
    Span connect = Span::FromMinutes(1);            // for the socket, the TLS handshake and the answer to "connect"
    Span peer = Span::FromMinutes(1);               // for any sign of life, even if no data is due
    Span response = Span::FromSeconds(30);          // for the answer to a move or a stop
    Span body = Span::FromSeconds(10);              // for each 64 KB of an image response
    Span multicastStart = Span::FromSeconds(5);     // between notices while no frame boundary has arrived yet
    Span multicastSilence = Span::FromSeconds(10);  // between notices afterwards
};

}  // namespace NmImageServer
