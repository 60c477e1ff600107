// What the parts of the engine share: the main lock, the configuration, the managers and the server's services.
//
// The lock order is: a reservation that is waited for, a bank's write lock, the main lock, a table, its columns, a
// bank, the stickers, the archive map, a pool, the event queue. Under the main lock, names are reserved only without
// waiting. Every table look-up takes the main lock, so free space is asked, banks are probed, and tables are created,
// changed and deleted outside it.
//
// Thread-safe, as is every member. CmDatabase owns the context; the services belong to the server and outlive it.
#pragma once

#include <cstdint>
#include <exception>
#include <limits>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>

#include "Database/ArchiveMap/ArchiveMap.h"
#include "Database/BankManager/BankManager.h"
#include "Database/Catalogue/DispensableTableDatabase.h"
#include "Database/Catalogue/TableDatabaseWrapper.h"
#include "Database/Configuration/OfflineConfigurationHelper.h"
#include "Database/Dump/Dump.h"
#include "Database/Engine/BankWriteLocks.h"
#include "Database/Engine/EngineConfiguration.h"
#include "Database/Engine/StickerStore.h"
#include "Database/Engine/WaitingTables.h"
#include "Database/Errors/CodedErrors.h"
#include "Database/Recovery/TableFactory.h"
#include "Database/Stickers/Stickers.h"
#include "Database/Storage/StorageManager.h"
#include "Database/Table/Table.h"
#include "Database/TableRegistry/TableManager.h"
#include "Database/TableRegistry/TableReservations.h"
#include "Primitives/Error/Attempt.h"

namespace NmDatabase {

class ImArchiveScheduleMonitor;
class ImArchiveTaskManager;
class ImBankAvailabilityMonitor;

using CmTablePtr = std::shared_ptr<CmTable>;
using RecoveryAction = ITableDatabase::RecoveryAction;

// For records whose times are not known.
inline constexpr NmTimeStamp::CmTimeSlice AllTime{
    NmTimeStamp::CmTimeStamp(), NmTimeStamp::CmTimeStamp::FromTicks(std::numeric_limits<std::int64_t>::max())};

struct SmEngineServices {
    ImEventSink& events;
    CmArchiveMap& archiveMap;
    ImArchiveScheduleMonitor& scheduleMonitor;
    ImBankAvailabilityMonitor& availabilityMonitor;
    ImArchiveTaskManager& taskManager;
    SmRepairInfo& repairInfo;  // Its stop request ends the loading of banks and the waits for a dump writer.
};

class CmEngineContext : public SmEngineServices, public ImTableFactory {
public:
    CmEngineContext(SmDatabaseConfiguration settings, const SmEngineServices& services);

    std::unique_ptr<CmTable> CreateTable(std::shared_ptr<CmTableBank> tableBank) override;

    // Waits until the name is free. Only a client can end a dump writer, so a wait for its table gives up with
    // TableReservationError once the server stops, or if that client is the caller or waits for it (HeldImports.h).
    void WaitAndReserve(TableReservationsScope& scope, const std::string& name);
    bool IsBeingImported(const std::string& name) const;
    // Raises the fatal error unless somebody has reserved the name.
    void CheckTableReserved(const std::string& name) const;

