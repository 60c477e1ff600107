#include "Database/Engine/EngineContext.h"

#include "Database/Catalogue/TableDatabase.h"
#include "Database/Engine/HeldImports.h"
#include "Database/Errors/FatalError.h"

namespace NmDatabase {
namespace {

std::shared_ptr<ITableDatabase> MakeTableDatabase(const SmTableDatabaseSettings& settings) {
    if (settings.path.empty()) return std::make_shared<VoidTableDatabase>();
    CmDatabaseStorage::CreateDirectoryIfMissing(settings.path, SmRecursion::Recursive);
    return std::make_shared<TableDatabase>(settings.path, settings.pragmas);
}

}  // namespace

CmEngineContext::CmEngineContext(SmDatabaseConfiguration settings, const SmEngineServices& services)
    : SmEngineServices(services),
      configuration(std::move(settings)),
      catalogue(services.events, MakeTableDatabase(configuration.tableDatabase)) {}

std::unique_ptr<CmTable> CmEngineContext::CreateTable(std::shared_ptr<CmTableBank> tableBank) {
    return std::make_unique<CmTable>(configuration.diskUtilization, configuration.certificate, events, dumps,
                                     std::move(tableBank));
}

void CmEngineContext::WaitAndReserve(TableReservationsScope& scope, const std::string& name) {
    scope.ReserveTable(name, SmWait::Yes, [&] {
        return (repairInfo.IsStopRequested() || CmHeldImportsScope::IsHeldByCaller(name)) && IsBeingImported(name);
    });
}

bool CmEngineContext::IsBeingImported(const std::string& name) const {
    const NmThread::CmScopedCriticalSectionLock lock(mainLock);
    return imports.contains(name);
}

void CmEngineContext::CheckTableReserved(const std::string& name) const {
    if (!reservations.IsTableReserved(name)) RaiseFatalError("Table '" + name + "' was not reserved as expected.");
}

void CmEngineContext::PostBankEvent(const NmFile::CmDirectory& directory, SmEventId id, SmSeverity severity,
                                    const std::string& message) {
    if (const ImStorageBank* const bank = banks.FindBankByDirectory(directory))
        events.PostEvent(bank->CreateEvent(id, severity, message));
}

}  // namespace NmDatabase
