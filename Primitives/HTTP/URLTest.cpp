#include <gtest/gtest.h>

#include "Primitives/HTTP/URL.h"

using namespace NmHTTP;
using namespace std::string_literals;

TEST(URL, GetsADefaultScheme) {
    EXPECT_EQ(AddDefaultScheme(" server:7563 \t"), "http://server:7563");
    EXPECT_EQ(AddDefaultScheme("server/?next=https://other\n"), "server/?next=https://other");
}

TEST(URL, IsSplitIntoItsParts) {
    SmURL url;
    ASSERT_TRUE(ParseURL("rtsp://me:a:b@192.0.2.7:8554/a%20/b/?q=1#top", url));
    EXPECT_EQ(url.scheme, "rtsp");
    EXPECT_EQ(url.user, "me");
    EXPECT_EQ(url.password, "a:b");
    EXPECT_EQ(url.host, "192.0.2.7");
    EXPECT_EQ(url.hostKind, SmURL::IPv4);
    EXPECT_EQ(url.hostData, "\xC0\0\x02\x07"s);
    EXPECT_EQ(url.port, 8554);
    EXPECT_EQ(url.path, "/a%20/b/");
    EXPECT_EQ(url.query, "q=1");
    EXPECT_EQ(url.fragment, "top");

    ASSERT_TRUE(ParseURL("http://you@[2001:db8::1]/", url));
    EXPECT_EQ(url.user + url.password, "mea:b");  // Both keep their old values if there is no colon.
    EXPECT_EQ(url.host, "2001:db8::1");
    EXPECT_EQ(url.hostKind, SmURL::IPv6);
    EXPECT_EQ(url.hostData, " \x01\x0D\xB8\0\0\0\0\0\0\0\0\0\0\0\x01"s);
    EXPECT_EQ(url.port, 0);
    EXPECT_EQ(url.path, "/");
    EXPECT_EQ(url.query + url.fragment, "");
}

TEST(URL, KnowsTheKindsOfHosts) {
    struct SmCase {
        const char* text;
        std::uint32_t kind;
        const char* host;
        std::uint16_t port;
        const char* path;
        bool absolute;
    };
    for (const SmCase& c :
         {SmCase{"http://camera.example:65535", SmURL::Name, "camera.example", 65535, "", false},
          SmCase{"http://camera:65536/x", SmURL::Name, "camera", 0, "/x", false},
          SmCase{"http://[v1.x]", SmURL::IPvFuture, "v1.x", 0, "", false},
          SmCase{"/a/b", SmURL::Name, "", 0, "/a/b", true}, SmCase{"a", SmURL::Name, "", 0, "/a", false}}) {
        SmURL url;
        ASSERT_TRUE(ParseURL(c.text, url)) << c.text;
        EXPECT_EQ(url.hostKind, c.kind) << c.text;
        EXPECT_EQ(url.host, c.host) << c.text;
        EXPECT_EQ(url.port, c.port) << c.text;
        EXPECT_EQ(url.path, c.path) << c.text;
        EXPECT_EQ(url.absolutePath, c.absolute) << c.text;
    }
}

TEST(URL, IsRefusedWhole) {
    SmURL url;
    url.host = "before";
    for (const std::string& text :
         {"http://a b/"s, "http://a/\xC3\xBC"s, "http://good.example\0.evil"s, "http://[1::2"s, "%"s})
        EXPECT_FALSE(ParseURL(text, url)) << text;
    EXPECT_EQ(url.host, "before");
}

TEST(URL, LosesItsSecretsEvenIfItIsInvalid) {
    EXPECT_EQ(RemoveSecrets("http://admin:pa?ss@ho st/a?token=secret"), "http://ho st/a");
    EXPECT_EQ(RemoveSecrets("admin:p@ss@host"), "host");
    EXPECT_EQ(RemoveSecrets("http://host/a"), "http://host/a");
}

TEST(URL, EscapesEveryOctetAndBack) {
    EXPECT_EQ(EscapeURLComponent("a b&c+~"), "a+b%26c%2B~");
    EXPECT_EQ(UnescapeURLComponent("a+b%26c%2B%zz"), "a b&c+%zz");
    std::string all;
    for (int octet = 0; octet < 256; ++octet) all += static_cast<char>(octet);
    EXPECT_EQ(UnescapeURLComponent(EscapeURLComponent(all)), all);
    EXPECT_EQ(EscapeText("a b\n", false, true), "a%20b%0D%0A");
    EXPECT_EQ(UnescapeText("a+b", false, SmLineBreaks::Keep), "a+b");
    const std::string breaks[] = {"\n", "\r\n", "\r", "\n", "\r\n", "\r", "\n", "\n"};
    for (int handling = 0; handling < 8; ++handling)
        EXPECT_EQ(UnescapeText("%0A", true, handling), breaks[handling]) << handling;
    EXPECT_EQ(UnescapeText("%0D%0A", true, -1), "\r\n");
}
