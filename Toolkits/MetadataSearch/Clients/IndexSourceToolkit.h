// The index client: a live source that passes on an inner source's data and also feeds it to a search server. See
// doc/toolkits/metadata-search.md.
//
// GetLiveData takes an item from the inner source, waits for room in the queue, and queues a clone for the feeder's
// thread. If Break ends that wait, the item is held for the next call.
//
// Break cannot know whether the host is waiting here or in the inner source, so it signals both. Whichever wait is
// interrupted resets mBreak. If it was one of ours, the inner source still has the request pending, and the next
// ImBreakError from it is ignored.
//
// Threads: one at a time, except for Break. Failures: toolkit errors.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <memory>
#include <string>
#include <utility>

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/Framework/Factory/ToolkitFactory.h"
#include "Toolkits/Framework/Live/HeldMasks.h"
#include "Toolkits/MetadataSearch/Clients/IndexFeeder.h"
#include "Toolkits/MetadataSearch/Collection/SearchEngineServerCollections.h"

namespace NmToolkit {

class CmIndexSourceToolkit : public ImLiveSourceToolkit, public ImHeldMasksSource {
public:
    // The description is read at each Connect. The registry must outlive the toolkit.
    CmIndexSourceToolkit(std::string description, CmSearchEngineServerCollections& registry)
        : mDescription(std::move(description)), mRegistry(registry) {}
    ~CmIndexSourceToolkit() override;

    void Break() override;
    void Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                 std::uint64_t timeout) override;
    void ConnectSimple(std::uint64_t timeout) override;
    void Disconnect() override;
    void UpdateConfigurationList(const ConfigurationList& settings) override;
    void UpdateConfiguration(const std::string& name, const std::string& value) override;

    void StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) override;
    void UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection> selection) override;
    void StopLiveStream() override;
    std::uint32_t GetLiveData(ImData*& data, std::int64_t timeout) override;

    SmHeldMasks GetHeldMasks() override;
    void ApplyMaskingValues(const ConfigurationList& settings) override;

private:
    void CreateInnerSource();
    void UpdateInnerSource(const ConfigurationList& settings);
    std::unique_ptr<ImIndexTarget> InitializeConnectionConfiguration();
    std::uint32_t GetInnerData(std::unique_ptr<ImData>& item, std::int64_t timeout);
    void QueueIndexUpdates();
    // Waits for room, and throws ImBreakError if that is interrupted.
    void Enqueue(std::unique_ptr<ImData> item);
    void ConsumeBreak();
    void DiscardBreak();
    void StopFeeding();
    void Release();

    const std::string mDescription;
    CmSearchEngineServerCollections& mRegistry;
    CmToolkitFactory mFactory;
    ConfigurationList mInnerUpdates;  // All so far, because each Connect makes a new inner source.
    ConfigurationList mPendingIndexUpdates;
    CmBreakSignal mBreak;
    bool mInnerBreakIsStale = false;

    SmClientSettings mSettings;
    std::int64_t mConnectTimeout = 0;
    std::shared_ptr<CmSearchEngineCollection> mCollection;  // Direct only.
    std::unique_ptr<CmClientConnection> mConnection;        // HTTP only.
    bool mConnectionIsUsed = false;                         // A connection can be configured only once.

    // The host's thread changes these two under the lock and reads them without it. Break reads them under the lock.
    NmThread::CmCriticalSection mSection{"CmIndexSourceToolkit"};
    ImLiveSourceToolkit* mInner = nullptr;  // Owned by mFactory. Null unless connected or connecting.
    std::shared_ptr<CmDataQueue> mQueue;

    SmHeldMasks mMasks;  // Those of the latest inner source.

    std::unique_ptr<CmIndexFeeder> mFeeder;  // Null unless the live stream is started.
    std::unique_ptr<ImData> mHeldItem;
};

}  // namespace NmToolkit
