// Repairs the folders that the opening of a bank has moved aside, and makes them archives of their former tables.
//
// CmWaitingTables has the list of these folders. Each bank has a thread of its own, so that a disk that does not answer
// holds up the repairs of no other bank. Until a repair is complete, the folder keeps its marker and its row and is not
// known to its bank, so the next opening finds it again whatever happens.
//
// Thread-safe. Failures become events, and are tried again while the server runs.
#pragma once

#include <atomic>
#include <string>

#include "Database/Engine/TableLifeCycle.h"
#include "Database/Workers/BankThreads.h"

namespace NmDatabase {

class CmTableRepair {
public:
    using CmDirectory = NmFile::CmDirectory;

    explicit CmTableRepair(CmEngineContext& context) : mContext(context) {}

    // Until Start, the tables only wait.
    void Start();
    // Cuts the running repairs short. The next start finds them again.
    void Stop();
    // Begins the repairs of the bank that are due.
    void RepairBank(const CmDirectory& bank);
    // Returns when the repairs of the bank have ended. Take its tables out of the list of those that wait before.
    void WaitForBank(const CmDirectory& bank) const { mThreads.WaitFor(bank); }
    // Does all repairs on the caller's thread, also those that have just failed.
    void RepairAll();
    // Renames a folder whose name a table of another bank has, and returns the new name, which it reserves. If the disk
    // fails, the folder can have either name, so both wait for the disk.
    std::string GiveFreeName(const CmDirectory& folder, const std::string& stem, TableReservationsScope& scope);
    // Returns a "repair_info" document in UTF-16.
    std::string GetRepairInfo() const;

private:
    void RepairTables(const CmDirectory& bank);
    SmRepairEnd RepairTable(const SmRepair& repair);
    // Returns false if the table had no records and was deleted.
    bool AddTableDirectoryOfBank(const CmDirectory& directory, const std::string& camera, SmRepairInfo& repairInfo);

    CmEngineContext& mContext;
    std::atomic<bool> mIsRunning{false};
    CmBankThreads mThreads{"Repair", mContext.events};
};

}  // namespace NmDatabase
