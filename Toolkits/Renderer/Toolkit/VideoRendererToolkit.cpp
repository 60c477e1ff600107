#include "Toolkits/Renderer/Toolkit/VideoRendererToolkit.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Break/RepeatedBreak.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/ToolkitCreators.h"

namespace NmToolkit {
namespace {

using NmThread::CmScopedCriticalSectionLock;

SmPixelSize GetCheckedWindowSize(const std::shared_ptr<ImRendererToolkit::ImRenderingParameters>& parameters) {
    const auto* image = dynamic_cast<const SmImageRenderingParameters*>(parameters.get());
    if (image == nullptr)
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>(
            "Rendering parameters are not of the expected type.");
    return GetWindowSize(*image);
}

bool HasEnded(const std::shared_ptr<ImSourceRenderer>& source) { return !source->IsRunning(/*startedOnly=*/false); }

}  // namespace

ImToolkit* CreateVideoRendererToolkit(const std::string& description) {
    return new CmVideoRendererToolkit(description);
}

CmVideoRendererToolkit::CmVideoRendererToolkit(const std::string& description) {
    const auto document = LoadDescription(description);
    if (!document->GetDocumentElement()) throw CmConfigurationError<ImConfigurationError::Invalid>();
    ReportUnreadSettings(*document);
}

// All sources are told before anything is joined, so that they wind down at the same time.
CmVideoRendererToolkit::~CmVideoRendererToolkit() {
    std::list<SourcePtr> sources;
    for (auto& [id, source] : mSources) {
        source->Stop();
        sources.push_back(std::move(source));
    }
    mStopCleanUp = true;
    mCleanUpSignal.Set();
    IgnoreFailure([&] { mCleanUpThread.Join(); });
    mComposite.reset();
    {
        const CmScopedCriticalSectionLock lock(mLock);
        sources.splice(sources.end(), mRemoved);
    }
    BreakUntil(
        [&] {
            for (const SourcePtr& source : sources) source->Stop();
        },
        [&] {
            sources.remove_if(HasEnded);
            return sources.empty();
        });
}

void CmVideoRendererToolkit::Start() {
    auto composite = std::make_unique<CmCompositeRenderer>();
    composite->Run(nullptr);
    mComposite = std::move(composite);
    mIsStarted = true;
}

void CmVideoRendererToolkit::Stop() {
    if (!mIsStarted) return;
    while (!mSources.empty()) RemoveSources({mSources.begin()->first});
    mComposite->Stop();
    mIsStarted = false;
}

CmCompositeRenderer& CmVideoRendererToolkit::GetComposite(const char* operation) const {
    if (!mIsStarted) throw CmInvalidOperationError<ImInvalidOperationError::WrongState>(operation);
    return *mComposite;
}

ImSourceRenderer& CmVideoRendererToolkit::Find(int sourceId) const {
    const auto found = mSources.find(sourceId);
    if (found == mSources.end())
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>("source id", std::to_string(sourceId));
    return *found->second;
}

int CmVideoRendererToolkit::AllocateSourceId() {
    do mLastSourceId = mLastSourceId % std::numeric_limits<int>::max() + 1;
    while (mSources.contains(mLastSourceId));
    return mLastSourceId;
}

std::vector<int> CmVideoRendererToolkit::AddSources(const SourceList& sources) {
    CmCompositeRenderer& composite = GetComposite("AddSources");
    std::vector<int> ids;
    try {
        std::map<int, CmCompositeRenderer::SmNewSource> added;
        for (const auto& [description, parameters] : sources) {
            const int id = ids.emplace_back(AllocateSourceId());
            const SmPixelSize window = GetCheckedWindowSize(parameters);
            const SourcePtr source = mFactory->CreateSourceRenderer(id, description, parameters.get());
            source->SetSourceStateHandler(mStateHandler);
            source->SetOutOfBandHandler(mOutOfBandHandler);
            mSources.emplace(id, source);
            added[id] = {source, window};
        }
        composite.AddSourceRenderers(std::move(added));
    } catch (...) {
        // The host never learns these ids, so it could not remove the sources.
        for (const int id : ids)
            if (auto node = mSources.extract(id)) Dispose(std::move(node.mapped()));
        throw;
    }
    return ids;
}

void CmVideoRendererToolkit::RemoveSources(const std::set<int>& sourceIds) {
    CmCompositeRenderer& composite = GetComposite("RemoveSources");
    for (const int id : sourceIds) {
        Find(id);
        composite.RemoveSourceRenderer(id);
        Dispose(std::move(mSources.extract(id).mapped()));
    }
}

void CmVideoRendererToolkit::Dispose(SourcePtr source) {
    source->Stop();
    {
        const CmScopedCriticalSectionLock lock(mLock);
        mRemoved.push_back(std::move(source));
    }
    if (!mCleanUpThread.IsRunning(/*startedOnly=*/true)) mCleanUpThread.Run(this);
    mCleanUpSignal.Set();
}

bool CmVideoRendererToolkit::CleanUpThreadFunction(void* argument) {
    constexpr std::int64_t pausePerSource = 20, longestPause = 500;
    auto& toolkit = *static_cast<CmVideoRendererToolkit*>(argument);
    NmThread::CmThread::SetThreadName("CleanUpSources");
    while (!toolkit.mStopCleanUp) {
        if (const auto left = static_cast<std::int64_t>(toolkit.CleanUp()); left != 0)
            toolkit.mCleanUpSignal.Wait(
                NmTimeStamp::CmTimeSpan::FromMilliseconds(std::min(pausePerSource * left, longestPause)));
        else
            toolkit.mCleanUpSignal.Wait();
    }
    return true;
}

std::size_t CmVideoRendererToolkit::CleanUp() {
    std::list<SourcePtr> sources;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        sources.swap(mRemoved);
    }
    // The render thread must let go first, or it would be the one to destroy the source.
    sources.remove_if([](const SourcePtr& source) { return HasEnded(source) && source.use_count() == 1; });
    for (const SourcePtr& source : sources) source->Stop();