    // Returns true if there is a table of this name, or if there will be one as soon as its disk allows it or its bank
    // has been added. Retention then continues with the table's archives.
    bool IsKnownTable(const std::string& name) const;
    // Whatever a client says about a bank or a camera that does not exist is kept for it. This posts a warning then,
    // with `consequence` as its second sentence, because the name may be misspelt. A camera exists if it has an
    // archive.
    enum class SmNamed { Bank, Camera };
    void CheckName(SmNamed kind, const std::string& name, const std::string& consequence);
    // Returns true if a sticker may lock a folder with records of the camera whose times are not known yet. The name is
    // empty if the camera is not known either.
    bool MayBeLocked(const std::string& camera) const;
    // Returns true if the bank still has to follow changes of names. Until then, what waits for its repair there may
    // belong to a camera that had the name before.
    bool FollowsLater(const NmFile::CmDirectory& bank) const;
    // Returns the banks that are away, and those that FollowsLater.
    std::vector<std::string> ListLateBanks() const;
    // Throws if the table's bank is being removed. Its archives then leave the archive map, where stickers no longer
    // reach them. The answer holds as long as the caller keeps the main lock.
    void CheckBankIsInUse(const CmTable& table) const;
    // A live table that has gone with its bank, or was handed over while it was recorded, leaves its settings to the
    // next one of its name. Null stands for none. Without a note, as after a start, the newest archive has them.
    void NoteFormerTable(const std::string& name, const CmTablePtr& table);
    CmTablePtr FindFormerTable(const std::string& name) const;
    // Returns their places in the order of recording. Null stands for all banks.
    std::set<NmTimeStamp::CmTimeStamp> GetPlacesOfArchives(const std::string& camera, const ImStorageBank* bank) const;
    // Only requests for the same bank wait for its disk. The caller holds no lock.
    void ApplyBankConfiguration(const SmBankConfigurationUpdate& update, SmMissingBank missing);
    // Posts a warning if the bank has limits that cannot work, because nothing splits the live tables.
    void CheckLimits(const NmFile::CmDirectory& bank);
    // Does nothing if there is no bank at the directory.
    void PostBankEvent(const NmFile::CmDirectory& directory, SmEventId id, SmSeverity severity,
                       const std::string& message);

    CmBankWriteLocks bankWriteLocks;
    mutable NmThread::CmCriticalSection mainLock{"Database::main"};
    SmDatabaseConfiguration configuration;  // Only the certificate changes; read it with GetSnapshot.
    // Null if the server has no catalogue. The wrapper uses it.
    const std::shared_ptr<DispensableTableDatabase> tableDatabase;
    TableDatabaseWrapper catalogue;
    CmDumpFactory dumps;
    CmStorageManager storages;
    NmInternal::CmSimpleOfflineConfigurationHelper offlineConfigurations;
    CmBankManager banks{mainLock, events};
    CmTableManager tables{mainLock};
    TableReservations reservations;
    CmStickers stickers{archiveMap};
    CmStickerStore stickerStore{stickers, banks, events, bankWriteLocks};
    // The open dump writers by table name. Each holds that name's reservation, even after its table is gone.
    CmNameMap<std::shared_ptr<ImDumpWriter>> imports NM_GUARDED_BY(mainLock);
    CmWaitingTables waitingTables;

private:
    bool WaitsForItself(const CmNameSet* importer) const;

    // For each client in WaitAndReserve: the tables that it imports, which cannot change meanwhile, and the wanted one.
    std::map<const CmNameSet*, std::string> mImporterWaits NM_GUARDED_BY(mainLock);
    CmNameMap<CmTablePtr> mFormerTables NM_GUARDED_BY(mainLock);
};

// Whatever would change files of the bank calls this before it changes anything else.
void EnsureWritable(const ImStorageBank& bank);

// Returns the place, or the next one that is not taken. Two tables of a camera with the same place would count as one.
NmTimeStamp::CmTimeStamp FindFreePlace(NmTimeStamp::CmTimeStamp place, const std::set<NmTimeStamp::CmTimeStamp>& taken);

// Returns what `work` returns. An NmError::CmError from it becomes the cause of an Error with the message and the code
// or kind.
//
//     return WrapErrors<CmTableError>(NM_LOCATION, "Error signing table!", CmTableError::Sign, [&] { ... });
template <class Error, class Code, class Work>
decltype(auto) WrapErrors(const std::string& location, const std::string& message, Code code, Work&& work) {
    try {
        return std::forward<Work>(work)();
    } catch (const NmError::CmError& cause) {
        throw Error(location, message, code, cause);
    }
}

using NmError::Attempt;

}  // namespace NmDatabase
