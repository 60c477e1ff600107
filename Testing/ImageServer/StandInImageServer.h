// An image server for tests and examples. It serves the devices that it is given, live and as recordings, on a
// loopback port.
//
//     NmTesting::CmStandInImageServer server;
//     const std::string id = server.AddDevice({.records = NmTesting::GroupIntoRecords(packets)});
//     ImToolkit* source = CreateInstance(server.GetDescription(id).c_str());
//
// It shares no code with the client, so that the two cannot be wrong in the same way, and it needs no test framework.
// Each connection has a thread of its own. All methods are thread-safe. Failures throw std::exception.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "Testing/ImageServer/Recordings.h"
#include "Testing/ImageServer/Request.h"

namespace NmTesting {

struct SmStandInOptions {
    std::string token = "first-token";  // If it is empty, every client is accepted.
    // A certificate and its key as PEM text, from Testing/TestAuthority.h. Empty for plain TCP.
    std::string certificate = {};
    bool supportsConnectUpdate = true;
    int adaptiveStreamingVersion = 1;
    int maskVersion = 2;       // 0 sends masks in the text form.
    bool repeatsMask = false;  // Sends the mask with every image, not only when it changes.
    std::uint16_t port = 0;    // A CmReservedPort's, or 0 to let the system choose.
    std::string host = {};     // The name of this machine in descriptions. By default a name that fits the certificate.
};

// What a script can do with the connection on which a request arrived.
class ImServerConnection {
public:
    // Returns false if the connection has ended.
    virtual bool Send(std::string_view bytes) = 0;
    // Neither reads nor writes until CmStandInImageServer::Resume is called or the server is destroyed.
    virtual void Stall() = 0;
    virtual void Delay(std::chrono::milliseconds time) = 0;
    virtual void Close() = 0;
    // Closes with a TCP reset.
    virtual void Reset() = 0;

protected:
    ~ImServerConnection() = default;
};

class CmStandInImageServer {
public:
    // Runs on the connection's thread in place of sending `answer`. For "live" the answer is empty, and the stream
    // starts when the script returns.
    using Script =
        std::function<void(const SmServerRequest& request, const std::string& answer, ImServerConnection& connection)>;

    explicit CmStandInImageServer(SmStandInOptions options = {});
    ~CmStandInImageServer();

    std::uint16_t GetPort() const;
    // Returns the id of the device.
    std::string AddDevice(SmServedDevice device);
    // Appends a record, which running live streams also deliver.
    void AddRecord(const std::string& deviceId, SmServedRecord record);
    // Replaces the token that connects and connect updates must present.
    void SetToken(const std::string& token);

    // Returns the toolkit description of a source for the device, with "token" as the update key of its token.
    // `settings` is added to the "config" element. Give a port to reach the server through a relay.
    std::string GetDescription(const std::string& deviceId, const std::string& settings = {},
                               std::optional<std::uint16_t> port = std::nullopt) const;
    // The same for a source that receives the device from a CmRtpSender.
    std::string GetMulticastDescription(const std::string& deviceId, const std::string& group, std::uint16_t port,
                                        std::optional<std::uint32_t> source, const std::string& settings = {}) const;

    // An empty script restores the normal answers.
    void SetScript(Script script);
    // Ends one Stall: one that is in progress, or else the next one.
    void Resume();

    // The requests received so far, in order; only those of one method if it is given.
    std::vector<SmServerRequest> GetRequests(const std::string& method = {}) const;
    // Waits for the count-th request of a method and returns it. Throws if it does not arrive within a minute.
    SmServerRequest WaitForRequest(const std::string& method, std::size_t count = 1) const;
    // The bytes received on all connections, not counting those of TLS itself.
    std::uint64_t GetReceivedByteCount() const;
    // Waits until exactly so many connections are open. Throws if that does not happen within a minute.
    void WaitForOpenConnections(std::size_t count) const;

private:
    class CmConnection;
    struct SmState;
    const std::unique_ptr<SmState> mState;
};

}  // namespace NmTesting
