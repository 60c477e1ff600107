// A mobile server for tests, on loopback. It shares no code with the client (see README.md).
//
// Thread-safe. Each connection has a thread, on which scripts run. The Await methods throw after a minute.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "Testing/ImageServer/Recordings.h"
#include "Testing/MobileServer/Crypto.h"
#include "Testing/MobileServer/Messages.h"

namespace NmTesting {

struct SmMobileRequest {
    std::string name;  // The command, or "GET" for a media request.
    std::string path, head, body;
    std::string connectionId, sequenceId;
    MobileParams params;
    std::string userName, password;  // Decrypted from a LogIn.
    std::uint16_t port = 0;
    std::size_t connection = 0;  // Connections are numbered in the order in which they were accepted.
    bool wasRefused = false;

    // Returns an empty string if there is no such parameter.
    std::string Get(const std::string& param) const;
};

class ImMobilePeer {
public:
    // Returns false once the client is gone.
    virtual bool Send(std::string_view bytes) = 0;
    // These take effect when the script returns.
    virtual void Close() = 0;
    virtual void Reset() = 0;
    // Drops the connection without telling the client, as a power failure does. Works only in a network namespace.
    virtual void Vanish() = 0;
    // Ignores all input until the client closes the connection.
    virtual void Stall() = 0;

protected:
    ~ImMobilePeer() = default;
};

struct SmMobileOptions {
    std::string certificate = {};  // PEM with the private key. If it is set, all ports speak TLS.
    std::string userName = "the-user", password = "the-password", sharedKey = "the-shared-key";
    int sessionTimeout = 3600;  // In seconds.
    std::string host = {};  // The name of this machine in descriptions. By default a name that fits the certificate.
    SmMobileFraming framing = {};
    SmLeadingZero leadingZero = SmLeadingZero::Whatever;
    // The recording of the only camera. The live stream is all of its packets, with events on each record's first.
    std::vector<SmServedRecord> records = {};
    std::function<std::int64_t()> clock = {};  // Monotonic nanoseconds, by which sessions expire. Real by default.
};

class CmStandInMobileServer {
public:
    // Runs instead of sending `answer`, after the request has had its effect.
    using Script = std::function<void(const SmMobileRequest& request, const std::string& answer, ImMobilePeer& peer)>;
    static constexpr std::uint32_t LiveEvents = 0x85;

    explicit CmStandInMobileServer(SmMobileOptions options = {});
    ~CmStandInMobileServer();

    std::uint16_t GetPort() const;
    std::string GetUri() const;
    // Opens another port of the same server.
    std::uint16_t AddPort();
    // Returns the id of a session that is already logged in.
    std::string AddSession();
    // Returns the description of a source that logs in, or that has the given content in its "connection" element.
    std::string GetDescription(const std::string& connection = {}, const std::string& settings = {}) const;

    // The script handles the requests of that name. Null restores the normal answer.
    void On(const std::string& name, Script script);
    void SetSessionTimeout(int seconds);
    // Adds parameters, such as "VideoChannel0", to the answers to RequestStream. Error code 30 requires a redirection.
    void SetStreamOffer(MobileParams params, std::uint32_t errorCode = 0);
    // Lets a command fail for a reason that the server gives. An empty one restores the normal answer.
    void Refuse(const std::string& command, const std::string& reason);
    // Does not answer the next ChangeStream, and carries it out only when it has answered the one after it. That
    // happens if a client gives up a move and continues over another connection.
    void DelayNextMove();
    // Answers nothing on connections that are made from now on. Over TLS, a client is not even connected.
    void IgnoreNewConnections();
    // Closes all connections, as a server does with idle ones.
    void CloseConnections();

    // An empty name selects all requests.
    std::vector<SmMobileRequest> GetRequests(const std::string& name = {}) const;
    // Returns the count-th request of that name.
    SmMobileRequest AwaitRequest(const std::string& name, std::size_t count = 1) const;
    void AwaitNoConnections() const;

private:
    class CmImplementation;
    std::unique_ptr<CmImplementation> mImplementation;
};

}  // namespace NmTesting
