// The database's trace provider. An NmTrace::CmSession for DatabaseProvider receives these events; their descriptors
// and payloads are listed in doc/database-events.md.
//
// Thread-safe, and nothing here fails. When nobody listens, a trace call tests one bit and does not read its arguments.
// Object pointers only identify the object and are never dereferenced. A null string is traced as "NULL".
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "Database/Events/DatabaseEvent.h"
#include "Primitives/Lock/Trace.h"

namespace NmDatabase {

inline constexpr NmTrace::SmProviderId DatabaseProvider{
    0xD5B833B8, 0x2262, 0x4989, {0xB0, 0x15, 0x2D, 0xB8, 0x98, 0x5D, 0x79, 0x3D}};

// The keyword bits by which a session selects events.
struct SmTraceKeyword {
    enum : std::uint64_t {
        ClientCalls = 1 << 0,
        Events = 1 << 1,
        Tables = 1 << 2,
        SocketWorkers = 1 << 3,
        Authentication = 1 << 4,
        DebugChannel = std::uint64_t{1} << 62,
        OperationalChannel = std::uint64_t{1} << 63,
    };
};

// What a client's call into the database concerns. The pointers are borrowed and may be null.
struct SmCallDescription {
    static constexpr std::uint32_t NoIdentifier = 0xFFFFFFFF;

    std::array<std::uint32_t, 3> identifiers{NoIdentifier, NoIdentifier, NoIdentifier};
    std::array<const char*, 3> texts{};
    const NmFile::CmDirectory* directory = nullptr;  // Traced in place of a missing third text.
};

struct SmConnectionDescription {
    std::string remoteHostName;
    std::string remoteAddress;
    std::uint16_t remotePort = 0;
    bool served = false;
};

// The calls are counted, so that several servers can live in one process. Each also takes or releases one reference on
// the primitives' provider.
void RegisterDatabaseTraceProvider();
void UnregisterDatabaseTraceProvider();

void TraceDatabaseEvent(const void* queue, const CmDatabaseEvent& event);

void TraceServerClientCallStart(const void* client, const char* operation, const SmCallDescription& call);
void TraceServerClientCallStop(const void* client, const char* operation, const SmCallDescription& call);

void TraceTableOpenStart(const void* table, const char* tableName);
void TraceTableOpenStop(const void* table);
void TraceTableCloseStart(const void* table, const char* tableName);
void TraceTableCloseStop(const void* table);

// Returns whether any of the following five would write an event.
bool AreConnectionsTraced();
// The connection may be null.
void TraceAuthenticationSucceeded(const void* handler, const SmConnectionDescription* connection);
void TraceAuthenticationFailed(const void* handler, const SmConnectionDescription* connection);
void TraceUnsupportedAuthenticationMethod(const void* handler, std::uint16_t requestedMethods,
                                          std::uint16_t supportedMethods, const SmConnectionDescription* connection);
void TraceSocketWorkerServeStart(const void* worker, const SmConnectionDescription* connection);
void TraceSocketWorkerServeEnd(const void* worker, const SmConnectionDescription* connection);

}  // namespace NmDatabase
