#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

#include <Ostrakit/PropertyKeys.h>

#include <stdexcept>
#include <utility>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {
namespace {

using namespace PropertyKeys;

// The properties that a stage can promise.
constexpr const char* KnownProperties[] = {
    NextBeginTime,         NextEndTime,        PreviousBeginTime, PreviousEndTime,
    PrivacyMask,           SequenceNumber,     HasMotion,         MotionLevel,
    RecordedSignatures,    ExportedSignatures, ExportDisallowed,  Transcoded,
    DecoderImplementation, OriginalWidth,      OriginalHeight,    OriginalPixelAspectRatio};

std::vector<CmStageElement> GetChildren(const CmStageElement& element) {
    const auto children = element->GetChildNodes();
    return {children.begin(), children.end()};
}

// Returns null unless the configuration has exactly one element.
CmStageElement FindOutermostElement(const std::string& description) {
    try {
        const auto configuration = NmXerces::CmXmlWrapper::LoadXml(description)->SelectSingleNode("/toolkit/config");
        if (!configuration) return nullptr;
        const auto children = GetChildren(configuration);
        return children.size() == 1 ? children.front() : nullptr;
    } catch (const NmXerces::CmXmlError&) {
        return nullptr;
    }
}

}  // namespace

CmZKRSourceToolkit::CmZKRSourceToolkit(const std::string& description, CmStageFactory factory)
    : CmZKRSourceToolkit(FindOutermostElement(description), factory) {}

CmZKRSourceToolkit::CmZKRSourceToolkit(const CmStageElement& outermost, CmStageFactory factory)
    : CmZKRSourceToolkit(outermost, std::vector<CmStageElement>(outermost ? 1 : 0, outermost), factory) {}

CmZKRSourceToolkit::CmZKRSourceToolkit(const SmStageDefinition& definition)
    : CmZKRSourceToolkit(definition.element, GetChildren(definition.element), definition.factory) {}

CmZKRSourceToolkit::CmZKRSourceToolkit(const CmStageElement& element, const std::vector<CmStageElement>& sources,
                                       CmStageFactory factory)
    : mSettings(element) {
    try {
        for (const CmStageElement& source : sources) mSources.push_back(factory(source));
        if (!mSources.empty()) UseSource(mSources.front().get());
    } catch (const NmXerces::CmXmlError&) {  // Connect reports both kinds.
    } catch (const ImToolkitError& error) {
        mBuildError.reset(error.Clone());
    }
}

CmZKRSourceToolkit::~CmZKRSourceToolkit() {
    while (!mSources.empty()) mSources.pop_back();
}

void CmZKRSourceToolkit::UseSource(ImSourceToolkit* source) {
    mSource = source;
    mPlayback = dynamic_cast<ImPlaybackSourceToolkit*>(source);
    mLive = dynamic_cast<ImLiveSourceToolkit*>(source);
}

void CmZKRSourceToolkit::Break() {
    mBreak.Set();
    if (mSource != nullptr) mSource->Break();
}

template <class Work>
auto CmZKRSourceToolkit::ClearingBreak(Work work) {
    try {
        return work();
    } catch (const ImBreakError&) {
        mBreak.Reset();
        throw;
    }
}

void CmZKRSourceToolkit::Connect(const CmPropertyNames& requested, CmPropertyNames& provided, std::uint64_t timeout) {
    mBreak.Reset();
    if (mSource == nullptr) {
        using CmInvalidConfiguration = CmConfigurationError<ImConfigurationError::Invalid>;
        if (mBuildError) throw CmInvalidConfiguration("", *mBuildError);
        const std::string stage = mSettings.GetElementName();
        throw CmInvalidConfiguration(stage.empty() ? "The <config> of a chain must have exactly one element."
                                                   : "The stage '" + stage + "' has no source.");
    }
    ClearingBreak([&] {
        const CmPropertyNames hidden = PrepareConnect(requested);
        CmPropertyNames all = requested;
        all.insert(hidden.begin(), hidden.end());
        ConnectSource(all, hidden, provided, timeout);
    });
}

