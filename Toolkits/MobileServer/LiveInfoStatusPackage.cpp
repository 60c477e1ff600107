#include "Toolkits/MobileServer/LiveInfoStatusPackage.h"

#include <string_view>

namespace NmToolkit {
namespace {

// The document is assembled from text because building it as XML would cost more than receiving the picture.
constexpr std::string_view Opening =
    R"(<?xml version="1.0" encoding="UTF-8" standalone="no" ?><livepackage><status><statustime>)";
// One item for each bit of the events, from the lowest up. Each is cut off before its value.
constexpr std::string_view Items[] = {
    R"(<statusitem description="Camera live feed started" id="1" value=")",
    R"(<statusitem description="Live feed motion" id="2" value=")",
    R"(<statusitem description="Live feed recording" id="3" value=")",
    R"(<statusitem description="Live feed event notification" id="4" value=")",
    R"(<statusitem description="Camera connection lost" id="5" value=")",
    R"(<statusitem description="Database fail" id="6" value=")",
    R"(<statusitem description="Server is running out of disk space" id="7" value=")",
    R"(<statusitem description="Client Live feed stopped" id="100" value=")",
};
constexpr std::size_t ExpectedLength = 768;

}  // namespace

CmLiveInfoStatusPackage::CmLiveInfoStatusPackage(std::int64_t time, std::uint32_t events) : mTime(time) {
    mText.reserve(ExpectedLength);
    mText.append(Opening).append(std::to_string(time)).append("</statustime>");
    for (const std::string_view item : Items) {
        mText.append(item).append((events & 1) != 0 ? "1\"/>" : "0\"/>");
        events >>= 1;
    }
    mText.append("</status></livepackage>");
}

}  // namespace NmToolkit
