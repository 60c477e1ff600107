/*
 * Runs a small HTTP server that answers the commands and media requests of a client, from
 * recordings and settings that a test provides. Each port has a thread that accepts connections,
 * and each connection has a worker that reads requests one after another. A worker parses a
 * request, carries it out and logs it under one mutex, then sends the answer or runs a script with
 * the mutex released. Sessions come from Connect and become usable for streams through LogIn;
 * RequestStream makes a stream, ChangeStream moves its cursor, and a GET fetches what the cursor
 * selects. Tests change the behaviour through the setters and follow progress through the request
 * log and its condition variable.
 */
#include "Testing/MobileServer/StandInMobileServer.h"

#include <expat.h>
#include <linux/sockios.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <signal.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <condition_variable>
#include <list>
#include <map>
#include <mutex>
#include <set>
#include <stdexcept>

#include "Testing/ImageServer/Messages.h"
#include "Testing/Network.h"

namespace NmTesting {
namespace {

// These go into command answers as they are. 0 is not among them because it means success.
enum SmErrorCode : std::uint32_t {
    UnknownSession = 1,
    NotLoggedIn = 2,
    BadCredentials = 3,
    UnknownStream = 4,
    RefusedByTest = 99
};
// The one camera that RequestStream accepts, and the one that GetDescription names.
constexpr char CameraId[] = "camera-1";

// Speaks plain TCP or TLS over a socket that the worker owns and closes. Close and the methods
// that call it only clear a flag, which makes the next ReadRequest fail and so ends Serve; the
// descriptor is closed after that.
class CmConnection final : public ImMobilePeer {
public:
    CmConnection(int socket, SSL_CTX* context) : mSocket(socket), mTls(context ? SSL_new(context) : nullptr, SSL_free) {
        const int on = 1;
        // Lets small pieces that a script sends go out at once instead of waiting for
        // acknowledgements.
        setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        // The handshake blocks, but only this connection's worker. If it fails, the first
        // ReadRequest returns false.
        if (mTls) mIsOpen = SSL_set_fd(mTls.get(), socket) == 1 && SSL_accept(mTls.get()) == 1;
    }

    bool Send(std::string_view bytes) override {
        while (!bytes.empty()) {
            // SSL_write takes an int, so a large answer goes out in parts of at most 1 MiB. Either
            // call may also take less than it was offered, hence the loop.
            const int size = static_cast<int>(std::min<std::size_t>(bytes.size(), 1 << 20));
            const auto sent = mTls ? SSL_write(mTls.get(), bytes.data(), size) : send(mSocket, bytes.data(), size, 0);
            if (sent <= 0) return false;
            bytes.remove_prefix(sent);
        }
        return true;
    }
    void Close() override { mIsOpen = false; }
    void Reset() override {
        // With a linger time of 0, closing the socket sends a reset instead of an orderly end and
        // drops unsent data.
        const linger abort{1, 0};
        setsockopt(mSocket, SOL_SOCKET, SO_LINGER, &abort, sizeof abort);
        Close();
    }
    // Waits until the client has acknowledged everything sent, then switches the socket to repair
    // mode. The switch needs administrative rights over the network, which a namespace of one's
    // own can give.
    void Vanish() override {
        // A late acknowledgement from the client would be answered with a reset.
        for (int unacknowledged = 1; unacknowledged != 0; std::this_thread::yield())
            Checked(ioctl(mSocket, SIOCOUTQ, &unacknowledged));
        const int on = 1;  // Closing a socket in repair mode sends nothing.
        Checked(setsockopt(mSocket, IPPROTO_TCP, TCP_REPAIR, &on, sizeof on));
        Close();
    }
    // Clearing the input keeps it from growing while the client goes on sending. The loop also
    // ends when CloseConnections shuts the socket down, so a stalled peer does not hold up the
    // destructor.
    void Stall() override {
        while (Receive()) mInput.clear();
        Close();
    }

