// Compares the image-server source with a minimal receiver: a thread that reads the same messages from the same kind of
// socket, each into a fresh buffer, and hands them to a second thread under a mutex.
//
// The servers run in a child process, so that their time and memory do not count, and send prepared bytes. A client
// orders a batch of live pictures with a stream selection, whose two hints are the picture size and the count.
#include <Ostrakit/Data.h>
#include <Ostrakit/PropertyKeys.h>

#include <array>
#include <list>
#include <map>
#include <thread>

#include "Primitives/Socket/SocketClient.h"
#include "Testing/ImageServer/Messages.h"
#include "Testing/ImageServer/StandInImageServer.h"
#include "Testing/TestAuthority.h"
#include "Toolkits/Framework/Live/LiveStreamSelection.h"
#include "Toolkits/ImageServer/ImageServerSourceToolkit.h"
#include "benchmarks/Compare.h"
#include "benchmarks/Streams.h"

using namespace NmMeasure;
using namespace NmTesting;
using namespace NmToolkit;

namespace {

constexpr std::uint32_t Sizes[] = {1 << 10, 64 << 10, 1 << 20};

struct SmServer {
    std::uint16_t port;
    bool usesTls;
};

std::string MakePicture(std::uint32_t size, const std::string& headers = {}) {
    return WriteImageResponse({"1",
                               1'699'999'999'960,
                               1'700'000'000'000,
                               0,
                               "HasMotion: 0\r\n" + headers,
                               {MakeFakeVideoPacket(1'700'000'000'000, 1'700'000'000'000, size)}});
}

std::string MakeMaskedPicture() {
    return MakePicture(PacedSize, "PrivacyMask: " + EncodeBase64(MakeMaskXml(64, 5)) + "\r\n");
}

// The id and the time have a fixed width, so that the server can overwrite them in place.
std::string MakeGroup() {
    SmImageMessage message{"ID__", 1, 111'111'111, 2};
    for (int i = 0; i < 25; ++i) message.packets.push_back(MakeFakeVideoPacket(1000 + i, 1000, 8000));
    return WriteImageResponse(message);
}

void SendBatch(std::uint32_t size, std::uint32_t count, ImServerConnection& client) {
    static const std::map<std::uint32_t, std::string> pictures = [] {
        std::map<std::uint32_t, std::string> all = {{0, MakeMaskedPicture()}, {PacedSize, MakePicture(PacedSize)}};
        for (const std::uint32_t each : Sizes) all[each] = MakePicture(each);
        return all;
    }();
    for (std::uint32_t i = 0; i < count; ++i) {
        client.Send(pictures.at(size == PacedSize && i == 0 ? 0 : size));
        if (size == PacedSize) std::this_thread::sleep_for(std::chrono::milliseconds(40));
    }
}

void Answer(const SmServerRequest& request, const std::string& answer, ImServerConnection& client) {
    if (request.method == "next") {
        thread_local std::string group = MakeGroup();
        thread_local const std::size_t id = group.find("ID__"), time = group.find("111111111");
        group.replace(id, 4, std::string(4 - request.id.size(), ' ') + request.id);
        group[time] = group[time] == '1' ? '2' : '1';
        client.Send(group);
    } else if (const auto size = request.Find("adaptivestreaming/resolution/widthhint")) {
        SendBatch(std::stoul(*size), std::stoul(*request.Find("adaptivestreaming/resolution/heighthint")), client);
    } else {
        client.Send(answer);
    }
}

// Returns the plain and the TLS server. They end with this process.
std::array<SmServer, 2> StartServers() {
    const std::string certificate = TrustedAuthority().Issue({.names = {"localhost"}});
    return StartServerProcess<std::array<SmServer, 2>>([&](auto report) {
        CmStandInImageServer plain({.token = ""}), secure({.token = "", .certificate = certificate});
        for (CmStandInImageServer* server : {&plain, &secure}) {
            server->AddDevice({.id = "camera"});
            server->SetScript(Answer);
        }
        report({{{plain.GetPort(), false}, {secure.GetPort(), true}}});
    });
}

class CmSource {
public:
    explicit CmSource(const SmServer& server)
        : mSource(std::string("<toolkit><config><server_uri>") + (server.usesTls ? "https" : "http") +
                  "://localhost:" + std::to_string(server.port) +
                  "</server_uri><device_id>camera</device_id><maximum_queue_size>1000</maximum_queue_size>"
                  "</config></toolkit>") {
        std::set<std::string> provided;
        mSource.Connect({PropertyKeys::PrivacyMask, PropertyKeys::HasMotion}, provided, 60'000);
    }
    CmImageServerSourceToolkit* operator->() { return &mSource; }

    void Order(std::uint32_t size, std::uint32_t count) {
        if (!std::exchange(mIsLive, true)) mSource.StartLiveStream(nullptr);
        mSource.UpdateLiveStreamSelection(std::make_shared<CmAdaptiveStreamingByResolution>(size, count));
    }
    void Receive(std::uint32_t size, std::uint32_t count) {
        Order(size, count);
        for (ImData* data = nullptr; count-- > 0; delete data)
            if (mSource.GetLiveData(data, 60'000) != StatusSuccess) std::abort();
    }
    void ReceivePaced() { Receive(PacedSize, PacedCount); }

private:
    CmImageServerSourceToolkit mSource;
    bool mIsLive = false;
};

class CmBareClient {
public:
    explicit CmBareClient(const SmServer& server) {
        mClient.Open();
        if (server.usesTls) mClient.EnableWinSSL();
        mSocket = mClient.Connect(server.port, "localhost", NmTimeStamp::CmTimeSpan::FromSeconds(60));
        mSocket->SetTCPNoDelay(true);
        Write("connect", "<cameraid>camera</cameraid>");
        for (std::string answer; !answer.ends_with("\r\n\r\n");) answer += Read(1)[0];
    }
    void Write(const std::string& method, const std::string& content) {
        const std::string text = "<methodcall><requestid>1</requestid><methodname>" + method + "</methodname>" +
                                 content + "</methodcall>\r\n\r\n";
        mSocket->Write(text.data(), text.size());
    }
    std::unique_ptr<char[]> Read(std::size_t size) {
        std::unique_ptr<char[]> bytes(new char[size]);
        for (std::size_t done = 0; done < size;) done += mSocket->Read(bytes.get() + done, size - done);
        return bytes;
    }
    void Shutdown() { mSocket->Shutdown(); }

private:
    NmSocket::CmStreamSocketClient mClient;
    NmSocket::CmStreamSocketConnection* mSocket = nullptr;
};

class CmBareReceiver {
public:
    CmBareReceiver(const SmServer& server, std::size_t firstLength, std::size_t length)
        : mClient(server), mThread([=, this] { Run(firstLength, length); }) {}
    ~CmBareReceiver() { mClient.Shutdown(); }

    void Receive(std::uint32_t size, std::uint32_t count) {
        mClient.Write("changeliveadaptivestreaming",
                      "<adaptivestreaming><resolution><widthhint>" + std::to_string(size) + "</widthhint><heighthint>" +
                          std::to_string(count) + "</heighthint></resolution></adaptivestreaming>");
        mMessages.Take(count);
    }
    void ReceivePaced() { Receive(PacedSize, PacedCount); }

private:
    void Run(std::size_t firstLength, std::size_t length) try {
        for (auto message = mClient.Read(firstLength);; message = mClient.Read(length))
            mMessages.Put(std::move(message));
    } catch (const NmError::CmError&) {  // The socket was shut down.
    }

    CmBareClient mClient;
    CmMessageQueue mMessages;
    std::jthread mThread;
};

void MeasureHostThatStopsReading(const SmServer& server) {
    CmSource source(server);
    source.Receive(Sizes[0], 1000);
    const long before = GetUsage().ru_maxrss;
    source.Order(Sizes[0], 1'000'000);
    source.Order(Sizes[1], 1);
    // The host only looks at one picture now and then, until the larger one shows that all have arrived.
    for (std::uint64_t size = 0; size < Sizes[1];) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        ImData* data = nullptr;
        if (source->GetLiveData(data, 60'000) != StatusSuccess) std::abort();
        size = std::unique_ptr<ImData>(data)->GetDataSize();
    }
    std::printf("a million unread pictures of 1 KiB: the peak of resident memory grew by %ld KiB\n",
                GetUsage().ru_maxrss - before);
}

void MeasureManyStreams(const SmServer& server) {
    const std::size_t firstLength = MakeMaskedPicture().size(), length = MakePicture(PacedSize).size();
    NmMeasure::MeasureManyStreams<CmSource, CmBareReceiver>(
        [&](auto& sources) { sources.emplace_back(server).Order(Sizes[0], 0); }, "bare receivers",
        [&](auto& receivers) { receivers.emplace_back(server, firstLength, length); });
}

void MeasureLive(const SmServer& server, std::uint32_t size) {
    const std::uint32_t count = std::min(900u, (32u << 20) / size);
    const std::size_t length = MakePicture(size).size();
    CmSource source(server);
    CmBareReceiver bare(server, length, length);
    const std::string name = "live packets of " + std::to_string(size >> 10) + (server.usesTls ? " KiB, TLS" : " KiB");
    NmMeasure::Compare(
        name.c_str(), count, [&] { source.Receive(size, count); }, "bare receiver", [&] { bare.Receive(size, count); });
}

void MeasureMoves(const SmServer& server) {
    CmSource source(server);
    CmBareClient bare(server);
    const std::size_t length = MakeGroup().size();
    const auto move = [&] {
        ImData* data = nullptr;
        if (source->MoveNext() != StatusSuccess || source->GetData(data) != StatusSuccess) std::abort();
        delete data;
    };
    NmMeasure::Compare("MoveNext and GetData, 25 parts of 8 kB", 1, move, "write and read", [&] {
        bare.Write("next", "<time>111111111</time><compressionrate>100</compressionrate>");
        bare.Read(length);
    });
}

}  // namespace

int main() {
    const std::array<SmServer, 2> servers = StartServers();
    MeasureHostThatStopsReading(servers[0]);
    MeasureManyStreams(servers[0]);
    for (const SmServer& server : servers)
        for (const std::uint32_t size : Sizes) MeasureLive(server, size);
    MeasureMoves(servers[0]);
}
