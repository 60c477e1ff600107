// Compares the mobile-server source with libcurl, which receives the same prepared bytes. For live video, libcurl's
// callback fills a fresh buffer for each response and hands it to a second thread under a mutex.
//
// The servers run in a child process, so that their time and memory do not count. The path of a media request selects a
// pipe, through which the benchmark orders batches of pictures for that stream.
#include <Ostrakit/PropertyKeys.h>
#include <curl/curl.h>

#include <array>
#include <list>
#include <thread>

#include "Testing/MobileServer/StandInMobileServer.h"
#include "Testing/TestAuthority.h"
#include "Toolkits/MobileServer/MobileServerSourceToolkit.h"
#include "benchmarks/Compare.h"
#include "benchmarks/Streams.h"

using namespace NmMeasure;
using namespace NmTesting;
using namespace NmToolkit;

namespace {

constexpr std::int64_t Time = 1'700'000'000'000;

enum SmClient { Ours, Peer };
struct SmOrder {
    std::uint32_t size, count;  // A count of 0 ends the stream, and so does a paced batch.
};
int orderPipes[2][2];

// The eight bytes of an order go in with one write, which a pipe does not mix with other writes.
// Streams that share the pipe can therefore each read whole orders.
void Order(SmClient client, SmOrder order) {
    Checked(static_cast<int>(write(orderPipes[client][1], &order, sizeof order)));
}

SmMobilePicture MakePicture(std::uint32_t size, std::int64_t time = Time) {
    const ServedPacket packet = MakeFakeVideoPacket(time, Time, size);
    SmMobilePicture picture{time, {packet.begin(), packet.end()}};
    // CmSource::Receive takes two items for each paced picture, so these events and the factor of
    // 2 there belong together.
    if (size == PacedSize) picture.events = 5;
    return picture;
}

std::string MakeMask() { return WriteMediaResponse({.mask = {{SmMobileMask::Changed, MakeMaskText(64, 5)}}}); }

void AnswerMedia(const SmMobileRequest& request, const std::string&, ImMobilePeer& client) {
    // Built once, at the first media request, so that later moves do not pay for making pictures.
    // MeasureMoves cuts libcurl's bytes at the length of one such picture, so all 25 have to be
    // equally long.
    static const std::string group = [] {
        std::vector<std::string> pictures;
        for (int i = 0; i < 25; ++i) pictures.push_back(WriteMediaResponse(MakePicture(8000, Time + i)));
        return WriteHTTPAnswer(pictures);
    }();
    if (request.path.starts_with("/pull")) return void(client.Send(group));

    // The mask comes first in each pushed stream. CmCurlReceiver skips exactly MakeMask().size()
    // bytes, so whatever is sent here has to be skipped there too.
    client.Send(WritePushAnswer({MakeMask()}, {.isChunked = true}));
    std::string chunk;
    const int orders = orderPipes[request.path.starts_with("/ours") ? Ours : Peer][0];
    // The last order starts with a size of 0, so the first real one builds the chunk, and further
    // orders of that size send the same bytes again. A closed pipe or a failed read ends the
    // stream like a count of 0.
    for (SmOrder order{}, last{}; read(orders, &order, sizeof order) > 0 && order.count > 0; last = order) {
        if (order.size != last.size) chunk = WriteChunk(WriteMediaResponse(MakePicture(order.size)));
        for (std::uint32_t i = 0; i < order.count; ++i) {
            client.Send(chunk);
            if (order.size == PacedSize) std::this_thread::sleep_for(std::chrono::milliseconds(40));
        }
        // A paced stream serves one order and then stops reading the pipe. Many streams can so
        // pick up one equal order each, whichever of them reads first.
        if (order.size == PacedSize) return client.Stall();
    }
    client.Close();
}

// Returns the URIs of the plain and the TLS server. They end with this process.
std::array<std::string, 2> StartServers() {
    const std::string certificate = TrustedAuthority().Issue({.names = {"localhost"}});
    // The pipes have to exist before the child process starts, since it inherits their ends.
    for (int* ends : orderPipes) Checked(pipe(ends));
    const auto ports = StartServerProcess<std::array<std::uint16_t, 2>>([&](auto report) {
        CmStandInMobileServer plain, secure({.certificate = certificate});
        for (CmStandInMobileServer* server : {&plain, &secure}) {
            server->On("GET", AnswerMedia);
            server->On("ChangeStream", [answer = WriteHTTPAnswer({WriteCommandAnswer({"ChangeStream"})})](
                                           auto&, auto&, ImMobilePeer& client) { client.Send(answer); });
        }
        // The ports are reported once both servers have their handlers, so no client can connect
        // too early.
        report({plain.GetPort(), secure.GetPort()});
    });
    // The TLS server is addressed by the name in its certificate; a client that checks the host
    // name would refuse 127.0.0.1.
    return {"http://127.0.0.1:" + std::to_string(ports[0]), "https://localhost:" + std::to_string(ports[1])};
}

class CmSource {
public:
    explicit CmSource(const std::string& uri, const std::string& path = "/ours")
        : mSource(
              "<toolkit><config><server_uri>" + uri +
              "</server_uri><device_id>camera-1</device_id><request_uris><media>" + path +
              "</media></request_uris><max_queue_size>1000</max_queue_size><connection><create><authorization><user_name>the-user"
              "</user_name><password>the-password</password></authorization></create></connection></config></toolkit>") {
        std::set<std::string> provided;
        mSource.Connect({PropertyKeys::PrivacyMask}, provided, 60'000);
        if (path == "/ours") mSource.StartLiveStream(nullptr);
    }
    CmMobileServerSourceToolkit* operator->() { return &mSource; }

    std::uint64_t Take() {
        ImData* data = nullptr;
        if (mSource.GetLiveData(data, 60'000) != StatusSuccess) std::abort();
        // The caller owns the data, and the temporary pointer deletes it once its size has been
        // read.
        return std::unique_ptr<ImData>(data)->GetDataSize();
    }
    void Receive(SmOrder order) {
        Order(Ours, order);
        for (std::uint32_t i = 0; i < order.count * (order.size == PacedSize ? 2 : 1); ++i) Take();
    }
    void ReceivePaced() { Receive({PacedSize, PacedCount}); }

private:
    CmMobileServerSourceToolkit mSource;
};

// Cuts what libcurl delivers into messages of known length, after skipping the first bytes.
class CmCurl {
public:
    explicit CmCurl(std::size_t length) : mLength(length) {
        curl_easy_setopt(mHandle, CURLOPT_CAINFO, std::getenv("SSL_CERT_FILE"));
        curl_easy_setopt(mHandle, CURLOPT_PROXY, "");
        // Transfers also run on threads of their own, where libcurl must not use signals for its
        // time-outs.
        curl_easy_setopt(mHandle, CURLOPT_NOSIGNAL, 1L);
        curl_easy_setopt(mHandle, CURLOPT_WRITEDATA, this);
        curl_easy_setopt(mHandle, CURLOPT_WRITEFUNCTION, Write);
    }
    ~CmCurl() { curl_easy_cleanup(mHandle); }

    void Request(const std::string& url, const char* method, const std::string& body, std::size_t skipped) {
        mSkipped = skipped;
        curl_easy_setopt(mHandle, CURLOPT_URL, url.c_str());
        curl_easy_setopt(mHandle, CURLOPT_CUSTOMREQUEST, method);
        // libcurl does not copy this body, which has to live until the transfer below returns.
        // Setting it would make the request a POST, but the custom method replaces that word.
        curl_easy_setopt(mHandle, CURLOPT_POSTFIELDS, body.c_str());
        curl_easy_perform(mHandle);
    }
    void Take(std::uint32_t count) { mMessages.Take(count); }
    void StopAfter(std::uint32_t count) { mWanted = count; }

private:
    // Returning less than was delivered makes libcurl abort the transfer. That is how StopAfter
    // ends a stream which the server leaves open.
    static std::size_t Write(char* bytes, std::size_t, std::size_t size, void* self) {
        return static_cast<CmCurl*>(self)->Add({bytes, size}) ? size : 0;
    }
    bool Add(std::string_view bytes) {
        const std::size_t skipped = std::min(mSkipped, bytes.size());
        mSkipped -= skipped;
        for (bytes.remove_prefix(skipped); !bytes.empty();) {
            if (!mMessage) mMessage.reset(new char[mLength]);
            const std::size_t step = bytes.copy(mMessage.get() + mFilled, mLength - mFilled);
            bytes.remove_prefix(step);
            // A full buffer wraps to 0. With messages of 100 bytes, 60 of them filled and 70
            // arriving, 40 complete the message and 30 begin the next one in a new buffer.
            mFilled = (mFilled + step) % mLength;
            if (mFilled != 0) continue;
            mMessages.Put(std::move(mMessage));
            if (--mWanted == 0) return false;
        }
        return true;
    }

    CURL* const mHandle = curl_easy_init();
    std::size_t mSkipped = 0, mLength, mFilled = 0;
    std::uint32_t mWanted = UINT32_MAX;
    std::unique_ptr<char[]> mMessage;
    CmMessageQueue mMessages;
};

// The thread is declared after mCurl and so is joined before the handle is cleaned up. That join
// returns only when the transfer has ended: the server has to close the stream, or the count given
// to StopAfter has to be reached.
class CmCurlReceiver {
public:
    CmCurlReceiver(const std::string& uri, std::uint32_t size) : mCurl(WriteMediaResponse(MakePicture(size)).size()) {
        if (size == PacedSize) mCurl.StopAfter(PacedCount);
        mThread = std::jthread([=, this] { mCurl.Request(uri + "/peer", "GET", "\r\n\r\n", MakeMask().size()); });
    }
    void Receive(SmOrder order) {
        Order(Peer, order);
        mCurl.Take(order.count);
    }
    void ReceivePaced() { Receive({PacedSize, PacedCount}); }

private:
    CmCurl mCurl;
    std::jthread mThread;
};

void MeasureHostThatStopsReading(const std::string& uri) {
    CmSource source(uri);
    source.Receive({1024, 900});
    // The peak never falls, so the first 900 pictures bring the stream to its normal size before
    // it is read. Keeping all of the next million would add about 977 MiB.
    const long before = GetUsage().ru_maxrss;
    Order(Ours, {1024, 1'000'000});
    Order(Ours, {4096, 1});
    // The host only looks at one picture now and then, until the larger one shows that all have arrived.
    while (source.Take() < 4096) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    Order(Ours, {});
    std::printf("a million unread pictures of 1 KiB: the peak of resident memory grew by %ld KiB\n",
                GetUsage().ru_maxrss - before);
}

void MeasureManyStreams(const std::string& uri) {
    NmMeasure::MeasureManyStreams<CmSource, CmCurlReceiver>(
        [&](auto& sources) { sources.emplace_back(uri); }, "libcurl",
        [&](auto& receivers) { receivers.emplace_back(uri, PacedSize); });
}

void MeasureLive(const std::string& uri, std::uint32_t size) {
    // At most 32 MiB and 900 pictures go into a batch: 900 of 1 KiB, 512 of 64 KiB or 32 of 1 MiB.
    // The 900 also stay below the source's max_queue_size of 1000.
    const SmOrder order{size, std::min(900u, (32u << 20) / size)};
    CmSource source(uri);
    CmCurlReceiver curl(uri, size);
    const std::string name =
        "pushed pictures of " + std::to_string(size >> 10) + (uri.starts_with("https") ? " KiB, TLS" : " KiB");
    Compare(
        name.c_str(), order.count, [&] { source.Receive(order); }, "libcurl", [&] { curl.Receive(order); });
    // Both streams have to end here. The receiver's destructor would otherwise wait for its
    // transfer, and the old handlers would go on reading the pipes.
    Order(Ours, {});
    Order(Peer, {});
}

void MeasureMoves(const std::string& uri) {
    CmSource source(uri, "/pull");
    CmCurl curl(WriteMediaResponse(MakePicture(8000)).size());
    const std::string command =
        "<?xml version=\"1.0\" encoding=\"UTF-8\"?><Communication><ConnectionId>5e551011-abcd-4000-8000-000000000000</ConnectionId>"
        "<Command SequenceId=\"2\"><Type>Request</Type><Name>ChangeStream</Name><InputParams><Param Name=\"VideoId\" Value=\"video-1\"/>"
        "<Param Name=\"SeekType\" Value=\"NextFrame\"/></InputParams></Command></Communication>\r\n\r\n";
    const auto move = [&] {
        ImData* data = nullptr;
        if (source->MoveNext() != StatusSuccess || source->GetData(data) != StatusSuccess) std::abort();
        delete data;
    };
    Compare("MoveNext and GetData, 25 pictures of 8 kB", 1, move, "libcurl", [&] {
        // The reply to the command is skipped whole, whatever its length. The next request sets
        // the count back to 0, so that its pictures are cut from the first byte.
        curl.Request(uri + "/commands", "POST", command, SIZE_MAX);
        curl.Request(uri + "/pull", "GET", "\r\n\r\n", 0);
        curl.Take(25);
    });
}

}  // namespace

int main() {
    const std::array<std::string, 2> uris = StartServers();
    curl_global_init(CURL_GLOBAL_DEFAULT);
    // This goes first, because a higher peak left by the other measurements would hide the growth
    // it looks for.
    MeasureHostThatStopsReading(uris[0]);
    MeasureManyStreams(uris[0]);
    for (const std::string& uri : uris)
        for (const std::uint32_t size : {1 << 10, 64 << 10, 1 << 20}) MeasureLive(uri, size);
    MeasureMoves(uris[0]);
}
