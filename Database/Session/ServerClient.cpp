// The life of a session, and its operations on events, banks and directories.
#include "Database/Session/ServerClient.h"

#include <algorithm>
#include <exception>

#include "Database/Session/Call.h"
#include "Primitives/Thread/Deadline.h"

using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase {

std::unique_ptr<ImDirectRequestHandler> CmServerClient::Clone() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return std::make_unique<CmServerClient>(mServices, mClosed);
}

void CmServerClient::Close() {
    const CmScopedCriticalSectionLock lock(mLock);
    if (std::exchange(mClosed, true)) return;
    const CmHeldImportsScope imports(mOpen.imports);
    // The client is gone, so an event is the only way to report a failure.
    const auto attempt = [this](SmEventId id, const char* text, const auto& getTable, const auto& close) {
        try {
            try {
                close();
            } catch (const NmError::CmError& error) {
                PostTableErrorEvent(mServices.events, getTable(), id, text, error);
            } catch (const std::exception& error) {
                mServices.events.LogError(std::string(text) + ": " + error.what());
            }
        } catch (const std::exception&) {
            // There is no memory for the report. The rest must be closed anyway.
        }
    };
    for (const auto& each : mOpen.cursors.TakeAll())
        attempt(
            SmEventId::CloseTableCursorFailed, "Closing a cursor of an ended session failed",
            [&] { return each.second.table->GetName(); }, [&] { CloseCursorEntry(each.second); });
    for (const auto& each : mOpen.tables.TakeAll()) {
        const bool endsBuffering = mOpen.buffering.contains(each.first);
        attempt(
            SmEventId::CloseTableFailed, "Closing a table of an ended session failed",
            [&] { return each.second->GetName(); }, [&] { mDatabase.Public_CloseTable(each.second, endsBuffering); });
    }
    for (const auto& each : mOpen.dumps.TakeAll()) {
        const SmOpenDump& dump = each.second;
        attempt(
            SmEventId::CloseDumpFailed, "Closing a dump of an ended session failed", [&] { return dump.tableName; },
            [&] {
                if (dump.reader) return mDatabase.Public_CloseTableDumpReader(dump.tableName, dump.reader.get());
                mDatabase.Public_CloseTableDumpWriterOnly(dump.tableName, dump.writer.get());
            });
    }
    mEventHandler.StopListening();
}

// --- Events ---

void CmServerClient::ServerStopping() {
    Run(THIS_OPERATION, {}, [&] { mServices.server.RemoveEventListeners(); });
}

void CmServerClient::StartListeningForEvents(std::uint32_t maxQueuedEvents, const std::set<std::int32_t>& eventIds) {
    Run(THIS_OPERATION, {}, [&] {
        if (mEventHandler.IsListening())
            NM_THROW(CmClientConnectionError, "Duplicate start on the same connection.",
                     CmClientConnectionError::AlreadyListening);
        mEventHandler.StartListening(maxQueuedEvents, eventIds);
    });
}

void CmServerClient::StopListeningForEvents() {
    Run(THIS_OPERATION, {}, [&] { mEventHandler.StopListening(); });
}

CmDatabaseEvent CmServerClient::GetEvent(std::uint32_t timeoutMilliseconds, const std::function<bool()>& isAbandoned) {
    // Nothing wakes a session that does not listen, or one whose peer has left, so the wait is cut into steps.
    static constexpr std::int64_t LongestStepMilliseconds = 200;
    return Run(THIS_OPERATION, {}, [&] {
        const auto deadline =
            NmThread::CmDeadline::After(NmTimeStamp::CmTimeSpan::FromMilliseconds(timeoutMilliseconds));
        for (CmDatabaseEvent event;;) {
            const auto step =
                std::clamp<std::int64_t>(deadline.GetRemaining().GetMilliseconds(), 1, LongestStepMilliseconds);
            mEventHandler.WaitForEvent(event, std::min(timeoutMilliseconds, static_cast<std::uint32_t>(step)));
            if (event.GetId() != SmEventId::WaitTimedOut || deadline.IsOver()) return event;
            if (mServices.server.IsStopping() || (isAbandoned && isAbandoned())) mEventHandler.OnRemoved();
        }
    });
}

// --- Banks and directories ---

std::vector<std::string> CmServerClient::ListBanks() {
    return Run(THIS_OPERATION, {}, [&] { return mDatabase.Public_ListBanks(); });
}

