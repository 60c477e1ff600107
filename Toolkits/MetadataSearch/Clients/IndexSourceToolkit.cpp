/*
 * Keeps an inner live source and an index feeder in step with the host's calls. Connect reads the
 * settings, picks a collection in this process or an HTTP connection, and connects a newly made
 * inner source. StartLiveStream creates the indexes before it starts the inner stream and the
 * feeder; StopLiveStream stops the inner stream, then the feeder, and then drops the queue.
 * Configuration updates take two ways: directly to the inner source, and through the queue to the
 * indexes, so that they keep their place among the items.
 */
#include "Toolkits/MetadataSearch/Clients/IndexSourceToolkit.h"

#include <algorithm>

#include "Primitives/Common/Strings.h"
#include "Toolkits/Framework/Configuration/WaitingUpdates.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

using NmThread::CmScopedCriticalSectionLock;
using CmNotConnected = CmNotConnectedError<ImNotConnectedError::NotConnected>;
using CmReadError = CmStreamError<ImStreamError::Read>;

bool IsIndexable(const ImData& item) {
    // Items that fail this test still reach the host; they are just not queued for the indexes.
    return item.GetBeginTimeStamp() > 0 && item.GetEndTimeStamp() > 0 && !dynamic_cast<const ImOutOfBandData*>(&item);
}

// A login token must not cross the network in the clear.
bool MustStayLocal(const SmClientSettings& settings, const std::string& key) {
    return !settings.server.isDirect &&
           std::any_of(settings.tokenUpdateKeys.begin(), settings.tokenUpdateKeys.end(),
                       [&key](const std::string& tokenKey) { return NmCommon::EqualsNoCase(key, tokenKey); });
}

}  // namespace

CmIndexSourceToolkit::~CmIndexSourceToolkit() {
    try {
        CmIndexSourceToolkit::Disconnect();
    } catch (const std::exception&) {
    }
}

void CmIndexSourceToolkit::Break() {
    // The lock keeps both objects alive during the calls below, because Release and StopFeeding
    // detach them under the same lock before destroying them.
    const CmScopedCriticalSectionLock lock(mSection);
    mBreak.Set();
    if (mInner) mInner->Break();
    if (mQueue) mQueue->WakeProducers();
}

void CmIndexSourceToolkit::ConsumeBreak() {
    if (mBreak.Reset()) mInnerBreakIsStale = true;
}

void CmIndexSourceToolkit::DiscardBreak() {
    mBreak.Reset();
    mInnerBreakIsStale = false;  // The inner source discards its own in the same calls.
}

void CmIndexSourceToolkit::Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                                   std::uint64_t timeout) {
    // A repeated Connect leaves the connection and `provided` as they are, and just uses up a
    // pending break.
    if (mInner) return ConsumeBreak();
    DiscardBreak();
    try {
        mSettings = ReadClientSettings(mDescription, SmClientKind::Index);
        mConnectTimeout = static_cast<std::int64_t>(timeout);
        if (mSettings.server.isDirect)
            mCollection = mRegistry.GetCollection(mSettings.server.host);
        else
            mConnection = std::make_unique<CmClientConnection>(mSettings.server, mConnectTimeout, mBreak,
                                                               NmSocket::SmPeerMust::Answer);
        mConnectionIsUsed = false;

        CreateInnerSource();
        // The list is emptied first because UpdateInnerSource adds the same settings to it again.
        // If the inner source refuses them, the empty list is what gets restored; if it is merely
        // unreachable, they are kept for the next Connect.
        UpdateInnerSource(std::exchange(mInnerUpdates, {}));
        std::set<std::string> wanted = requested;
        // The indexes need the declared properties even if the host did not request them.
        for (const auto& [name, configuration] : mSettings.declarations.properties) wanted.insert(name);
        // A Break that came before mInner was set could not reach the inner source, so it has to
        // be noticed here.
        mBreak.ThrowIfSet();
        mInner->Connect(wanted, provided, timeout);
    } catch (...) {
        // Sets mInner back to null, so that the next Connect starts afresh instead of returning
        // early.
        Release();
        RethrowAsConnectFailure("Error connecting index source toolkit!");
    }
}

