/*
 * Exercises the parser through its public function, using small XML bodies that a helper wraps
 * into complete messages. One test runs a table of messages and compares the kind of each
 * response, or its refusal, with the expected one. The other reads single values out of the
 * responses, mostly at the limits where defaults, rounding or precedence take effect.
 */
#include "Toolkits/ImageServerProtocol/CommandResponseParser.h"

#include <gtest/gtest.h>

#include <optional>

#include "Testing/ImageServer/Messages.h"

namespace NmImageServer {
namespace {

// The default id satisfies the methods that require one, so only cases about the id need to pass
// their own.
std::unique_ptr<CmResponseBase> Parse(const std::string& method, const std::string& content,
                                      const std::string& id = "7") {
    return CmCommandResponseParser::Parse(NmTesting::WriteMethodResponse(id, method, content));
}

TEST(CommandResponseParser, ChoosesTheKindOrRefuses) {
    using enum SmResponseKind;
    // Gives the empty optional a name, so that a table row states a refusal in the same column as
    // a kind.
    constexpr std::nullopt_t Refused = std::nullopt;
    // The id stands last and has a default, which lets most rows leave it out.
    const struct {
        const char *name, *method, *content;
        std::optional<SmResponseKind> kind;
        const char* id = "7";
    } cases[] = {
        {"CaseIsIgnored", "CONNECT", "<connected>YES</connected>", Connect},
        {"RefusalNeedsAReason", "connect", "<connected>no</connected>", Refused},
        {"EmptyAdaptiveVersion", "connect",
         "<connected>yes</connected><servercapabilities><adaptivestreamingversion/></servercapabilities>", Refused},
        {"UpdateWithoutResult", "connectupdate", "", Refused},
        {"UnknownMethod", "reboot", "", Refused},
        {"NotXml", "stop", "<open>", Refused},
        {"MissingId", "stop", "", Refused, ""},
        {"IdIsNoNumber", "stop", "", Refused, "x"},
        {"ImageRequestNeedsNoId", "next", "", Media, ""},
        {"SelectionAnswerIsAccepted", "changeliveadaptivestreaming", "", ChangeLiveAdaptiveStreaming},
        {"GotoReverse", "goto", "<reverse>ok</reverse>", BrowsePlay},
        {"GotoOk", "goto", "<goto>ok</goto>", BrowseGoto},
        {"OkIsCaseSensitive", "goto", "<goto>OK</goto>", Media},
        {"GotoWithNegativeId", "goto", "<goto>ok</goto>", Media, "-1"},
        {"BrowseStop", "browse", "<stop>ok</stop>", BrowseEnd},
        {"BrowseNeedsOk", "browse", "", Refused},
        {"AlarmsError", "alarms", "<errorreason>x</errorreason>", Alarms},
        {"AlarmsNeedContent", "alarms", "", Refused},
        {"AviNeedsAllValues", "aviinformation", "<width>1</width><height>1</height><depth>1</depth>", Refused},
        {"PresetListNeedsContent", "getpresetlist", "", Refused},
    };
    for (const auto& c : cases) {
        const auto response = Parse(c.method, c.content, c.id);
        // A null response becomes an empty optional, so one comparison covers refusals and kinds
        // alike. The name printed on failure identifies the row.
        EXPECT_EQ(response ? std::optional(response->GetKind()) : Refused, c.kind) << c.name;
    }
}

TEST(CommandResponseParser, ReadsTheValues) {
    const auto parseConnect = [](const std::string& content) {
        // Returns a copy, because the response itself is destroyed at the end of this statement.
        // The content must be acceptable to the parser, since the pointer is not checked.
        return *Parse("connect", "<connected>yes</connected>" + content)->As<CmConnectResponse>();
    };
    const CmConnectResponse full = parseConnect(
        "<camera cameraid='c'/><servercapabilities><connectupdate>Yes</connectupdate><adaptivestreamingversion>3"
        "</adaptivestreamingversion></servercapabilities><clientcapabilities><privacymaskversion>2"
        "</privacymaskversion></clientcapabilities>");
    // The camera XML is written out again from the parsed document, which is why the single quotes
    // of the input come back as double quotes.
    EXPECT_EQ(std::tuple(full.GetRequestId(), full.cameraXml, full.connectUpdateSupported,
                         full.adaptiveStreamingVersion, full.privacyMaskVersion),
              std::tuple(7u, "<camera cameraid=\"c\"/>", true, 3, 2));
    // A missing mask version gives -1 and an empty element gives -2; neither refuses the
    // connection.
    EXPECT_EQ(parseConnect("").privacyMaskVersion, -1);
    EXPECT_EQ(parseConnect("<clientcapabilities><privacymaskversion/></clientcapabilities>").privacyMaskVersion, -2);

    // The rates cover the lower bound, rounding to the nearest whole number and the upper bound.
    for (const auto& [text, rate] : {std::pair("0.4", 1), {"29.97", 30}, {"1e300", 65535}}) {
        const auto response =
            Parse("aviinformation",
                  std::string("<width>4</width><height>3</height><depth>24</depth><fps>") + text + "</fps>");
        const auto& avi = *response->As<CmAviInfoResponse>();
        EXPECT_EQ(std::tuple(avi.width, avi.height, avi.depth, avi.framesPerSecond), std::tuple(4, 3, 24, rate));
    }
    // "presets" comes first in the text, yet "result" is kept: its presence decides, not the
    // order.
    const auto list = Parse("getpresetlist", "<presets/><result>-3</result>");
    EXPECT_EQ(list->As<CmPresetListResponse>()->result, -3);
    EXPECT_EQ(list->As<CmPresetListResponse>()->presetsXml, "<result>-3</result>");
}

}  // namespace
}  // namespace NmImageServer