void CmZKRSourceToolkit::ConnectSource(const CmPropertyNames& requested, const CmPropertyNames& hidden,
                                       CmPropertyNames& provided, std::uint64_t timeout) {
    CmPropertyNames delivered;
    mSource->Connect(requested, delivered, timeout);
    if (mConnected) return;

    // A chain without stages passes on the promise of its nested toolkit.
    if (mSettings.GetElementName() != "toolkit") {
        delivered.clear();
        for (const char* name : KnownProperties)
            if (requested.contains(name) && !hidden.contains(name)) delivered.insert(name);
    }
    provided = mDelivered = std::move(delivered);
    try {
        Configure();
    } catch (...) {
        // Disconnect would do nothing, and the source would stay connected.
        try {
            mSource->Disconnect();
        } catch (const std::exception&) {  // The setting is what the host must learn about.
        }
        throw;
    }
    mConnected = true;
}

void CmZKRSourceToolkit::ConnectSimple(std::uint64_t timeout) {
    CmPropertyNames provided;
    Connect({}, provided, timeout);
}

void CmZKRSourceToolkit::Disconnect() {
    if (!mConnected) return;
    mSource->Disconnect();
    mConnected = false;
    if (std::exchange(mLiveMode, false)) ResetLive();
}

void CmZKRSourceToolkit::UpdateConfiguration(const std::string& key, const std::string& value) {
    PrepareUpdate();
    if (mSource != nullptr) mSource->UpdateConfiguration(key, value);
    const CmStageSettings::CmUpdates before = mSettings.GetUpdates();
    if (mSettings.Update(key, value)) Reconfigure(key, value, before);
}

void CmZKRSourceToolkit::UpdateConfigurationList(const ConfigurationList& settings) {
    PrepareUpdate();
    if (mSource != nullptr) mSource->UpdateConfigurationList(settings);
    const CmStageSettings::CmUpdates before = mSettings.GetUpdates();
    bool changed = false;
    for (const auto& [key, value] : settings) changed |= mSettings.Update(key, value);
    if (changed) Reconfigure("Unknown", "Unknown", before);
}

void CmZKRSourceToolkit::Reconfigure(const std::string& key, const std::string& value,
                                     const CmStageSettings::CmUpdates& before) {
    using CmInvalidValue = CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>;
    try {
        try {
            Configure();
        } catch (...) {
            // Otherwise all later updates would be refused too, and the stage could never connect again.
            mSettings.RestoreUpdates(before);
            throw;
        }
    } catch (const NmError::CmError&) {
        throw CmInvalidValue(key, value);
    } catch (const std::invalid_argument&) {  // The text of a mask.
        throw CmInvalidValue(key, value);
    }
}

void CmZKRSourceToolkit::RequireConnection() const {
    if (!mConnected) throw CmNotConnectedError<ImNotConnectedError::NotConnected>();
}

void CmZKRSourceToolkit::RequirePlayback(const char* operation) const {
    RequireConnection();
    if (mLiveMode) throw CmInvalidOperationError<ImInvalidOperationError::InLiveMode>(operation);
}

std::uint32_t CmZKRSourceToolkit::CheckAndMove(const char* operation, const SmMove& move) {
    RequirePlayback(operation);
    return mPlayback != nullptr ? ClearingBreak([&] { return Move(move); }) : StatusNone;
}

std::uint32_t CmZKRSourceToolkit::GetData(ImData*& data) {
    data = nullptr;
    RequirePlayback("GetData");
    if (mPlayback == nullptr) return StatusNone;
    CmDataPtr item;
    const std::uint32_t status = ClearingBreak([&] { return Fetch(item); });
    if (status == StatusSuccess) data = item.release();
    return status;
}

std::uint32_t CmZKRSourceToolkit::Fetch(CmDataPtr& item) {
    const std::uint32_t status = FetchFromSource(item);
    return status == StatusSuccess ? ProcessItem(item) : status;
}

std::uint32_t CmZKRSourceToolkit::FetchFromSource(CmDataPtr& item) {
    ImData* data = nullptr;
    const std::uint32_t status = mPlayback->GetData(data);
    item.reset(data);
    return status == StatusSuccess && !item ? StatusNone : status;
}

void CmZKRSourceToolkit::StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) {
    mBreak.Reset();
    RequireConnection();
    if (!std::exchange(mLiveMode, true)) ResetLive();
    StartLive(selection);
}

void CmZKRSourceToolkit::StartLive(const std::shared_ptr<ImLiveStreamSelection>& selection) {
    if (mLive != nullptr) mLive->StartLiveStream(selection);
}

void CmZKRSourceToolkit::UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection> selection) {
    if (mLiveMode && mLive != nullptr) mLive->UpdateLiveStreamSelection(std::move(selection));
}

