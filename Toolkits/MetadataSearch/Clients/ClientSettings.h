// Reads the settings of the three clients, which doc/toolkits/metadata-search.md lists.
//
// Thread-safe. Failures: ImInvalidArgumentError and CmXmlError.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "Toolkits/MetadataSearch/Collection/Declarations.h"

namespace NmToolkit {

enum class SmClientKind { Index, Search, Assistant };

struct SmServerAddress {
    bool isDirect = false;
    std::string host;  // The server id if the server is direct.
    std::uint16_t port = 0;
};

struct SmClientSettings {
    SmServerAddress server;
    SmClientDeclarations declarations;
    std::size_t maxQueueSize = 4;         // For the index and search clients.
    std::int64_t connectionTimeout = -1;  // For the assistant client, in milliseconds. Negative means no limit.
    // For the index client: the inner source, and the update keys under which it accepts login tokens.
    std::string innerToolkit;
    std::vector<std::string> tokenUpdateKeys;
};

SmClientSettings ReadClientSettings(const std::string& description, SmClientKind kind);

// Throws the exception that is being handled as ImNotConnectedError (ConnectFailed). A toolkit error becomes the inner
// error, with these details. For any other exception, its own description is used as the details.
[[noreturn]] void RethrowAsConnectFailure(const std::string& details);

}  // namespace NmToolkit
