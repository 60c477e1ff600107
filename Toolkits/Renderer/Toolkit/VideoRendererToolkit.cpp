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

SmPixelSize GetCheckedWindowSize(const std::shared_ptr<ImRendererToolkit::ImRenderingParameters>& parameters) {
    const auto* image = dynamic_cast<const SmImageRenderingParameters*>(parameters.get());
    if (image == nullptr)
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>(
            "Rendering parameters are not of the expected type.");
    return GetWindowSize(*image);
}

}  // namespace

ImToolkit* CreateVideoRendererToolkit(const std::string& description) {
    return new CmVideoRendererToolkit(description);
}

CmVideoRendererToolkit::CmVideoRendererToolkit(const std::string& description) {
    const auto document = LoadDescription(description);
    if (!document->GetDocumentElement()) throw CmConfigurationError<ImConfigurationError::Invalid>();
    ReportUnreadSettings(*document);
}

CmVideoRendererToolkit::~CmVideoRendererToolkit() {
    while (!mSources.empty()) mEnding.push_back(Stop(mSources.begin()));
    mComposite.reset();
    AwaitEnd(mEnding, NmThread::CmDeadline::Never());
}

void CmVideoRendererToolkit::Start() {
    auto composite = std::make_unique<CmCompositeRenderer>();
    composite->Run(nullptr);
    mComposite = std::move(composite);
    mIsStarted = true;
}

void CmVideoRendererToolkit::Stop() {
    if (!mIsStarted) return;
    std::set<int> ids;
    for (const auto& [id, source] : mSources) ids.insert(id);
    RemoveSources(ids);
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
            if (const auto source = mSources.find(id); source != mSources.end()) mEnding.push_back(Stop(source));
        throw;
    }
    return ids;
}

void CmVideoRendererToolkit::RemoveSources(const std::set<int>& sourceIds) {
    CmCompositeRenderer& composite = GetComposite("RemoveSources");
    std::list<SourcePtr> removed;
    auto id = sourceIds.begin();
    for (; id != sourceIds.end() && mSources.contains(*id); ++id) {
        composite.RemoveSourceRenderer(*id);
        removed.push_back(Stop(mSources.find(*id)));
    }
    // The host may now delete or change what the sources have used. It must not hang if one of them does.
    AwaitEnd(removed, NmThread::CmDeadline::After(NmTimeStamp::CmTimeSpan::FromSeconds(1)));
    AwaitEnd(mEnding, NmThread::CmDeadline::After({}));
    mEnding.splice(mEnding.end(), removed);
    if (id != sourceIds.end()) Find(*id);  // Throws.
}

CmVideoRendererToolkit::SourcePtr CmVideoRendererToolkit::Stop(std::map<int, SourcePtr>::iterator source) {
    source->second->Stop();
    return std::move(mSources.extract(source).mapped());
}

void CmVideoRendererToolkit::AwaitEnd(std::list<SourcePtr>& sources, const NmThread::CmDeadline& deadline) {
    BreakUntil(
        [&] {
            for (const SourcePtr& source : sources) source->Stop();
        },
        [&] {
            sources.remove_if([](const SourcePtr& source) { return !source->IsRunning(/*startedOnly=*/false); });
            return sources.empty() || deadline.IsOver();
        });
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
