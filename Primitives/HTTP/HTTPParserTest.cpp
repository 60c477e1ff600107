/*
 * Runs single parser rules over short texts and checks what a rule takes, what it leaves and how
 * it fails. The small functions at the top give the rules one signature, from parser to string, so
 * that the tables of cases can refer to them by pointer. Each table case runs once per entry of
 * Cuts with a new stream and parser, so a result that depends on where a read ends fails the test.
 * The last two tests instead drive one parser through a series of calls whose order matters,
 * because each expectation counts the octets that earlier calls took.
 */
#include <gtest/gtest.h>

#include "Primitives/HTTP/StreamsForTests.h"

using namespace NmHTTP;
using namespace std::string_literals;

namespace {

std::string Method(CmHTTPParser& parser) {
    SmToken token;
    parser.ParseMethod(&token);
    return token.text;
}
std::string URI(CmHTTPParser& parser) {
    SmToken token;
    parser.ParseRequestURI(&token);
    return token.text;
}
std::string Version(CmHTTPParser& parser) {
    SmHTTPVersion version;
    parser.ParseHTTPVersion(&version);
    return version.text + " " + std::to_string(version.majorVersion) + " " + std::to_string(version.minorVersion);
}
std::string Status(CmHTTPParser& parser) {
    SmStatusCode code;
    parser.ParseStatusCode(&code);
    return std::to_string(code.statusCode);
}
std::string Phrase(CmHTTPParser& parser) {
    SmToken token;
    parser.ParseReasonPhrase(&token);
    return token.text;
}
std::string Header(CmHTTPParser& parser) {
    SmMessageHeader header;
    // The preset value shows whether the rule wrote the field. It must reappear in the result for
    // a header without a value, as in "Name|unchanged|Name:".
    header.value = "unchanged";
    parser.ParseMessageHeadersCRLF(&header);
    return header.name + "|" + header.value + "|" + header.text;
}
std::string ChunkSize(CmHTTPParser& parser) {
    SmChunkSize size;
    parser.ParseChunkSize(&size);
    return std::to_string(size.chunkSize);
}

// Returns the input that remains for the next operation.
std::string Rest(CmHTTPParser& parser) {
    // The loop has no exit of its own and ends by the error at the end of the input. The string
    // lives outside the lambda, so the octets collected before the error are kept.
    std::string rest;
    EXPECT_EQ(ErrorOf([&] {
                  for (;;) rest += static_cast<char>(parser.MatchOCTET());
              }),
              "Parse: Error reading from input stream. Seems not to be in blocking mode!");
    return rest;
}

// A case that succeeds: the rule, applied to the text, must return parsed and leave exactly rest.
// The name becomes part of the test name, so it must be unique in its table and a valid
// identifier.
struct SmCase {
    const char* name;
    std::string (*rule)(CmHTTPParser&);
    std::string text, parsed, rest;
};
// GoogleTest finds this by argument-dependent lookup, so it must stay in the namespace of the
// type. Without it, a failing case would be shown as raw bytes.
void PrintTo(const SmCase& c, std::ostream* out) { *out << c.text; }
class CmHTTPRules : public testing::TestWithParam<SmCase> {};

// A case that fails: the rule must throw this error, and the pending octet must be the next one to
// read. The text before that octet is not checked.
struct SmFailure {
    const char* name;
    std::string (*rule)(CmHTTPParser&);
    std::string text, error;
    char pending;
};
void PrintTo(const SmFailure& c, std::ostream* out) { *out << c.text; }
class CmHTTPRuleFailures : public testing::TestWithParam<SmFailure> {};

}  // namespace

