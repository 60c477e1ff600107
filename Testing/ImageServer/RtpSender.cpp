/*
 * Turns frames into RTP datagrams and sends them by UDP. The second Cut walks through a device's
 * records, passes each packet and status package to the first one, and joins the results. The
 * sequence number lives in the object and runs on across calls, so frames must be cut in the order
 * in which a receiver should see them.
 */
#include "Testing/ImageServer/RtpSender.h"

#include <netdb.h>

#include <algorithm>
#include <memory>

#include "Testing/ImageServer/Messages.h"
#include "Testing/Network.h"

namespace NmTesting {

std::vector<CmRtpSender::Datagram> CmRtpSender::Cut(const ServedPacket& frame, SmRtpPayload payload) {
    constexpr std::uint32_t Version2 = 0x8000'0000, Marker = 0x0080'0000;  // RFC 3550, section 5.1
    std::vector<Datagram> datagrams;
    // A frame of 3000 bytes gives fragments of 1400, 1400 and 200 bytes. An empty frame gives no
    // datagram and uses no number.
    for (std::size_t begin = 0; begin < frame.size(); begin += mFragmentSize) {
        const std::size_t end = std::min(begin + mFragmentSize, frame.size());
        // The sequence number fills the low 16 bits and wraps from 65535 to 0. Number 0 with
        // payload type 110 and the marker gives 0x80EE0000.
        const std::uint32_t first =
            Version2 | (end == frame.size() ? Marker : 0) | static_cast<std::uint32_t>(payload) << 16 | mNextNumber++;
        Datagram& datagram = datagrams.emplace_back();
        // The three words form the 12-byte header in network byte order. The time stamp, the
        // second word, stays 0.
        for (const std::uint32_t word : {first, std::uint32_t{0}, mSource})
            for (int shift = 24; shift >= 0; shift -= 8) datagram.push_back(static_cast<std::uint8_t>(word >> shift));
        datagram.insert(datagram.end(), frame.data() + begin, frame.data() + end);
    }
    return datagrams;
}

std::vector<CmRtpSender::Datagram> CmRtpSender::Cut(const SmServedDevice& device, SmRtpPayload payload) {
    std::vector<Datagram> datagrams;
    const auto append = [&](const ServedPacket& frame, SmRtpPayload type) {
        for (Datagram& datagram : Cut(frame, type)) datagrams.push_back(std::move(datagram));
    };
    const auto appendStatus = [&](std::int64_t time) {
        const std::string text = WriteLiveStatus(time);
        append({text.begin(), text.end()}, SmRtpPayload::LiveStatus);
    };
    appendStatus(0);
    std::size_t count = 0;
    for (const SmServedRecord& record : device.records) {
        for (const ServedPacket& packet : record.packets) {
            append(packet, payload);
            // Only media packets count: with an interval of 2, a status package follows packets 2,
            // 4 and so on.
            if (device.statusInterval > 0 && ++count % device.statusInterval == 0)
                appendStatus(GetPacketTime(packet, record.time));
        }
    }
    return datagrams;
}

void CmRtpSender::Send(const std::vector<Datagram>& datagrams, const std::string& group, std::uint16_t port) {
    addrinfo hints{};
    // Only a numeric address is accepted, so no name lookup takes place.
    hints.ai_flags = AI_NUMERICHOST;
    hints.ai_socktype = SOCK_DGRAM;
    addrinfo* found = nullptr;
    if (getaddrinfo(group.c_str(), std::to_string(port).c_str(), &hints, &found) != 0)
        throw std::system_error(std::make_error_code(std::errc::invalid_argument), group);
    // Frees the result even if a call below throws.
    const std::unique_ptr<addrinfo, void (*)(addrinfo*)> address(found, freeaddrinfo);

    const CmDescriptor sender(Checked(socket(address->ai_family, SOCK_DGRAM | SOCK_CLOEXEC, 0)));
    // A hop limit of 0 keeps multicast on this host. IPv4 and IPv6 have separate options for it.
    const int hops = 0;
    const bool isIPv4 = address->ai_family == AF_INET;
    Checked(setsockopt(sender.Get(), isIPv4 ? IPPROTO_IP : IPPROTO_IPV6,
                       isIPv4 ? IP_MULTICAST_TTL : IPV6_MULTICAST_HOPS, &hops, sizeof hops));
    for (const Datagram& datagram : datagrams)
        Checked(static_cast<int>(
            sendto(sender.Get(), datagram.data(), datagram.size(), 0, address->ai_addr, address->ai_addrlen)));
}

}  // namespace NmTesting
