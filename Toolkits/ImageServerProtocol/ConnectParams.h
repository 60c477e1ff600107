// The parameters that select a device's stream and authorize a connection, and their text form
// "id=...&streamid=...&trackid=...&connectiontoken=...". They are a plain value.
#pragma once

#include <string>

namespace NmImageServer {

class CmConnectParams {
public:
    const std::string& GetDeviceId() const { return mDeviceId; }
    const std::string& GetStreamId() const { return mStreamId; }
    const std::string& GetConnectionToken() const { return mConnectionToken; }
    void SetDeviceId(const std::string& id) { mDeviceId = id; }
    void SetStreamId(const std::string& id) { mStreamId = id; }
    void SetTrackId(const std::string& id) { mTrackId = id; }
    void SetConnectionToken(const std::string& token) { mConnectionToken = token; }

private:
    friend std::string FormatConnectParams(const CmConnectParams& params);

    std::string mDeviceId, mStreamId, mTrackId, mConnectionToken;
};

// Percent-encodes the values. An empty stream id or track id is left out.
std::string FormatConnectParams(const CmConnectParams& params);
// Decodes the text before it splits it, so a value cannot contain "&". Pieces without a value are ignored. An unknown
// key throws NmToolkit::ImInvalidArgumentError.
CmConnectParams ParseConnectParams(const std::string& text);

}  // namespace NmImageServer
