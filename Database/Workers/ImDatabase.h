// The database as its background workers see it: the work that they start at the right time.
//
// Several workers call at once, and the pools also do so for several banks. If a function
// throws, the worker logs the exception and continues.
#pragma once

#include "Database/Bank/RepairInfo.h"
#include "Database/Workers/BankThreads.h"
#include "Database/Workers/Requests.h"
#include "Primitives/File/Directory.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmDatabase {

class ImArchiveProgressCallback {
public:
    virtual ~ImArchiveProgressCallback() = default;
    virtual void OnBegin() = 0;
    // The progress runs from 0 to 100. False asks the operation to stop.
    virtual bool OnProgress(double percent) = 0;
    virtual void OnEnd() = 0;
};

class ImDatabase {
public:
    virtual ~ImDatabase() = default;

    // --- For the archive pools and the delete pool. The request's events report the outcome. ---

    virtual void ArchiveTable(ImArchiveProgressCallback& progress, const SmArchiveRequest& request) = 0;
    virtual void DeleteArchiveTable(const SmArchiveTableDeletion& request) = 0;
    virtual void OnArchivingBegun(const NmFile::CmDirectory& source, const NmFile::CmDirectory& destination) = 0;
    virtual void OnArchivingCompleted(const NmFile::CmDirectory& source, const NmFile::CmDirectory& destination) = 0;

    // --- For the monitors ---

    // Returns false if the check was cut short because the server is stopping.
    virtual bool CheckDiskUsage(SmLateBanks late) = 0;
    virtual void OpenMonitoredBanks(SmRepairInfo& repairInfo, SmLateBanks late) = 0;
    // Starts the runs that are due, and returns the time until the next call.
    virtual NmTimeStamp::CmTimeSpan RunScheduledArchiving() = 0;
};

}  // namespace NmDatabase
