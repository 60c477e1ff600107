#include "Primitives/HTTP/URL.h"

#include <uriparser/Uri.h>

#include <memory>

#include "Primitives/Common/Strings.h"
#include "Primitives/Common/ValueText.h"

namespace NmHTTP {
namespace {

std::string TextOf(const UriTextRangeA& range) {
    return range.first != nullptr ? std::string(range.first, range.afterLast) : std::string();
}

void SetHost(const UriUriA& uri, SmURL& url) {
    url.host = TextOf(uri.hostText);
    url.hostData.clear();
    url.hostKind = SmURL::Name;
    if (uri.hostData.ip4 != nullptr) {
        url.hostKind = SmURL::IPv4;
        url.hostData.assign(reinterpret_cast<const char*>(uri.hostData.ip4->data), sizeof(uri.hostData.ip4->data));
    } else if (uri.hostData.ip6 != nullptr) {
        url.hostKind = SmURL::IPv6;
        url.hostData.assign(reinterpret_cast<const char*>(uri.hostData.ip6->data), sizeof(uri.hostData.ip6->data));
    } else if (uri.hostData.ipFuture.first != nullptr) {
        url.hostKind = SmURL::IPvFuture;
        url.hostData = TextOf(uri.hostData.ipFuture);
    }
}

// uriparser's functions stop at a null character. This one converts the parts between the null characters, and writes
// `zero` for each of those.
template <class Convert>
std::string ConvertBetweenZeros(const std::string& text, const std::string& zero, Convert convert) {
    std::string result;
    for (std::size_t begin = 0;;) {
        const std::size_t end = text.find('\0', begin);
        result += convert(text.substr(begin, end - begin));
        if (end == std::string::npos) return result;
        result += zero;
        begin = end + 1;
    }
}

}  // namespace

std::string AddDefaultScheme(const std::string& url) {
    const std::string trimmed = NmCommon::TrimCopy(url);
    return trimmed.find("://") == std::string::npos ? "http://" + trimmed : trimmed;
}

bool ParseURL(const std::string& text, SmURL& url) {
    UriUriA uri;
    UriParserStateA state{};
    state.uri = &uri;
    const int result = uriParseUriExA(&state, text.data(), text.data() + text.size());
    const std::unique_ptr<UriUriA, decltype(&uriFreeUriMembersA)> freeAtEnd(&uri, uriFreeUriMembersA);
    if (result != URI_SUCCESS) return false;

    url.scheme = TextOf(uri.scheme);
    const std::string userInfo = TextOf(uri.userInfo);
    if (const std::size_t colon = userInfo.find(':'); colon != std::string::npos) {
        url.user = userInfo.substr(0, colon);
        url.password = userInfo.substr(colon + 1);
    }
    SetHost(uri, url);
    url.port = 0;
    (void)NmCommon::FromString(url.port, TextOf(uri.portText));  // A number that is too large leaves 0.
    url.path.clear();
    for (const UriPathSegmentA* segment = uri.pathHead; segment != nullptr; segment = segment->next)
        url.path += "/" + TextOf(segment->text);
    url.query = TextOf(uri.query);
    url.fragment = TextOf(uri.fragment);
    url.absolutePath = uri.absolutePath != URI_FALSE;
    return true;
}

std::string RemoveSecrets(const std::string& url) {
    const std::size_t at = url.rfind('@'), scheme = url.find("://");
    const std::string rest =
        at == std::string::npos ? url : url.substr(0, scheme < at ? scheme + 3 : 0) + url.substr(at + 1);
    return rest.substr(0, rest.find('?'));
}

std::string EscapeURLComponent(const std::string& text) { return EscapeText(text, true, false); }

std::string UnescapeURLComponent(const std::string& text) { return UnescapeText(text, true, SmLineBreaks::Keep); }

std::string EscapeText(const std::string& text, bool spaceToPlus, bool normalizeBreaks) {
    return ConvertBetweenZeros(text, "%00", [&](const std::string& piece) {
        std::string escaped(piece.size() * (normalizeBreaks ? 6 : 3) + 1, '\0');
        const char* const end = uriEscapeA(piece.c_str(), escaped.data(), spaceToPlus, normalizeBreaks);
        escaped.resize(static_cast<std::size_t>(end - escaped.data()));
        return escaped;
    });
}

std::string UnescapeText(const std::string& text, bool plusToSpace, int lineBreaks) {
    constexpr UriBreakConversion conversions[] = {URI_BR_TO_LF, URI_BR_TO_CRLF, URI_BR_TO_CR};
    const UriBreakConversion conversion =
        lineBreaks >= 0 && lineBreaks < SmLineBreaks::Keep ? conversions[lineBreaks % 3] : URI_BR_DONT_TOUCH;
    return ConvertBetweenZeros(text, std::string(1, '\0'), [&](std::string piece) {
        const char* const end = uriUnescapeInPlaceExA(piece.data(), plusToSpace, conversion);
        piece.resize(static_cast<std::size_t>(end - piece.data()));
        return piece;
    });
}

}  // namespace NmHTTP
