/*
 * Builds the server's messages as byte strings: image responses with header lines and a body, XML
 * method responses and live status packages. Each Write function ends its message with a blank
 * line. Nothing is sent here and no state changes, so the callers decide when and whether the
 * bytes go out.
 */
#include "Testing/ImageServer/Messages.h"

#include <openssl/evp.h>

#include <string_view>

namespace NmTesting {
namespace {

std::string_view AsText(const ServedPacket& packet) {
    // The view points into the packet, so the packet must outlive it.
    return {reinterpret_cast<const char*>(packet.data()), packet.size()};
}

std::string GetContentType(const ServedPacket& packet) {
    // A JPEG begins with the bytes FF D8. Everything else, an empty packet included, gets the
    // generic type.
    return AsText(packet).starts_with("\xFF\xD8") ? "image/jpeg" : "application/x-genericbytedata-octet-stream";
}

void AppendPart(std::string& text, const std::string& type, std::string_view bytes) {
    // The length counts only `bytes`, not the CR LF that follows them.
    text += "--part\r\nContent-Type: " + type + "\r\nContent-Length: " + std::to_string(bytes.size()) + "\r\n\r\n";
    text.append(bytes).append("\r\n");
}

}  // namespace

std::string WriteImageResponse(const SmImageMessage& message) {
    std::string text = "ImageResponse\r\nRequestId: " + message.requestId +
                       "\r\nPrev: " + std::to_string(message.previous) +
                       "\r\nCurrent: " + std::to_string(message.current) + "\r\nNext: " + std::to_string(message.next) +
                       "\r\n" + message.headers;
    // A single packet with signatures still goes out as multipart, because the signatures need a
    // part of their own.
    if (message.packets.size() <= 1 && message.signatures.empty()) {
        // The static empty packet lets `body` be a reference in both cases, so no packet is
        // copied.
        static const ServedPacket none;
        const ServedPacket& body = message.packets.empty() ? none : message.packets.front();
        text += "Content-type: " + GetContentType(body) + "\r\nContent-length: " + std::to_string(body.size());
        text.append("\r\n\r\n").append(AsText(body)).append("\r\n\r\n");
        return text;
    }
    text += "Content-type: multipart/related; boundary=part\r\n\r\n";
    for (const ServedPacket& packet : message.packets) AppendPart(text, GetContentType(packet), AsText(packet));
    if (!message.signatures.empty()) AppendPart(text, "application/x-signature-octet-stream", message.signatures);
    text += "--part--\r\n\r\n";
    return text;
}

std::string WriteMethodResponse(const std::string& requestId, const std::string& method, const std::string& content) {
    // `content` is inserted unescaped, because it is XML already.
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?><methodresponse><requestid>" + requestId +
           "</requestid><methodname>" + EscapeXml(method) + "</methodname>" + content + "</methodresponse>\r\n\r\n";
}

std::string WriteLiveStatus(std::int64_t time) {
    return "<livepackage><status><statustime>" + std::to_string(time) +
           "</statustime><statusitem id=\"1\" value=\"1\"/><statusitem id=\"3\" value=\"1\"/></status></livepackage>"
           "\r\n\r\n";
}

std::string EncodeBase64(const std::string& bytes) {
    // EVP_EncodeBlock writes four characters for every three bytes begun, and then a null. Four
    // bytes need 8 + 1 characters, and 4 / 3 * 4 + 5 is 9. The resize below cuts off the rest.
    std::string text(bytes.size() / 3 * 4 + 5, '\0');
    const int length =
        EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()),
                        reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
    text.resize(static_cast<std::size_t>(length));
    return text;
}

std::string EscapeXml(const std::string& text) {
    std::string escaped;
    for (const char c : text) {
        // A bare CR must be escaped because XML parsers turn it into a line feed. '<' becomes
        // "&#60;".
        if (c == '<' || c == '>' || c == '&' || c == '"' || c == '\r')
            escaped += "&#" + std::to_string(c) + ";";
        else
            escaped += c;
    }
    return escaped;
}

}  // namespace NmTesting
