#include "Toolkits/ImageServerProtocol/CommandRequestBuilder.h"

#include <gtest/gtest.h>

#include "Primitives/Xerces/Xerces.h"
#include "Testing/ImageServer/Request.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Live/LiveStreamSelection.h"

namespace NmImageServer {
namespace {

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

// Returns the elements that Expat finds, as "path=text" in document order.
std::string ReadBack(const std::string& request) {
    const std::size_t end = request.find("\r\n\r\n");
    if (end == std::string::npos || end + 4 != request.size()) return "not terminated exactly once";
    const auto parsed = NmTesting::ParseServerRequest(request.substr(0, end));
    if (!parsed) return "not well-formed";
    std::string text;
    for (const auto& [path, value] : parsed->elements) text += (text.empty() ? "" : " ") + path + "=" + value;
    return text;
}

TEST(CommandRequestBuilder, WritesElementsInOrder) {
    const CmCommandRequestBuilder builder;
    CmConnectParams params;
    params.SetDeviceId("a b/c");
    params.SetTrackId("2");
    params.SetConnectionToken("t&\r\n");
    const NmToolkit::CmAdaptiveStreamingByResolution selection(320, 240);
    const std::string awkward = "<a> & \"b\" 'c' ]]>\r\n\r\n\xC3\xA6";
    const std::string connect = "requestid=0 methodname=connect username= password= cameraid=cam ";
    const struct {
        const char* name;
        std::string request, expected;
    } cases[] = {
        {"NoCapabilitiesDespiteSignatures", builder.BuildConnectRequest(0, "cam", {}, {}, {}, {false, false, true}),
         connect + "alwaysstdjpeg=no connectparam=id=&connectiontoken= includesequencenumber=no "
                   "includehasmotionflags=no includesignatures=yes"},
        {"FullConnect",
         builder.BuildConnectRequest(0, "cam", params, {true, true, 640, 0}, {true, false},
                                     {true, false, true, CmTimeSlice(CmTimeStamp(1000), CmTimeStamp(2000))}),
         connect + "alwaysstdjpeg=yes transcode= transcode/allframes=yes transcode/width=640 "
                   "connectparam=id=a+b%2Fc&trackid=2&connectiontoken=t%26%0D%0A includesequencenumber=no "
                   "includehasmotionflags=yes includesignatures=yes timerestriction= timerestriction/starttime=1000 "
                   "timerestriction/endtime=2000 clientcapabilities= clientcapabilities/privacymask=yes "
                   "clientcapabilities/privacymaskversion=2 clientcapabilities/multipartdata=yes"},
        {"BlankAttributes", builder.BuildLiveRequest(1, -5, "  ", false, nullptr),
         "requestid=1 methodname=live compressionrate=-5 sendinitialimage=no"},
        {"FullLive", builder.BuildLiveRequest(1, 75, " framerate=\"low\"", true, &selection),
         "requestid=1 methodname=live compressionrate=75 sendinitialimage=yes attributes= attributes/@framerate=low "
         "adaptivestreaming= adaptivestreaming/resolution= adaptivestreaming/resolution/widthhint=320 "
         "adaptivestreaming/resolution/heighthint=240"},
        {"GenericIsSortedAndEscaped", builder.BuildGenericRequest(9999, awkward, {{"b", awkward}, {"a", ""}}),
         "requestid=9999 methodname=" + awkward + " a= b=" + awkward},
        {"CommandList", builder.BuildPtzCommandListRequest(2, "<commandlist><c n='&#13;&#10;'>1</c></commandlist>"),
         "requestid=2 methodname=ptzcommand commandlist= commandlist/c=1 commandlist/c/@n=\r\n"},
    };
    for (const auto& c : cases) EXPECT_EQ(ReadBack(c.request), c.expected) << c.name;
}

TEST(CommandRequestBuilder, RefusesWhatItCannotWriteSafely) {
    const CmCommandRequestBuilder builder;
    EXPECT_EQ(builder.BuildPtzCommandListRequest(1, "<other/>"), "");
    EXPECT_THROW(
        builder.BuildPtzCommandListRequest(
            1, "<!DOCTYPE commandlist [<!ENTITY e '<![CDATA[&#13;&#10;&#13;&#10;]]>'>]><commandlist>&e;</commandlist>"),
        NmXerces::CmXmlError);
    EXPECT_THROW(builder.BuildPtzCommandListRequest(1, "<commandlist>"), NmXerces::CmXmlError);
    EXPECT_THROW(builder.BuildGenericRequest(1, "m", {{"no name", "x"}}), NmXerces::CmXmlError);

    // In UTF-16, the character U+0A0D has the bytes CR LF.
    CmCommandRequestBuilder wide;
    wide.SetEncoding("UTF-16");
    EXPECT_NE(wide.BuildGenericRequest(1, "m", {{"a", "\u0A0D"}}), "");
    EXPECT_EQ(wide.BuildGenericRequest(1, "m", {{"a", "\u0A0D\u0A0D"}}), "");
}

TEST(ConnectParams, ParsesTheTextForm) {
    EXPECT_EQ(FormatConnectParams(ParseConnectParams("id=x&id=a+%41&&=&trackid=&streamid=s=1&connectiontoken")),
              "id=a+A&streamid=s%3D1&connectiontoken=");
    EXPECT_THROW(ParseConnectParams("ID=cam"), NmToolkit::ImInvalidArgumentError);
    EXPECT_THROW(ParseConnectParams("=x"), NmToolkit::ImInvalidArgumentError);
}

}  // namespace
}  // namespace NmImageServer
