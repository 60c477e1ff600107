/*
 * Checks the multipart reader on text streams and compares error chains as text. The parameterised
 * suite sends whole bodies through Walk, which turns the parts, the end and the unread rest of the
 * stream into one string, so a single comparison also shows how far the parser read. The separate
 * tests cover partly read data, a stream that ends inside a part, boundary lengths and the static
 * functions for content types.
 */
#include <gtest/gtest.h>

#include <tuple>

#include "Primitives/HTTP/HTTPMultipartBody.h"
#include "Primitives/HTTP/StreamsForTests.h"

using namespace NmHTTP;

namespace {

// Returns "type/subtype:length " for each part, "end", and the rest of the stream; or the error.
std::string Walk(const std::string& text) {
    std::string parts;
    CmTextInput input(text);
    CmHTTPParser parser;
    // Without read-ahead the parser buffers one octet at a time, so GetRest shows closely how far
    // the body was read.
    parser.AttachStream(&input, 0);
    const std::string error = ErrorOf([&] {
        CmHTTPMultipartBody body("frame", "");
        CmHTTPMultipartBodyDataPart part;
        while (body.GetNextBodyPart(parser, part)) {
            parts += part.GetType() + "/" + part.GetSubtype() + ":" + std::to_string(part.GetRemainingLength()) + " ";
            part.Skip(parser);
        }
        // A finished body has to keep returning false instead of reading on into the stream.
        EXPECT_FALSE(body.GetNextBodyPart(parser, part));
    });
    // Parts seen before a failure stay in the result, which shows at which part the failure came.
    return error == "none" ? parts + "end " + input.GetRest() : parts + error;
}

const std::string Next = "NextBodyPart: ";  // The failing call.
// The three data octets are CR, LF and "-", just like the start of a delimiter, so they are passed
// correctly only by counting. The line end that belongs to the next delimiter is left for the
// cases to add.
const std::string Image = "--frame\r\nContent-Type: image/jpeg\r\nContent-Length: 3\r\n\r\n\r\n-";

struct SmBody {
    const char* name;
    std::string text, walk;
};
void PrintTo(const SmBody& c, std::ostream* out) { *out << c.text; }
class CmMultipart : public testing::TestWithParam<SmBody> {};

}  // namespace