    bool ReadRequest(SmMobileRequest& request) {
        while (mIsOpen && mInput.find("\r\n\r\n") == std::string::npos) mIsOpen = Receive();
        // Also refuses a request that is already buffered if the connection was closed after the
        // one before it.
        if (!mIsOpen) return false;
        // The head includes its blank line, so its size is also the offset of the body.
        request.head = mInput.substr(0, mInput.find("\r\n\r\n") + 4);
        constexpr std::string_view Length = "Content-Length: ";
        const std::size_t field = request.head.find(Length), path = request.head.find(' ') + 1;
        // The field is matched in exactly this spelling, and a request without it has no body.
        // std::stoul stops at the line end.
        const std::size_t size =
            field == std::string::npos ? 0 : std::stoul(request.head.substr(field + Length.size()));
        while (mInput.size() < request.head.size() + size)
            if (!Receive()) return false;
        // Takes what lies between the first two spaces: "GET /a/video-3 HTTP/1.1" gives
        // "/a/video-3".
        request.path = request.head.substr(path, request.head.find(' ', path) - path);
        request.body = mInput.substr(request.head.size(), size);
        // Bytes beyond this request stay for the next call, so a client may send several requests
        // without waiting.
        mInput.erase(0, request.head.size() + size);
        return true;
    }

private:
    bool Receive() {
        char bytes[4096];
        const auto count = mTls ? SSL_read(mTls.get(), bytes, sizeof bytes) : recv(mSocket, bytes, sizeof bytes, 0);
        if (count > 0) mInput.append(bytes, count);
        return count > 0;
    }

    const int mSocket;
    const std::unique_ptr<SSL, decltype(&SSL_free)> mTls;
    bool mIsOpen = true;
    std::string mInput;
};

// Leaves the name empty unless the body is a well-formed request.
void ParseCommand(SmMobileRequest& request) {
    // Expat takes plain function pointers, so the handlers can't capture and get this state as
    // user data. `path` names the open elements, such as "/Communication/Command/Name", and
    // `texts` collects character data by path.
    struct SmState {
        SmMobileRequest& request;
        std::string path = {};
        std::map<std::string, std::string> texts = {};
    } state{request};
    const XML_Parser parser = XML_ParserCreate(nullptr);
    XML_SetUserData(parser, &state);
    XML_SetElementHandler(
        parser,
        [](void* data, const char* name, const char** list) {
            auto& state = *static_cast<SmState*>(data);
            state.path.append("/").append(name);
            std::map<std::string, std::string> attributes;
            // Expat passes names and values in turn and ends the list with a null pointer.
            for (; *list != nullptr; list += 2) attributes[list[0]] = list[1];
            if (state.path == "/Communication/Command") state.request.sequenceId = attributes["SequenceId"];
            if (state.path == "/Communication/Command/InputParams/Param")
                state.request.params.emplace_back(attributes["Name"], attributes["Value"]);
        },
        [](void* data, const char*) {
            std::string& path = static_cast<SmState*>(data)->path;
            path.erase(path.rfind('/'));
        });
    XML_SetCharacterDataHandler(parser, [](void* data, const char* text, int size) {
        auto& state = *static_cast<SmState*>(data);
        // Appends because Expat may deliver the text of one element in several parts.
        state.texts[state.path].append(text, size);
    });
    const bool isXml =
        XML_Parse(parser, request.body.data(), static_cast<int>(request.body.size()), true) == XML_STATUS_OK;
    XML_ParserFree(parser);
    // Is set even if the body is malformed, as are parameters read before the error. Only the name
    // shows whether the request was understood.
    request.connectionId = state.texts["/Communication/ConnectionId"];
    if (isXml && state.texts["/Communication/Command/Type"] == "Request")
        request.name = state.texts["/Communication/Command/Name"];
}

SSL_CTX* MakeTlsContext(const std::string& pem) {
    // Without a certificate there is no context, and then each CmConnection uses the bare socket.
    if (pem.empty()) return nullptr;
    SSL_CTX* const context = SSL_CTX_new(TLS_server_method());
    BIO* const text = BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size()));
    // Both reads advance through the same buffer, so the certificate must come before the key in
    // the PEM text.
    X509* const certificate = PEM_read_bio_X509(text, nullptr, nullptr, nullptr);
    EVP_PKEY* const key = PEM_read_bio_PrivateKey(text, nullptr, nullptr, nullptr);
    SSL_CTX_use_certificate(context, certificate);
    SSL_CTX_use_PrivateKey(context, key);
    // The context holds its own references to both, so these calls give up only the local ones.
    X509_free(certificate);
    EVP_PKEY_free(key);
    BIO_free(text);
    return context;
}

