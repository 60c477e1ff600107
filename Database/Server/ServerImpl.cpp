#include "Database/Server/ServerImpl.h"

#include <algorithm>
#include <exception>
#include <optional>

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/Database.h"
#include "Database/Events/DatabaseTrace.h"
#include "Database/Server/PerformanceCounters.h"
#include "Database/Session/ServerClient.h"
#include "Database/SocketServer/SocketServer.h"
#include "Database/Workers/ArchiveTaskManager.h"
#include "Database/Workers/Monitors.h"
#include "Primitives/Process/Process.h"

using NmError::CmError;
using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {
namespace {

constexpr int BankAvailabilityPeriodSeconds = 60;
constexpr std::uint64_t GraceReportMilliseconds = 1000;

SmDatabaseConfiguration MakeDatabaseConfiguration(const CmServerConfiguration& server) {
    SmDatabaseConfiguration database;
    database.displayNames = server.useDescriptiveFolderNames ? SmDisplayNames::On : SmDisplayNames::Off;
    database.diskUtilization = server.diskUtilization;
    database.forceDeleteLimit = server.diskUsageMonitor.forceDeleteLimit;
    database.forceArchiveLimit = server.diskUsageMonitor.forceArchiveLimit;
    database.tableSplit = server.tableSplit;
    database.tableDatabase = server.tableDatabase;
    if (server.certificate)
        database.certificate = *server.certificate;
    else
        database.certificate.GenerateWhenFirstUsed("Sorvane Server Certificate");
    return database;
}

// A negative size arrives as a huge one, which would use up the host's threads. A pool refuses the size 0.
std::size_t GetPoolSize(std::uint64_t configured) { return static_cast<std::int64_t>(configured) < 0 ? 0 : configured; }

// Returns the failure of the work, or null. No exception may keep the server from running its remaining steps.
std::unique_ptr<CmError> CatchFailure(const std::function<void()>& work) {
    try {
        work();
        return nullptr;
    } catch (const CmError& error) {
        return std::unique_ptr<CmError>(error.Clone());
    } catch (const std::exception& error) {
        return std::make_unique<CmError>(NM_LOCATION, error.what());
    }
}

}  // namespace

// Everything that exists only from a start to the next stop.
struct CmServerImpl::SmRun final : ImSessionFactory {
    SmRun(CmServerImpl& owner, const CmServerConfiguration& settings, SmMaintenance mode, CmEventQueue& events,
          SmRepairInfo& repairInfo)
        : server(owner),
          configuration(settings),
          maintenance(mode),
          archiveMap(events),
          availabilityMonitor(repairInfo, NmTimeStamp::CmTimeSpan::FromSeconds(BankAvailabilityPeriodSeconds), events),
          diskSpaceMonitor(events),
          scheduleMonitor(events),
          deletePool(events),
          lowPriorityPool(events),
          highPriorityPool(events),
          socketServer(*this, events) {}

    std::unique_ptr<ImDirectRequestHandler> CreateSession() override {
        return std::make_unique<CmServerClient>(server.GetSessionServices(*this));
    }
    bool IsStopping() const override { return server.IsStopping(); }

    CmServerImpl& server;
    const CmServerConfiguration configuration;
    const SmMaintenance maintenance;
    std::optional<CmFilePerformanceCounterManager> counters;
    CmArchiveMap archiveMap;
    CmBankAvailabilityMonitor availabilityMonitor;
    CmDiskSpaceUsageMonitor diskSpaceMonitor;
    CmArchiveScheduleMonitor scheduleMonitor;
    CmDeleteThreadPool deletePool;
    CmArchiveThreadPool lowPriorityPool;
    CmArchiveThreadPool highPriorityPool;
    CmArchiveTaskManager taskManager{lowPriorityPool, highPriorityPool, deletePool};
    std::optional<CmDatabase> database;
    CmSocketServer socketServer;
};

CmServerImpl::CmServerImpl() {
    mLogger.SetProblems(mEvents.GetProblems());
    mEvents.AddListenerForAllEvents(&mLogger, SmListenerOwnership::NotOwned);
    RegisterDatabaseTraceProvider();
}

CmServerImpl::~CmServerImpl() {
    CatchFailure([this] { Stop(); });
    mEvents.RemoveAllListeners();
    UnregisterDatabaseTraceProvider();
}

std::string CmServerImpl::GetVersionText() { return "version: " SERVER_VERSION " (rev: " SERVER_REVISION ")"; }

// --- Starting ---

void CmServerImpl::Start(const CmServerConfiguration& configuration, SmMaintenance maintenance) {
    const auto refuseUnlessCreated = [this] {
        if (mState != SmState::Created)
            NM_THROW(CmServerError, "Error starting server. It is already running or it is stopping!",
                     CmServerError::WrongState);
    };
    refuseUnlessCreated();  // Without waiting for a Stop that holds the lock.
    const CmScopedCriticalSectionLock lock(mSessionLock);
    refuseUnlessCreated();
    if (configuration.server.installCrashHandlers) InstallAbortHandlers();

    mRun = std::make_unique<SmRun>(*this, configuration, maintenance, mEvents, mRepairInfo);
    SmRun& run = *mRun;
    const std::unique_ptr<CmError> failure = CatchFailure([&] {
        OpenLog(configuration.logging);
        mLogger.LogInfo("Starting " + GetVersionText());
        const SmLoggingSettings& logging = configuration.logging;
        if (!logging.path.empty() && configuration.performanceCounterMethod == FilePerformanceCounterMethod)
            run.counters.emplace(NmFile::CmFile(MakeAbsolutePath(logging.path), logging.prefix + ".prom"));
        CmSocketServer::CheckPort(configuration.socket);
        OpenDatabase(run);
        StartWorkers(run);
    });
    if (failure) {
        // Peers may have connected already, so their sessions must end as in a Stop.
        mState = SmState::Stopping;
        mRepairInfo.RequestStop();
        RemoveEventListeners();
        LogFailedStart(*failure);
        // The banks whose disks answer can be opened by the next start.
        mIsWaitingForDisk = run.database && run.database->IsOpeningBanks();
        if (mIsWaitingForDisk)
            run.database->ReleaseBanks();
        else
            FinishFailedStart();
        NM_THROW(CmServerError, "Error starting server", CmServerError::Start, *failure);
    }
    mLogger.LogInfo("Started server " + GetVersionText());
    mState = SmState::Running;
}

void CmServerImpl::OpenLog(SmLoggingSettings settings) {
    settings.path = MakeAbsolutePath(settings.path);
    if (!settings.path.empty()) mLogger.Open(settings);
}

void CmServerImpl::LogFailedStart(const CmError& error) {
    mLogger.LogInfo("Error starting server " + error.GetDescription());
}

void CmServerImpl::LogRefusal(const SmLoggingSettings& logging, const CmError& error) {
    const CmScopedCriticalSectionLock lock(mSessionLock);
    const bool isRunning = mState != SmState::Created;
    if (!isRunning) CatchFailure([&] { OpenLog(logging); });
    LogFailedStart(error);
    if (!isRunning) mLogger.Close();
}

void CmServerImpl::FinishFailedStart() {
    const CmScopedCriticalSectionLock lock(mSessionLock);
    for (const SmStopStep& step : GetStopSteps(*mRun)) CatchFailure(step.stop);
    ReturnToCreated();
}

void CmServerImpl::OpenDatabase(SmRun& run) {
    // No bank could be opened then, so this is a mistake in the document and not a problem of its banks.
    const SmTableDatabaseSettings& catalogue = run.configuration.tableDatabase;
    if (!run.configuration.bankPaths.empty() && !catalogue.path.empty()) {
        const std::string unknown = FindUnknownPragma(catalogue.pragmas);
        if (!unknown.empty())
            NM_THROW(CmServerError, "Invalid pragma configuration: SQLite does not know '" + unknown + "'!",
                     CmServerError::Start);
        if (!AreValidPragmas(catalogue.pragmas))
            NM_THROW(CmServerError,
                     "Invalid pragma configuration: the catalogue needs 'journal_mode' and 'synchronous', for example "
                     "'truncate' and 'FULL'!",
                     CmServerError::Start);
    }
    CmDatabase& database =
        run.database.emplace(MakeDatabaseConfiguration(run.configuration),
                             SmEngineServices{mEvents, run.archiveMap, run.scheduleMonitor, run.availabilityMonitor,
                                              run.taskManager, mRepairInfo});
    database.Open();
    for (const std::string& setting : run.configuration.ignoredSettings)
        mEvents.PostEvent({SmEventId::SettingIgnored, SmSeverity::Warning,
                           "The server's document sets '" + setting +
                               "', which is ignored! A client sets a bank's limits with request 10, and the bank keeps "
                               "them."});
    database.AddConfiguredBanks(run.configuration.bankPaths);
}

void CmServerImpl::StartWorkers(SmRun& run) {
    const CmServerConfiguration& configuration = run.configuration;
    CmDatabase& database = *run.database;
    if (run.maintenance == SmMaintenance::With) {
        RaiseFileHandlesLimit(configuration.diskUtilization.reservedFileHandles);
        database.StartRepairs();
        run.deletePool.Start(database, GetPoolSize(configuration.threadPools.deleteThreads));
        run.lowPriorityPool.Start(database, GetPoolSize(configuration.threadPools.lowPriorityArchiveThreads));
        run.highPriorityPool.Start(database, GetPoolSize(configuration.threadPools.highPriorityArchiveThreads));
        run.diskSpaceMonitor.Start(
            database, std::max(configuration.diskUsageMonitor.checkInterval, NmTimeStamp::CmTimeSpan::FromSeconds(1)));
        run.scheduleMonitor.Start(database);
    }
    run.availabilityMonitor.Start(database);
    // Last, because the first request of a peer may need any of the others.
    run.socketServer.Start(configuration.socket);
}

void CmServerImpl::RaiseFileHandlesLimit(std::uint32_t wanted) {
    using NmProcess::CmProcess;
    // Programs that the host starts inherit the limit, and some of them close that many descriptors one by one.
    constexpr std::uint32_t enough = 1 << 20;
    const int hardLimit = CmProcess::GetHardFileHandlesLimit();
    if (wanted == SmBlockFileSettings::AsManyFileHandlesAsAllowed)
        wanted = std::min(enough, static_cast<std::uint32_t>(hardLimit));
    const auto allowed = static_cast<int>(std::min<std::int64_t>(wanted, hardLimit));
    if (CmProcess::GetUpperFileHandlesLimit() < allowed) CmProcess::SetUpperFileHandlesLimit(allowed);
    if (static_cast<std::uint32_t>(allowed) < wanted)
        mLogger.LogInfo("The system allows only " + std::to_string(allowed) + " open files instead of " +
                        std::to_string(wanted));
}

std::uint16_t CmServerImpl::GetPort() const {
    const CmScopedCriticalSectionLock lock(mSessionLock);
    return mRun ? mRun->socketServer.GetPort() : 0;
}

// --- Sessions in this process ---

SmSessionServices CmServerImpl::GetSessionServices(SmRun& run) {
    return {mEvents, *run.database, *this, run.counters ? &*run.counters : nullptr};
}

CmDirectConnection CmServerImpl::Connect() {
    const CmScopedCriticalSectionLock lock(mSessionLock);
    if (mState != SmState::Running)
        NM_THROW(CmServerError, "Error connecting to server. It is not running!", CmServerError::WrongState);
    return mDirectConnections.emplace_back(std::make_shared<CmServerClient>(GetSessionServices(*mRun)));
}

void CmServerImpl::Disconnect(const CmDirectConnection& connection) {
    std::shared_ptr<CmServerClient> session;
    {
        const CmScopedCriticalSectionLock lock(mSessionLock);
        const auto found = std::find(mDirectConnections.begin(), mDirectConnections.end(), connection);
        if (found == mDirectConnections.end()) return;
        session = *found;
    }
    // Closing may wait for the disk, so other clients are not locked out. It stays listed, so Stop waits for it.
    session->Close();
    const CmScopedCriticalSectionLock lock(mSessionLock);
    std::erase(mDirectConnections, session);
}

std::size_t CmServerImpl::GetDirectConnectionCount() const {
    const CmScopedCriticalSectionLock lock(mSessionLock);
    return mDirectConnections.size();
}

// --- Stopping ---

void CmServerImpl::Stop() {
    if (SmState running = SmState::Running; !mState.compare_exchange_strong(running, SmState::Stopping)) return;
    mRepairInfo.RequestStop();

    std::unique_ptr<CmError> firstFailure;
    const auto attempt = [&](const std::function<void()>& step) {
        std::unique_ptr<CmError> failure = CatchFailure(step);
        if (failure) mLogger.LogError("Error stopping server! " + failure->GetDescription());
        if (!firstFailure) firstFailure = std::move(failure);
    };
    attempt([&] { PostStopEvent("Stopping server: Remove event listeners"); });
    attempt([&] { RemoveEventListeners(); });
    attempt([&] { WaitForDirectConnections(); });

    const CmScopedCriticalSectionLock lock(mSessionLock);
    attempt([&] {
        PostStopEvent("Stopping server: Disconnect direct connections: " + std::to_string(GetDirectConnectionCount()) +
                      " connections will be closed (must be zero)");
    });
    for (const auto& session : std::exchange(mDirectConnections, {})) attempt([&] { session->Close(); });
    for (const SmStopStep& step : GetStopSteps(*mRun)) {
        attempt([&] { PostStopEvent(std::string("Stopping server: ") + step.name); });
        attempt(step.stop);
    }
    attempt([&] { PostStopEvent("Server stopped!"); });
    ReturnToCreated();
    if (firstFailure) NM_THROW(CmServerError, "Error stopping server!", CmServerError::Stop, *firstFailure);
}

void CmServerImpl::WaitForDirectConnections() {
    const SmServerSettings settings = [this] {
        const CmScopedCriticalSectionLock lock(mSessionLock);
        return mRun->configuration.server;
    }();
    const std::uint32_t step = std::max(settings.clientShutdownGraceSleepMilliseconds, 1U);
    if (GetDirectConnectionCount() == 0) return;
    for (std::uint64_t elapsed = 0; elapsed < settings.clientShutdownGracePeriodMilliseconds; elapsed += step) {
        NmThread::CmThread::Sleep(step);
        const std::size_t count = GetDirectConnectionCount();
        if (count == 0) return;
        if (elapsed % GraceReportMilliseconds == 0)
            PostStopEvent("Stopping server: Waiting for connections to close: " + std::to_string(count) +
                          " still open");
    }
}

std::vector<CmServerImpl::SmStopStep> CmServerImpl::GetStopSteps(SmRun& run) {
    std::vector<SmStopStep> steps;
    steps.push_back({"Socket master thread", [&] { run.socketServer.Stop(); }});
    steps.push_back({"Bank availability monitor", [&] { run.availabilityMonitor.Stop(); }});
    if (run.maintenance == SmMaintenance::With) {
        steps.push_back({"Archive schedule monitor", [&] { run.scheduleMonitor.Stop(); }});
        steps.push_back({"Disk space usage monitor", [&] { run.diskSpaceMonitor.Stop(); }});
        steps.push_back({"High priority archive thread pool", [&] { run.highPriorityPool.Stop(); }});
        steps.push_back({"Low priority archive thread pool", [&] { run.lowPriorityPool.Stop(); }});
        steps.push_back({"Delete table thread pool", [&] { run.deletePool.Stop(); }});
        steps.push_back({"Repair thread", [&] {
                             if (run.database) run.database->StopRepairs();
                         }});
    }
    steps.push_back({"Close database", [&] { run.database.reset(); }});
    return steps;
}

void CmServerImpl::ReturnToCreated() {
    mRun.reset();
    mEvents.GetProblems().Clear();
    mLogger.Close();
    mRepairInfo.ClearStopRequest();
    mRepairInfo.ClearProgress();
    mState = SmState::Created;
}

void CmServerImpl::PostStopEvent(const std::string& message) {
    mEvents.PostEvent({SmEventId::StoppingServer, SmSeverity::Info, message});
}

}  // namespace NmDatabase