bool CmServerClient::Client_HasTables(const CmDirectory& bank) {
    return Run(THIS_OPERATION, {.path = &bank}, [&] { return mDatabase.Public_HasTables(bank); });
}

bool CmServerClient::BankHasData(const CmDirectory& bank) {
    return Run(THIS_OPERATION, {.path = &bank}, [&] { return mDatabase.Public_BankHasData(bank); });
}

void CmServerClient::AddBank(const SmBankInfo& info) {
    const CmDirectory bank(info.path);
    Run(THIS_OPERATION, {.path = &bank}, [&] { mDatabase.Public_AddBank(info); });
}

void CmServerClient::RemoveBank(const CmDirectory& bank, SmBankFiles files) {
    Run(THIS_OPERATION, {.path = &bank}, [&] { mDatabase.Public_RemoveBank(bank, files); });
}

bool CmServerClient::VerifyDirectoryAsBank(const CmDirectory& directory, SmProbe probe) {
    return Run(THIS_OPERATION, {.path = &directory},
               [&] { return mDatabase.Public_VerifyDirectoryAsBank(directory, probe); });
}

bool CmServerClient::VerifyDirectoryAsNewBank(const CmDirectory& directory) {
    return Run(THIS_OPERATION, {.path = &directory},
               [&] { return mDatabase.Public_VerifyDirectoryAsNewBank(directory); });
}

bool CmServerClient::VerifyDirectoryExistence(const CmDirectory& directory) {
    return Run(THIS_OPERATION, {.path = &directory},
               [&] { return mDatabase.Public_VerifyDirectoryExistence(directory); });
}

void CmServerClient::SetMasterPasswordOfBank(const CmDirectory& bank, const std::string& password) {
    Run(THIS_OPERATION, {.path = &bank}, [&] { mDatabase.Public_SetMasterPasswordOfBank(bank, password); });
}

bool CmServerClient::IsBankMasterPasswordValid(const std::string& password, const std::string& bankPath) {
    const CmDirectory bank(bankPath);
    return Run(THIS_OPERATION, {.path = &bank},
               [&] { return mDatabase.Public_IsBankMasterPasswordValid(bank, password); });
}

void CmServerClient::TriggerArchivingOfBank(const std::string& bankPath) {
    const CmDirectory bank(bankPath);
    Run(THIS_OPERATION, {.path = &bank}, [&] { mDatabase.Public_TriggerArchivingOfBank(bank); });
}

void CmServerClient::MakeDirectory(const CmDirectory& directory) {
    Run(THIS_OPERATION, {.path = &directory}, [&] { mDatabase.Public_MakeDirectory(directory); });
}

std::list<std::string> CmServerClient::ListDirectories(const CmDirectory& parent) {
    return Run(THIS_OPERATION, {.path = &parent}, [&] {
        std::list<std::string> paths;
        for (const CmDirectory& each : mDatabase.Public_ListDirectories(parent)) paths.push_back(each.GetPath());
        return paths;
    });
}

std::vector<SmBankStatus> CmServerClient::ListBankStatus() {
    return Run(THIS_OPERATION, {}, [&] { return mDatabase.Public_ListBankStatus(); });
}

std::list<SmFilesystemDiskUsage> CmServerClient::ListFilesystemDiskUsage() {
    return Run(THIS_OPERATION, {}, [&] { return mDatabase.Public_ListFilesystemDiskUsage(); });
}

SmBankDiskUsage CmServerClient::GetDiskUsageOfBank(const std::string& bankPath) {
    const CmDirectory bank(bankPath);
    return Run(THIS_OPERATION, {.path = &bank}, [&] { return mDatabase.Public_GetBankDiskUsage(bank); });
}

std::string CmServerClient::GetArchiveInfo() {
    return Run(THIS_OPERATION, {}, [&] { return mDatabase.Public_GetArchiveInfo(); });
}

std::string CmServerClient::GetRepairInfo() {
    return Run(THIS_OPERATION, {}, [&] { return mDatabase.Public_GetRepairInfo(); });
}

void CmServerClient::ApplyConfiguration(const std::string& document) {
    Run(THIS_OPERATION, {}, [&] { mDatabase.Public_ApplyConfiguration(document, SmMissingBank::KeepUpdate); });
}

}  // namespace NmDatabase
