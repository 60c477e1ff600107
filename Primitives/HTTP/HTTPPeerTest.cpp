// Exchanges whole messages with curl.
#include <gtest/gtest.h>

#include <future>

#include "Primitives/HTTP/HTTPChunkedMessageBody.h"
#include "Primitives/HTTP/HTTPMessageHeaders.h"
#include "Primitives/HTTP/HTTPRequestLine.h"
#include "Primitives/HTTP/HTTPStatusLine.h"
#include "Primitives/Socket/SocketConnection.h"
#include "Testing/Network.h"
#include "Testing/Program.h"

using namespace NmHTTP;

namespace {

// Answers a chunked request with the same chunks.
void Echo(CmHTTPParser& parser, NmCommon::ImOutputStream& output) {
    CmHTTPRequestLine request;
    request.Receive(parser);
    CmHTTPMessageHeaders headers;
    headers.Receive(parser);
    // The client spells this name with capitals, so the lookup must ignore case.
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
    for (const CmHTTPChunk& chunk : body.GetChunks()) chunk.Send(output);
    CmHTTPMessageHeaders trailer;
    trailer.Add("Asked-For", request.GetRequestURI());
    trailer.Send(output);
}

}  // namespace

TEST(HTTPPeer, ExchangesChunkedMessagesOverOneConnection) {
    const NmTesting::CmListener listener;
    const std::string url = "http://127.0.0.1:" + std::to_string(listener.GetPort());
    // The empty Expect header stops curl from sending its own and then waiting for an interim
    // answer that Echo doesn't give. The limit of 20 seconds ends an exchange that hangs. After
    // each URL, curl prints how many new connections it made: 1 and then 0 if it kept the first
    // one.
    NmTesting::CmProgram client({"curl", "-sS", "-m", "20", "-H", "Transfer-Encoding: chunked", "-H", "Expect:", "-w",
                                 " connected %{num_connects} times\n", "--data-binary", "@-", url + "/a", url + "/b"});
    std::string text;
    // This makes 228890 octets, more than the parser reads ahead at once, so the body spans
    // several reads.
    for (int i = 0; i < 40000; ++i) text += std::to_string(i) + " ";
    client.Write(text);
    client.CloseInput();
    // The output must be read while the messages are exchanged. Otherwise a full pipe could stop
    // curl, which would then stop reading, and Echo would block while sending.
    std::future<std::string> output = std::async(std::launch::async, [&] { return client.ReadAll(); });
    NmSocket::CmStreamSocketConnection connection(listener.Accept().Release(), sockaddr_storage{});
    CmHTTPParser parser;
    parser.AttachStream(&connection, 65536);
    Echo(parser, connection);
    Echo(parser, connection);
    // A plain comparison keeps a failure from printing both long texts.
    EXPECT_TRUE(output.get() == text + " connected 1 times\n" + text + " connected 0 times\n");
    EXPECT_EQ(client.Wait(), 0);
}
