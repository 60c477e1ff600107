/*
 * Builds server responses as strings, feeds them to a CmMessageReader and checks what comes out.
 * Part makes the pieces of a Multipart body, and Mask makes a header line that Image or Multipart
 * puts before its usual ones. Framing, size limits, signatures and masks share one table, whose
 * streams go through DescribeStream in three piece sizes. The tests that need single fields,
 * versions or a clock drive a reader themselves.
 */
#include "Toolkits/ImageServerProtocol/MessageReader.h"

#include <gtest/gtest.h>

#include "Testing/ImageServer/Messages.h"
#include "Testing/ManualClock.h"
#include "Toolkits/ImageServerProtocol/StreamsForTests.h"

namespace NmImageServer {
namespace {

using Lines = std::vector<std::string>;
using NmTesting::EncodeBase64;
using NmTesting::MakeMaskXml;

constexpr SmReaderSettings Everything{true, true, true};
constexpr char Data[] = "application/x-genericbytedata-octet-stream",
               Signature[] = "application/x-signature-octet-stream";

// `lines` comes first, so that its keys override the usual ones.
std::string Image(int id, const std::string& body, const std::string& lines = "") {
    return "ImageResponse\r\n" + lines + "RequestId: " + std::to_string(id) +
           "\r\nCurrent: 5\r\nContent-type: image/jpeg\r\nContent-length: " + std::to_string(body.size()) + "\r\n\r\n" +
           body + "\r\n\r\n";
}
// A given length changes only what the part announces, not its body, so PartsOverTheLimit can
// announce 268435456 bytes without building them.
std::string Part(const std::string& type, const std::string& body, const std::string& length = "") {
    return "--b\r\nContent-Type: " + type +
           "\r\nContent-Length: " + (length.empty() ? std::to_string(body.size()) : length) + "\r\n\r\n" + body +
           "\r\n";
}
// The header has no Content-length. The closing --b-- ends the body, so this header and Part must
// use the same boundary.
std::string Multipart(int id, const std::string& parts, const std::string& lines = "") {
    return "ImageResponse\r\n" + lines + "RequestId: " + std::to_string(id) +
           "\r\nContent-type: multipart/mixed; boundary=b\r\n\r\n" + parts + "--b--\r\n\r\n";
}
std::string Mask(const std::string& value) { return "PrivacyMask: " + value + "\r\n"; }
std::string Repeat(const std::string& text, std::size_t count) {
    std::string all;
    while (count-- > 0) all += text;
    return all;
}

TEST(MessageReader, FramesTheStreamHoweverItIsCut) {
    // The large body has 11 * 9000 = 99,000 bytes, more than the whole receive buffer, and is full
    // of terminators. A reader that searched for its end instead of counting would stop after 11
    // bytes.
    const std::string next = Image(2, "b"), large = Repeat("0123456\r\n\r\n", 9000);
    const std::string stop = NmTesting::WriteMethodResponse("3", "stop");
    const std::string mask8 = Mask(EncodeBase64(MakeMaskXml(8, 0)));
    // A damaged response must leave the next one readable. In BodyTooShort the 30 announced bytes
    // are the body, its terminator and the first 25 bytes of the next response, which have to be
    // put back before image 2 can be found. In LongBlockLosesItsFront the header exceeds
    // MaxBlockSize and loses its first 15,000 bytes, the marker among them, so not even an ignored
    // id is reported.
    const struct {
        const char* name;
        std::string bytes;
        // An empty list means that the stream ended while the reader was still waiting. 268435456
        // is 256 << 20, exactly MaxResponseSize, so that body is awaited, and one byte more gives
        // "lost".
        Lines expected;
        SmReaderSettings settings = Everything;
        // Version 2 selects masks as XML in Base64, and TextMasks passes 0 for the text form.
        std::int32_t maskVersion = 2;
    } cases[] = {
        {"AllKinds",
         "junk\r\n\r\n" + stop + "junk" + Image(1, "") + "junk<livepackage></livepackage>\r\n\r\n",
         {"method 3", "image 1", "status <livepackage></livepackage>\r\n\r\n"}},
        {"BodyLargerThanTheBuffer", Image(1, large) + next, {"image 1 " + large, "image 2 b"}},
        {"ImageMarkerWins", "<methodresponse>" + next, {"image 2 b"}},
        {"JunkStaysPartOfXml", "junk" + stop + next, {"lost"}},
        {"LongBlockLosesItsFront", Image(1, "a", "X: " + std::string(30000, 'x') + "\r\n") + next, {"image 2 b"}},
        {"KeysMatchAnywhere", Image(1, "a", "X: RequestId: +9th\r\n"), {"image 9 a"}},
        {"NoRequestId", Image(1, "a", "RequestId: 4294967295\r\n") + next, {"image 2 b"}},
        {"UnknownType", Image(1, "a", "Content-type: text/plain\r\n") + next, {"ignored 1", "image 2 b"}},
        {"NoLength", Image(1, "a", "Content-length: x\r\n") + next, {"ignored 1", "image 2 b"}},
        {"TimeOutOfRange", Image(1, "a", "Current: 9000000000000000000\r\n") + next, {"ignored 1", "image 2 b"}},
        {"BodyTooShort", Image(1, "a", "Content-length: 30\r\n") + next, {"ignored 1", "image 2 b"}},
        {"LargeBodyTooShort", Image(1, large, "Content-length: 99030\r\n") + next, {"ignored 1", "image 2 b"}},
        {"BodyTooLong", Image(1, "abcdefgh", "Content-length: 1\r\n") + next, {"ignored 1", "image 2 b"}},
        {"LargestBodyIsAwaited", Image(1, "a", "Content-length: 268435456\r\n") + next, {}},
        {"BodyOverTheLimit", Image(1, "a", "Content-length: 268435457\r\n") + next, {"lost"}},
        {"PartsOverTheLimit", Multipart(1, Part(Data, "a") + Part(Signature, "", "268435456")), {"lost"}},
        {"SignaturesStayUntilCleared",
         Multipart(1, Part(Data, "--b") + Part(Signature, "s") + Part(Data, "c")) + Multipart(2, Part(Data, "d")) +
             Multipart(3, Part(Data, "e"), "Signatures: none\r\n") + Multipart(4, Part(Signature, large)) + next +
             Multipart(5, Part(Data, "")),
         {"image 1 --b c signed s", "image 2 d signed s", "image 3 e", "image 4 signed " + large, "image 2 b",
          "image 5"}},
        {"UnwantedSignatures",
         Multipart(1, Part(Signature, "s") + Part(Data, "a")),
         {"image 1 a"},
         {false, true, false}},
        {"SignaturesAllowMultipart", Multipart(1, Part(Data, "a")), {"image 1 a"}, {false, false, true}},
        {"MultipartNotAllowed", Multipart(1, Part(Data, "a")) + next, {"ignored 1", "image 2 b"}, {}},
        {"SecondPartIsJpeg",
         Multipart(1, Part(Data, "a") + Part("image/jpeg", "b")) + next,
         {"ignored 1", "image 2 b"}},
        {"DataAfterEmptyPart", Multipart(1, Part(Data, "") + Part(Data, "b")) + next, {"ignored 1", "image 2 b"}},
        {"TwoSignatures", Multipart(1, Part(Signature, "a") + Part(Signature, "b")) + next, {"ignored 1", "image 2 b"}},
        {"MaskStaysUntilReplaced",
         Image(1, "a", mask8) + next + Image(3, "c", Mask(EncodeBase64("<mask>"))) + Image(4, "d", Mask("none")) +
             Image(5, "e", mask8),
         {"image 1 a mask 8", "image 2 b mask 8", "image 3 c mask 8", "image 4 d", "image 5 e mask 8"}},
        {"MaskIsNotBase64", Image(1, "a", Mask("?!")) + next, {"ignored 1", "image 2 b mask 1"}},
        {"FirstMaskIsUnreadable",
         Image(1, "a", Mask(EncodeBase64("<mask>"))) + next + Image(3, "c", Mask("none")),
         {"image 1 a mask 1", "image 2 b mask 1", "image 3 c"}},
        {"MasksNotWanted", Image(1, "a", Mask("?!")), {"image 1 a"}, {}},
        {"TextMasks",
         Image(1, "a", Mask("grid;3x1;010;")) + Image(2, "b", Mask("grid;")) + Image(3, "c", Mask("none;")),
         {"image 1 a mask 3", "ignored 2", "image 3 c"},
         Everything,
         0},
    };
    // Single bytes split every terminator and marker, and 1 << 20 is longer than each stream here.
    // The messages must not depend on the cuts.
    for (const auto& c : cases)
        for (const std::size_t pieceSize : {1, 7, 1 << 20})
            EXPECT_EQ(DescribeStream(c.bytes, pieceSize, c.settings, c.maskVersion), c.expected)
                << c.name << " in pieces of " << pieceSize;
}

// Each read takes `pause` seconds for 20,000 bytes.
TEST(MessageReader, WaitsForABodyAsLongAsItMakesProgress) {
    struct CmSlowStream final : ImTimedInputStream {
        CmSlowStream(std::string_view text, int seconds) : bytes(text, 20'000), pause(seconds) {}
        std::size_t Read(void* buffer, std::size_t count, const NmThread::CmDeadline& deadline) override {
            // The wait for a block has no deadline, so only reads of the body move the clock.
            if (!deadline.IsNever()) clock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(pause));
            return deadline.IsOver() ? 0 : bytes.Read(buffer, count, deadline);
        }
        NmTesting::CmManualClock clock;
        CmPiecewiseStream bytes;
        const int pause;
    };
    const std::string body(1'000'000, 'x'), bytes = Image(1, body);
    // The body deadline of 10 seconds is renewed after 65,536 bytes, which takes four reads of
    // 20,000. At 2 seconds each that is 8 seconds, and the image arrives although the whole body
    // needs far longer than 10. At 3 seconds the fourth read ends at 12, and the image is dropped.
    for (const int pause : {2, 3}) {
        CmSlowStream stream(bytes, pause);
        CmMessageReader reader(stream, Everything);
        EXPECT_EQ(reader.ReadMessage(2).image != nullptr, pause == 2) << pause;
    }
}

TEST(MessageReader, LimitsTheNumberOfParts) {
    const std::string parts = Repeat(Part(Data, "a"), MaxPartCount);
    // One part too many gives "lost", not "ignored": the reader gives up the connection instead of
    // looking for the next message.
    EXPECT_EQ(DescribeStream(Multipart(1, parts) + Multipart(2, parts + Part(Data, "a")), 1 << 20, Everything, 2),
              (Lines{"image 1" + Repeat(" a", MaxPartCount), "lost"}));
}

TEST(MessageReader, ReportsASeriesOfBadResponsesOnce) {
    const std::string bad = Image(1, "a", "Content-length: x\r\n");
    testing::internal::CaptureStderr();
    // The Content-length line is due three times but printed once, and the good image 3 does not
    // reset that. PrivacyMask still gets through because the limit applies to each text
    // separately.
    DescribeStream(bad + bad + Image(2, "b", Mask("?!")) + Image(3, "c") + bad, 1 << 20, Everything, 2);
    const std::string line = "** ReadThread: IMAGE response header parse failed. Response ignored. Key: ";
    EXPECT_EQ(testing::internal::GetCapturedStderr(), line + "Content-length\n" + line + "PrivacyMask\n");
}

TEST(MessageReader, ReadsTheHeaderValues) {
    const std::string bytes =
        Image(1, "a",
              "Prev: -7\r\nNext: 99999999999999999999\r\nMotionLevel: 0.25\r\nSequenceId: x\r\nHasMotion: 01\r\n") +
        Image(2, "b", "MotionLevel: -3\r\nSequenceId: x\r\nSequenceNumber: 17\r\nNext:8\r\n");
    CmPiecewiseStream stream(bytes, bytes.size());
    CmMessageReader reader(stream, {});
    // The tuple holds copies, because the image is destroyed when the lambda returns.
    const auto read = [&] {
        const auto image = reader.ReadMessage(0).image;
        return std::tuple(image->previousTime, image->currentTime, image->nextTime, image->motionLevel,
                          image->sequenceId, image->motionFlags);
    };
    // The value of Next does not fit into 64 bits and becomes -1, but the response is still
    // accepted. A bad Current would drop it, as TimeOutOfRange shows.
    EXPECT_EQ(read(), std::tuple(-7, 5, -1, 0.25, "x", "01"));
    // Nothing carries over from the first image, so Prev is -1 and the flags are empty. Next:8
    // does not count without a space after the colon, a negative motion level becomes 0, and
    // SequenceNumber wins over SequenceId.
    EXPECT_EQ(read(), std::tuple(-1, 5, -1, 0.0, "17", ""));
}

TEST(MessageReader, GivesAMaskANewVersionOnlyWhenItChanges) {
    const std::string first = Image(1, "a", Mask(EncodeBase64(MakeMaskXml(8, 0))));
    const std::string bytes = first + first + Image(1, "a", Mask(EncodeBase64(MakeMaskXml(8, 1))));
    std::vector<std::int64_t> versions;
    // Each round is a new connection, whose reader remembers no mask value and has to parse the
    // first mask again.
    for (int connection = 0; connection < 2; ++connection) {
        CmPiecewiseStream stream(bytes, bytes.size());
        CmMessageReader reader(stream, Everything);
        for (int i = 0; i < 3; ++i) versions.push_back(reader.ReadMessage(2).image->privacyMask.GetVersion());
    }
    EXPECT_EQ(versions[0], versions[1]);
    EXPECT_LT(versions[1], versions[2]);
    // The same mask gets a higher version after the reconnect. If the numbers began again, a
    // consumer could go on using a mask that it prepared for the old connection.
    EXPECT_LT(versions[2], versions[3]);
}

}  // namespace
}  // namespace NmImageServer