    const CmScopedCriticalSectionLock lock(mLock);
    mRemoved.splice(mRemoved.end(), sources);
    return mRemoved.size();
}

void CmVideoRendererToolkit::UpdateSourceConfigurationList(int sourceId, const ConfigurationList& settings) {
    if (mSources.contains(sourceId)) Find(sourceId).UpdateSourceConfigurationList(settings);
}

void CmVideoRendererToolkit::UpdateSourceConfiguration(int sourceId, const std::string& name,
                                                       const std::string& value) {
    if (mSources.contains(sourceId)) Find(sourceId).UpdateSourceConfiguration(name, value);
}

void CmVideoRendererToolkit::UpdateSourceRenderingParameters(
    const std::map<int, std::shared_ptr<ImRenderingParameters>>& parameters) {
    CmCompositeRenderer& composite = GetComposite("UpdateSourceRenderingParameters");
    std::map<int, SmPixelSize> windows;
    for (const auto& [id, values] : parameters) windows[id] = GetCheckedWindowSize(values);
    composite.UpdateRenderingWindows(std::move(windows));
    for (const auto& [id, values] : parameters)
        if (mSources.contains(id)) Find(id).UpdateSourceRenderingParameters(values.get());
}

void CmVideoRendererToolkit::ConnectSources(const std::set<int>& sourceIds) {
    for (const int id : sourceIds) Find(id).ConnectSource();
}

void CmVideoRendererToolkit::DisconnectSources(const std::set<int>& sourceIds) {
    for (const int id : sourceIds) Find(id).DisconnectSource();
}

void CmVideoRendererToolkit::GetCurrentImage(int sourceId, std::uint32_t& width, std::uint32_t& height,
                                             std::uint32_t& rowPitch, std::uint8_t*& pixels) {
    using namespace NmMediaProcessing;
    const DxSurfacePtr surface = Find(sourceId).GetCurrentImage();
    if (!surface) return;

    // The rows are copied without their padding, which may hold pixels of an earlier picture.
    const SmSurfaceSize size = surface->GetTextureSize();
    const std::size_t rowLength = std::size_t{size.width} * 4;
    auto copy = std::make_unique_for_overwrite<std::uint8_t[]>(rowLength * size.height);
    surface->WaitForSyncPoint();
    surface->Map(SmMapAccess::Read);
    const auto& plane = surface->MappingData().front();
    for (std::size_t row = 0; row < size.height; ++row)
        std::memcpy(&copy[row * rowLength], plane.data + row * plane.rowStride, rowLength);
    surface->Unmap(SmMapOutcome::Unchanged);

    width = size.width;
    height = size.height;
    rowPitch = static_cast<std::uint32_t>(rowLength);
    pixels = copy.release();
}

void CmVideoRendererToolkit::SetRenderingHandler(ImRenderingHandler* handler) {
    GetComposite("SetRenderingHandler").SetRenderingHandler(handler);
}

void CmVideoRendererToolkit::SetDiagnosticsHandler(ImDiagnosticsHandler* handler) {
    GetComposite("SetDiagnosticsHandler").SetDiagnosticsHandler(handler);
}

void CmVideoRendererToolkit::SetOutOfBandHandler(ImOutOfBandHandler* handler) {
    if (handler != mOutOfBandHandler.get()) mOutOfBandHandler.reset(handler);
}

void CmVideoRendererToolkit::SetSourceStateHandler(ImSourceStateHandler* handler) {
    if (handler != mStateHandler.get()) mStateHandler.reset(handler);
}

}  // namespace NmToolkit
