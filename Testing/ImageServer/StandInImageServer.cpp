/*
 * Accepts clients over TCP or TLS, reads their XML requests and answers from the devices that the
 * test has added. The acceptor's thread creates a connection for each client, and the connection's
 * own thread alternates between live packets and requests. They all share SmState under one mutex,
 * and `changed` wakes whoever waits for a request, a resume, a connection count or the stop.
 * Network writes happen outside the mutex, so a slow client holds up only its own thread.
 */
#include "Testing/ImageServer/StandInImageServer.h"

#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <signal.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <condition_variable>
#include <limits>
#include <list>
#include <map>
#include <mutex>
#include <span>
#include <stdexcept>

#include "Testing/ImageServer/Messages.h"
#include "Testing/Network.h"

namespace NmTesting {
namespace {

using Clock = std::chrono::steady_clock;
using Records = std::span<const SmServedRecord>;
template <class T>
using Owner = std::unique_ptr<T, void (*)(T*)>;

// The limit for waits in tests, and the longest single pause between live packets.
constexpr std::chrono::minutes Patience{1};
constexpr std::string_view Terminator = "\r\n\r\n";

Owner<SSL_CTX> MakeTlsContext(const std::string& pem) {
    // Without a certificate the context stays null, and a null context means plain TCP everywhere
    // below.
    Owner<SSL_CTX> context(pem.empty() ? nullptr : SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
    if (pem.empty()) return context;
    const Owner<BIO> text(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())), BIO_free_all);
    // Both calls read on in the same buffer. The search for the certificate skips other PEM
    // blocks, so a key placed before it would not be found.
    const Owner<X509> certificate(PEM_read_bio_X509(text.get(), nullptr, nullptr, nullptr), X509_free);
    const Owner<EVP_PKEY> key(PEM_read_bio_PrivateKey(text.get(), nullptr, nullptr, nullptr), EVP_PKEY_free);
    if (!certificate || !key || SSL_CTX_use_certificate(context.get(), certificate.get()) != 1 ||
        SSL_CTX_use_PrivateKey(context.get(), key.get()) != 1)
        throw std::invalid_argument("The server needs a certificate followed by its key.");
    return context;
}

// The token is the last of the connect parameters.
std::string ReadToken(const SmServerRequest& request) {
    constexpr std::string_view Key = "connectiontoken=";
    const std::string text = request.Find("connectparam").value_or("");
    const std::size_t key = text.find(Key);
    std::string token;
    // Without the key the loop starts at the end and the token stays empty. Otherwise everything
    // up to the end of the text belongs to the token.
    for (std::size_t i = key == std::string::npos ? text.size() : key + Key.size(); i < text.size(); ++i) {
        if (text[i] == '%') {
            // "%2B" becomes '+'. The two digits are skipped here and the percent sign by the loop.
            token += static_cast<char>(std::stoi(text.substr(i + 1, 2), nullptr, 16));
            i += 2;
        } else {
            token += text[i] == '+' ? ' ' : text[i];
        }
    }
    return token;
}

std::int64_t ReadTime(const SmServerRequest& request, const std::string& path, std::int64_t otherwise) {
    const auto text = request.Find(path);
    return text ? std::stoll(*text) : otherwise;
}

// Binary search, so the records must be in order of time. The result is also the index of the
// first record at or after `time`: for records at 10, 20 and 30 and time 20 it is 1.
std::size_t CountBefore(Records records, std::int64_t time) {
    const auto end = std::partition_point(records.begin(), records.end(), [&](auto& r) { return r.time < time; });
    return static_cast<std::size_t>(end - records.begin());
}

// Counts a record at exactly `time` too, so the same example gives 2, the index of the first later
// record.
std::size_t CountUpTo(Records records, std::int64_t time) {
    const auto end = std::partition_point(records.begin(), records.end(), [&](auto& r) { return r.time <= time; });
    return static_cast<std::size_t>(end - records.begin());
}

bool IsMove(const std::string& method) {
    return method == "begin" || method == "end" || method == "goto" || method == "next" || method == "previous" ||
           method == "nextsequence" || method == "previoussequence";
}

// Returns the index of the record that answers a move. There must be at least one record.
std::size_t FindRecord(Records records, const std::string& method, std::int64_t time) {
    const std::size_t last = records.size() - 1;
    if (method == "begin") return 0;
    if (method == "end") return last;
    // With records at 10, 20 and 30, "next" from 20 gives index 2. From 30 the count is 3, and the
    // limit keeps the answer at the last record.
    if (method == "next") return std::min(CountUpTo(records, time), last);
    // From 20 one record is earlier, which gives index 0. From 10 none is, and the maximum keeps
    // the subtraction from wrapping below 0.
    if (method == "previous") return std::max<std::size_t>(CountBefore(records, time), 1) - 1;

    // The last record at or before the time, or the first one if all are later. This is the answer
    // to "goto" and the starting point for moves by sequence.
    const std::size_t at = std::max<std::size_t>(CountUpTo(records, time), 1) - 1;
    const auto findSequenceStart = [&](std::size_t index) {
        while (index > 0 && records[index - 1].sequence == records[index].sequence) --index;
        return index;
    };
    if (method == "nextsequence") {
        // If no later sequence exists, the loop runs out and the answer stays at the current
        // record.
        for (std::size_t index = at; index <= last; ++index)
            if (records[index].sequence != records[at].sequence) return index;
    } else if (method == "previoussequence") {
        // The record before the start of this sequence is the end of the previous one, whose start
        // is the answer. With sequences 1, 1, 2, 2 and index 3, the start is 2 and the answer 0.
        // Within the first sequence the position does not change.
        if (const std::size_t start = findSequenceStart(at); start > 0) return findSequenceStart(start - 1);
    }
    return at;
}

// Fixed content for the responses that must have some.
std::string GetResponseContent(const std::string& method) {
    if (method == "alarms") return "<alarms/>";
    if (method == "aviinformation") return "<width>640</width><height>480</height><depth>24</depth><fps>25</fps>";
    if (method == "getpresetlist") return "<presets/>";
    if (method == "setpreset") return "<result>0</result>";
    return {};
}

}  // namespace

