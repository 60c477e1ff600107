/*
 * Builds by hand, as byte strings, the command answers, media responses and HTTP framing of a
 * mobile server. Callers make the pieces with WriteCommandAnswer or WriteMediaResponse and hand
 * them to WriteHTTPAnswer or WritePushAnswer, which put the head in front and cut the body as the
 * framing says. Nothing here keeps state between calls.
 */
#include "Testing/MobileServer/Messages.h"

#include <charconv>

#include "Testing/ImageServer/Messages.h"

namespace NmTesting {
namespace {

// Gives the lowest `width` bytes of the value, highest first: BigEndian(2, 0x1234) is 0x12 0x34.
// Higher bytes are dropped silently, so the width must fit the value.
std::string BigEndian(int width, std::uint64_t value) {
    std::string bytes;
    while (width-- > 0) bytes += static_cast<char>(value >> 8 * width);
    return bytes;
}

std::string WriteNativeBlock(const SmMobilePicture& picture) {
    std::string rest;
    std::uint32_t flags = 0;
    // Sets the flag and appends the bytes in one step, so that the flags always match the headers
    // that follow them.
    const auto add = [&](std::uint32_t flag, const std::string& header) {
        flags |= flag;
        rest += header;
    };
    if (const auto& times = picture.previousAndNext) add(1, BigEndian(8, times->first) + BigEndian(8, times->second));
    if (const auto& info = picture.sequenceAndMotion) add(2, BigEndian(8, info->first) + BigEndian(2, info->second));
    if (const auto& mask = picture.mask)
        add(4, BigEndian(4, mask->flags) + BigEndian(4, mask->text.size()) + mask->text);
    if (const auto& signature = picture.signature)
        add(8, BigEndian(4, 1) + BigEndian(4, signature->size()) + *signature);
    // Padding alone makes no block. WriteMediaResponse tells from the empty string that it must
    // not set the flag for one.
    if (flags == 0) return {};
    rest.append(picture.padding, '?');
    // The length counts itself and the flags: with only sequence and motion and no padding it is 8
    // + 10 = 18.
    return BigEndian(4, 8 + rest.size()) + BigEndian(4, flags) + rest;
}

std::string Join(const std::vector<std::string>& pieces) {
    std::string all;
    for (const std::string& piece : pieces) all += piece;
    return all;
}

std::string WriteBody(const std::vector<std::string>& pieces, const SmMobileFraming& framing) {
    if (!framing.isChunked) return Join(pieces);
    std::string body;
    if (framing.chunkSize == 0) {
        // An empty piece would turn into the chunk that ends a body, so pieces must not be empty
        // here.
        for (const std::string& piece : pieces) body += WriteChunk(piece);
    } else {
        const std::string all = Join(pieces);
        // The cuts ignore where pieces end: 10 bytes with a chunk size of 4 give chunks of 4, 4
        // and 2.
        for (std::size_t i = 0; i < all.size(); i += framing.chunkSize)
            body += WriteChunk(all.substr(i, framing.chunkSize));
    }
    return body;
}

// Leaves out the blank line that ends the head, so that a caller can still add Content-Length.
std::string WriteHead(const SmMobileFraming& framing) {
    return "HTTP/1.1 200 " + framing.reasonPhrase + "\r\n" + (framing.closes ? "Connection: Close\r\n" : "") +
           (framing.isChunked ? "Transfer-Encoding: Chunked\r\n" : "");
}

}  // namespace

std::string WriteCommandAnswer(const SmMobileAnswer& answer) {
    std::string xml = "<?xml version=\"1.0\" encoding=\"utf-8\"?><Communication><ConnectionId>" + answer.connectionId +
                      "</ConnectionId><Command SequenceId=\"" + answer.sequenceId + "\"><Type>" + answer.type +
                      "</Type><Name>" + answer.name + "</Name><OutputParams>";
    // Only values and the error string are escaped. The other fields must already be fit for XML.
    for (const auto& [name, value] : answer.params)
        xml += "<Param Name=\"" + name + "\" Value=\"" + EscapeXml(value) + "\"/>";
    xml += "</OutputParams><Result>";
    xml += answer.errorCode == 0 ? "OK</Result>"
                                 : "ERROR</Result><ErrorCode>" + std::to_string(answer.errorCode) + "</ErrorCode>";
    if (!answer.errorString.empty()) xml += "<ErrorString>" + EscapeXml(answer.errorString) + "</ErrorString>";
    return xml + "</Command></Communication>\r\n\r\n";
}

std::string WriteMediaResponse(const SmMobilePicture& picture) {
    const std::string native = WriteNativeBlock(picture);
    std::string rest = picture.events ? BigEndian(4, *picture.events) + BigEndian(4, 0) : "";
    rest += native + std::string(picture.padding, '?');
    // The fixed fields take 36 bytes. If the header area outgrows a 16-bit length, that field is 0
    // and a 32-bit length follows the flags, which itself adds 4 bytes, hence 40. With events
    // alone, the short length is 36 + 8 = 44.
    const bool isLong = 36 + rest.size() > 0xFFFF;
    return std::string(16, 'G') + BigEndian(8, picture.time) + BigEndian(4, 0) + BigEndian(4, picture.payload.size()) +
           BigEndian(2, isLong ? 0 : 36 + rest.size()) +
           BigEndian(2, (picture.events ? 2 : 0) | (native.empty() ? 0 : 8)) +
           (isLong ? BigEndian(4, 40 + rest.size()) : "") + rest + picture.payload;
}

std::string WriteChunk(const std::string& bytes) {
    char digits[16];
    // std::to_chars writes no terminator, so its end pointer bounds the digits. 26 bytes give
    // "1a", and 16 digits hold any 64-bit size.
    return std::string(digits, std::to_chars(digits, digits + 16, bytes.size(), 16).ptr) + "\r\n" + bytes + "\r\n";
}

std::string WriteHTTPAnswer(const std::vector<std::string>& pieces, const SmMobileFraming& framing) {
    const std::string body = WriteBody(pieces, framing);
    if (framing.isChunked) return WriteHead(framing) + "\r\n" + body + "0\r\n\r\n";
    return WriteHead(framing) + "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

std::string WritePushAnswer(const std::vector<std::string>& pieces, const SmMobileFraming& framing) {
    // Has neither a length nor a last chunk, which is how a client can tell that more may come.
    return WriteHead(framing) + "\r\n" + WriteBody(pieces, framing);
}

// MakeMaskText(2, 1) gives "2x2;00;11;". A row outside the mask leaves all cells 0.
std::string MakeMaskText(int size, int maskedRow) {
    std::string text = std::to_string(size) + "x" + std::to_string(size) + ";";
    for (int row = 0; row < size; ++row) text += std::string(size, row == maskedRow ? '1' : '0') + ";";
    return text;
}

}  // namespace NmTesting