void CmZKRSourceToolkit::StopLiveStream() {
    mBreak.Reset();
    RequireConnection();
    if (std::exchange(mLiveMode, false)) ResetLive();
    StopLive();
}

void CmZKRSourceToolkit::StopLive() {
    if (mLive != nullptr) mLive->StopLiveStream();
}

std::uint32_t CmZKRSourceToolkit::GetLiveData(ImData*& data, std::int64_t milliseconds) {
    data = nullptr;
    CmLiveTimeout timeout(milliseconds);
    for (bool isRetry = false;; isRetry = true) {
        try {
            if (!mLiveMode) {
                ThrowIfBroken();
                RequireConnection();
                throw CmInvalidOperationError<ImInvalidOperationError::InPlaybackMode>("GetLiveData");
            }
            CmDataPtr item;
            const std::uint32_t status = Pull(item, timeout);
            if (status == StatusSuccess) data = item.release();
            return status;
        } catch (const ImBreakError&) {
            if (mBreak.IsSet()) {
                mBreak.Reset();
                throw;
            }
            // The source still held a break that this stage has already reported.
            if (isRetry && timeout.IsOver()) return StatusNone;
        }
    }
}

std::uint32_t CmZKRSourceToolkit::Pull(CmDataPtr& item, CmLiveTimeout& timeout) {
    const std::uint32_t status = PullFromSource(item, timeout.ForNextRequest());
    return status == StatusSuccess && GetKind(*item) != SmItemKind::OutOfBand ? ProcessItem(item) : status;
}

std::uint32_t CmZKRSourceToolkit::PullFromSource(CmDataPtr& item, std::int64_t timeout) {
    if (mLive == nullptr) return StatusNone;
    ImData* data = nullptr;
    const std::uint32_t status = mLive->GetLiveData(data, timeout);
    item.reset(data);
    if (status == StatusSuccess && !item)
        throw CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>(mSettings.GetElementName());
    return status;
}

std::uint32_t CmZKRSourceToolkit::ProcessItem(CmDataPtr& item) {
    try {
        item = Process(std::move(item));
    } catch (const NmError::CmError& error) {
        RefuseItem(error.GetDescription());
    }
    return item ? StatusSuccess : StatusNone;
}

void CmZKRSourceToolkit::RefuseItem(const std::string& reason) const {
    throw CmInvalidOperationError<ImInvalidOperationError::WrongState>(mSettings.GetElementName(), reason);
}

void CmZKRSourceToolkit::ThrowIfBroken() {
    if (mBreak.IsSet()) throw CmBreakError<ImBreakError::Requested>();
}

void CmZKRSourceToolkit::SleepUntil(const NmThread::CmDeadline& deadline) {
    mBreak.WaitUntil(deadline);
    ThrowIfBroken();
}

CmZKRSourceToolkit::SmItemKind CmZKRSourceToolkit::GetKind(const ImData& item) {
    if (std::exchange(mLastType, &typeid(item)) == &typeid(item)) return mLastKind;
    mLastKind = dynamic_cast<const ImImage*>(&item)           ? SmItemKind::Image
                : dynamic_cast<const ImMediaData*>(&item)     ? SmItemKind::CodedMedia
                : dynamic_cast<const ImOutOfBandData*>(&item) ? SmItemKind::OutOfBand
                                                              : SmItemKind::Other;
    return mLastKind;
}

CmPropertySet CmZKRSourceToolkit::CopyProperties(const ImData& item) {
    const ImImage* const image = GetKind(item) == SmItemKind::Image ? dynamic_cast<const ImImage*>(&item) : nullptr;
    CmPropertySet properties;
    for (const std::string& name : mDelivered) {
        if (const ImProperty* property = item.GetProperty(name))
            properties.SetProperty(name, property->Clone());
        else if (image != nullptr && name == OriginalWidth)
            properties.SetProperty(name, new CmInt32Property(static_cast<std::int32_t>(image->GetWidth())));
        else if (image != nullptr && name == OriginalHeight)
            properties.SetProperty(name, new CmInt32Property(static_cast<std::int32_t>(image->GetHeight())));
        else if (image != nullptr && name == OriginalPixelAspectRatio)
            properties.SetProperty(name, new CmDoubleProperty(image->GetPixelAspectRatio()));
    }
    return properties;
}

}  // namespace NmToolkit