TEST_P(CmHTTPRules, TakeWhatBelongsToThemHoweverItArrives) {
    const SmCase& c = GetParam();
    for (const SmCut& cut : Cuts) {
        SCOPED_TRACE(testing::Message() << "read-ahead " << cut.readAhead << ", pieces of " << cut.longestPiece);
        CmTextInput input(c.text, cut.longestPiece);
        CmHTTPParser parser;
        parser.AttachStream(&input, cut.readAhead);
        EXPECT_EQ(c.rule(parser), c.parsed);
        // This must come after the rule. It joins what is still in the buffer with what is still
        // in the stream, so both an octet too many and an octet too few show up.
        EXPECT_EQ(Rest(parser), c.rest);
    }
}
// Most texts go on after the rule's part, because a rule without a fixed length ends only when it
// sees an octet that it can't take. The greatest numbers are 2^32 - 1 for a version and 2^64 - 1
// for a chunk size. Their leading zeros show that the limit applies to the value and not to the
// number of digits: 007 gives 7, and a zero before sixteen f digits still fits. The chunk size 1A
// gives 1 * 16 + 10 = 26. The empty first argument means that the tests get no prefix.
INSTANTIATE_TEST_SUITE_P(
    , CmHTTPRules,
    testing::Values(
        SmCase{"Method", Method, "GET /a HTTP/1.1", "GET", " /a HTTP/1.1"},
        SmCase{"MethodEndsAtASeparator", Method, "M-SEARCH:", "M-SEARCH", ":"},
        SmCase{"URI", URI, "/a?b=c HTTP/1.1", "/a?b=c", " HTTP/1.1"},
        SmCase{"URIMayHoldControlOctets", URI, "/a\tb\r", "/a\tb", "\r"},
        SmCase{"Version", Version, "HTTP/1.1\r", "HTTP/1.1 1 1", "\r"},
        SmCase{"VersionOfSIP", Version, "SIP/2.0 ", "SIP/2.0 2 0", " "},
        SmCase{"GreatestVersion", Version, "HTTP/4294967295.007\n", "HTTP/4294967295.007 4294967295 7", "\n"},
        SmCase{"StatusTakesThreeDigits", Status, "2000", "200", "0"},
        SmCase{"PhraseEndsAtAControlOctet", Phrase, "OK, f\xC3\xBCr alle\tx", "OK, f\xC3\xBCr alle", "\tx"},
        SmCase{"EmptyPhrase", Phrase, "\r\n", "", "\r\n"},
        SmCase{"ChunkSizeBeforeAnExtension", ChunkSize, "1A;ext=1", "26", ";ext=1"},
        SmCase{"GreatestChunkSize", ChunkSize, "0ffffffffffffffff\r", "18446744073709551615", "\r"},
        SmCase{"FoldedHeader", Header, "Content-Type:  text/html \r\n \tcharset=x\r\nNext: 1",
               "Content-Type|text/html charset=x|Content-Type: text/html charset=x", "Next: 1"},
        SmCase{"HeaderWithoutValue", Header, "Name:\r\n\r\n", "Name|unchanged|Name:", "\r\n"},
        SmCase{"HeaderWithBlanksOnly", Header, "Name: \t \r\n \r\n\r\n", "Name|unchanged|Name:", "\r\n"},
        SmCase{"HeaderWithoutSpace", Header, "a:b\nc", "a|b|a:b", "c"},
        SmCase{"HeaderEndedByCRAlone", Header, "a: b\rc", "a|b|a: b", "c"},
        SmCase{"HeaderFoldedByCRAlone", Header, "a: b\r c\n\n", "a|b c|a: b c", "\n"},
        SmCase{"RunsOfWhiteSpaceBecomeOne", Header, "a: b  c\td e f \t g\r\n\r", "a|b c d e f g|a: b c d e f g", "\r"}),
    [](const auto& info) { return std::string(info.param.name); });

