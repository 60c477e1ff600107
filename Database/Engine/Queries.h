// Answers the questions whose answer spans a table and its archives, or several banks.
//
// Thread-safe. Free space is asked without the main lock. Failures throw NmError::CmError.
#pragma once

#include <list>
#include <string>
#include <vector>

#include "Database/Engine/EngineContext.h"
#include "Database/Engine/TableRequests.h"

namespace NmDatabase {

class CmQueries {
public:
    explicit CmQueries(CmEngineContext& context) : mContext(context) {}

    // Throws instead of returning false while a bank is unavailable.
    bool TableHasData(const std::string& name);
    // Returns the current time if there are no records. Throws while a bank is unavailable or a table is being
    // repaired.
    NmTimeStamp::CmTimeStamp GetEarliestMediaTime(const std::string& name);
    // The live table's bank comes first.
    std::list<SmTableDiskUsage> GetDiskUsageOfTable(const std::string& name);
    CmDataFiles GetDataFilesOfTable(const CmTable& table, const NmTimeStamp::CmTimeSlice& slice);
    SmTableConfiguration GetConfigurationOfTable(const std::string& name);

    std::vector<SmBankStatus> ListBankStatus() const;
    bool BankHasData(const NmFile::CmDirectory& directory) const;
    SmBankDiskUsage GetBankDiskUsage(const NmFile::CmDirectory& directory) const;
    std::list<SmFilesystemDiskUsage> BuildFilesystemDiskUsage() const;

private:
    void CheckTableIsAvailableForReadingRecords(const std::string& name) const;

    CmEngineContext& mContext;
};

}  // namespace NmDatabase