// Returns the index of the record that a ChangeStream selects.
std::optional<std::size_t> Seek(const std::vector<SmServedRecord>& records, std::optional<std::size_t> cursor,
                                const std::string& type, std::int64_t time) {
    // These types look backwards and keep the last record that fits; the others keep the first.
    // This yields the nearest record in time only if the records are in ascending order. With
    // times 10, 20 and 30, "TimeBefore" 30 selects index 1 and "TimeAfter" 10 does too.
    const bool takesLast = type == "DbEnd" || type.starts_with("Prev") || type.ends_with("Before");
    std::optional<std::size_t> found;
    for (std::size_t i = 0; i < records.size(); ++i) {
        const SmServedRecord& record = records[i];
        const bool startsSequence = i == 0 || records[i - 1].sequence != record.sequence;
        bool fits = type == "DbStart" || type == "DbEnd";
        // Without a cursor, going forward starts at the first record, while going back finds
        // nothing.
        if (type == "NextFrame") fits = !cursor || i > *cursor;
        if (type == "PrevFrame") fits = cursor && i < *cursor;
        if (type == "NextSeq") fits = startsSequence && (!cursor || i > *cursor);
        // The start of the cursor's own sequence does not count. With sequences 1, 1, 2, 2 and the
        // cursor at 3, the result is 0, not 2.
        if (type == "PrevSeq")
            fits = startsSequence && cursor && i < *cursor && record.sequence != records[*cursor].sequence;
        if (type == "TimeBefore") fits = record.time < time;
        if (type == "TimeOrBefore") fits = record.time <= time;
        if (type == "TimeAfter") fits = record.time > time;
        if (type == "TimeOrAfter") fits = record.time >= time;
        // Takes the nearest record on either side. As the comparison is strict, a tie goes to the
        // earlier index: between times 10 and 20, 15 selects 10.
        if (type == "Time" && (!found || std::abs(record.time - time) < std::abs(records[*found].time - time)))
            found = i;
        if (fits && (takesLast || !found)) found = i;
    }
    return found;
}

}  // namespace

// Holds all state of the server and the code that its threads run. Unless a method locks the mutex
// itself, its caller must hold it, except for the methods that touch no shared state.
class CmStandInMobileServer::CmImplementation {
public:
    struct SmSession {
        SmAgreement agreement = {};
        bool isLoggedIn = false;
        std::int64_t lastHeard = 0;
    };
    struct SmStream {
        SmMobileRequest request;
        std::optional<std::size_t> cursor = {};
        bool hasRecord = false;  // The last move found one.
        std::string mask = {};   // The one that the client has in force.
    };
    // Lives in a list, whose elements never move, because the thread keeps a reference to its own
    // worker.
    struct SmWorker {
        CmDescriptor socket;  // Closed when the thread is done.
        std::jthread thread = {};
    };

    explicit CmImplementation(SmMobileOptions wishes)
        : options(std::move(wishes)), tls(MakeTlsContext(options.certificate), SSL_CTX_free) {}
    // The order matters. Stopping the listeners ends the accept loops, and clearing the acceptors
    // joins them, so no worker can appear after the connections are shut down. Only then can the
    // workers be joined, and without the mutex, since each needs it to finish.
    ~CmImplementation() {
        for (const CmListener& listener : listeners) listener.Stop();
        acceptors.clear();
        CloseConnections();
        workers.clear();
    }

