/*
 * Maps the host's connect, start, read and stop calls onto one search session, which runs in this
 * process or behind a server's port. StartSearch makes a queue that the session fills and
 * GetSearchResult empties, until a null item, an error item or a Break ends the search. A non-null
 * mResultQueue means that a search is in progress, and configuration updates that arrive meanwhile
 * wait for the next one. Break sets a signal and ends the session's search, which also wakes a
 * host that is waiting for a result.
 */
#include "Toolkits/MetadataSearch/Clients/SearchSourceToolkit.h"

#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/MetadataSearch/Clients/RemoteSearchSession.h"
#include "Toolkits/MetadataSearch/Results/QueryError.h"

namespace NmToolkit {
namespace {

using NmThread::CmDeadline;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSpan;
using CmReadError = CmStreamError<ImStreamError::Read>;

constexpr auto DefaultAnswerTimeout = CmTimeSpan::FromSeconds(10), NoLimit = CmTimeSpan::FromMilliseconds(-1);

[[noreturn]] void ThrowBreak() {
    throw CmBreakError<ImBreakError::Requested>("Getting search result was requested to stop before it was done!");
}

}  // namespace

void CmSearchSourceToolkit::Break() {
    mBreak.Set();
    // The shared copy keeps the session alive here even if Disconnect drops it at the same moment.
    if (const auto session = GetSession()) session->End();
}

void CmSearchSourceToolkit::Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                                    std::uint64_t timeout) {
    if (GetSession()) return;
    try {
        const SmClientSettings settings = ReadClientSettings(mDescription, SmClientKind::Search);
        mMaxQueueSize = settings.maxQueueSize;
        mAnswerTimeout = ToTimeout(static_cast<std::int64_t>(timeout));
        // The connect timeout also limits later answers: 3000 milliseconds gives 3 seconds, and 0
        // gives the default of 10. A direct server replaces either with NoLimit.
        if (mAnswerTimeout <= CmTimeSpan()) mAnswerTimeout = DefaultAnswerTimeout;
        if (settings.server.isDirect) mAnswerTimeout = NoLimit;
        // The session is published once it is fully configured, so other calls do not see a
        // half-prepared one.
        SetSession(CreateSession(settings, requested, static_cast<std::int64_t>(timeout)));
        provided = requested;
    } catch (...) {
        Disconnect();
        RethrowAsConnectFailure("Error connecting search source toolkit!");
    }
}

std::unique_ptr<ImSearchSession> CmSearchSourceToolkit::CreateSession(const SmClientSettings& settings,
                                                                      const std::set<std::string>& requested,
                                                                      std::int64_t timeout) {
    if (settings.server.isDirect) {
        auto session = std::make_unique<CmSearchSession>(mRegistry.GetCollection(settings.server.host),
                                                         settings.declarations, requested);
        ApplyPendingConfigurationUpdates(*session);
        return session;
    }
    auto ownedConnection =
        std::make_unique<CmClientConnection>(settings.server, timeout, mBreak, NmSocket::SmPeerMust::Read);
    // Ownership moves into the session below, which keeps the object alive while this reference is
    // used.
    CmClientConnection& connection = *ownedConnection;
    // One deadline covers the exchange of the configuration and all pending updates together, not
    // each of them.
    if (timeout > 0) connection.SetDeadline(CmDeadline::After(ToTimeout(timeout)));
    auto session =
        std::make_unique<CmRemoteSearchSession>(std::move(ownedConnection), settings.declarations, requested);
    ApplyPendingConfigurationUpdates(*session);
    // A search may take longer than connecting, so the deadline is lifted; later updates get their
    // own limit.
    connection.SetDeadline(CmDeadline::Never());
    session->SetUpdateTimeout(mAnswerTimeout);
    return session;
}

void CmSearchSourceToolkit::ConnectSimple(std::uint64_t timeout) {
    std::set<std::string> provided;
    Connect({}, provided, timeout);
}

void CmSearchSourceToolkit::Disconnect() {
    SetSession(nullptr);
    mResultQueue.reset();
}

void CmSearchSourceToolkit::UpdateConfigurationList(const ConfigurationList& settings) {
    mPendingUpdates.insert(mPendingUpdates.end(), settings.begin(), settings.end());
    // During a search the updates stay pending. A remote session would join its receive thread
    // first, and that thread may be waiting for room in the queue that only this caller empties.
    if (const auto session = GetSession(); session && !mResultQueue) ApplyPendingConfigurationUpdates(*session);
}

void CmSearchSourceToolkit::UpdateConfiguration(const std::string& name, const std::string& value) {
    UpdateConfigurationList({{name, value}});
}

