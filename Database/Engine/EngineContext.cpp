/*
 * Builds the state that the engine's parts share and answers questions that concern several
 * managers at once. The normalized settings decide whether the catalogue lies on disk or is a void
 * one. A client that waits for a table name while it imports others is noted under the main lock,
 * so that a circle of waiting importers can be found and broken. Former tables are noted under the
 * same lock, for the settings of their successors.
 */
#include "Database/Engine/EngineContext.h"

#include <algorithm>

#include "Database/Bank/BankFiles.h"
#include "Database/Catalogue/TableDatabase.h"
#include "Database/Engine/HeldImports.h"
#include "Database/Errors/FatalError.h"

namespace NmDatabase {
namespace {

std::shared_ptr<DispensableTableDatabase> MakeTableDatabase(const SmTableDatabaseSettings& settings,
                                                            ImEventSink& events) {
    // Without a path there is no catalogue. The context then keeps a null pointer, and the wrapper
    // gets the void one from OrVoid.
    if (settings.path.empty()) return nullptr;
    CmDatabaseStorage::CreateDirectoryIfMissing(settings.path, SmRecursion::Recursive);
    return std::make_shared<DispensableTableDatabase>(std::make_shared<TableDatabase>(settings.path, settings.pragmas),
                                                      settings.path, events);
}

std::shared_ptr<ITableDatabase> OrVoid(std::shared_ptr<ITableDatabase> catalogue) {
    return catalogue ? std::move(catalogue) : std::make_shared<VoidTableDatabase>();
}

// A negative time limit, say minus five seconds, becomes zero, which CheckLimits reads as no time
// limit.
SmDatabaseConfiguration Normalize(SmDatabaseConfiguration settings) {
    // The catalogue's files are opened again and again.
    settings.tableDatabase.path = MakeAbsolutePath(settings.tableDatabase.path);
    // A negative limit would split the table before each record.
    settings.tableSplit.maxTime = std::max(settings.tableSplit.maxTime, NmTimeStamp::CmTimeSpan());
    return settings;
}

}  // namespace

// The members are initialized in the order of their declaration, and each of the last three builds
// on the one before. `configuration` must therefore stay declared before `tableDatabase`, and that
// before `catalogue`. The parameter `settings` has been moved from and is not read again.
CmEngineContext::CmEngineContext(SmDatabaseConfiguration settings, const SmEngineServices& services)
    : SmEngineServices(services),
      configuration(Normalize(std::move(settings))),
      tableDatabase(MakeTableDatabase(configuration.tableDatabase, services.events)),
      catalogue(services.events, OrVoid(tableDatabase)) {}

std::unique_ptr<CmTable> CmEngineContext::CreateTable(std::shared_ptr<CmTableBank> tableBank) {
    return std::make_unique<CmTable>(configuration.diskUtilization, configuration.certificate, events, dumps,
                                     std::move(tableBank));
}

void CmEngineContext::WaitAndReserve(TableReservationsScope& scope, const std::string& name) {
    // A free name needs no note about waiting, so the usual case ends here.
    if (scope.TryReserveTable(name)) return;
    const CmNameSet* const held = CmHeldImportsScope::GetHeldByCaller();
    const auto endWait = [this](const CmNameSet* importer) {
        const NmThread::CmScopedCriticalSectionLock lock(mainLock);
        mImporterWaits.erase(importer);
    };
    // Serves as a scope guard: it removes the note on return and on an exception. It exists before
    // the note is made, so no note can be left behind. For a caller without imports the pointer is
    // null, and the deleter is not called.
    const std::unique_ptr<const CmNameSet, decltype(endWait)> wait(held, endWait);
    // The note must be there before the wait starts. Otherwise two importers that wait for each
    // other could both look for the other's note in vain.
    if (held != nullptr) {
        const NmThread::CmScopedCriticalSectionLock lock(mainLock);
        mImporterWaits[held] = name;
    }
    // The main lock is free during the wait, since closing a writer needs it. The wait is given up
    // only while the name is being imported, because any other reservation ends without a client's
    // help.
    scope.ReserveTable(name, SmWait::Yes,
                       [&] { return IsBeingImported(name) && (repairInfo.IsStopRequested() || WaitsForItself(held)); });
}

// Detects a deadlock between clients that import tables. Starting with the given client, it looks for the client that
// imports the wanted table, then for the table that this one waits for, and so on. The result is true if that leads
// back to the first client. The number of steps is limited because the chain may end in a cycle of other clients.
bool CmEngineContext::WaitsForItself(const CmNameSet* importer) const {
    const NmThread::CmScopedCriticalSectionLock lock(mainLock);
    // A caller without imports passes null, which is never a key here. The loop then does not run,
    // and the null pointer is not used.
    auto wait = mImporterWaits.find(importer);
    // Say A imports `Gate` and wants `Door`, while B imports `Door` and wants `Gate`. Starting
    // with A, the first step finds that A does not import `Door` and moves on to B. The second
    // finds that A imports `Gate` and returns true. If the importer of a wanted table is not
    // waiting itself, the chain ends and there is no deadlock.
    for (std::size_t step = 0; step < mImporterWaits.size() && wait != mImporterWaits.end(); ++step) {
        const std::string& wanted = wait->second;
        if (importer->contains(wanted)) return true;
        wait = std::find_if(mImporterWaits.begin(), mImporterWaits.end(),
                            [&](const auto& other) { return other.first->contains(wanted); });
    }
    return false;
}

bool CmEngineContext::IsBeingImported(const std::string& name) const {
    const NmThread::CmScopedCriticalSectionLock lock(mainLock);
    return imports.contains(name);
}

void CmEngineContext::CheckTableReserved(const std::string& name) const {
    if (!reservations.IsTableReserved(name)) RaiseFatalError("Table '" + name + "' was not reserved as expected.");
}

bool CmEngineContext::IsKnownTable(const std::string& name) const {
    // One lock for both questions, so that a table cannot leave the waiting ones for the registry
    // unseen between them.
    const NmThread::CmScopedCriticalSectionLock lock(mainLock);
    return tables.HasTable(name) || waitingTables.HasTable(name);
}

void CmEngineContext::CheckName(SmNamed kind, const std::string& name, const std::string& consequence) {
    const auto isCamera = [&] {
        const CmTablePtr table = tables.FindTable(name);
        // If a table has exactly this name, it alone decides, so the name of an archive is not
        // taken for a camera. Waiting tables and archives count only if there is no such table.
        return table ? table->IsLiveTable() : waitingTables.HasTable(name) || archiveMap.TableHasArchives(name);
    };
    const bool isBank = kind == SmNamed::Bank;
    if (isBank ? banks.IsWanted(name) : isCamera()) return;
    events.PostEvent({SmEventId::UnknownName, SmSeverity::Warning,
                      std::string("There is no ") + (isBank ? "bank" : "camera") + " '" + name + "'! " + consequence,
                      isBank ? name : "", "", isBank ? "" : name});
}

bool CmEngineContext::MayBeLocked(const std::string& camera) const {
    // Without a camera, a locked time of any camera counts, so the answer may be true although
    // this folder is not locked.
    if (camera.empty()) return archiveMap.HasLockedTime();
    return archiveMap.HasLockedTimeIn(camera, AllTime);
}

bool CmEngineContext::FollowsLater(const NmFile::CmDirectory& bank) const {
    return !stickers.GetDeletedCameras(bank).empty();
}

std::vector<std::string> CmEngineContext::ListLateBanks() const {
    std::vector<std::string> paths = banks.ListUnavailableBanks();
    for (const std::string& path : banks.ListBankPaths())
        if (FollowsLater(path)) paths.push_back(path);
    return paths;
}

void CmEngineContext::CheckBankIsInUse(const CmTable& table) const {
    const ImStorageBank* const bank = banks.FindBankByDirectory(table.GetParentPath());
    // Compares the objects and not only the paths. A bank that was removed and added again has the
    // same directory but is another object, and a table of the former one must still be refused.
    if (bank == nullptr || bank != table.GetStorageBank())
        NM_THROW(NmError::CmError, "Bank '" + table.GetParentPath() + "' is unavailable!");
}

void CmEngineContext::NoteFormerTable(const std::string& name, const CmTablePtr& table) {
    const NmThread::CmScopedCriticalSectionLock lock(mainLock);
    mFormerTables[name] = table;
}

CmTablePtr CmEngineContext::FindFormerTable(const std::string& name) const {
    const NmThread::CmScopedCriticalSectionLock lock(mainLock);
    // A present table comes before a noted one, and a noted one before the archives.
    if (const CmTablePtr played = tables.FindTable(name)) return played;
    // A note of null does not end the search. It goes on with the archives, as if there were no
    // note.
    if (const auto noted = mFormerTables.find(name); noted != mFormerTables.end() && noted->second)
        return noted->second;
    CmTablePtr newest;
    for (const std::string& archive : archiveMap.GetArchivesOfTable(name))
        if (const CmTablePtr table = tables.FindTable(archive))
            if (!newest || newest->GetRecordingPlace() < table->GetRecordingPlace()) newest = table;
    return newest;
}

std::set<NmTimeStamp::CmTimeStamp> CmEngineContext::GetPlacesOfArchives(const std::string& camera,
                                                                        const ImStorageBank* bank) const {
    std::set<NmTimeStamp::CmTimeStamp> places;
    for (const std::string& name : archiveMap.GetArchivesOfTable(camera)) {
        const CmTablePtr table = tables.FindTable(name);
        if (table && (bank == nullptr || table->GetStorageBank() == bank)) places.insert(table->GetRecordingPlace());
    }
    return places;
}

void CmEngineContext::ApplyBankConfiguration(const SmBankConfigurationUpdate& update, SmMissingBank missing) {
    // Held while the configuration is applied, so updates of one bank follow each other and those
    // of other banks go on. It comes before the main lock in the lock order, so the caller must
    // not hold that.
    const NmThread::CmScopedCriticalSectionLock bankWriteLock(bankWriteLocks.Get(update.path));
    banks.ApplyConfiguration(update, missing);
}

void CmEngineContext::CheckLimits(const NmFile::CmDirectory& directory) {
    const ImStorageBank* const bank = banks.FindBankByDirectory(directory);
    if (bank == nullptr || !bank->IsWritable()) return;
    constexpr SmEventId id = SmEventId::LimitsWithoutSplit;
    // Zero stands for no limit, here and in the split settings. A bank with a maximum size gets
    // the warning if both split settings are zero, and one of them is enough to avoid it.
    const bool hasLimits = bank->GetMaximumSize() != 0 || bank->GetMaximumTime() != NmTimeStamp::CmTimeSpan();
    const bool splits =
        configuration.tableSplit.maxSize != 0 || configuration.tableSplit.maxTime != NmTimeStamp::CmTimeSpan();
    if (!hasLimits || splits) {
        // The event with the same id but less severity answers an earlier warning. It is posted
        // only if that problem is on record, so a bank without one causes no event.
        if (events.GetProblems().Has(id, directory))
            events.PostEvent(
                bank->CreateEvent(id, SmSeverity::Info, "The bank '" + bank->GetPath() + "' has no limits."));
        return;
    }
    events.PostEvent(bank->CreateEvent(
        id, SmSeverity::Warning,
        "The bank '" + bank->GetPath() +
            "' has limits, but they delete archives only, and the server has no 'table_split'! So a camera's newest day "
            "always stays."));
}

// With the places 10 ms and 11 ms taken, a wish for 10 ms gives 12 ms. The set is finite, so the
// search ends.
NmTimeStamp::CmTimeStamp FindFreePlace(NmTimeStamp::CmTimeStamp place,
                                       const std::set<NmTimeStamp::CmTimeStamp>& taken) {
    while (taken.contains(place)) place += NmTimeStamp::CmTimeSpan::FromMilliseconds(1);
    return place;
}

void EnsureWritable(const ImStorageBank& bank) {
    if (!bank.IsWritable()) NM_THROW(NmError::CmError, "The bank '" + bank.GetPath() + "' is a read only directory!");
}

void CmEngineContext::PostBankEvent(const NmFile::CmDirectory& directory, SmEventId id, SmSeverity severity,
                                    const std::string& message) {
    if (const ImStorageBank* const bank = banks.FindBankByDirectory(directory))
        events.PostEvent(bank->CreateEvent(id, severity, message));
}

}  // namespace NmDatabase
