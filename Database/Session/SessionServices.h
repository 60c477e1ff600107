// What a session needs from its server. Sessions call both interfaces from any thread, and neither may throw.
#pragma once

#include <cstddef>
#include <cstdint>

namespace NmDatabase {

class CmDatabase;
class CmEventQueue;

class ImServer {
public:
    virtual ~ImServer() = default;
    virtual bool IsStopping() const = 0;
    // Ends the listening of every session.
    virtual void RemoveEventListeners() = 0;
};

class ImPerformanceCounterManager {
public:
    virtual ~ImPerformanceCounterManager() = default;
    // The operation is an index into SessionOperations (OperationTable.h). Failed calls are counted too.
    virtual void UpdateCallCounters(std::size_t operation, std::uint64_t milliseconds) = 0;
};

struct SmSessionServices {
    CmEventQueue& events;
    CmDatabase& database;
    ImServer& server;
    ImPerformanceCounterManager* counters = nullptr;  // Null if nothing is counted.
};

}  // namespace NmDatabase
