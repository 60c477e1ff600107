/*
 * Pins down the protocol by literal bytes and texts: key agreement, requests, command answers,
 * media headers, and pushed and pulled media bodies. The tables of cases go through ExpectAll,
 * which has an answer described as a short text and compares that with the expected one. In these
 * texts, "!" introduces the error that ended the reading, and whatever stands after "|" was left
 * unread behind the answer. Several cases lie one byte or one item beyond a limit of
 * ProtocolFormat.h, so a changed limit needs new numbers here.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Primitives/Common/Base64.h"
#include "Testing/Errors.h"
#include "Testing/MobileServer/Crypto.h"
#include "Testing/MobileServer/Messages.h"
#include "Testing/Text.h"
#include "Toolkits/MobileServerProtocol/AnswersForTests.h"
#include "Toolkits/MobileServerProtocol/Credentials.h"
#include "Toolkits/MobileServerProtocol/Errors.h"

namespace NmMobileServerCommunication {
namespace {

using namespace NmTesting;
using NmCommon::CmBase64;
using Serializer = CmMediaResponseSerializer;
using Bytes = std::vector<std::uint8_t>;

// Builds the string from a range and not from a C string, so zero bytes are kept.
std::string Raw(const std::string& digits) {
    const Bytes bytes = BytesFromHex(digits);
    return {bytes.begin(), bytes.end()};
}

struct SmCase {
    const char* name;
    std::string bytes, expected;
};

// Runs each case twice, with a step of one byte and with a step as long as the whole input. Both
// must give the same text, so a result may not depend on where the input is divided.
void ExpectAll(SmAnswerKind kind, const std::vector<SmCase>& cases) {
    for (const SmCase& c : cases)
        for (const std::size_t step : {std::size_t{1}, c.bytes.size()})
            EXPECT_EQ(DescribeAnswer(c.bytes, kind, step), c.expected) << c.name;
}

// The worked example of doc/mobile-server-protocol.md.
TEST(KeyAgreement, GivesTheDocumentedNumbers) {
    const std::string server =
        "wtOmkaGX4zfp5ZB7zEsxLYMNmo9cPR/ShF/xfsOcHWChjQ8P3YY7hwAeTgm9RSnAbNApgpmOUeEDdIyVUu26MI"
        "sQfXAKSIc+GTJbizxMhcqC5isCqKISKgimEDtVSuzZnigbwB7FN+uVTy5zPgRX6sxXLBDOyjbAupr+9w6DRTgA";
    const std::string bytes = CmBase64::Decode(server);
    CmKeyAgreement agreement;
    // The first call fixes the secret number, so that the results can be compared with literals.
    // The second call, without a number, must leave those keys in place.
    agreement.GenerateKeys("0123456789ABCDEF");
    agreement.GenerateKeys();
    EXPECT_EQ(agreement.GetPublicKey(),
              "LOJVhspvyuFSEbVDCzyAQU7XBPLLC9bujDdWfDxlG/IfcKA2b5SoTumVDVH+fx41drRrz0fV+Phnh573rYP3gd"
              "3cUObbCuB6HZnl0T6XpR34oxH4sCGItu+viqZ7BYMV1JYVj1llpIW5BKvgVDBfgEnfqPf+a7oHvFNvJROmD+kA");
    // The server's value as it was sent, its first 128 bytes alone, and the value with five zero
    // bytes more must all lead to the same key, and so to the same encrypted texts.
    for (const std::string& form : {bytes, bytes.substr(0, 128), bytes + std::string(5, '\0')}) {
        ASSERT_TRUE(agreement.Agree(CmBase64::Encode(form)));
        EXPECT_EQ(agreement.Encrypt("operator"), "w7rPCdNcKXL2y1EHEDpUpw==");
        EXPECT_EQ(agreement.Encrypt(""), "N6ghXHnh4bZnPZyT7vXd5A==");
    }
}

TEST(KeyAgreement, OurValueMayBeginWithAZeroByte) {
    CmKeyAgreement agreement;
    agreement.GenerateKeys("03F0");  // 2 to the power of 1008
    // The lowest byte comes first. The 126 zero bytes are followed by 01 at the place worth 2 to
    // the power of 8 * 126 = 1008, then by the zero top byte of the 128, and then by one more
    // zero. The value must keep this length although its top byte is zero.
    EXPECT_EQ(CmBase64::Decode(agreement.GetPublicKey()), std::string(126, '\0') + Raw("01 00 00"));
    // The other side derives its key from our public value, so the decryption below succeeds only
    // if both ends treat the zero byte alike.
    const SmAgreement server = AgreeAsServer(agreement.GetPublicKey());
    ASSERT_TRUE(agreement.Agree(server.publicKey));
    EXPECT_EQ(DecryptCredential(server, agreement.Encrypt("secret")), "secret");
}

TEST(Request, HasTheFixedHeadersAndRefusesLineEnds) {
    // The body given is empty, so the Content-Length of 4 is that of the terminator which ends the
    // body.
    const Bytes request = ComposeRequest("GET", "/v/1", "host:80", "");
    EXPECT_EQ(std::string(request.begin(), request.end()),
              "GET /v/1 HTTP/1.1\r\nHost: host:80\r\nAccept: text/html, application/xml, text/xml, */*\r\n"
              "Accept-Language: en-us,en;q=0.5\r\nAccept-Encoding: gzip, deflate\r\nConnection: keep-alive\r\n"
              "Content-Type: text/xml; charset=utf-8\r\nContent-Length: 4\r\n\r\n\r\n\r\n");
    // A line end in the target would start a header line of its own, so the request must be
    // refused as a whole.
    EXPECT_THROW(ComposeRequest("GET", "/v/1\r\nEvil: 1", "host:80", ""), NmError::CmError);
}

