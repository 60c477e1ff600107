/*
 * Checks address formatting, bracket removal and host lookup against the system's resolver, and
 * that socket initializations are counted. TextOf parses a text into a socket address and formats
 * it again, so a round trip can be compared as strings. The lookup test formats each entry of a
 * list in the same way.
 */
#include "Primitives/Socket/SocketAddress.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>

#include "Primitives/Socket/Socket.h"

using namespace NmSocket;

static std::string TextOf(const std::string& address, std::uint32_t scope = 0) {
    // Both references view the same zeroed storage, so the scope stays 0 unless the IPv6 branch
    // sets it.
    sockaddr_storage storage{};
    auto& four = reinterpret_cast<sockaddr_in&>(storage);
    auto& six = reinterpret_cast<sockaddr_in6&>(storage);
    if (inet_pton(AF_INET, address.c_str(), &four.sin_addr) == 1) {
        four.sin_family = AF_INET;
    } else {
        inet_pton(AF_INET6, address.c_str(), &six.sin6_addr);
        six.sin6_family = AF_INET6;
        six.sin6_scope_id = scope;
    }
    // The port has the same offset in both structures, so this one write serves either family.
    four.sin_port = htons(554);
    EXPECT_EQ(getPort(reinterpret_cast<const sockaddr*>(&storage)), 554);
    return ConvertAddressToString(reinterpret_cast<const sockaddr*>(&storage), sizeof storage);
}

TEST(SocketAddress, TextsHoldTheAddressAlone) {
    EXPECT_EQ(TextOf("192.168.1.7"), "192.168.1.7");
    EXPECT_EQ(TextOf("fe80::1"), "fe80::1");
    EXPECT_EQ(TextOf("fe80::1", 3), "fe80::1%3");
    // The family stays AF_UNSPEC, which has no numeric form.
    const sockaddr_storage none{};
    try {
        ConvertAddressToString(reinterpret_cast<const sockaddr*>(&none), sizeof none);
        ADD_FAILURE();
    } catch (const CmSocketError& error) {
        EXPECT_EQ(error.GetErrorCode(), CmSocketError::GetAddressName);
        EXPECT_NE(NmError::FindCause<NmError::CmSystemError>(error), nullptr);
    }
    EXPECT_THROW(getPort(nullptr), NmError::CmError);
}

TEST(SocketAddress, RemovesOnlyPairsOfBrackets) {
    for (const auto& [text, expected] :
         {std::pair{"[::1]", "::1"}, {"[]", ""}, {"[", "["}, {"]", "]"}, {"[::1", "[::1"}})
        EXPECT_EQ(RemoveAddressBrackets(text), expected);
}

TEST(SocketAddress, LocalhostYieldsBothFamiliesWhateverTheSystemPrefers) {
    // The mixed case checks that "localhost" is recognized regardless of case.
    const SmAddressList all = GetHostAddressList("LocalHost", 80, SOCK_STREAM, AF_UNSPEC);
    const SmAddressList first = GetHostAddressList("[127.0.0.1]", 80, SOCK_STREAM, AF_UNSPEC);
    std::vector<std::string> texts;
    for (const addrinfo* each = all.get(); each != nullptr; each = each->ai_next) {
        texts.push_back(ConvertAddressToString(each->ai_addr, each->ai_addrlen));
        EXPECT_EQ(getPort(each->ai_addr), 80);
    }
    ASSERT_GE(texts.size(), 3u);  // The system's own result comes first.
    EXPECT_EQ(texts.end()[-2], "127.0.0.1");
    EXPECT_EQ(texts.end()[-1], "::1");
    // A numeric address with a fixed socket type yields a single entry, with no loopback addresses
    // added.
    EXPECT_EQ(first->ai_next, nullptr);
    EXPECT_THROW(GetHostAddressList("no host", 80, SOCK_STREAM, AF_UNSPEC), NmError::CmError);
}

TEST(Sockets, CountInitializations) {
    InitializeSockets();
    DeinitializeSockets();
    // The count is back at zero here, so there is nothing left to undo.
    EXPECT_THROW(DeinitializeSockets(), NmError::CmError);
}
