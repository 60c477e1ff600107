// Reads the first line as the content type of a multipart body, and the rest as the body. The result must not depend on
// how the input is split.
#include <cstdlib>

#include "Primitives/HTTP/HTTPMultipartBody.h"
#include "Primitives/HTTP/StreamsForTests.h"

using namespace NmHTTP;

namespace {

std::string ReadAll(const std::string& boundary, const std::string& octets, const SmCut& cut) {
    CmTextInput input(octets, cut.longestPiece);
    CmHTTPParser parser;
    parser.AttachStream(&input, cut.readAhead);
    std::string text;
    text += ErrorOf([&] {
        CmHTTPMultipartBody body(boundary, "");
        CmHTTPMultipartBodyDataPart part;
        while (body.GetNextBodyPart(parser, part)) {
            text += part.GetType() + "/" + part.GetSubtype() + ":" + std::to_string(part.GetRemainingLength()) + "\n";
            // Read every other part only up to this length, and skip the rest of it.
            std::string data(std::min<std::uint64_t>(part.GetRemainingLength(), text.size() % 2 * 100), '\0');
            part.Receive(parser, reinterpret_cast<std::uint8_t*>(data.data()), data.size());
            text += data;
        }
    });
    return text;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string octets(reinterpret_cast<const char*>(data), size);
    const std::size_t lineEnd = std::min(octets.find('\n'), size);
    std::string mediaType, subtype, parameters, boundary, type;
    CmHTTPMultipartBody::SplitContentType(octets.substr(0, lineEnd), mediaType, subtype, parameters);
    CmHTTPMultipartBody::ParseContentType(parameters, boundary, type);
    if (!CmHTTPMultipartBody::IsValidBoundary(boundary)) return 0;
    const std::string body = octets.substr(std::min(lineEnd + 1, size));
    const std::string whole = ReadAll(boundary, body, Cuts[0]);
    for (const SmCut& cut : Cuts)
        if (ReadAll(boundary, body, cut) != whole) std::abort();
    return 0;
}
