/*
 * Chooses the response class for a command name and turns the text parameters of an answer into
 * values. The factory looks the name up in a table of builders and hands the header and parameters
 * over to the new object. The getters search that stored list again at each call, so a bad value
 * shows up as zero or empty text and not as an error during parsing.
 */
#include "Toolkits/MobileServerProtocol/CommandResponses.h"

#include <cstdlib>
#include <map>
#include <string_view>

#include "Primitives/Common/ValueText.h"
#include "Primitives/Error/Error.h"

namespace NmMobileServerCommunication {
namespace {

using NmTimeStamp::CmTimeSpan;

std::int64_t ReadWholeNumber(const std::string& text) {
    std::int64_t number = 0;
    return NmCommon::FromString(text, number) ? number : 0;
}

// Anything after the digits is ignored.
CmTimeSpan ReadLeadingSeconds(const std::string& text) {
    // "30s" gives 30 and "abc" gives 0. A number beyond 32 bits, such as 5000000000, gives 0 and
    // is not cut down to its low bits.
    const long long seconds = std::strtoll(text.c_str(), nullptr, 10);
    return CmTimeSpan::FromSeconds(std::in_range<std::int32_t>(seconds) ? static_cast<std::int32_t>(seconds) : 0);
}

// Gives all constructors the same signature, so that the table can hold them as plain function
// pointers.
template <class Response>
std::unique_ptr<CmCommandResponse> Build(SmCommandResponseHeader header, CmParameterList outputParams) {
    return std::make_unique<Response>(std::move(header), std::move(outputParams));
}

// "Processing" answers have no entry, because the XML parser creates CmStatusResponse directly.
constexpr std::pair<const char*, decltype(&Build<CmConnectResponse>)> Builders[] = {
    {"Connect", Build<CmConnectResponse>},
    {"Login", Build<CmLoginResponse>},
    {"LiveMessage", Build<CmLiveMessageResponse>},
    {"Disconnect", Build<CmDisconnectResponse>},
    {"RequestStream", Build<CmRequestStreamResponse>},
    {"ChangeStream", Build<CmChangeStreamResponse>},
};

}  // namespace

std::string CmCommandResponse::GetText(const char* name) const {
    // Searches from the end, which makes the later of two equal names win.
    for (auto param = mOutputParams.rbegin(); param != mOutputParams.rend(); ++param)
        if (param->first == name) return param->second;
    return {};
}

std::int64_t CmCommandResponse::GetNumber(const char* name) const { return ReadWholeNumber(GetText(name)); }

SmConnectionInfo CmConnectResponse::GetConnectionInfo() const {
    return {GetText("ConnectionId"), ReadLeadingSeconds(GetText("Timeout")), GetText("ProtocolVersion")};
}

CmTimeSpan CmLiveMessageResponse::GetTimeout() const {
    const CmParameterList& params = GetOutputParams();
    // Looks at the first entry alone, so a later "Timeout" does not replace it as it would with
    // GetText.
    return !params.empty() && params[0].first == "Timeout" ? ReadLeadingSeconds(params[0].second) : CmTimeSpan();
}

std::vector<std::string> CmRequestStreamResponse::GetVideoChannels() const {
    constexpr std::string_view Prefix = "VideoChannel";
    // The map sorts by number, so "VideoChannel2" comes before "VideoChannel10", and a repeated
    // number keeps the later address.
    std::map<std::int64_t, std::string> byNumber;
    for (const auto& [name, value] : GetOutputParams())
        if (name.starts_with(Prefix)) byNumber[ReadWholeNumber(name.substr(Prefix.size()))] = value;
    std::vector<std::string> channels;
    for (auto& [number, address] : byNumber) channels.push_back(std::move(address));
    return channels;
}

std::unique_ptr<CmCommandResponse> CmResponseFactory::BuildCommandResponse(SmCommandResponseHeader header,
                                                                           CmParameterList outputParams) {
    for (const auto& [name, build] : Builders)
        if (NmCommon::EqualsNoCase(header.CommandName, name)) return build(std::move(header), std::move(outputParams));
    NM_THROW(NmError::CmError, "Unknown response type");
}

}  // namespace NmMobileServerCommunication
