// Everything that one client has open. The lock of its session guards it.
#pragma once

#include <list>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "Database/Operations/DirectRequestHandler.h"
#include "Database/Session/IdentifierMap.h"

namespace NmDatabase {

// Exactly one of reader and writer is set. The table owns both.
struct SmOpenCursor {
    CmTableId tableId = 0;
    std::shared_ptr<CmTable> table{};
    NmInterface::ImTableReadCursor* reader = nullptr;
    CmTableWriteCursor* writer = nullptr;
    // These two are for read cursors that include the archives.
    std::optional<SmRecordedSpan> recorded{};
    std::list<std::string> columns{};  // Indexed by id.
    // The rest is for write cursors.
    SmWriteCheckState writeState{};
    CmNameMap<CmColumnId> columnIds{};
    std::vector<std::string> columnNames{};   // Indexed by id.
    std::vector<std::string> batchColumns{};  // Kept between calls, so that adding records does not allocate.
};

// Exactly one of reader and writer is set.
struct SmOpenDump {
    std::string tableName;
    std::shared_ptr<CmDumpReader> reader{};
    std::shared_ptr<CmDumpWriter> writer{};
};

struct SmOpenObjects {
    CmIdentifierMap<std::shared_ptr<CmTable>> tables{"table"};
    CmIdentifierMap<SmOpenCursor> cursors{"cursor"};
    CmIdentifierMap<SmOpenDump> dumps{"dump"};
    CmNameSet imports;              // The tables of the open dump writers.
    std::set<CmTableId> buffering;  // The open tables through which the client has begun to buffer.
};

}  // namespace NmDatabase
