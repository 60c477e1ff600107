// Parses arbitrary text as a URL, whose parts must occur in the text. Also escapes and unescapes the text.
#include <cstdlib>
#include <string>

#include "Primitives/HTTP/URL.h"

using namespace NmHTTP;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string text(reinterpret_cast<const char*>(data), size);
    SmURL url;
    if (ParseURL(text, url)) {
        const std::string path = url.path.substr(url.path.empty() ? 0 : 1);
        for (const std::string& part : {url.scheme, url.user, url.password, url.host, path, url.query, url.fragment})
            if (text.find(part) == std::string::npos) std::abort();
    }
    for (const bool plus : {false, true}) {
        if (UnescapeText(EscapeText(text, plus, false), plus, SmLineBreaks::Keep) != text) std::abort();
        for (int lineBreaks = 0; lineBreaks < 7; ++lineBreaks)
            if (UnescapeText(text, plus, lineBreaks).size() > size) std::abort();
        EscapeText(text, plus, true);
    }
    return 0;
}
