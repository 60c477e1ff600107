// The frame around every operation of a session. Only this module's sources include it.
//
//     return Run(THIS_OPERATION, {.name = &name}, [&] { return mDatabase.Public_TableHasData(name); });
//
// The frame locks the session, traces and counts the call, refuses it while the server stops, and reports a failure as
// the operation's row in OperationTable.h says. It builds no text unless the call fails.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <type_traits>

#include "Database/Engine/Database.h"
#include "Database/Engine/HeldImports.h"
#include "Database/Session/OperationTable.h"
#include "Database/Session/ServerClient.h"
#include "Primitives/Common/Stopwatch.h"

namespace NmDatabase {

struct SmCallSite {
    const SmSessionOperation& GetOperation() const { return SessionOperations[row]; }
    // In the form of NM_LOCATION.
    std::string GetLocation() const;

    std::size_t row;
    const char* file;
    int line;
};

// The call site of the member function in which it is written.
#define THIS_OPERATION \
    SmCallSite { std::integral_constant<std::size_t, FindSessionOperation(__func__)>::value, __FILE__, __LINE__ }

// What is known about a call. The operation first sets those arguments that traces and failure texts mention, but never
// a password. The pointers are borrowed.
struct SmCall {
    static constexpr std::int32_t None = -1;

    CmTableId tableId = None;
    std::int32_t id = None;  // A cursor's or a dump's.
    CmColumnId column = static_cast<CmColumnId>(None);
    const std::string* name = nullptr;  // A table's or a column's.
    const std::string* other = nullptr;
    const NmFile::CmDirectory* path = nullptr;
    const NmTimeStamp::CmTimeStamp* time = nullptr;
    // The operation fills in these two as it goes.
    const CmTable* table = nullptr;
    const SmFailureEvent* event = nullptr;  // Replaces both events of the operation's row.
    SmOpenObjects* open = nullptr;          // Run fills this in, because it holds the lock.
};

// Looks up the call's table identifier, and notes the table in the call if it succeeds.
CmTable& FindTable(SmCall& call);

// Traces and counts a call, however it ends.
class CmServerClient::CmCallScope {
public:
    CmCallScope(const CmServerClient& session, const SmCallSite& site, const SmCall& call);
    ~CmCallScope();
    CmCallScope(const CmCallScope&) = delete;
    CmCallScope& operator=(const CmCallScope&) = delete;

private:
    const CmServerClient& mSession;
    const SmCallSite& mSite;
    const SmCall& mCall;
    const CmHeldImportsScope mImports;
    std::optional<NmCommon::CmStopwatch> mStopwatch;
};

[[noreturn]] void ThrowServerStopping(const SmCallSite& site);

template <class Work>
auto CmServerClient::Run(const SmCallSite& site, SmCall call, const Work& work) {
    const NmThread::CmScopedCriticalSectionLock lock(mLock);
    if (mClosed) ThrowServerStopping(site);
    call.open = &mOpen;
    const CmCallScope scope(*this, site, call);
    if (mServices.server.IsStopping()) ThrowServerStopping(site);
    try {
        if constexpr (std::is_invocable_v<Work, SmCall&>)
            return work(call);
        else
            return work();
    } catch (const NmError::CmError& cause) {
        Fail(site, call, cause);
    }
}

}  // namespace NmDatabase