TEST(CommandAnswer, IsReadOrRefused) {
    const auto plain = [](const SmMobileAnswer& answer) { return WriteHTTPAnswer({WriteCommandAnswer(answer)}); };
    // The cases built by `with` change one spot of this valid answer, so the expected error can be
    // put down to that spot.
    const std::string good = WriteCommandAnswer({"ChangeStream", {{"a", "b"}}});
    // In a chunked answer, an interim answer is passed over until a final one comes, and it is an
    // error if none does. In a plain answer it is itself the result.
    const std::string interim = WriteCommandAnswer({.name = "ChangeStream", .type = "Processing"});
    const auto with = [&](const char* from, const char* to) { return WriteHTTPAnswer({Replace(good, from, to)}); };
    // Both cases of size go one byte over the limit of 1048576. The chunked one declares 4 and
    // then FFFFD, which is 4 + 1048573 = 1048577, so the limit holds for the sum of the chunks,
    // and filler counts too. No data follows the declared length, so the refusal must come from
    // the number alone.
    const std::string ok = "HTTP/1.1 200 OK\r\n", tooLarge = "!Response body is negative in length or too large!";
    const SmMobileFraming chunked{.isChunked = true};
    // Some expectations need a second look. In "Connect", the last Timeout wins and its leading
    // digits count, so "1" and then "12s" give 12, while the lower-case "timeout" is ignored. In
    // "ChannelsByNumber", the channels are given as 12, 2 and X but come out as a, b, c: the one
    // without a number first, then 2 before 12, which an order by text would reverse. The port
    // 70000 keeps its low 16 bits, 70000 - 65536 = 4464. In "InterimAndLaterChunks", the chunks
    // after the final answer are dropped, and reading stops right behind the body.
    ExpectAll(
        SmAnswerKind::Command,
        {
            {"NextAnswerStaysUnread", WriteHTTPAnswer({good}) + "HTTP", "ChangeStream|HTTP"},
            {"Connect",
             plain({"connect",
                    {{"Timeout", "1"},
                     {"Timeout", "12s"},
                     {"timeout", "3"},
                     {"ConnectionId", "id"},
                     {"PublicKey", "k"}}}),
             "connect id 12 k|"},
            {"OnlyYesIsTrue",
             plain({"LOGIN", {{"NativeStreamingAvailable", "yes"}, {"NativeStreamingRequired", "Yes"}}}), "LOGIN 01|"},
            {"TimeoutMustComeFirst", plain({"LiveMessage", {{"a", "1"}, {"Timeout", "45"}}}), "LiveMessage 0|"},
            {"TimeoutOutOfRange", plain({"LiveMessage", {{"Timeout", "99999999999"}}}), "LiveMessage 0|"},
            {"ChannelsByNumber",
             plain({"RequestStream",
                    {{"VideoChannel12", "c"},
                     {"VideoChannel2", "b"},
                     {"VideoChannelX", "a"},
                     {"VideoId", "v"},
                     {"SrcWidth", "19x"},
                     {"Port", "70000"}},
                    30,
                    "why"}),
             "RequestStream error 30 why v 0 4464 a b c|"},
            {"InterimAndLaterChunks", WriteHTTPAnswer({"\r\n\r\nx", interim, good, "junk"}, chunked) + "H",
             "ChangeStream|H"},
            {"InterimWithoutResult", WriteHTTPAnswer({Replace(interim, "<Result>OK</Result>", ""), good}, chunked),
             "ChangeStream|"},
            {"OnlyInterim", WriteHTTPAnswer({interim}, chunked), "!Error receiving chunked response!"},
            {"PlainInterim", WriteHTTPAnswer({interim}), "ChangeStream processing|"},
            {"UnknownCommand", plain({"CloseStream"}), "!Unknown response type"},
            {"TypeHasCase", with(">Response<", ">response<"), "!Wrong response type!"},
            {"ResultHasNoCase", with(">OK<", ">ok<"), "ChangeStream|"},
            {"OtherResult", with(">OK<", "> OK<"), "!Illegal command response result value!"},
            {"NoResult", with("<Result>OK</Result>", ""), "!Unable to retrieve result parameter!"},
            {"EmptyErrorCode", with("</Result>", "</Result><ErrorCode/>"), "!Unable to retrieve error code parameter"},
            {"NoSequenceId", with("SequenceId", "Id"), "!No sequence id attribute on command node!"},
            {"NoValue", with("Value", "V"), "!Unable to retrieve value from output parameter!"},
            {"Status", "HTTP/1.1 500 Oh no\r\n", "!Command request failed with error: 500 - Oh no!"},
            {"NegativeLength", ok + "Content-Length: -1\r\n\r\n", tooLarge},
            {"LengthOverLimit", ok + "Content-Length: 1048577\r\n\r\n", tooLarge},
            {"ChunksOverLimit", ok + "Transfer-Encoding: chunked\r\n\r\n4\r\n\r\n\r\n\r\nFFFFD\r\n", tooLarge},
        });
}

