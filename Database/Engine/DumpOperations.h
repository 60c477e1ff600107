// Opens and closes the dumps through which clients export and import whole tables.
//
// An import replaces the folder of a closed table. From opening the writer to closing it, the table's name stays
// reserved and its row says Delete. An import is either committed whole or deleted together with its table.
//
// Thread-safe. Opening fails with TableReservationError instead of waiting. Other failures throw NmError::CmError.
#pragma once

#include <memory>
#include <string>

#include "Database/Engine/TableLifeCycle.h"

namespace NmDatabase {

class CmDumpOperations {
public:
    CmDumpOperations(CmEngineContext& context, CmTableLifeCycle& lifeCycle)
        : mContext(context), mLifeCycle(lifeCycle) {}

    // Drops the table's buffered records first.
    std::shared_ptr<CmDumpReader> OpenTableDumpReader(const std::string& name);
    void CloseTableDumpReader(const std::string& name, const CmDumpReader* reader);

    std::shared_ptr<CmDumpWriter> OpenTableDumpWriter(const std::string& name);
    // Does nothing if that is not the table's writer. An empty archive source keeps the one that the dump carries.
    void CloseTableDumpWriter(const std::string& name, const CmDumpWriter* writer, SmImport outcome,
                              const std::string& archiveSource);

private:
    void RemoveBufferedRecords(const CmTablePtr& table);
    void BeginImport(const CmTablePtr& table);
    void CommitImport(const CmTablePtr& table, const CmDumpWriter& writer, const std::string& archiveSource);

    CmEngineContext& mContext;
    CmTableLifeCycle& mLifeCycle;
};

}  // namespace NmDatabase
