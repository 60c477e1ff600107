// Whole exchanges with a reader and writer that is not ours.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <cstdio>
#include <future>

#include "Primitives/HTTP/HTTPChunkedMessageBody.h"
#include "Primitives/HTTP/HTTPMessageBody.h"
#include "Primitives/HTTP/HTTPMessageHeaders.h"
#include "Primitives/HTTP/HTTPRequestLine.h"
#include "Primitives/HTTP/HTTPStatusLine.h"
#include "Primitives/Socket/SocketConnection.h"

using namespace NmHTTP;

namespace {

// What the command writes to its standard output.
std::string Run(const std::string& command) {
    std::string output;
    FILE* const pipe = popen(command.c_str(), "r");
    char buffer[4096];
    while (const std::size_t count = std::fread(buffer, 1, sizeof(buffer), pipe)) output.append(buffer, count);
    EXPECT_EQ(pclose(pipe), 0) << command;
    return output;
}

class CmListener {
public:
    CmListener() {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof(address);
        auto* const generic = reinterpret_cast<sockaddr*>(&address);
        EXPECT_EQ(bind(mDescriptor, generic, size), 0);
        EXPECT_EQ(listen(mDescriptor, 1), 0);
        EXPECT_EQ(getsockname(mDescriptor, generic, &size), 0);
        mURL = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
    }
    ~CmListener() { NmSocket::CloseDescriptor(mDescriptor); }
    int Accept() const { return accept4(mDescriptor, nullptr, nullptr, SOCK_CLOEXEC); }
    const std::string& GetURL() const { return mURL; }

private:
    const int mDescriptor = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    std::string mURL;
};

void SetText(CmHTTPChunk& chunk, std::string& text) {
    chunk.SetData(text.size(), text.size(), reinterpret_cast<std::uint8_t*>(text.data()), false);
}

// Answers with the request's chunks, as chunks, and its URI as a trailer.
void Echo(CmHTTPParser& parser, NmCommon::ImOutputStream& output) {
    CmHTTPRequestLine request;
    request.Receive(parser);
    CmHTTPMessageHeaders headers;
    headers.Receive(parser);
    EXPECT_EQ(headers.GetValue("transfer-encoding"), "chunked");
    CmHTTPChunkedMessageBody body;
    body.Receive(parser);

    CmHTTPStatusLine status;
    status.SetHTTPVersion("HTTP/1.1");
    status.SetStatusCode("200");
    status.SetReasonPhrase("OK");
    status.Send(output);
    CmHTTPMessageHeaders answer;
    answer.Add("Transfer-Encoding", "chunked");
    answer.Send(output);
    std::string greeting = "echo of " + request.GetMethod().text + ": ";
    CmHTTPChunk first;
    SetText(first, greeting);
    first.Send(output);
    for (const CmHTTPChunk& chunk : body.GetChunks()) chunk.Send(output);
    CmHTTPMessageHeaders trailer;
    trailer.Add("Asked-For", request.GetRequestURI());
    trailer.Send(output);
}

}  // namespace

TEST(HTTPPeer, ExchangesChunkedMessagesOverOneConnection) {
    const CmListener listener;
    std::future<void> server = std::async(std::launch::async, [&] {
        NmSocket::CmStreamSocketConnection connection(listener.Accept(), sockaddr_storage{});
        CmHTTPParser parser;
        parser.AttachStream(&connection, 65536);
        for (int i = 0; i < 2; ++i) Echo(parser, connection);
    });
    const std::string url = listener.GetURL();
    EXPECT_EQ(Run("seq 1 100000 | curl -sS -m 20 -H 'Transfer-Encoding: chunked' -H Expect: --data-binary @- " + url +
                  "/a " + url + "/b | md5sum"),
              Run("printf 'echo of POST: ' >/dev/null; (printf 'echo of POST: '; seq 1 100000; printf 'echo of POST: ') "
                  "| md5sum"));
    server.get();
}