struct CmStandInImageServer::SmState {
    // `options` is constant, so the token gets a copy that SetToken can replace.
    explicit SmState(SmStandInOptions given) : options(std::move(given)), token(options.token) {}
    void Accept();
    std::string Describe(const std::string& deviceId, const std::string& serverUri, const std::string& settings);

    // Must stay before `tls`, `listener` and `token`, which are initialized from it.
    const SmStandInOptions options;
    const Owner<SSL_CTX> tls = MakeTlsContext(options.certificate);
    const CmListener listener{SOMAXCONN, options.port};
    std::thread acceptor;

    std::mutex mutex;  // guards everything below
    std::condition_variable changed;
    std::string token;
    // Connections keep pointers to devices. A map never moves its entries, and no device is
    // removed, so the pointers stay valid.
    std::map<std::string, SmServedDevice> devices;
    Script script;
    // Only grows, so an index into it keeps its meaning while WaitForRequest releases the mutex.
    std::vector<SmServerRequest> requests;
    std::uint64_t receivedBytes = 0;
    // A count rather than a flag, so that a Resume that comes before its Stall is not lost.
    std::size_t resumes = 0;
    std::size_t openConnections = 0;
    bool stopping = false;
    // A list, because each thread holds the address of its connection. It is the last member and
    // so is destroyed before the mutex that the threads use.
    std::list<CmConnection> connections;
};

// One client. Its thread alternates between answering requests and sending the live packets that are due.
class CmStandInImageServer::CmConnection final : public ImServerConnection {
public:
    CmConnection(SmState& state, CmDescriptor socket, std::size_t number)
        : mState(state), mNumber(number), mSocket(std::move(socket)), mThread([this] { Run(); }) {}

    // The caller of these three holds the server's mutex.
    bool HasEnded() const { return mSocket.Get() < 0; }
    // Shutting the socket down wakes the connection's thread from poll, a read or a write. The
    // thread then closes the descriptor itself.
    void Interrupt() const { shutdown(mSocket.Get(), SHUT_RDWR); }
    void NoticeNewRecord() const { eventfd_write(mNewRecord.Get(), 1); }

