// The renderer toolkit. It hands out source ids, and forwards each call to a source renderer or to the composite
// renderer.
//
// Threads and failures: see ImRendererToolkit.
#pragma once

#include <Ostrakit/RendererToolkit.h>

#include <list>
#include <map>
#include <memory>
#include <string>

#include "Primitives/Thread/Deadline.h"
#include "Toolkits/Renderer/Composite/CompositeRenderer.h"
#include "Toolkits/Renderer/Source/SourceRendererFactory.h"

namespace NmToolkit {

class CmVideoRendererToolkit final : public ImRendererToolkit {
public:
    // The description must be XML, but has no settings.
    explicit CmVideoRendererToolkit(const std::string& description);
    ~CmVideoRendererToolkit() override;

    void Break() override {}
    void Start() override;
    void Stop() override;

    std::vector<int> AddSources(const SourceList& sources) override;
    void RemoveSources(const std::set<int>& sourceIds) override;
    void UpdateSourceConfigurationList(int sourceId, const ConfigurationList& settings) override;
    void UpdateSourceConfiguration(int sourceId, const std::string& name, const std::string& value) override;
    void UpdateSourceRenderingParameters(
        const std::map<int, std::shared_ptr<ImRenderingParameters>>& parameters) override;
    void ConnectSources(const std::set<int>& sourceIds) override;
    void DisconnectSources(const std::set<int>& sourceIds) override;
    void GetCurrentImage(int sourceId, std::uint32_t& width, std::uint32_t& height, std::uint32_t& rowPitch,
                         std::uint8_t*& pixels) override;

    void SetImageSynchronizationTag(int id, std::uint32_t tag) override { Find(id).SetImageSynchronizationTag(tag); }
    std::shared_ptr<ImDigitalZoomController> EnableDigitalZoom(int id, const std::string& configuration) override {
        return Find(id).EnableDigitalZoom(configuration);
    }
    void ClearCache(int id, std::int64_t time1, std::int64_t time2) override { Find(id).ClearCache(time1, time2); }
    void MoveFirst(int id) override { Find(id).MoveFirst(); }
    void MoveLast(int id) override { Find(id).MoveLast(); }
    void MoveNext(int id) override { Find(id).MoveNext(); }
    void MovePrevious(int id) override { Find(id).MovePrevious(); }
    void MoveNextSequence(int id) override { Find(id).MoveNextSequence(); }
    void MovePreviousSequence(int id) override { Find(id).MovePreviousSequence(); }
    void MoveTo(int id, std::int64_t time) override { Find(id).MoveTo(time); }
    void DoPlayback(int id, std::int64_t startTime, double speed) override { Find(id).DoPlayback(startTime, speed); }
    void DoLive(int id, int maximumFrameRate) override { Find(id).DoLive(maximumFrameRate); }

    void SetRenderingHandler(ImRenderingHandler* handler) override;
    void SetOutOfBandHandler(ImOutOfBandHandler* handler) override;
    void SetSourceStateHandler(ImSourceStateHandler* handler) override;
    void SetDiagnosticsHandler(ImDiagnosticsHandler* handler) override;
    const DiagnosticsKeyInfos& GetDiagnosticsKeyInfos() override { return CmDiagnosticsLogger::GetKeyInfos(); }

private:
    using SourcePtr = std::shared_ptr<ImSourceRenderer>;

    ImSourceRenderer& Find(int sourceId) const;
    // Throws unless the toolkit is started.
    CmCompositeRenderer& GetComposite(const char* operation) const;
    int AllocateSourceId();
    // Takes the source out of mSources and tells it to end.
    SourcePtr Stop(std::map<int, SourcePtr>::iterator source);
    // Removes the sources that have ended from the list, until it is empty or the time is over.
    static void AwaitEnd(std::list<SourcePtr>& sources, const NmThread::CmDeadline& deadline);

    const std::unique_ptr<ImSourceRendererFactory> mFactory = std::make_unique<CmSourceRendererFactory>();
    std::shared_ptr<ImSourceStateHandler> mStateHandler;
    std::shared_ptr<ImOutOfBandHandler> mOutOfBandHandler;
    std::map<int, SourcePtr> mSources;
    std::list<SourcePtr> mEnding;  // Removed, but still busy.
    int mLastSourceId = 0;
    std::unique_ptr<CmCompositeRenderer> mComposite;  // Kept after Stop, because it owns two of the handlers.
    bool mIsStarted = false;
};

}  // namespace NmToolkit
