#include "Database/Session/Call.h"

#include <string_view>

#include "Database/Errors/CodedErrors.h"
#include "Database/Events/DatabaseTrace.h"
#include "Database/Operations/RequestError.h"
#include "Primitives/Error/Attempt.h"

using NmError::CmError;

namespace NmDatabase {
namespace {

SmCallDescription Describe(const SmCall& call) {
    const auto text = [](const std::string* string) { return string != nullptr ? string->c_str() : nullptr; };
    return {{static_cast<std::uint32_t>(call.tableId), call.column, static_cast<std::uint32_t>(call.id)},
            {text(call.name), text(call.other), nullptr},
            call.path};
}

std::string GetPlaceholder(std::string_view key, const SmCall& call) {
    if (key == "name") return *call.name;
    if (key == "other") return *call.other;
    if (key == "path") return call.path->GetPath();
    if (key == "time") return call.time->GetAsString();
    if (key == "table") return call.table->GetName();
    return std::to_string(call.id);
}

std::string Expand(std::string_view pattern, const SmCall& call) {
    std::string text;
    for (std::size_t open = pattern.find('{'); open != std::string_view::npos; open = pattern.find('{')) {
        const std::size_t close = pattern.find('}', open);
        text.append(pattern.substr(0, open)).append(GetPlaceholder(pattern.substr(open + 1, close - open - 1), call));
        pattern.remove_prefix(close + 1);
    }
    return text.append(pattern);
}

std::string GetTableName(const SmCall& call) {
    if (call.table != nullptr) return call.table->GetName();
    return call.name != nullptr ? *call.name : "Unknown";
}

std::string GetPrefix(const SmSessionOperation& operation, const SmFailureEvent& event, const SmCall& call) {
    if (event.prefix != StandardPrefix) return Expand(event.prefix, call);
    if (operation.fields != SmEventFields::TableName) return DescribeRequestFailure(*event.id);
    if (call.time == nullptr) return DescribeRequestFailure(*event.id, GetTableName(call));
    return DescribeRequestFailure(*event.id, GetTableName(call), call.time->GetAsString());
}

template <class Error>
[[noreturn]] void Throw(const SmCallSite& site, const SmCall& call, const CmError& cause) {
    const SmFailureError& error = site.GetOperation().error;
    throw Error(site.GetLocation(), Expand(error.message, call), static_cast<typename Error::SmCode>(error.code),
                cause);
}

}  // namespace

std::string SmCallSite::GetLocation() const {
    return std::string(GetOperation().name) + " (line " + file + ", " + std::to_string(line) + ")";
}

void ThrowServerStopping(const SmCallSite& site) {
    throw CmRequestError(site.GetLocation(), "Request refused, server stopping", CmRequestError::ServerStopping);
}

CmServerClient::CmCallScope::CmCallScope(const CmServerClient& session, const SmCallSite& site, const SmCall& call)
    : mSession(session), mSite(site), mCall(call), mImports(call.open->imports) {
    TraceServerClientCallStart(&session, site.GetOperation().name, Describe(call));
    if (session.mServices.counters != nullptr) mStopwatch.emplace();
}

CmServerClient::CmCallScope::~CmCallScope() {
    if (mStopwatch)
        mSession.mServices.counters->UpdateCallCounters(
            mSite.row, static_cast<std::uint64_t>(mStopwatch->GetElapsedMilliseconds()));
    NmError::Attempt([this] { TraceServerClientCallStop(&mSession, mSite.GetOperation().name, Describe(mCall)); });
}

void CmServerClient::PostFailureEvent(const SmCallSite& site, const SmCall& call, const CmError& cause) {
    const SmSessionOperation& operation = site.GetOperation();
    const SmFailureEvent& tableEvent = call.event != nullptr ? *call.event : operation.tableEvent;
    const bool ofTable = call.table != nullptr && tableEvent.id;
    const SmFailureEvent& event = ofTable || call.event != nullptr ? tableEvent : operation.event;
    if (!event.id) return;

    const std::string message = GetPrefix(operation, event, call) + cause.GetDescription();
    if (ofTable) return mServices.events.PostEvent(call.table->MakeEvent(*event.id, SmSeverity::Error, message));
    const bool withBankId = operation.fields == SmEventFields::DirectoryAndBankId;
    const bool withDirectory = withBankId || operation.fields == SmEventFields::Directory;
    mServices.events.PostEvent({*event.id, SmSeverity::Error, message, withDirectory ? *call.path : CmDirectory(),
                                withBankId ? mDatabase.Public_GetStorageIdOfBank(*call.path) : "",
                                operation.fields == SmEventFields::TableName ? GetTableName(call) : ""});
}

void CmServerClient::Fail(const SmCallSite& site, const SmCall& call, const CmError& cause) {
    const SmSessionOperation& operation = site.GetOperation();
    PostFailureEvent(site, call, cause);
    // A full disk is still there.
    if (operation.checksBanks && dynamic_cast<const CmWriteCursorNoDiskSpaceError*>(&cause) == nullptr)
        mDatabase.Public_CheckBankAvailability();

    if (operation.passesWriteCursorError && dynamic_cast<const CmTableWriteCursorError*>(&cause) != nullptr) throw;
    if (!operation.error.kind) throw;
    switch (*operation.error.kind) {
        case SmClientErrorKind::TableReadCursor:
            Throw<CmClientTableReadCursorError>(site, call, cause);
        case SmClientErrorKind::TableWriteCursor:
            Throw<CmClientTableWriteCursorError>(site, call, cause);
        case SmClientErrorKind::Table:
            Throw<CmClientTableError>(site, call, cause);
        case SmClientErrorKind::TableDumpReader:
            Throw<CmClientTableDumpReaderError>(site, call, cause);
        case SmClientErrorKind::TableDumpWriter:
            Throw<CmClientTableDumpWriterError>(site, call, cause);
        default:
            Throw<CmClientConnectionError>(site, call, cause);
    }
}

}  // namespace NmDatabase
