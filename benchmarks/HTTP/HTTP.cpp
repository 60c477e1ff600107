// Compares reading requests with a callback parser, and reading large bodies with the system call alone.
#include <http_parser.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "Primitives/HTTP/HTTPMessageHeaders.h"
#include "Primitives/HTTP/HTTPRequestLine.h"
#include "benchmarks/Compare.h"

using namespace NmHTTP;
using NmMeasure::Compare;

namespace {

constexpr int Requests = 100;
constexpr char Request[] =
    "GET /live/camera-12/index.html?from=2024-03-01T10:00:00Z&speed=1.5 HTTP/1.1\r\n"
    "Host: media.example:8080\r\n"
    "User-Agent: Mozilla/5.0 (X11; Linux x86_64; rv:115.0) Gecko/20100101 Firefox/115.0\r\n"
    "Accept: text/html,application/xhtml+xml,application/xml;q=0.9,image/avif,*/*;q=0.8\r\n"
    "Accept-Language: en-US,en;q=0.5\r\n"
    "Accept-Encoding: gzip, deflate, br\r\n"
    "Authorization: Basic dXNlcjpwYXNzd29yZA==\r\n"
    "Cookie: session=5f0c4b7e9a1d4c3e8b2a6f7d0e9c8b7a; view=grid\r\n"
    "Connection: keep-alive\r\n"
    "Cache-Control: max-age=0\r\n\r\n";

class CmMemoryInput : public NmCommon::ImInputStream {
public:
    explicit CmMemoryInput(const std::string& text) : mText(text) {}
    std::size_t Read(void* buffer, std::size_t count, std::uint32_t) override {
        const std::size_t read = std::min(count, mText.size() - mPosition);
        std::memcpy(buffer, mText.data() + mPosition, read);
        mPosition += read;
        return read;
    }

private:
    const std::string& mText;
    std::size_t mPosition = 0;
};

class CmSocketInput : public NmCommon::ImInputStream {
public:
    explicit CmSocketInput(int descriptor) : mDescriptor(descriptor) {}
    std::size_t Read(void* buffer, std::size_t count, std::uint32_t) override {
        return static_cast<std::size_t>(std::max<ssize_t>(recv(mDescriptor, buffer, count, 0), 0));
    }

private:
    int mDescriptor;
};

// The parts of a request that a user of the callback parser would store.
struct SmPeerRequest {
    std::string target;
    std::vector<std::pair<std::string, std::string>> headers;
    bool isInValue = false;
    int complete = 0;
};

SmPeerRequest& RequestOf(http_parser* parser) { return *static_cast<SmPeerRequest*>(parser->data); }

http_parser_settings MakeSettings() {
    http_parser_settings settings;
    http_parser_settings_init(&settings);
    settings.on_message_begin = [](http_parser* parser) {
        RequestOf(parser).target.clear();
        RequestOf(parser).headers.clear();
        return 0;
    };
    settings.on_url = [](http_parser* parser, const char* text, std::size_t size) {
        RequestOf(parser).target.append(text, size);
        return 0;
    };
    settings.on_header_field = [](http_parser* parser, const char* text, std::size_t size) {
        SmPeerRequest& request = RequestOf(parser);
        if (request.headers.empty() || request.isInValue) request.headers.emplace_back();
        request.isInValue = false;
        request.headers.back().first.append(text, size);
        return 0;
    };
    settings.on_header_value = [](http_parser* parser, const char* text, std::size_t size) {
        RequestOf(parser).isInValue = true;
        RequestOf(parser).headers.back().second.append(text, size);
        return 0;
    };
    settings.on_message_complete = [](http_parser* parser) {
        ++RequestOf(parser).complete;
        return 0;
    };
    return settings;
}

void CompareRequests() {
    std::string text;
    for (int i = 0; i < Requests; ++i) text += Request;
    CmHTTPParser parser;
    const http_parser_settings settings = MakeSettings();
    std::vector<char> buffer(65536);
    Compare(
        "request of 496 octets, headers stored", Requests,
        [&] {
            CmMemoryInput input(text);
            parser.AttachStream(&input, 65536);
            CmHTTPRequestLine line;
            CmHTTPMessageHeaders headers;
            for (int i = 0; i < Requests; ++i) {
                line.Receive(parser);
                headers.Receive(parser);
            }
            if (headers.GetHeaders().size() != 9) std::abort();
        },
        "http_parser",
        [&] {
            CmMemoryInput input(text);
            SmPeerRequest request;
            http_parser peer;
            http_parser_init(&peer, HTTP_REQUEST);
            peer.data = &request;
            while (const std::size_t size = input.Read(buffer.data(), buffer.size(), 0))
                if (http_parser_execute(&peer, &settings, buffer.data(), size) != size) std::abort();
            if (request.complete != Requests || request.headers.size() != 9) std::abort();
        });
}

void CompareBodies() {
    constexpr std::size_t size = 100'000'000;
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) std::abort();
    std::thread peer([descriptor = ends[1]] {
        const std::vector<char> block(1 << 20);
        while (send(descriptor, block.data(), block.size(), MSG_NOSIGNAL) > 0) {
        }
    });
    const std::unique_ptr<std::uint8_t[]> body(new std::uint8_t[size]());
    CmSocketInput input(ends[0]);
    CmHTTPParser parser;
    parser.AttachStream(&input, 65536);
    Compare(
        "body of 100 MB through MatchOCTETS, per MB", 100,
        [&] {
            std::size_t count = size;
            parser.MatchOCTETS(count, body.get());
        },
        "recv",
        [&] {
            for (std::size_t received = 0; received < size;)
                received += static_cast<std::size_t>(recv(ends[0], body.get() + received, size - received, 0));
        });
    close(ends[0]);
    peer.join();
    close(ends[1]);
}

}  // namespace

int main() {
    CompareRequests();
    CompareBodies();
}