TEST_P(CmMultipart, IsWalkedPartByPart) { EXPECT_EQ(Walk(GetParam().text), GetParam().walk); }
// A part without headers shows as "/:0". In NothingElseIsTakenAfterIt the "H" is missing from the
// rest because the parser looked at it, in search of a space or CR, and still holds it. In
// DataHoldsTheBoundary the 9 data octets are a line end and "--frame". Preamble reports Parse
// twice because MatchDashBoundary wraps the parser's error once more.
INSTANTIATE_TEST_SUITE_P(
    , CmMultipart,
    testing::Values(
        SmBody{"TwoParts", Image + "\r\n" + Image + "\r\n--frame--\r\n\r\nHTTP",
               "image/jpeg:3 image/jpeg:3 end \r\nHTTP"},
        SmBody{"BlanksAfterTheDelimiter", "--frame  \r\n\r\n\r\n--frame--  \r\n", "/:0 end "},
        SmBody{"StreamEndsAfterTheClosingDelimiter", "--frame\r\n\r\n\r\n--frame--", "/:0 end "},
        SmBody{"NothingElseIsTakenAfterIt", "--frame\r\n\r\n\r\n--frame--HTTP", "/:0 end TTP"},
        SmBody{"DataHoldsTheBoundary", "--frame\r\ncontent-length: 9\r\n\r\n\r\n--frame\r\n--frame--\r\n", "/:9 end "},
        SmBody{"Preamble", "\r\n" + Image,
               Next + "Parse: Parse: Error parsing input: expected octet of value 45, but found octet of value 13!"},
        SmBody{"DelimiterOnlyBeginsWithTheBoundary", "--frames\r\n\r\n",
               Next + "Parse: Error parsing input: expected carriage return, but found octet of value 115!"},
        SmBody{"NoLineEndAfterTheData", Image + Image,
               "image/jpeg:3 " + Next +
                   "Parse: Error parsing input: expected carriage return, but found octet of value 45!"},
        SmBody{"LengthWithoutADigit", "--frame\r\nContent-Length: abc\r\n\r\n",
               Next + "ReceiveHeaders: Invalid content-length numerical parsed!"},
        SmBody{"NegativeLength", "--frame\r\nContent-Length: -1\r\n\r\n",
               Next + "ReceiveHeaders: Invalid content-length numerical parsed!"},
        SmBody{"LengthAbove63Bits", "--frame\r\nContent-Length: 9223372036854775808\r\n\r\n",
               Next + "ReceiveHeaders: Invalid content-length numerical parsed!"},
        SmBody{"LengthFollowedByText", "--frame\r\nContent-Length: +2abc\r\n\r\nab\r\n--frame--\r\n", "/:2 end "}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(HTTPMultipartBody, SkipsDataThatWasNotRead) {
    // This is more than the 16384 octets that Skip asks for at once, so skipping needs several
    // rounds.
    const std::string data(40000, 'x');
    CmTextInput input("--b\r\nContent-Length: 40000\r\n\r\n" + data +
                      "\r\n--b\r\nContent-Length: 2\r\n\r\nab\r\n--b--");
    CmHTTPParser parser;
    parser.AttachStream(&input, 100);
    parser.SetLimits({.body = 10});  // The limit does not apply to skipped data, which is not stored.
    CmHTTPMultipartBody body("b", "");
    CmHTTPMultipartBodyDataPart part;
    ASSERT_TRUE(body.GetNextBodyPart(parser, part));
    // The third octet stays 0 and ends the string for EXPECT_STREQ.
    std::uint8_t buffer[3] = {};
    part.Receive(parser, buffer, 1);
    EXPECT_EQ(part.GetRemainingLength(), 39999u);
    ASSERT_TRUE(body.GetNextBodyPart(parser, part));
    // This refusal and the next come before anything is read, so both octets are still there for
    // the valid call.
    EXPECT_EQ(ErrorOf([&] { part.Receive(parser, buffer, 3); }),
              "OutOfRange: Invalid length of buffer for receiving the multipart body-part data!");
    EXPECT_EQ(ErrorOf([&] { part.Receive(parser, nullptr, 2); }),
              "InvalidInput: Invalid buffer for receiving the multipart body-part data!");
    part.Receive(parser, buffer, 2);
    EXPECT_STREQ(reinterpret_cast<char*>(buffer), "ab");
    part.Receive(parser, nullptr, 0);
}

TEST(HTTPMultipartBody, FailsForGoodWhenDataIsMissing) {
    // Five octets are promised, but two are there. Receive fails and sets the count to 0, so the
    // next call skips nothing, looks for the line end and fails too. That finishes the body, and
    // the last call returns false.
    CmTextInput input("--b\r\nContent-Length: 5\r\n\r\nab");
    CmHTTPParser parser;
    parser.AttachStream(&input, 0);
    CmHTTPMultipartBody body("b", "");
    CmHTTPMultipartBodyDataPart part;
    ASSERT_TRUE(body.GetNextBodyPart(parser, part));
    std::uint8_t buffer[5];
    const std::string ended = "Parse: Error reading from input stream. Seems not to be in blocking mode!";
    EXPECT_EQ(ErrorOf([&] { part.Receive(parser, buffer, 5); }), "ReceiveBodyPart: ReceiveBody: " + ended);
    EXPECT_EQ(part.GetRemainingLength(), 0u);
    EXPECT_EQ(ErrorOf([&] { (void)body.GetNextBodyPart(parser, part); }), Next + ended);
    EXPECT_FALSE(body.GetNextBodyPart(parser, part));
}

TEST(HTTPMultipartBody, RefusesABoundaryOfWrongLength) {
    // These are the lengths just outside the accepted range of 1 to 70.
    for (const std::size_t length : {0, 71})
        EXPECT_EQ(ErrorOf([&] { CmHTTPMultipartBody(std::string(length, 'x'), ""); }),
                  "OutOfRange: Invalid length of multipart boundary or invalid chars used!");
    EXPECT_TRUE(CmHTTPMultipartBody::IsValidBoundary(std::string(70, 'x')));
}

TEST(HTTPMultipartBody, SplitsContentTypes) {
    // The type is trimmed on the left and the parameters on the right, so the blank after "image"
    // and the one before "boundary" survive.
    const std::tuple<const char*, const char*, const char*, const char*> cases[] = {
        {" multipart/x-mixed-replace; boundary=frame ", "multipart", "x-mixed-replace", " boundary=frame"},
        {"image / jpeg ", "image ", "jpeg", ""},
        {"text;a/b;c", "text;a", "b", "c"},
        {"text", "", "", ""}};
    for (const auto& [value, type, subtype, parameters] : cases) {
        std::string result[3];
        CmHTTPMultipartBody::SplitContentType(value, result[0], result[1], result[2]);
        EXPECT_EQ(std::tie(result[0], result[1], result[2]), std::make_tuple(type, subtype, parameters)) << value;
    }
}

TEST(HTTPMultipartBody, FindsBoundaryAndType) {
    // A blank before "=" becomes part of the name, so "boundary =frame" finds nothing. A value
    // with a quote at one end only is ignored.
    const std::tuple<const char*, const char*, const char*> cases[] = {{" boundary=frame", "frame", ""},
                                                                       {"boundary=\"a=b\" ; x=y", "a=b", ""},
                                                                       {"boundary=\"frame", "", ""},
                                                                       {"boundary =frame", "", ""},
                                                                       {"type=a; BOUNDARY=b", "b", "a"},
                                                                       {"x; type=a", "", ""},
                                                                       {"", "", ""}};
    for (const auto& [parameters, boundary, type] : cases) {
        // Filled beforehand to prove that a missing parameter clears its result.
        std::string result[2] = {"old", "old"};
        CmHTTPMultipartBody::ParseContentType(parameters, result[0], result[1]);
        EXPECT_EQ(std::tie(result[0], result[1]), std::make_tuple(boundary, type)) << parameters;
    }
}