TEST_P(CmHTTPRuleFailures, LeaveTheOffendingOctetPending) {
    const SmFailure& c = GetParam();
    for (const SmCut& cut : Cuts) {
        CmTextInput input(c.text, cut.longestPiece);
        CmHTTPParser parser;
        parser.AttachStream(&input, cut.readAhead);
        EXPECT_EQ(ErrorOf([&] { c.rule(parser); }), c.error);
        // Where char is signed, '\xE9' is negative. The cast turns it back into 233, the value
        // that the parser compares.
        EXPECT_TRUE(parser.IsOctet(static_cast<std::uint8_t>(c.pending)));
    }
}
// The numbers that are too large would look harmless if they wrapped: 4294967297 is 2^32 + 1 and
// would become 1, and the chunk size is 2^64 + 5 and would become 5. The version is rejected after
// its last digit, so the point is pending. The chunk size is rejected at the digit that no longer
// fits, so that digit is pending. The s suffix on the last text keeps the part after the zero
// octet, where a plain literal would end.
INSTANTIATE_TEST_SUITE_P(
    , CmHTTPRuleFailures,
    testing::Values(
        SmFailure{"TokenOfASeparator", Method, ":x",
                  "Parse: Error parsing input: found unexpected control or separator octet of value 58!", ':'},
        SmFailure{"TokenWithAnOctetAbove127", Method, "a\xE9",
                  "Parse: Error parsing input: expected character, but found octet of value 233!", '\xE9'},
        SmFailure{"EmptyURI", URI, " HTTP/1.1", "Parse: Error parsing input: found unexpected space octet!", ' '},
        SmFailure{"URIWithAnOctetAbove127", URI, "/\xE9",
                  "Parse: Error parsing input: expected character, but found octet of value 233!", '\xE9'},
        SmFailure{"VersionInLowerCase", Version, "http/1.1",
                  "Parse: Error parsing input: allowed protocols are HTTP and SIP!", 'h'},
        SmFailure{"VersionOfAnotherProtocol", Version, "HTTPS/1.1",
                  "Parse: Error parsing input: expected octet of value 47, but found octet of value 83!", 'S'},
        SmFailure{"VersionWithoutANumber", Version, "HTTP/.1",
                  "Parse: Error parsing input: expected decimal digit, but found octet of value 46!", '.'},
        SmFailure{"VersionThatWouldWrap", Version, "HTTP/4294967297.1",
                  "Parse: Error parsing input: number is too large!", '.'},
        SmFailure{"StatusOfTwoDigits", Status, "20 ",
                  "Parse: Error parsing input: expected decimal digit, but found octet of value 32!", ' '},
        SmFailure{"ChunkSizeWithoutDigits", ChunkSize, ";x",
                  "Parse: Error parsing input: expected hexadecimal digit, but found octet of value 59!", ';'},
        SmFailure{"ChunkSizeThatWouldWrap", ChunkSize, "10000000000000005\r",
                  "Parse: Error parsing input: chunk size is too large!", '5'},
        SmFailure{"BlankBeforeTheColon", Header, "Name : x\r\n",
                  "Parse: Error parsing input: expected octet of value 58, but found octet of value 32!", ' '},
        SmFailure{"ZeroOctetInAValue", Header, "Name: a\0b\r\n"s,
                  "Parse: Unexpected octet found parsing message header!", '\0'}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(HTTPParser, TakesBodiesFromItsBufferAndThenFromTheStream) {
    // The stream hands out at most 4 octets at a time, so the first read gives "x123" although the
    // parser asks for up to 8. After the x is taken, 3 octets are left in the buffer.
    CmTextInput input("x12345678901234567890", 4);
    CmHTTPParser parser;
    parser.AttachStream(&input, 8);
    EXPECT_EQ(parser.GetBufferedOctetCount(), 0u);
    EXPECT_EQ(parser.MatchOCTET(), 'x');
    EXPECT_EQ(parser.GetBufferedOctetCount(), 3u);
    EXPECT_TRUE(parser.IsOctet('1'));
    EXPECT_EQ(parser.GetBufferedOctetCount(), 3u);  // A pending octet counts.

    std::string body(10, ' ');
    // The count is passed by reference and is 0 after a success, so it must be set again before
    // each call.
    std::size_t count = 2;
    parser.MatchOCTETS(count, reinterpret_cast<std::uint8_t*>(body.data()));
    EXPECT_EQ(parser.GetBufferedOctetCount(), 1u);
    count = 8;
    // Takes the "3" that is still buffered and the other 7 octets from the stream. They go behind
    // the 2 octets that the first call stored.
    parser.MatchOCTETS(count, reinterpret_cast<std::uint8_t*>(body.data()) + 2);
    EXPECT_EQ(body, "1234567890");
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(input.GetRest(), "1234567890");  // Nothing of the next message was read.

    // Only 10 octets are left in the stream, so the call fails with 12 - 10 = 2 octets missing.
    count = 12;
    body.resize(12);
    EXPECT_EQ(ErrorOf([&] { parser.MatchOCTETS(count, reinterpret_cast<std::uint8_t*>(body.data())); }),
              "Parse: Error reading from input stream. Seems not to be in blocking mode!");
    EXPECT_EQ(count, 2u);
}

TEST(HTTPParser, ReadsNothingExtraWithoutReadAhead) {
    CmTextInput input("GET /");
    CmHTTPParser parser;
    parser.AttachStream(&input, 0);
    parser.ParseMethod(nullptr);
    // The space is gone from the stream as well, because the parser had to read it to find the end
    // of the method.
    EXPECT_EQ(input.GetRest(), "/");
    EXPECT_EQ(parser.GetBufferedOctetCount(), 0u);
    EXPECT_EQ(parser.GetNextOctet(), '/');  // Drops the pending space.

    // Detaching keeps the pending octet, but drops the others.
    EXPECT_EQ(parser.DetachStream(), &input);
    // This works without a stream because the octet is already pending. Afterwards nothing is
    // left, so the next read needs a stream and fails.
    EXPECT_EQ(parser.MatchOCTET(), '/');
    const std::string noStream = "Parse: OutOfRange: No valid input stream available!";
    EXPECT_EQ(ErrorOf([&] { parser.GetNextOctet(); }), noStream);
    std::uint8_t octet;
    std::size_t count = 1;
    EXPECT_EQ(ErrorOf([&] { parser.MatchOCTETS(count, &octet); }), noStream);
    // There is still no stream here, so this error also shows that the buffer is checked before
    // the stream.
    EXPECT_EQ(ErrorOf([&] { parser.MatchOCTETS(count, nullptr); }), "Parse: OutOfRange: NULL output buffer given!");
    EXPECT_EQ(ErrorOf([&] { parser.AttachStream(nullptr, 5); }),
              "Parse: OutOfRange: Error invalid input stream given!");
}
