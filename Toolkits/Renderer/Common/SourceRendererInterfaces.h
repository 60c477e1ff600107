// A source renderer as the toolkit and the composite renderer see it. Each one owns a thread and a source toolkit.
//
// Threads: all methods are thread-safe, and none waits for the source.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "Primitives/Thread/Thread.h"
#include "Toolkits/Renderer/Common/DiagnosticsLogger.h"
#include "Toolkits/Renderer/Common/ImageDetails.h"
#include "Toolkits/Renderer/Common/RenderingParameters.h"

namespace NmToolkit {

// The part of a source renderer that the render thread uses.
class ImCompositeSource {
public:
    virtual ~ImCompositeSource() = default;

    // Returns false if no new image is due.
    [[nodiscard]] virtual bool GetNextImage(CmImageDetails& image) = 0;
    // Returns whether the host's latest request was for live video, even if it has not been carried out yet.
    virtual bool IsLive() const = 0;
    virtual CmDiagnosticsLogger& GetDiagnostics() = 0;
    // The graphics device has been replaced, so surfaces made before are useless.
    virtual void OnDeviceReset() = 0;
};

// Most of these methods queue a command for the renderer's thread. ImRendererToolkit describes them.
class ImSourceRenderer : public NmThread::CmThread, public ImCompositeSource {
public:
    virtual void UpdateSourceConfigurationList(const ConfigurationList& settings) = 0;
    virtual void UpdateSourceConfiguration(const std::string& name, const std::string& value) = 0;
    virtual void UpdateSourceRenderingParameters(const ImRendererToolkit::ImRenderingParameters* parameters) = 0;
    virtual void SetImageSynchronizationTag(std::uint32_t tag) = 0;
    virtual void ConnectSource() = 0;
    virtual void DisconnectSource() = 0;
    // Asks the thread to end, after which the source toolkit is deleted. A source can miss the interruption, so repeat
    // the call while the thread still runs.
    virtual void Stop() = 0;

    virtual void MoveFirst() = 0;
    virtual void MoveLast() = 0;
    virtual void MoveNext() = 0;
    virtual void MovePrevious() = 0;
    virtual void MoveNextSequence() = 0;
    virtual void MovePreviousSequence() = 0;
    virtual void MoveTo(std::int64_t time) = 0;
    virtual void DoPlayback(std::int64_t startTime, double speed) = 0;
    virtual void DoLive(int maximumFrameRate) = 0;
    virtual void ClearCache(std::int64_t time1, std::int64_t time2) = 0;

    virtual void SetOutOfBandHandler(std::shared_ptr<ImRendererToolkit::ImOutOfBandHandler> handler) = 0;
    virtual void SetSourceStateHandler(std::shared_ptr<ImRendererToolkit::ImSourceStateHandler> handler) = 0;

    virtual std::shared_ptr<ImDigitalZoomController> EnableDigitalZoom(const std::string& configuration) = 0;
    // Decodes the shown picture on the caller's thread. Returns null if there is none.
    virtual std::shared_ptr<NmMediaProcessing::CmDxSurface> GetCurrentImage() = 0;
};

// Runs a call into the host, or other work whose failure must not affect the remaining sources. Hosts can throw
// anything, and there is nobody to report it to.
template <class Work>
void IgnoreFailure(Work&& work) noexcept {
    try {
        work();
    } catch (...) {
    }
}

}  // namespace NmToolkit