void CmSearchSourceToolkit::ApplyPendingConfigurationUpdates(ImSearchSession& session) {
    // An update that fails stays pending, so that no later search runs without it.
    for (; !mPendingUpdates.empty(); mPendingUpdates.pop_front())
        session.UpdateConfiguration(mPendingUpdates.front().first, mPendingUpdates.front().second);
}

void CmSearchSourceToolkit::StartSearch(std::int64_t begin, std::int64_t end, std::uint32_t maximum) {
    const auto session = RequireSession("Cannot start the search when not connected!");
    if (mResultQueue) return;
    try {
        ApplyPendingConfigurationUpdates(*session);
        auto queue = std::make_shared<CmDataQueue>(mMaxQueueSize);
        session->Start(begin, end, maximum, queue);
        // Set after Start has succeeded, so a failed start does not count as a search in progress
        // and can be repeated.
        mResultQueue = std::move(queue);
    } catch (const NmError::CmError& error) {
        throw CmReadError(error.GetDescription());
    }
    if (mBreak.IsSet()) session->End();  // An earlier Break could not reach this search.
}

void CmSearchSourceToolkit::StopSearch() {
    const auto session = RequireSession("Cannot stop the search when not connected!");
    if (!mResultQueue) return;
    if (mBreak.IsSet()) ThrowBreak();
    try {
        // This just requests the stop. Results that are already under way still arrive and are
        // discarded by the loop below.
        session->Stop();
    } catch (const NmError::CmError& error) {
        EndSearch(*session);
        throw CmReadError(error.GetDescription());
    } catch (...) {
        EndSearch(*session);
        throw;
    }
    const CmDeadline deadline = CmDeadline::After(mAnswerTimeout);
    // The loop ends normally when GetSearchResult returns false at the end mark. A timeout returns
    // true with a null result; deleting that is harmless, and the deadline check then ends the
    // search with an error. The deadline is shared, so a server that keeps sending results cannot
    // prolong it.
    for (ImData* result = nullptr; GetSearchResult(result, deadline.GetRemaining().GetMilliseconds());) {
        delete result;
        if (!deadline.IsOver()) continue;
        EndSearch(*session);
        throw CmReadError("The server did not end the search in time!");
    }
}

bool CmSearchSourceToolkit::GetSearchResult(ImData*& result, std::int64_t timeout) {
    result = nullptr;
    if (mBreak.IsSet()) ThrowBreak();
    const auto session = RequireSession("The toolkit must be connected before search results can be retrieved!");
    if (!mResultQueue)
        throw CmInvalidOperationError<ImInvalidOperationError::InLiveMode>("GetSearchResult",
                                                                           "Search has not been started!");
    std::unique_ptr<ImData> item;
    const auto outcome = mResultQueue->Take(item, CmDeadline::After(ToTimeout(timeout)));
    // Break also makes the receive thread fail, and that error may have arrived first.
    if (outcome == CmDataQueue::SmOutcome::Cancelled || mBreak.IsSet()) ThrowBreak();
    // True with a null result tells the caller that nothing came in time but the search goes on.
    if (outcome == CmDataQueue::SmOutcome::TimedOut) return true;
    // The null item is the end mark, so the search is closed and a new one can be started.
    if (!item) {
        EndSearch(*session);
        return false;
    }
    if (const auto error = GetQueryErrorText(*item)) {
        EndSearch(*session);
        throw CmReadError(*error);
    }
    // The caller now owns the item and must delete it, as StopSearch does.
    result = item.release();
    return true;
}

void CmSearchSourceToolkit::EndSearch(ImSearchSession& session) {
    session.End();
    // Without the queue no search is in progress: StartSearch and immediate configuration updates
    // are possible again, while the session itself is kept.
    mResultQueue.reset();
}

std::shared_ptr<ImSearchSession> CmSearchSourceToolkit::GetSession() {
    const CmScopedCriticalSectionLock lock(mSection);
    return mSession;
}

std::shared_ptr<ImSearchSession> CmSearchSourceToolkit::RequireSession(const char* details) {
    auto session = GetSession();
    // Checks the same copy that is returned, so the session cannot vanish between the check and
    // its use.
    if (!session) throw CmNotConnectedError<ImNotConnectedError::NotConnected>(details);
    return session;
}

void CmSearchSourceToolkit::SetSession(std::shared_ptr<ImSearchSession> session) {
    // The old session leaves with the parameter, so it is destroyed outside the lock.
    const CmScopedCriticalSectionLock lock(mSection);
    mSession.swap(session);
}

}  // namespace NmToolkit
