// What a column needs from its table.
//
// The column calls these from any thread while it holds its own lock, so they must not take the table's lock.
#pragma once

#include <string>

#include "Database/Encryption/Algorithms.h"
#include "Database/Events/EventId.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmDatabase {

class ImColumnOwner {
public:
    virtual ~ImColumnOwner() = default;

    virtual std::string GetTableName() const = 0;
    // The end of the table bank's time range. A running sequence is reported as lasting until then.
    virtual NmTimeStamp::CmTimeStamp GetReferenceTime() const = 0;
    virtual signing_algorithm_t GetHashingAlgorithm() const = 0;
    // Returns false for an archive.
    virtual bool IsLiveTable() const = 0;
    // Must not throw.
    virtual void PostColumnEvent(const std::string& columnName, SmEventId id, SmSeverity severity,
                                 const std::string& message) = 0;
};

}  // namespace NmDatabase
