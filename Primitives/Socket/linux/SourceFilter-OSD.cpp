// Filters datagrams by their sender. Connecting the socket would be simpler, but on Linux a connected socket no longer
// receives its multicast groups.
#include "Primitives/Socket/SourceFilter.h"

#include <linux/filter.h>
#include <netinet/in.h>

#include <cstdint>
#include <cstring>
#include <vector>

namespace NmSocket {
namespace {

// The positions of the fields. Offsets count from the UDP header, which starts with the source port.
constexpr std::uint32_t SourcePort = 0;
constexpr std::uint32_t IPv4Source = static_cast<std::uint32_t>(SKF_NET_OFF) + 12;
constexpr std::uint32_t IPv6Source = static_cast<std::uint32_t>(SKF_NET_OFF) + 8;

struct SmTest {
    std::uint16_t load;  // The load instruction for the field's size.
    std::uint32_t offset;
    std::uint32_t value;
};

std::vector<SmTest> TestsFor(const sockaddr& source) {
    std::vector<SmTest> tests;
    const std::uint16_t port = ntohs(reinterpret_cast<const sockaddr_in&>(source).sin_port);
    if (port != 0) tests.push_back({BPF_H, SourcePort, port});
    if (source.sa_family == AF_INET) {
        tests.push_back({BPF_W, IPv4Source, ntohl(reinterpret_cast<const sockaddr_in&>(source).sin_addr.s_addr)});
        return tests;
    }
    for (std::uint32_t i = 0; i < 16; i += 4) {
        std::uint32_t word;
        std::memcpy(&word, reinterpret_cast<const sockaddr_in6&>(source).sin6_addr.s6_addr + i, sizeof word);
        tests.push_back({BPF_W, IPv6Source + i, ntohl(word)});
    }
    return tests;
}

}  // namespace

bool AcceptOnlyFrom(int descriptor, const sockaddr& source) {
    std::vector<sock_filter> program;
    const std::vector<SmTest> tests = TestsFor(source);
    for (std::size_t i = 0; i < tests.size(); ++i) {
        program.push_back(BPF_STMT(static_cast<std::uint16_t>(BPF_LD | tests[i].load | BPF_ABS), tests[i].offset));
        // Continue with the next test if the value is equal, otherwise jump to the drop at the end.
        const auto toTheDrop = static_cast<std::uint8_t>(2 * (tests.size() - i) - 1);
        program.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, tests[i].value, 0, toTheDrop));
    }
    program.push_back(BPF_STMT(BPF_RET | BPF_K, 0xFFFFFFFF));
    program.push_back(BPF_STMT(BPF_RET | BPF_K, 0));
    const sock_fprog filter{static_cast<unsigned short>(program.size()), program.data()};
    if (setsockopt(descriptor, SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter) != 0) return false;
    char byte;
    while (recv(descriptor, &byte, sizeof byte, MSG_DONTWAIT) >= 0) {
    }
    return true;
}

}  // namespace NmSocket