void CmIndexSourceToolkit::CreateInnerSource() {
    ImToolkit* const toolkit = mFactory.CreateToolkit(mSettings.innerToolkit);
    auto* const source = dynamic_cast<ImLiveSourceToolkit*>(toolkit);
    if (!source) {
        mFactory.DeleteToolkit(toolkit);
        throw CmInvalidOperationError<ImInvalidOperationError::WrongState>(
            "Connect", "Specified inner source toolkit does not implement the live source toolkit interface!");
    }
    const CmScopedCriticalSectionLock lock(mSection);
    mInner = source;
}

void CmIndexSourceToolkit::ConnectSimple(std::uint64_t timeout) {
    std::set<std::string> provided;
    Connect({}, provided, timeout);
}

void CmIndexSourceToolkit::Disconnect() {
    try {
        CmIndexSourceToolkit::StopLiveStream();
    } catch (...) {
        Release();
        throw;
    }
    Release();
}

void CmIndexSourceToolkit::Release() {
    ImToolkit* inner;
    {
        // Once mInner is null under the lock, Break cannot reach the old source, and the deletion
        // below can run without making Break wait.
        const CmScopedCriticalSectionLock lock(mSection);
        inner = std::exchange(mInner, nullptr);
    }
    if (inner) mFactory.DeleteToolkit(inner);
    mConnection.reset();
    mCollection.reset();
}

void CmIndexSourceToolkit::UpdateConfigurationList(const ConfigurationList& settings) {
    // These wait here until a live stream runs, because there is no queue to put them in before
    // that.
    mPendingIndexUpdates.insert(mPendingIndexUpdates.end(), settings.begin(), settings.end());
    UpdateInnerSource(settings);
    if (mFeeder) QueueIndexUpdates();
}

void CmIndexSourceToolkit::UpdateInnerSource(const ConfigurationList& settings) {
    ConfigurationList earlier = mInnerUpdates;
    AddLaterSettings(mInnerUpdates, settings);
    try {
        if (mInner) mInner->UpdateConfigurationList(settings);
    } catch (const std::exception& error) {
        // A refused update would make every later Connect fail.
        if (!IsUnreachable(error)) mInnerUpdates = std::move(earlier);
        throw;
    }
}

void CmIndexSourceToolkit::UpdateConfiguration(const std::string& name, const std::string& value) {
    UpdateConfigurationList({{name, value}});
}

SmHeldMasks CmIndexSourceToolkit::GetHeldMasks() {
    // The copy in mMasks lets the last known masks be returned after the inner source is gone.
    if (auto* const source = dynamic_cast<ImHeldMasksSource*>(mInner)) mMasks = source->GetHeldMasks();
    return mMasks;
}

void CmIndexSourceToolkit::ApplyMaskingValues(const ConfigurationList& settings) {
    if (auto* const source = dynamic_cast<ImHeldMasksSource*>(mInner)) source->ApplyMaskingValues(settings);
}

void CmIndexSourceToolkit::QueueIndexUpdates() {
    // An entry is removed after it has been queued. If a Break interrupts the second of three
    // updates, the second and third stay pending and are tried again by the next call. An update
    // that must stay local is dropped from the list without being queued.
    for (; !mPendingIndexUpdates.empty(); mPendingIndexUpdates.pop_front()) {
        const auto& [key, value] = mPendingIndexUpdates.front();
        if (!MustStayLocal(mSettings, key)) Enqueue(CreateUpdateItem(key, value));
    }
}

void CmIndexSourceToolkit::Enqueue(std::unique_ptr<ImData> item) {
    if (!mQueue->WaitForRoom([this] { return mBreak.IsSet(); })) {
        ConsumeBreak();
        throw CmBreakError<ImBreakError::Requested>();
    }
    mQueue->Push(std::move(item));
}

void CmIndexSourceToolkit::StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) {
    if (mFeeder) return ConsumeBreak();
    DiscardBreak();
    if (!mInner) throw CmNotConnected("Cannot start the live stream when not connected!");
    // The target comes first: if the server refuses the indexes, the inner stream has not been
    // started and nothing needs to be undone.
    std::unique_ptr<ImIndexTarget> target = InitializeConnectionConfiguration();
    mBreak.ThrowIfSet();
    mInner->StartLiveStream(std::move(selection));
    try {
        {
            const CmScopedCriticalSectionLock lock(mSection);
            // Each stream gets a new queue, since stopping the feeder cancels the old one for
            // good.
            mQueue = std::make_shared<CmDataQueue>(mSettings.maxQueueSize);
        }
        mFeeder = std::make_unique<CmIndexFeeder>(std::move(target), mQueue);
        QueueIndexUpdates();
    } catch (...) {
        StopFeeding();
        mInner->StopLiveStream();
        throw;
    }
}