    void Accept(const CmListener& listener) try {
        sigset_t pipe;
        sigemptyset(&pipe);
        sigaddset(&pipe, SIGPIPE);
        // Writing to a connection that the client has closed would otherwise raise SIGPIPE and end
        // the process. With the signal blocked, Send just returns false.
        pthread_sigmask(SIG_BLOCK, &pipe, nullptr);  // The workers inherit this.
        for (;;) {
            CmDescriptor socket = listener.Accept();
            const std::lock_guard lock(mutex);
            // Removing a worker joins its thread while the mutex is held. This can't deadlock: a
            // worker empties its socket as its last act under the mutex, so one that is seen here
            // no longer needs it.
            workers.remove_if([](const SmWorker& worker) { return worker.socket.Get() < 0; });
            SmWorker& worker = workers.emplace_back(SmWorker{std::move(socket)});
            // Runs under the mutex, so the number is unique and the worker can't be removed before
            // its thread is assigned.
            worker.thread = std::jthread([this, &worker, port = listener.GetPort(), number = connections++] {
                Serve(worker.socket.Get(), port, number);
                const std::lock_guard lock(mutex);
                // Closes the descriptor under the mutex, so that CloseConnections can't shut down
                // a number that the system has already given to another socket.
                worker.socket = CmDescriptor();
                changed.notify_all();
            });
        }
    } catch (const std::system_error&) {  // The listener was stopped.
    }

    void CloseConnections() {
        std::unique_lock lock(mutex);
        // Only shuts sockets down, which wakes workers blocked in a read. Each worker then closes
        // its own descriptor, so connections may outlast this call briefly; AwaitNoConnections
        // waits for that.
        for (const SmWorker& worker : workers)
            if (worker.socket.Get() >= 0) shutdown(worker.socket.Get(), SHUT_RDWR);
    }
    bool HasNoConnections() const {
        return std::all_of(workers.begin(), workers.end(), [](const SmWorker& each) { return each.socket.Get() < 0; });
    }

    void Serve(int socket, std::uint16_t port, std::size_t number) {
        // Is looked at once per connection and before the handshake, so connections that are
        // already being served go on as before.
        if (ignoresNewConnections) {
            for (char byte; recv(socket, &byte, 1, 0) > 0;) continue;
            return;
        }
        CmConnection connection(socket, tls.get());
        for (SmMobileRequest request; connection.ReadRequest(request); request = {}) {
            request.port = port;
            request.connection = number;
            if (request.head.starts_with("GET "))
                request.name = "GET";
            else
                ParseCommand(request);
            std::unique_lock lock(mutex);
            // The name is compared first, so that other commands leave the flag set for the next
            // ChangeStream.
            const bool isDelayed = request.name == "ChangeStream" && std::exchange(delaysNextMove, false);
            std::string answer;
            // A copy, because On may replace the script while this one runs without the mutex.
            Script script = scripts[request.name];
            if (isDelayed) {
                delayedMove = request;
                // Takes the place of a script that the test set for ChangeStream.
                script = [](auto&, auto&, ImMobilePeer& peer) { peer.Stall(); };
            } else {
                answer = request.name == "GET" ? AnswerMedia(request) : AnswerCommand(request);
                // Carries out the older move after the newer one and discards its answer. If the
                // cursor is at 0 and both are "NextFrame", the newer one moves it to 1 and the
                // older one then to 2.
                if (request.name == "ChangeStream" && delayedMove) AnswerCommand(*delayedMove);
                if (request.name == "ChangeStream") delayedMove.reset();
            }
            // The log is written before the answer goes out, so AwaitRequest may return before the
            // client has received anything.
            requests.push_back(request);
            changed.notify_all();
            // Scripts may call the server's own methods, which lock this mutex, and a slow client
            // must not hold up other connections.
            lock.unlock();
            if (script)
                script(request, answer, connection);
            else
                connection.Send(answer);
            // A pushed body never ends.
            const bool isWhole =
                answer.find("Content-Length") < answer.find("\r\n\r\n") || answer.ends_with("\r\n0\r\n\r\n");
            // An answer is whole if its head has a Content-Length or if it ends with the last
            // chunk. If the field is missing, find gives npos, which is never less than the other
            // position.
            if (options.framing.closes && isWhole) connection.Close();
        }
    }