// Checks both directions with one literal. `written` is needed where the bytes written differ from
// those read, as with undefined flags; if it is empty, they must be equal. The digits must give
// exactly Header::Size bytes, because the test then removes one byte and expects the rest to be
// refused.
template <class Header>
Header ReadAndWriteBack(const std::string& digits, const std::string& written = {}) {
    Bytes bytes = BytesFromHex(digits), back;
    const Header header = Serializer::Deserialize<Header>(bytes);
    Serializer::Serialize(header, back);
    EXPECT_EQ(back, BytesFromHex(written.empty() ? digits : written));
    bytes.pop_back();
    EXPECT_THROW(Serializer::Deserialize<Header>(bytes), CmMobileServerResponseSerializerError);
    return header;
}

TEST(MediaHeaders, MatchLiteralBytes) {
    // `start` holds the first 34 of the 36 bytes, and each use adds the two bytes of flags. Its
    // numbers are a time of 1600000000000 milliseconds, the value 7, a data length of 0x100 = 256
    // and a header length of 0x44 = 68.
    const std::string id = "00112233 4455 6677 8899AABBCCDDEEFF",
                      start = id + "00000174876E8000 00000007 00000100 0044";
    const auto main = ReadAndWriteBack<SmMainHeader>(start + "0001");
    EXPECT_EQ(main.Id.GetAsString(), "00112233-4455-6677-8899-AABBCCDDEEFF");
    EXPECT_EQ(main.TimeStamp.GetAsMilliseconds(), 1'600'000'000'000);
    EXPECT_EQ(std::tuple(main.Value, main.DataLength, main.HeaderLength, main.Flags), std::tuple(7u, 256u, 68, 2u));
    // Of FFF2, only the bit 2 is defined, so 0002 is written back. Because of the swap, that bit
    // is HasLiveEvents, which is 1 in memory, just as the wire's 0001 above became 2.
    EXPECT_EQ(ReadAndWriteBack<SmMainHeader>(start + "FFF2", start + "0002").Flags, 1u);
    EXPECT_EQ(ReadAndWriteBack<SmNativePrivacyMask>("00000001 00000000").Flags, 2u);
    EXPECT_EQ(ReadAndWriteBack<SmNativePrivacyMask>("FFFFFFF2 00000000", "00000002 00000000").Flags, 1u);
    EXPECT_EQ(ReadAndWriteBack<SmLiveEventsHeader>("FFFFFFFF 00000101", "000000FF 00000001").Flags1, 0xFFu);
    EXPECT_EQ(ReadAndWriteBack<SmPlaybackHeader>("FFFFFFFF 00000041", "0000003F 00000001").Flags1, 0x3Fu);
    // The right number of bytes is not sufficient: 36 bytes of FF are refused too, with the code
    // of the main header.
    EXPECT_EQ(
        CodeOf<CmMobileServerResponseSerializerError>([] { Serializer::Deserialize<SmMainHeader>(Bytes(36, 0xFF)); }),
        CmMobileServerResponseSerializerError::ReadMainHeader);
}

