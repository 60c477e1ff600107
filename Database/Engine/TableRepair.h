// Repairs the folders that the opening of a bank has moved aside, and makes them archives of their former tables.
//
// The repair threads call this. Until a repair is complete, the folder keeps its marker and its row and is not known
// to its bank, so the next opening finds it again whatever happens. Thread-safe. Failures become events.
#pragma once

#include <map>
#include <set>
#include <string>

#include "Database/Engine/TableLifeCycle.h"

namespace NmDatabase {

class CmTableRepair {
public:
    using CmDirectory = NmFile::CmDirectory;

    explicit CmTableRepair(CmEngineContext& context) : mContext(context) {}

    // Returns true if records of the live table are missing until a repair has ended.
    bool IsRepairing(const std::string& liveName) const;
    void RepairTable(const CmDirectory& directory, SmRepairInfo& repairInfo);
    // Takes the folders that still wait for repair, by the directory of their bank.
    void PostponeRepairs(const std::map<CmDirectory, std::set<CmDirectory>>& directories);
    // Returns a "repair_info" document in UTF-16.
    std::string GetRepairInfo() const;

private:
    // Renames a folder whose name a table of another bank has. The new name stays reserved as long as the scope exists.
    CmDirectory GiveFreeName(const CmDirectory& folder, TableReservationsScope& scope);
    // Returns false if the table had no records and was deleted.
    bool AddTableDirectoryOfBank(const CmDirectory& directory, const std::string& formerName, SmRepairInfo& repairInfo);

    CmEngineContext& mContext;
};

}  // namespace NmDatabase