std::unique_ptr<ImIndexTarget> CmIndexSourceToolkit::InitializeConnectionConfiguration() {
    try {
        if (mCollection) return std::make_unique<CmDirectIndexTarget>(*mCollection, mSettings.declarations);
        // The first start uses the connection that Connect made, as the flag is still false. The
        // second start finds it true and replaces the connection, and so does each later one until
        // the next Connect.
        if (std::exchange(mConnectionIsUsed, true)) {
            mConnection.reset();
            mConnection = std::make_unique<CmClientConnection>(mSettings.server, mConnectTimeout, mBreak,
                                                               NmSocket::SmPeerMust::Answer);
        }
        if (mConnectTimeout > 0) mConnection->SetDeadline(NmThread::CmDeadline::After(ToTimeout(mConnectTimeout)));
        return std::make_unique<CmRemoteIndexTarget>(*mConnection, mSettings.declarations);
    } catch (const NmError::CmError& error) {
        throw CmStreamError<ImStreamError::StartLive>(error.GetDescription());
    }
}

void CmIndexSourceToolkit::UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection> selection) {
    if (mFeeder) mInner->UpdateLiveStreamSelection(std::move(selection));
}

void CmIndexSourceToolkit::StopLiveStream() {
    DiscardBreak();
    if (!mFeeder) return;
    try {
        mInner->StopLiveStream();
    } catch (...) {
        // The feeder must go even if the inner source fails to stop, because a remaining mFeeder
        // would make the next StartLiveStream return early.
        StopFeeding();
        throw;
    }
    StopFeeding();
}

void CmIndexSourceToolkit::StopFeeding() {
    // Joins the feeder's thread before the queue is detached. A held item belongs to the stopped
    // stream and must not appear in the next one.
    mFeeder.reset();
    mHeldItem.reset();
    std::shared_ptr<CmDataQueue> queue;  // Its items are destroyed outside the lock.
    const CmScopedCriticalSectionLock lock(mSection);
    queue.swap(mQueue);
}

std::uint32_t CmIndexSourceToolkit::GetLiveData(ImData*& data, std::int64_t timeout) {
    data = nullptr;
    if (!mInner) throw CmNotConnected("Cannot get live data when there is no connection!");
    if (!mFeeder) throw CmReadError("Cannot get live data when the live stream has not been started!");
    // An item held from an interrupted call is finished first, without asking the inner source for
    // another.
    if (!mHeldItem) {
        if (const std::string* const cause = mFeeder->GetFailure())
            throw CmReadError("Scheduling data for indexing failed! " + *cause);
        if (const std::uint32_t status = GetInnerData(mHeldItem, timeout); status != StatusSuccess) {
            data = mHeldItem.release();
            return status;
        }
    }
    // A successful status can come without an item, so the pointer is checked as well.
    if (mHeldItem && IsIndexable(*mHeldItem)) {
        QueueIndexUpdates();  // A Break may have left some pending.
        // The host gets the original and the feeder's thread a clone, so the two threads share no
        // item. If this throws, mHeldItem still has the original.
        Enqueue(std::unique_ptr<ImData>(mHeldItem->Clone()));
    }
    data = mHeldItem.release();
    return StatusSuccess;
}

std::uint32_t CmIndexSourceToolkit::GetInnerData(std::unique_ptr<ImData>& item, std::int64_t timeout) {
    for (;;) {
        try {
            ImData* data = nullptr;
            const std::uint32_t status = mInner->GetLiveData(data, timeout);
            item.reset(data);
            return status;
        } catch (const ImBreakError&) {
            // Suppose a Break ended a wait for room. The next call delivers the held item, and the
            // one after that gets the inner source's leftover ImBreakError: the flag is true and
            // mBreak is clear, so the loop reads again with the full timeout. If a new Break has
            // set mBreak meanwhile, the error is passed on.
            const bool wasStale = std::exchange(mInnerBreakIsStale, false);
            if (mBreak.Reset() || !wasStale) throw;
        }
    }
}

}  // namespace NmToolkit