    // Repeats until everything is written, since one call may take only part. A failure marks the
    // connection as closed, which ends the loop in Run.
    bool Send(std::string_view bytes) override {
        while (mIsOpen && !bytes.empty()) {
            // SSL_write takes its length as an int, so a single write is limited to 1 GiB.
            const int size = static_cast<int>(std::min<std::size_t>(bytes.size(), 1 << 30));
            const auto sent = mTls ? SSL_write(mTls.get(), bytes.data(), size)
                                   : send(mSocket.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
            mIsOpen = sent > 0;
            if (mIsOpen) bytes.remove_prefix(static_cast<std::size_t>(sent));
        }
        return mIsOpen;
    }

    void Stall() override {
        std::unique_lock lock(mState.mutex);
        // Each Resume releases one stalled connection, which uses it up below. Stopping the server
        // releases them all.
        mState.changed.wait(lock, [&] { return mState.stopping || mState.resumes > 0; });
        if (mState.resumes > 0) --mState.resumes;
    }

    void Delay(std::chrono::milliseconds time) override {
        std::unique_lock lock(mState.mutex);
        // Other notifications do not shorten the delay, because the condition looks only at
        // `stopping`.
        mState.changed.wait_for(lock, time, [&] { return mState.stopping; });
    }

    // Only sets the flag. The socket is closed at the end of Run, after the current script has
    // returned.
    void Close() override { mIsOpen = false; }

    void Reset() override {
        // Lingering for zero seconds makes the later close discard unsent data and send a TCP
        // reset instead of an orderly end.
        const linger none{1, 0};
        setsockopt(mSocket.Get(), SOL_SOCKET, SO_LINGER, &none, sizeof none);
        Close();
    }

private:
    struct SmLiveStream {
        std::string requestId;
        std::size_t record = 0, packet = 0;  // the next to send
        std::size_t sent = 0;
        // In real-time pace, a packet is due as long after `start` as its time is after
        // `firstTime`.
        std::int64_t firstTime = 0, lastTime = 0;
        Clock::time_point start = {};
    };

    void Run() {
        sigset_t pipe;  // OpenSSL writes without MSG_NOSIGNAL.
        sigemptyset(&pipe);
        sigaddset(&pipe, SIGPIPE);
        // Blocked for this thread only. Writing to a connection that the client has closed then
        // returns an error instead of ending the process.
        pthread_sigmask(SIG_BLOCK, &pipe, nullptr);
        const int on = 1;
        // Sends small messages at once instead of holding them back for an acknowledgment.
        setsockopt(mSocket.Get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        if (mState.tls) {
            mTls.reset(SSL_new(mState.tls.get()));
            // The handshake runs on this thread, so a slow client does not delay the acceptor. If
            // it fails, the loop is skipped and only the cleanup runs.
            mIsOpen = SSL_set_fd(mTls.get(), mSocket.Get()) == 1 && SSL_accept(mTls.get()) == 1;
        }
        while (mIsOpen)
            if (WaitForInput(SendLivePacket())) Receive();

        mTls.reset();
        // Other threads use both descriptors under the mutex. Closing them without it could make
        // such a thread act on a number that the system has given away again.
        const std::lock_guard lock(mState.mutex);
        mSocket = CmDescriptor();
        mNewRecord = CmDescriptor();
        // The object stays in the list until a later Accept or the destructor removes it, so the
        // count must drop here.
        --mState.openConnections;
        mState.changed.notify_all();
    }

    bool WaitForInput(int milliseconds) const {
        // OpenSSL may already hold bytes that it took from the socket, and poll would not report
        // those.
        if (mTls && SSL_has_pending(mTls.get()) == 1) return true;
        pollfd wanted[] = {{mSocket.Get(), POLLIN, 0}, {mNewRecord.Get(), POLLIN, 0}};
        // Sending may just have closed the connection. As usual with poll, -1 waits without limit.
        if (!mIsOpen || poll(wanted, 2, milliseconds) <= 0) return false;
        // Resets the counter; otherwise each later poll would return at once. The caller then goes
        // round its loop and finds the new record.
        if (eventfd_t count; wanted[1].revents != 0) eventfd_read(mNewRecord.Get(), &count);
        return wanted[0].revents != 0;
    }

    void Receive() {
        char buffer[4096];
        const auto count =
            mTls ? SSL_read(mTls.get(), buffer, sizeof buffer) : recv(mSocket.Get(), buffer, sizeof buffer, 0);
        // 0 is the end of the stream and a negative count a failure; both end the connection.
        if (count <= 0) return Close();
        // The terminator may be split between two reads, so the search goes back up to three
        // bytes: with 10 bytes buffered it starts at 7.
        std::size_t searchFrom = mInput.size() - std::min(mInput.size(), Terminator.size() - 1);
        mInput.append(buffer, static_cast<std::size_t>(count));
        {
            // Held just for the counter, because Handle locks the same mutex.
            const std::lock_guard lock(mState.mutex);
            mState.receivedBytes += static_cast<std::uint64_t>(count);
        }
        // One read can bring several requests. What remains after the first has not been searched
        // yet, so the search restarts at 0. An answer or script may close the connection in
        // between.
        for (std::size_t end; mIsOpen && (end = mInput.find(Terminator, searchFrom)) != std::string::npos;
             searchFrom = 0) {
            auto request = ParseServerRequest(mInput.substr(0, end));
            mInput.erase(0, end + Terminator.size());
            if (!request) return Close();
            request->connection = mNumber;
            Handle(*request);
        }
    }

    void Handle(const SmServerRequest& request) {
        // The answer and the entry in `requests` are made under one lock, so a test that sees the
        // request also finds its effects in place. It may see it before the client has the answer.
        std::unique_lock lock(mState.mutex);
        const std::string answer = Answer(request);
        const Script script = mState.script;
        mState.requests.push_back(request);
        mState.changed.notify_all();
        lock.unlock();
        // The script is a copy and runs without the mutex, so it may stall, delay or call the
        // server, and SetScript may replace the original meanwhile.
        if (script)
            script(request, answer, *this);
        else
            Send(answer);
    }

    // Answer and the functions that it calls run under the server's mutex.
    std::string Answer(const SmServerRequest& request) {
        if (request.method == "connect") return AnswerConnect(request);
        // No device is set before a successful connect or after a refusal. Any request but
        // "connect" then closes the connection.
        if (mDevice == nullptr) {
            Close();
            return {};
        }
        if (request.method == "connectupdate")
            return HasToken(request) ? Accept(request, "") : Refuse(request, "Token");
        // Gets no answer: sending an empty string writes nothing.
        if (request.method == "changeliveadaptivestreaming") return {};
        if (request.method == "live") {
            const bool fromFirst = mDevice->liveStart == SmLiveStart::FirstRecord;
            // Replaces a running stream. An index equal to the number of records stands for the
            // next record to be added. The stream itself is the answer and starts on the next turn
            // of the loop in Run.
            mLive = SmLiveStream{.requestId = request.id, .record = fromFirst ? 0 : mDevice->records.size()};
            return {};
        }
        // A move ends the live stream, as "stop" does, but only the move is answered with an
        // image.
        if (request.method == "stop" || IsMove(request.method)) mLive.reset();
        if (IsMove(request.method)) return AnswerMove(request);
        return WriteMethodResponse(request.id, request.method, GetResponseContent(request.method));
    }

    bool HasToken(const SmServerRequest& request) const {
        // With an empty token the server accepts every client.
        return mState.token.empty() || ReadToken(request) == mState.token;
    }

    static std::string Accept(const SmServerRequest& request, const std::string& content) {
        return WriteMethodResponse(request.id, request.method, "<connected>yes</connected>" + content);
    }

    std::string Refuse(const SmServerRequest& request, const std::string& what) {
        // The connection stays open after a refusal, so the client can try "connect" again.
        mDevice = nullptr;
        mLive.reset();
        return WriteMethodResponse(request.id, request.method,
                                   "<connected>no</connected><errorreason>" + what + " unknown</errorreason>");
    }

    std::string AnswerConnect(const SmServerRequest& request) {
        if (!HasToken(request)) return Refuse(request, "Token");
        const auto device = mState.devices.find(request.Find("cameraid").value_or(""));
        if (device == mState.devices.end()) return Refuse(request, "Device");
        mDevice = &device->second;
        // A missing element compares unequal to "yes", so each extra is off unless the client asks
        // for it.
        mSendsSequence = request.Find("includesequencenumber") == "yes";
        mSendsMotion = request.Find("includehasmotionflags") == "yes";
        mSendsSignatures = request.Find("includesignatures") == "yes";
        mSendsMasks = request.Find("clientcapabilities/privacymask") == "yes";
        // Without a restriction the limits are the ends of the number range and exclude nothing.
        mEarliest = ReadTime(request, "timerestriction/starttime", std::numeric_limits<std::int64_t>::min());
        mLatest = ReadTime(request, "timerestriction/endtime", std::numeric_limits<std::int64_t>::max());

        const SmStandInOptions& options = mState.options;
        std::string content = "<camera cameraid=\"" + EscapeXml(mDevice->id) + "\">" + mDevice->cameraXml + "</camera>";
        content += std::string("<servercapabilities><connectupdate>") + (options.supportsConnectUpdate ? "yes" : "no") +
                   "</connectupdate><adaptivestreamingversion>" + std::to_string(options.adaptiveStreamingVersion) +
                   "</adaptivestreamingversion></servercapabilities>";
        if (mSendsMasks)
            content += "<clientcapabilities><privacymaskversion>" + std::to_string(options.maskVersion) +
                       "</privacymaskversion></clientcapabilities>";
        return Accept(request, content);
    }

    std::string AnswerMove(const SmServerRequest& request) {
        // A view of the device's records, not a copy. It stays valid because the caller holds the
        // mutex, so AddRecord cannot move them.
        Records records = mDevice->records;
        // Both limits are inclusive. The records after the latest time are cut off first, then
        // those before the earliest, so a reversed restriction leaves none.
        records = records.first(CountUpTo(records, mLatest));
        records = records.subspan(CountBefore(records, mEarliest));
        // With no record in range, the response has no packets and all its times are 0.
        if (records.empty()) return WriteImageResponse({.requestId = request.id});

        const std::size_t index = FindRecord(records, request.method, ReadTime(request, "time", 0));
        const SmServedRecord& record = records[index];
        // At either end of the range, the missing neighbor is replaced by the record's own time.
        return WriteImage(record, record.motion,
                          {.requestId = request.id,
                           .previous = records[index > 0 ? index - 1 : index].time,
                           .current = record.time,
                           .next = records[std::min(index + 1, records.size() - 1)].time,
                           .packets = record.packets});
    }

    // Adds what the client asked for when it connected.
    std::string WriteImage(const SmServedRecord& record, const std::string& motion, SmImageMessage message) {
        if (mSendsSequence) message.headers += "SequenceNumber: " + std::to_string(record.sequence) + "\r\n";
        if (mSendsMotion && !motion.empty()) message.headers += "HasMotion: " + motion + "\r\n";
        if (mSendsSignatures && record.signatures.empty()) message.headers += "Signatures: none\r\n";
        if (mSendsSignatures) message.signatures = record.signatures;
        // The mask is sent only when it differs from the last one sent, unless the options ask for
        // repetition. The last one starts out empty, so a first record without a mask brings no
        // header, while "none" announces that a mask has ended.
        if (mSendsMasks && (record.mask != mMask || mState.options.repeatsMask)) {
            mMask = record.mask;
            // Base64 keeps the XML on a single header line.
            const bool isXml = mState.options.maskVersion >= 1;
            message.headers += "PrivacyMask: " +
                               (mMask.empty() ? "none"
                                : isXml       ? EncodeBase64(mMask)
                                              : "grid;" + mMask) +
                               "\r\n";
        }
        return WriteImageResponse(message);
    }

    // The same as SendLivePacket for a device with a feed.
    int SendFromFeed(const SmLiveFeed& feed, SmLiveStream& live) {
        const std::int64_t now =
            std::chrono::floor<std::chrono::milliseconds>(std::chrono::system_clock::now().time_since_epoch()).count();
        // On the first call, rounds down to the latest time of the feed: with now 1005, phase 10
        // and interval 40 it is 970. The first packet then has time 1010 and is due in 5 ms.
        if (live.lastTime == 0) live.lastTime = now - (now - feed.phase) % feed.interval;
        const std::int64_t time = live.lastTime + feed.interval;
        if (time > now) return static_cast<int>(time - now);
        // Advances by one interval instead of jumping to the present, so a late thread catches up
        // on each packet. This comes before the check for an empty packet, which is thus passed
        // over for good.
        const std::int64_t previous = std::exchange(live.lastTime, time);
        const ServedPacket packet = feed.makePacket(time);
        if (packet.empty()) return 0;
        Send(WriteImageResponse(
            {.requestId = live.requestId, .previous = previous, .current = time, .next = time, .packets = {packet}}));
        return 0;
    }

    // Sends the next live packet if it is due. Returns the poll timeout until the one after it.
    int SendLivePacket() {
        if (!mLive) return -1;
        if (mDevice->feed) return SendFromFeed(*mDevice->feed, *mLive);
        SmLiveStream& live = *mLive;
        std::unique_lock lock(mState.mutex);
        const std::vector<SmServedRecord>& records = mDevice->records;
        // Moves past finished records and those without packets. It is a loop because several
        // empty ones may follow each other.
        for (; live.record < records.size() && live.packet >= records[live.record].packets.size(); ++live.record)
            live.packet = 0;
        // Waits without limit; NoticeNewRecord ends the wait when a record is added.
        if (live.record == records.size()) return -1;

        const SmServedRecord& record = records[live.record];
        const std::int64_t time = GetPacketTime(record.packets[live.packet], record.time);
        // The first packet sets the origin for the pace. It also makes `previous` equal to
        // `current` in the first response.
        if (live.sent == 0) {
            live.firstTime = live.lastTime = time;
            live.start = Clock::now();
        }
        if (mDevice->pace == SmLivePace::RealTime) {
            // Measured from the start of the stream, so delays do not add up. A packet whose time
            // is 40 ms after the first is due 40 ms after the start.
            const auto wait = live.start + std::chrono::milliseconds(time - live.firstTime) - Clock::now();
            // Rounding up avoids a timeout of 0 for the last fraction of a millisecond, which
            // would make the loop spin. A wait cut to Patience is simply computed again on the
            // next turn.
            if (wait > wait.zero())
                return static_cast<int>(
                    std::chrono::ceil<std::chrono::milliseconds>(std::min<Clock::duration>(wait, Patience)).count());
        }
        const std::int64_t next = live.packet + 1 < record.packets.size()
                                      ? GetPacketTime(record.packets[live.packet + 1], time)
                                  : live.record + 1 < records.size() ? records[live.record + 1].time
                                                                     : time;
        // Picks the one motion character of this packet. The limit matters because substr throws
        // for a start beyond the end; an empty result leaves the header out.
        std::string bytes = WriteImage(record, record.motion.substr(std::min(live.packet, record.motion.size()), 1),
                                       {.requestId = live.requestId,
                                        .previous = std::exchange(live.lastTime, time),
                                        .current = time,
                                        .next = next,
                                        .packets = {record.packets[live.packet]}});
        ++live.packet;
        ++live.sent;
        if (mDevice->statusInterval > 0 && live.sent % mDevice->statusInterval == 0) bytes += WriteLiveStatus(time);
        // Sending may block, so the mutex is released first. From here on the records may move,
        // and `record` must not be used.
        lock.unlock();
        Send(bytes);
        return 0;
    }

    SmState& mState;
    const std::size_t mNumber;
    // The connection's thread closes both descriptors under the server's mutex.
    CmDescriptor mSocket;
    // Non-blocking, so that a write under the server's mutex cannot hang.
    CmDescriptor mNewRecord{Checked(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))};

    // Only the connection's thread uses the rest.
    Owner<SSL> mTls{nullptr, SSL_free};
    bool mIsOpen = true;
    std::string mInput;
    const SmServedDevice* mDevice = nullptr;
    bool mSendsSequence = false, mSendsMotion = false, mSendsSignatures = false, mSendsMasks = false;
    std::int64_t mEarliest = 0, mLatest = 0;
    std::string mMask;  // the last one sent
    std::optional<SmLiveStream> mLive;
    // Must stay the last member: the thread starts when all the others exist, and the destructor
    // joins it before they go.
    std::jthread mThread;
};

void CmStandInImageServer::SmState::Accept() {
    for (std::size_t number = 0;;) {
        try {
            CmDescriptor socket = listener.Accept();
            const std::lock_guard lock(mutex);
            // Destroying a connection joins its thread. That cannot deadlock here, because a
            // connection counts as ended only once its thread has released the mutex for the last
            // time.
            connections.remove_if([](const CmConnection& connection) { return connection.HasEnded(); });
            // The new thread needs the mutex to lower the count, so it cannot do so before the
            // count is raised below.
            connections.emplace_back(*this, std::move(socket), number++);
            ++openConnections;
            changed.notify_all();
        } catch (const std::system_error&) {
            // Unless the server is stopping, the client gave up or the process is short of descriptors.
            std::unique_lock lock(mutex);
            // The pause keeps a lasting failure from turning into a busy loop, and stopping the
            // server cuts it short.
            if (changed.wait_for(lock, std::chrono::milliseconds(10), [&] { return stopping; })) return;
        }
    }
}

std::string CmStandInImageServer::SmState::Describe(const std::string& deviceId, const std::string& serverUri,
                                                    const std::string& settings) {
    // In the order of SmServedMedia, whose value is the index.
    constexpr const char* MediaNames[] = {"VIDEO", "AUDIO", "METADATA"};
    const std::lock_guard lock(mutex);
    // `serverUri` and `settings` are finished XML and go in unescaped. An unknown device makes
    // at() throw std::out_of_range.
    return "<toolkit type=\"source\"><provider>is</provider><config>" + serverUri + "<device_id>" +
           EscapeXml(deviceId) + "</device_id><media_type>" + MediaNames[static_cast<int>(devices.at(deviceId).media)] +
           "</media_type><authorization method=\"token\"><token update_key=\"token\">" +
           EscapeXml(token.empty() ? "any" : token) + "</token></authorization>" + settings + "</config></toolkit>";
}

CmStandInImageServer::CmStandInImageServer(SmStandInOptions options)
    : mState(std::make_unique<SmState>(std::move(options))) {
    // Starts only when the state is complete. The raw pointer stays valid because the destructor
    // joins the thread first.
    mState->acceptor = std::thread([state = mState.get()] { state->Accept(); });
}

CmStandInImageServer::~CmStandInImageServer() {
    std::unique_lock lock(mState->mutex);
    // Set before the listener stops, so that the acceptor, when its call fails, finds the flag and
    // returns.
    mState->stopping = true;
    mState->changed.notify_all();
    lock.unlock();
    mState->listener.Stop();
    // After this no connection can be added, so the loop below reaches them all.
    mState->acceptor.join();
    lock.lock();
    for (const CmConnection& connection : mState->connections)
        if (!connection.HasEnded()) connection.Interrupt();
    lock.unlock();
    // Joins the threads without the mutex, since each needs it to finish.
    mState->connections.clear();
}

std::uint16_t CmStandInImageServer::GetPort() const { return mState->listener.GetPort(); }

std::string CmStandInImageServer::AddDevice(SmServedDevice device) {
    // Copied first, because the device is moved from below.
    const std::string id = device.id;
    const std::lock_guard lock(mState->mutex);
    // An existing device is never replaced, since connections may point to it.
    if (!mState->devices.emplace(id, std::move(device)).second)
        throw std::invalid_argument("The server already has the device " + id);
    return id;
}

void CmStandInImageServer::AddRecord(const std::string& deviceId, SmServedRecord record) {
    const std::lock_guard lock(mState->mutex);
    // The record must not be earlier than those before it, as the searches rely on the order.
    mState->devices.at(deviceId).records.push_back(std::move(record));
    // Wakes connections without a live stream too; they just go back to waiting.
    for (const CmConnection& connection : mState->connections)
        if (!connection.HasEnded()) connection.NoticeNewRecord();
}

void CmStandInImageServer::SetToken(const std::string& token) {
    const std::lock_guard lock(mState->mutex);
    // Checked at the next "connect" or "connectupdate"; clients already connected carry on.
    mState->token = token;
}

std::string CmStandInImageServer::GetDescription(const std::string& deviceId, const std::string& settings,
                                                 std::optional<std::uint16_t> port) const {
    // A certificate can only name its server by DNS name.
    const std::string host = !mState->options.host.empty() ? mState->options.host
                             : mState->tls                 ? "localhost"
                                                           : "127.0.0.1";
    const std::string uri =
        (mState->tls ? "https://" : "http://") + host + ":" + std::to_string(port.value_or(GetPort()));
    return mState->Describe(deviceId, "<server_uri>" + uri + "</server_uri>", settings);
}

std::string CmStandInImageServer::GetMulticastDescription(const std::string& deviceId, const std::string& group,
                                                          std::uint16_t port, std::optional<std::uint32_t> source,
                                                          const std::string& settings) const {
    // A colon marks an IPv6 address, which needs brackets to set it apart from the port.
    const std::string host = group.find(':') == std::string::npos ? group : "[" + group + "]";
    const std::string ssrc = source ? " ssrc=\"" + std::to_string(*source) + "\"" : "";
    return mState->Describe(
        deviceId, "<server_uri multicast=\"true\"" + ssrc + ">" + host + ":" + std::to_string(port) + "</server_uri>",
        settings);
}

void CmStandInImageServer::SetScript(Script script) {
    const std::lock_guard lock(mState->mutex);
    // Takes effect with the next request; a script that is running finishes from its own copy.
    mState->script = std::move(script);
}

void CmStandInImageServer::Resume() {
    const std::lock_guard lock(mState->mutex);
    ++mState->resumes;
    mState->changed.notify_all();
}

std::vector<SmServerRequest> CmStandInImageServer::GetRequests(const std::string& method) const {
    const std::lock_guard lock(mState->mutex);
    std::vector<SmServerRequest> requests;
    for (const SmServerRequest& request : mState->requests)
        if (method.empty() || request.method == method) requests.push_back(request);
    return requests;
}

SmServerRequest CmStandInImageServer::WaitForRequest(const std::string& method, std::size_t count) const {
    std::unique_lock lock(mState->mutex);
    // One deadline for the whole wait, so unrelated requests do not extend it.
    const auto deadline = Clock::now() + Patience;
    // Starts with the requests that have already arrived and looks at each one once. The mutex is
    // released during the wait.
    for (std::size_t index = 0;; ++index) {
        if (!mState->changed.wait_until(lock, deadline, [&] { return index < mState->requests.size(); }))
            throw std::runtime_error("The request did not arrive: " + method);
        // `count` drops only for a matching method and must be at least 1: with 2, the second such
        // request is returned.
        if (mState->requests[index].method == method && --count == 0) return mState->requests[index];
    }
}

std::uint64_t CmStandInImageServer::GetReceivedByteCount() const {
    const std::lock_guard lock(mState->mutex);
    return mState->receivedBytes;
}

void CmStandInImageServer::WaitForOpenConnections(std::size_t count) const {
    std::unique_lock lock(mState->mutex);
    // Waits for exactly this number, whether connections are still to open or to end. One counts
    // from its acceptance, before any TLS handshake, until its thread has cleaned up.
    if (!mState->changed.wait_for(lock, Patience, [&] { return mState->openConnections == count; }))
        throw std::runtime_error(std::to_string(mState->openConnections) + " connections are open.");
}

}  // namespace NmTesting