    std::int64_t Now() const {
        // The test's clock is called with the mutex held, so it must not call a method of the
        // server that locks.
        return options.clock ? options.clock()
                             : std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
    }
    std::string MakeId() {
        // Shared by all servers in the process, so no two of them hand out the same id. Starting
        // at twelve digits gives the last group the length it has in a UUID.
        static std::atomic<std::uint64_t> next{100'000'000'000};
        return "5e551011-abcd-4000-8000-" + std::to_string(next++);
    }

    std::string AnswerCommand(SmMobileRequest& request) {
        SmMobileAnswer answer{
            .name = request.name, .connectionId = request.connectionId, .sequenceId = request.sequenceId};
        // Parameters that Execute has filled in are sent even if it returns an error. A stream
        // offer with an error code relies on this.
        answer.errorCode = Execute(request, answer.params);
        request.wasRefused = answer.errorCode != 0;
        // The client must not pass on what a careless server echoes.
        if (answer.errorCode == RefusedByTest)
            answer.errorString = refusals[request.name];
        else if (request.wasRefused)
            answer.errorString = "Refused " + request.userName + request.password + request.connectionId;
        std::vector<std::string> pieces;
        // The Processing answer and the filler around it come before the real answer, each as a
        // chunk of its own. The framing passed on below leaves out the chunk size, which applies
        // to media only.
        if (options.framing.isChunked && options.framing.hasInterim)
            pieces = {"\r\n\r\n", WriteCommandAnswer({.name = request.name, .type = "Processing"}), "\r\n\r\nfiller"};
        pieces.push_back(WriteCommandAnswer(answer));
        return WriteHTTPAnswer(pieces, {.isChunked = options.framing.isChunked,
                                        .closes = options.framing.closes,
                                        .reasonPhrase = options.framing.reasonPhrase});
    }

    // Returns the error code, or 0.
    std::uint32_t Execute(SmMobileRequest& request, MobileParams& output) {
        // Comes before all else, so a refused command has no effect, needs no session and does not
        // keep one alive.
        if (!refusals[request.name].empty()) return RefusedByTest;
        const std::string timeout = std::to_string(options.sessionTimeout);
        if (request.name == "Connect") {
            const std::string id = MakeId();
            sessions[id] = {AgreeAsServer(request.Get("PublicKey"), options.leadingZero), false, Now()};
            output = {{"ConnectionId", id},
                      {"Timeout", timeout},
                      {"ProtocolVersion", "2.0"},
                      {"PublicKey", sessions[id].agreement.publicKey}};
            return 0;
        }
        const auto found = sessions.find(request.connectionId);
        // A session survives a silence of exactly the timeout and ends one nanosecond later. The
        // LL suffix matters, since 3600 * 1'000'000'000 does not fit an int. An expired session
        // stays in the map but can't be revived, as only the line below renews it.
        if (found == sessions.end() || Now() - found->second.lastHeard > options.sessionTimeout * 1'000'000'000LL)
            return UnknownSession;
        SmSession& session = found->second;
        // Any command with a valid session counts as a sign of life, even one that is refused
        // further down.
        session.lastHeard = Now();
        if (request.name == "LogIn") {
            output = {{"NativeStreamingAvailable", "Yes"}, {"NativeStreamingRequired", "No"}};
            return LogIn(request, session);
        }
        if (request.name == "LiveMessage") {
            output = {{"Timeout", timeout}};
        } else if (request.name == "Disconnect") {
            // Ends the session only. Streams are kept apart from sessions and go away with
            // CloseStream.
            sessions.erase(found);
        } else if (!session.isLoggedIn) {
            return NotLoggedIn;
        } else {
            return ExecuteStreamCommand(request, output);
        }
        return 0;
    }

    std::uint32_t LogIn(SmMobileRequest& request, SmSession& session) {
        const auto name = DecryptCredential(session.agreement, request.Get("Username"));
        const auto password = DecryptCredential(session.agreement, request.Get("Password"));
        if (!name || !password) return BadCredentials;
        // Stored before the check, so that tests can see what a refused client sent and the error
        // string can echo it.
        request.userName = *name;
        request.password = *password;
        session.isLoggedIn =
            request.Get("Type") == "OneTimePassword"
                ? IsValidLoginToken(*password, options.sharedKey) && usedTokens.insert(*password).second
                : *name == options.userName && *password == options.password;
        if (!session.isLoggedIn) return BadCredentials;
        return 0;
    }

    std::uint32_t ExecuteStreamCommand(const SmMobileRequest& request, MobileParams& output) {
        if (request.name == "RequestStream") {
            if (request.Get("CameraId") != CameraId) return UnknownStream;
            // The log grows by each request handled, and under the same lock, so its size makes
            // the id unique. After three requests it is "video-3".
            const std::string id = "video-" + std::to_string(requests.size());
            streams[id] = {request};
            output = offer;
            output.emplace_back("VideoId", id);
            // The stream exists even if the offer carries an error code, and the answer still
            // names it.
            return offerCode;
        }
        const auto found = streams.find(request.Get("VideoId"));
        if (found == streams.end()) return UnknownStream;
        if (request.name == "CloseStream") {
            streams.erase(found);
            return 0;
        }
        SmStream& stream = found->second;
        // A missing or unreadable time counts as 0.
        const auto target =
            Seek(options.records, stream.cursor, request.Get("SeekType"), std::atoll(request.Get("Time").c_str()));
        // A move that finds nothing still succeeds, and the next GET gets an empty response. The
        // cursor stays, so after a vain "NextFrame" at the last record, "PrevFrame" goes to the
        // one before it.
        stream.hasRecord = target.has_value();
        if (target) stream.cursor = target;
        return 0;
    }

    std::string AnswerMedia(SmMobileRequest& request) {
        // The last segment of the path is the stream's id. A path without a slash is taken whole,
        // since npos + 1 is 0.
        const auto found = streams.find(request.path.substr(request.path.rfind('/') + 1));
        request.wasRefused = found == streams.end();
        if (request.wasRefused) return "HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n";
        SmStream& stream = found->second;
        std::vector<std::string> pieces;
        if (stream.request.Get("MethodType") == "Push") {
            // A push sends all records from the first one on and ignores the cursor.
            for (std::size_t i = 0; i < options.records.size(); ++i) WriteRecord(stream, i, pieces);
            return WritePushAnswer(pieces, options.framing);
        }
        // The cursor does not advance here, so repeated requests get the same record until a
        // ChangeStream moves it.
        if (stream.hasRecord)
            WriteRecord(stream, *stream.cursor, pieces);
        else
            pieces.push_back(WriteMediaResponse({}));
        return WriteHTTPAnswer(pieces, options.framing);
    }

    // Adds one media response per packet. Live streams get every optional header, others only
    // those they asked for with "Yes". The cursor's index comes from Seek over the same records,
    // which nothing changes after construction, so it stays in range.
    void WriteRecord(SmStream& stream, std::size_t index, std::vector<std::string>& pieces) const {
        const std::vector<SmServedRecord>& records = options.records;
        const SmServedRecord& record = records[index];
        const bool isLive = stream.request.Get("SignalType") == "Live";
        const auto wants = [&](const char* header) { return isLive || stream.request.Get(header) == "Yes"; };
        for (std::size_t i = 0; i < record.packets.size(); ++i) {
            const ServedPacket& packet = record.packets[i];
            SmMobilePicture picture{.time = GetPacketTime(packet, record.time),
                                    .payload = {packet.begin(), packet.end()}};
            if (isLive && i == 0) picture.events = LiveEvents;
            // 0 stands for a neighbour that does not exist, at either end of the recording.
            if (wants("RequestPrevNextSyncTime"))
                picture.previousAndNext = {{index > 0 ? records[index - 1].time : 0,
                                            index + 1 < records.size() ? records[index + 1].time : 0}};
            // `motion` has one character per packet. If it is shorter, the remaining packets have
            // no motion.
            if (wants("RequestMotionAndSequenceId"))
                picture.sequenceAndMotion = {{record.sequence, i < record.motion.size() && record.motion[i] == '1'}};
            if (wants("RequestSignatures") && !record.signatures.empty()) picture.signature = record.signatures;
            // Sends a mask only when it differs from the one in force, which the stream remembers
            // between requests. The first packet of a newly masked record says Changed, the next
            // has no mask header, and a later record without a mask says Removed.
            if (std::exchange(stream.mask, record.mask) != record.mask)
                picture.mask = {record.mask.empty() ? SmMobileMask::Removed : SmMobileMask::Changed, record.mask};
            pieces.push_back(WriteMediaResponse(picture));
        }
    }

    std::vector<SmMobileRequest> Select(const std::string& name) const {
        std::vector<SmMobileRequest> selected;
        for (const SmMobileRequest& request : requests)
            if (name.empty() || request.name == name) selected.push_back(request);
        return selected;
    }
    // Needs the mutex locked through `lock`, which is released while waiting and held again
    // whenever `done` runs.
    void Await(std::unique_lock<std::mutex>& lock, const std::string& what, const std::function<bool()>& done) {
        if (!changed.wait_for(lock, std::chrono::minutes(1), done))
            throw std::runtime_error("The stand-in mobile server waited in vain for " + what);
    }

    std::atomic<bool> ignoresNewConnections{false};
    std::mutex mutex;  // Guards all that changes.
    // Notified when a request is logged and when a connection has closed. Waiting for any other
    // change would need a notification of its own.
    std::condition_variable changed;
    // Must stay above `tls`, whose initializer reads the certificate from it. After construction
    // only the session timeout changes.
    SmMobileOptions options;
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> tls;
    std::map<std::string, Script> scripts;
    std::map<std::string, std::string> refusals;  // The reasons, by command.
    bool delaysNextMove = false;
    std::optional<SmMobileRequest> delayedMove;
    MobileParams offer;
    std::uint32_t offerCode = 0;
    std::map<std::string, SmSession> sessions;
    std::map<std::string, SmStream> streams;
    std::set<std::string> usedTokens;
    std::vector<SmMobileRequest> requests;
    std::size_t connections = 0;
    // A list, because each accepting thread refers to its listener while AddPort adds more.
    std::list<CmListener> listeners;
    std::list<std::jthread> acceptors;
    std::list<SmWorker> workers;
};

std::string SmMobileRequest::Get(const std::string& param) const {
    // If a parameter occurs twice, the first one counts.
    for (const auto& [each, value] : params)
        if (each == param) return value;
    return {};
}

CmStandInMobileServer::CmStandInMobileServer(SmMobileOptions options)
    : mImplementation(std::make_unique<CmImplementation>(std::move(options))) {
    // Ensures that there is always a first listener, on which GetPort relies.
    AddPort();
}
// Defined here because the header only declares CmImplementation, and unique_ptr needs the whole
// type to delete it.
CmStandInMobileServer::~CmStandInMobileServer() = default;

std::uint16_t CmStandInMobileServer::GetPort() const { return mImplementation->listeners.front().GetPort(); }

std::string CmStandInMobileServer::GetUri() const {
    const bool isSecure = mImplementation->tls != nullptr;
    const std::string& name = mImplementation->options.host;
    const std::string host = !name.empty() ? name : isSecure ? "localhost" : "127.0.0.1";
    return (isSecure ? "https://" : "http://") + host + ":" + std::to_string(GetPort());
}

std::uint16_t CmStandInMobileServer::AddPort() {
    const CmListener& listener = mImplementation->listeners.emplace_back();
    mImplementation->acceptors.emplace_back([server = mImplementation.get(), &listener] { server->Accept(listener); });
    return listener.GetPort();
}

std::string CmStandInMobileServer::AddSession() {
    const std::lock_guard lock(mImplementation->mutex);
    const std::string id = mImplementation->MakeId();
    // Such a session has no key agreement, because it skips Connect. It expires like any other.
    mImplementation->sessions[id] = {.isLoggedIn = true, .lastHeard = mImplementation->Now()};
    return id;
}

std::string CmStandInMobileServer::GetDescription(const std::string& connection, const std::string& settings) const {
    const SmMobileOptions& options = mImplementation->options;
    const std::string create = "<create><authorization><user_name>" + EscapeXml(options.userName) +
                               "</user_name><password>" + EscapeXml(options.password) +
                               "</password></authorization></create>";
    // `connection` and `settings` are inserted as they are, so they must be well-formed XML.
    return "<toolkit type='source'><provider>tav</provider><config><server_uri>" + GetUri() +
           "</server_uri><device_id>" + CameraId + "</device_id><connection>" +
           (connection.empty() ? create : connection) + "</connection>" + settings + "</config></toolkit>";
}

void CmStandInMobileServer::On(const std::string& name, Script script) {
    const std::lock_guard lock(mImplementation->mutex);
    mImplementation->scripts[name] = std::move(script);
}

void CmStandInMobileServer::SetSessionTimeout(int seconds) {
    const std::lock_guard lock(mImplementation->mutex);
    // Applies at once to existing sessions too, since Execute compares with the current value.
    mImplementation->options.sessionTimeout = seconds;
}

void CmStandInMobileServer::SetStreamOffer(MobileParams params, std::uint32_t errorCode) {
    const std::lock_guard lock(mImplementation->mutex);
    // Replaces the earlier offer and affects only streams that are requested from now on.
    mImplementation->offer = std::move(params);
    mImplementation->offerCode = errorCode;
}

void CmStandInMobileServer::Refuse(const std::string& command, const std::string& reason) {
    const std::lock_guard lock(mImplementation->mutex);
    mImplementation->refusals[command] = reason;
}

void CmStandInMobileServer::DelayNextMove() {
    const std::lock_guard lock(mImplementation->mutex);
    mImplementation->delaysNextMove = true;
}

// Needs no lock because the flag is atomic.
void CmStandInMobileServer::IgnoreNewConnections() { mImplementation->ignoresNewConnections = true; }

void CmStandInMobileServer::CloseConnections() { mImplementation->CloseConnections(); }

std::vector<SmMobileRequest> CmStandInMobileServer::GetRequests(const std::string& name) const {
    const std::lock_guard lock(mImplementation->mutex);
    return mImplementation->Select(name);
}

SmMobileRequest CmStandInMobileServer::AwaitRequest(const std::string& name, std::size_t count) const {
    std::unique_lock lock(mImplementation->mutex);
    // Counts from the start of the log, so requests that came before this call count too. `count`
    // starts at 1. The mutex stays locked until the entry is copied.
    mImplementation->Await(lock, name, [&] { return mImplementation->Select(name).size() >= count; });
    return mImplementation->Select(name)[count - 1];
}

void CmStandInMobileServer::AwaitNoConnections() const {
    std::unique_lock lock(mImplementation->mutex);
    mImplementation->Await(lock, "its connections to close", [&] { return mImplementation->HasNoConnections(); });
}

}  // namespace NmTesting