// A main header of time 5, followed by its data length, header length and flags and whatever else is given.
std::string Literal(const std::string& rest) { return std::string(16, 'G') + Raw("0000000000000005 00000000" + rest); }

// The refused cases miss by little, so that they catch a comparison that is off by one. The header
// length 0x2B = 43 is one short of 36 + 8 for the live events, and 01000001 and 10000001 are one
// byte over the limits for headers and payload. In "MaskBeyondNative", the block of 0x14 = 20
// bytes has 4 left after two headers of 8, and the mask claims 5.
TEST(MediaAnswer, LengthsAreCheckedBeforeTheirBytesAreRead) {
    const auto push = [](const std::string& rest) { return WritePushAnswer({Literal(rest)}); };
    const std::string main = "!Read incorrect amount of main header. Panicking!";
    const std::string native = "!Read incorrect amount of native header. Panicking!";
    // In the first case, 0x54 = 84 is 36 + 32 + 8 + 8 for the main, sizes, live events and
    // playback headers. The 9 is the last of the eight sizes and the 4 belongs to the events, so a
    // swapped order would show. The texts claimed by the refused mask and signature are not in the
    // input at all, so their message shows that the length was checked first.
    ExpectAll(
        SmAnswerKind::Push,
        {
            {"SizesPrecedeEvents",
             push("00000001 0054 0007" + std::string(56, '0') + "00000009 00000004 00000000" + std::string(16, '0') +
                  "41"),
             "[5 sizes 9 events 4 A]!closed"},
            {"UnknownBytesAndLongHeader",
             WritePushAnswer({WriteMediaResponse({.time = 1, .payload = "A", .signature = "S", .padding = 40000})}),
             "[1 signed S A]!closed"},
            {"ShorterThanMainHeader", push("00000000 0023 0000"), main},
            {"NoRoomForEvents", push("00000000 002B 0002"), main},
            {"HeaderAreaOverLimit", push("00000000 0000 0000 01000001"), main},
            {"NativeBeyondHeaderArea", push("00000000 0030 0008 0000000D 00000000"), main},
            {"NativeShorterThanItsHeader", push("00000000 0030 0008 00000007 00000000"), native},
            {"MaskBeyondNative", push("00000000 0100 0008 00000014 00000004 00000001 00000005"), native},
            {"SignatureBeyondNative", push("00000000 0100 0008 00000014 00000008 00000000 FFFFFFFF"), native},
            {"PayloadOverLimit", push("10000001 0024 0000"), "!Read incorrect amount of media data. Panicking!"},
        });
}

