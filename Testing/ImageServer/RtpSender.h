// The multicast side of the stand-in image server: it cuts frames into RTP datagrams and sends them.
//
// Cutting and sending are separate, so that a test can drop, repeat or reorder datagrams in between.
// Not thread-safe. Send throws std::system_error.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Testing/ImageServer/Recordings.h"

namespace NmTesting {

enum class SmRtpPayload : std::uint8_t { Media = 110, LiveStatus = 111, MaskedMedia = 112 };

class CmRtpSender {
public:
    using Datagram = std::vector<std::uint8_t>;

    explicit CmRtpSender(std::uint32_t source, std::uint16_t firstNumber = 0, std::size_t fragmentSize = 1400)
        : mSource(source), mNextNumber(firstNumber), mFragmentSize(fragmentSize) {}

    // Returns the datagrams of the next frame. The last one has the marker bit.
    std::vector<Datagram> Cut(const ServedPacket& frame, SmRtpPayload payload = SmRtpPayload::Media);
    // Returns the datagrams of a device's live stream. It opens with a status package, because a receiver starts
    // after the first marker that it sees.
    std::vector<Datagram> Cut(const SmServedDevice& device, SmRtpPayload payload = SmRtpPayload::Media);

    // `group` is a numeric IPv4 or IPv6 address. The datagrams do not leave this machine.
    static void Send(const std::vector<Datagram>& datagrams, const std::string& group, std::uint16_t port);

private:
    std::uint32_t mSource;
    std::uint16_t mNextNumber;
    std::size_t mFragmentSize;
};

}  // namespace NmTesting
