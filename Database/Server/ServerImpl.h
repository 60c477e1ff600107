// The life cycle behind CmServer.
//
// The state goes from Created to Running under the session lock, which Start holds throughout. Stop takes it to
// Stopping without that lock, so that exactly one caller does the stopping, and sessions see it at once. After the
// grace period Stop takes the lock, closes the sessions, stops the workers and returns to Created. A session never
// takes the session lock, so Stop can wait for a call while it holds it.
//
// The log and the event queue live as long as the object. Everything else is created for each run.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "Database/Bank/RepairInfo.h"
#include "Database/Events/EventQueue.h"
#include "Database/Server/EventLogger.h"
#include "Database/Server/Server.h"
#include "Database/Server/ServerConfiguration.h"
#include "Database/Session/SessionServices.h"

namespace NmDatabase {

class CmServerClient;

class CmServerImpl final : public ImServer {
public:
    CmServerImpl();
    ~CmServerImpl() override;
    CmServerImpl(const CmServerImpl&) = delete;
    CmServerImpl& operator=(const CmServerImpl&) = delete;

    void Start(const CmServerConfiguration& configuration, SmMaintenance maintenance);
    // Logs why a document cannot be read. Never throws.
    void LogRefusal(const SmLoggingSettings& logging, const NmError::CmError& error);
    // Returns true if a start has failed whose end would wait for a disk that does not answer. Then call
    // FinishFailedStart on a thread that can wait, and start another object.
    bool IsWaitingForDisk() const { return mIsWaitingForDisk; }
    void FinishFailedStart();
    void Stop();
    std::uint16_t GetPort() const;
    CmDirectConnection Connect();
    void Disconnect(const CmDirectConnection& connection);
    std::size_t GetDirectConnectionCount() const;
    static std::string GetVersionText();

    bool IsStopping() const override { return mState == SmState::Stopping; }
    void RemoveEventListeners() override { mEvents.RemoveOwnedListeners(); }

private:
    enum class SmState { Created, Running, Stopping };
    struct SmRun;
    struct SmStopStep {
        const char* name;
        std::function<void()> stop;
    };

    // Does nothing if the path is empty.
    void OpenLog(SmLoggingSettings settings);
    void LogFailedStart(const NmError::CmError& error);
    void OpenDatabase(SmRun& run);
    void StartWorkers(SmRun& run);
    void RaiseFileHandlesLimit(std::uint32_t wanted);
    SmSessionServices GetSessionServices(SmRun& run);

    void WaitForDirectConnections();
    // Each step may run whether or not its part has been started.
    static std::vector<SmStopStep> GetStopSteps(SmRun& run);
    void ReturnToCreated() NM_REQUIRES(mSessionLock);
    void PostStopEvent(const std::string& message);

    std::atomic<SmState> mState{SmState::Created};
    std::atomic<bool> mIsWaitingForDisk{false};
    SmRepairInfo mRepairInfo;  // Its stop request cuts long operations of the engine short.
    CmEventLogger mLogger;
    CmEventQueue mEvents{mLogger, /*historyLimit=*/0};
    mutable NmThread::CmCriticalSection mSessionLock;
    std::unique_ptr<SmRun> mRun NM_GUARDED_BY(mSessionLock);
    std::vector<std::shared_ptr<CmServerClient>> mDirectConnections NM_GUARDED_BY(mSessionLock);
};

}  // namespace NmDatabase