TEST(MediaAnswer, PullStaysInsideItsBody) {
    // `one` is 38 bytes long, a main header of 36 and the payload AB, which is why the handwritten
    // chunk size is 26 in hexadecimal. `cut` lacks the last byte.
    const std::string one = WriteMediaResponse({1, "AB"}), cut = one.substr(0, one.size() - 1);
    const SmMobileFraming chunked{.isChunked = true, .chunkSize = 5};
    const std::string empty = "!Empty media data body in pull response. Panicking!";
    // In "Overrun", the missing B does follow in the input, but behind the declared end of the
    // body, so it must not be used. "TooMany" has 65536 responses, one more than allowed, and
    // 268435457 is one byte over the limit for a pulled body.
    ExpectAll(
        SmAnswerKind::Pull,
        {
            {"One", WriteHTTPAnswer({one}) + "H", "[1 AB]|H"},
            {"Group", WriteHTTPAnswer({one, one}, chunked) + "H", "group[1 AB][1 AB]|H"},
            {"ExtensionBareLineFeedAndTrailer", WritePushAnswer({}, chunked) + "26;a=b\n" + one + "\n0\nA: b\n\n",
             "[1 AB]|"},
            {"Empty", WriteHTTPAnswer({}), empty},
            {"EmptyChunked", WriteHTTPAnswer({}, chunked), empty},
            {"Overrun", WriteHTTPAnswer({cut}) + "B", "!Read too much media data during response receival. Panicking!"},
            {"OverrunChunked", WriteHTTPAnswer({cut}, chunked), "!Unexpected zero-sized chunk inside chunked respose!"},
            {"TooMany", WriteHTTPAnswer(std::vector(65536, WriteMediaResponse({}))),
             "!Too many media responses in pull response!"},
            {"OverLimit", "HTTP/1.1 200 OK\r\nContent-Length: 268435457\r\n\r\n",
             "!Response body is negative in length or too large!"},
            {"Status", "HTTP/1.1 404 Gone\r\n", "!Media request failed with reason Gone error code: 404!"},
        });
}

// Sends all steps as consecutive responses of one push answer, so each step starts from the mask
// that the previous ones left, and their order matters.
TEST(MediaAnswer, MaskStaysInForceUntilAValidOneOrItsRemoval) {
    using Mask = SmMobileMask;
    const std::string a = "1x1;1;", b = "2x1;01;", hidden = "hidden";
    // Each pair is the mask sent, if any, and the text then in force, where an empty text means no
    // mask. Junk with nothing before it hides everything, and `a` then takes effect although it is
    // flagged Unchanged. After that, `b` needs the Changed flag, and neither junk nor an empty
    // text displaces it. Removed wins over Changed in the same mask.
    const std::pair<std::optional<Mask>, std::string> steps[] = {{Mask{Mask::Changed, "junk"}, hidden},
                                                                 {std::nullopt, hidden},
                                                                 {Mask{Mask::Unchanged, a}, a},
                                                                 {std::nullopt, a},
                                                                 {Mask{Mask::Unchanged, b}, a},
                                                                 {Mask{Mask::Changed, b}, b},
                                                                 {Mask{Mask::Changed, "junk"}, b},
                                                                 {Mask{Mask::Changed, ""}, b},
                                                                 {Mask{Mask::Changed | Mask::Removed, a}, ""},
                                                                 {std::nullopt, ""}};
    std::vector<std::string> pieces;
    std::string expected;
    for (const auto& [mask, inForce] : steps) {
        pieces.push_back(WriteMediaResponse({.mask = mask}));
        // The number before the colon is the length of the text, so `a` is expected as "[0 mask
        // 6:1x1;1;]". The mask that hides everything has an empty text and shows as "0:", which
        // keeps it apart from no mask at all.
        expected += inForce.empty()     ? "[0]"
                    : inForce == hidden ? "[0 mask 0:]"
                                        : "[0 mask " + std::to_string(inForce.size()) + ":" + inForce + "]";
    }
    ExpectAll(SmAnswerKind::Push, {{"Masks", WritePushAnswer(pieces), expected + "!closed"}});
}

}  // namespace
}  // namespace NmMobileServerCommunication
