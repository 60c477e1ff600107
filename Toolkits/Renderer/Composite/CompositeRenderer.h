// The render thread of a renderer toolkit. At every vertical blank it takes the due image of each source, copies the
// images into shared back buffers and tells the rendering handler where they are.
//
// It never waits for a source, and a failure of one command, source or handler affects nothing else.
//
// Threads: the owner calls Run and Stop. The other public methods are thread-safe, and only queue a command or replace
// a handler. Failures: NmError::CmError from the constructor if there is no graphics device, and
// NmError::CmIntegrityError for a null handler.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/Thread.h"
#include "Toolkits/Renderer/Common/SourceRendererInterfaces.h"
#include "Toolkits/Renderer/Composite/BackBufferLayout.h"

namespace NmToolkit {

class CmDx11GraphicsContext;

class CmCompositeRenderer : public NmThread::CmThread {
public:
    struct SmNewSource {
        std::shared_ptr<ImCompositeSource> renderer;
        SmPixelSize window;
    };

    CmCompositeRenderer();
    ~CmCompositeRenderer() override;

    // These skip ids that are already in use, or unknown.
    void AddSourceRenderers(std::map<int, SmNewSource> sources);
    void RemoveSourceRenderer(int id);
    void UpdateRenderingWindows(std::map<int, SmPixelSize> windows);

    // These take ownership. A replaced handler is deleted when its current call has returned.
    void SetRenderingHandler(ImRendererToolkit::ImRenderingHandler* handler);
    void SetDiagnosticsHandler(ImRendererToolkit::ImDiagnosticsHandler* handler);

    // Joins the thread and releases all sources.
    void Stop();

    // One turn of the loop, without the wait. Returns false if nothing can be drawn at present. Tests may call it
    // instead of Run.
    bool Tick();

private:
    using Command = std::function<void()>;

    bool ThreadFunction(void*) override;
    void Post(Command command);
    void ProcessCommands();
    void ReportDiagnostics();
    void RecreateGraphicsContext();
    void Relayout();
    std::map<int, CmImageDetails> CollectImages();
    ImRendererToolkit::RenderingInformationMap DrawImages(const std::map<int, CmImageDetails>& images);
    void Pause(std::int64_t milliseconds);

    NmThread::CmCondition mStop{/*initiallySet=*/false, /*autoReset=*/false};

    NmThread::CmCriticalSection mLock{"CmCompositeRenderer"};
    std::vector<Command> mCommands NM_GUARDED_BY(mLock);
    std::shared_ptr<ImRendererToolkit::ImRenderingHandler> mRenderingHandler NM_GUARDED_BY(mLock);
    std::shared_ptr<ImRendererToolkit::ImDiagnosticsHandler> mDiagnosticsHandler NM_GUARDED_BY(mLock);

    // Only the render thread uses these.
    std::unique_ptr<CmDx11GraphicsContext> mGraphics;
    bool mIsDeviceLost = false;
    std::map<int, std::shared_ptr<ImCompositeSource>> mSources;
    CmBackBufferLayout mLayout;
    std::int64_t mLastDelivery, mLastReport;  // Steady times.
};

}  // namespace NmToolkit
