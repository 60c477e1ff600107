/*
 * Implements the common part of a processing stage, which takes items from the source nested in
 * its element, processes them and hands them on. The constructors build the sources from the XML,
 * and Connect reports what went wrong there. Playback runs from GetData through Fetch to
 * ProcessItem, and live data from GetLiveData through Pull to ProcessItem, which calls Process.
 * Both need a connection, and mLiveMode decides which of the two is allowed. A break is kept in
 * mBreak until one call has reported it.
 */
#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

#include <Ostrakit/PropertyKeys.h>

#include <iterator>
#include <stdexcept>
#include <utility>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Data/SharedData.h"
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

// A new item has these even if nobody has asked for them.
constexpr const char* ProtectingProperties[] = {PrivacyMask, ExportDisallowed};

// Returns null unless the configuration has exactly one element.
CmStageElement FindOutermostElement(const std::string& description) {
    try {
        const auto configuration = LoadDescription(description)->SelectSingleNode("/toolkit/config");
        if (!configuration) return nullptr;
        const auto children = GetChildren(configuration);
        // No element and several elements both give null. The chain then has no source, which
        // Connect turns into an error.
        return children.size() == 1 ? children.front() : nullptr;
    } catch (const NmXerces::CmXmlError&) {
        return nullptr;
    }
}

}  // namespace

// This constructor alone sets mDescription, so of all the stages in a chain the outermost one
// reports the unread settings.
CmZKRSourceToolkit::CmZKRSourceToolkit(const std::string& description, CmStageFactory factory)
    : CmZKRSourceToolkit(FindOutermostElement(description), factory) {
    mDescription = mSettings.GetDocument();
}

// The outermost element itself becomes the source here. For a null element the vector is empty, so
// the factory is not called and mSource stays null.
CmZKRSourceToolkit::CmZKRSourceToolkit(const CmStageElement& outermost, CmStageFactory factory)
    : CmZKRSourceToolkit(outermost, std::vector<CmStageElement>(outermost ? 1 : 0, outermost), factory) {}

// In a nested stage, the children of the element become the sources, and the first child is the
// one that delivers the items.
CmZKRSourceToolkit::CmZKRSourceToolkit(const SmStageDefinition& definition)
    : CmZKRSourceToolkit(definition.element, GetChildren(definition.element), definition.factory) {}

CmZKRSourceToolkit::CmZKRSourceToolkit(const CmStageElement& element, const std::vector<CmStageElement>& sources,
                                       CmStageFactory factory)
    : mSettings(element) {
    try {
        // If the factory throws for any child, UseSource is not reached. With a good first child
        // and an unknown second one, mSource therefore stays null and Connect fails.
        for (const CmStageElement& source : sources) mSources.push_back(factory(source));
        if (!mSources.empty()) {
            UseSource(mSources.front().get());
            mInnerStage = dynamic_cast<CmZKRSourceToolkit*>(mSources.front().get());
            // Each stage takes the pointer over from the stage inside it, so all of them refer to
            // the innermost source, or hold null if that source does not hold masks.
            mNestedMasks = mInnerStage != nullptr ? mInnerStage->mNestedMasks
                                                  : dynamic_cast<ImHeldMasksSource*>(mSources.front().get());
        }
    } catch (const NmXerces::CmXmlError&) {  // Connect reports both kinds.
    } catch (const ImToolkitError& error) {
        mBuildError.reset(error.Clone());
    }
}

// Destroys the sources in the reverse order of their creation, which a vector does not promise by
// itself.
CmZKRSourceToolkit::~CmZKRSourceToolkit() {
    while (!mSources.empty()) mSources.pop_back();
}

// A null mPlayback or mLive means that the source lacks this ability. The calls that need it then
// do nothing or return StatusNone.
void CmZKRSourceToolkit::UseSource(ImSourceToolkit* source) {
    mSource = source;
    mPlayback = dynamic_cast<ImPlaybackSourceToolkit*>(source);
    mLive = dynamic_cast<ImLiveSourceToolkit*>(source);
}

void CmZKRSourceToolkit::Break() {
    // This must come before the source's Break. GetLiveData may get the source's exception at
    // once, and would retry if it did not find mBreak set.
    mBreak.Set();
    if (mSource != nullptr) mSource->Break();
}

template <class Work>
auto CmZKRSourceToolkit::ClearingBreak(Work work) {
    try {
        return work();
    } catch (const ImBreakError&) {
        // The exception reports the break, so it is used up. Otherwise the next wait or live call
        // would report it again.
        mBreak.Reset();
        throw;
    }
}

// Turns errors about the value of a setting into a configuration error that names the stage. Other
// exceptions, such as a break, pass through unchanged.
template <class Work>
auto CmZKRSourceToolkit::CheckingSettings(Work work) {
    std::string reason;
    try {
        return work();
    } catch (const NmError::CmError& error) {
        reason = error.GetMessage();
    } catch (const std::invalid_argument& error) {  // The text of a mask, or a switch on which masks depend.
        reason = error.what();
    }
    throw CmConfigurationError<ImConfigurationError::Invalid>("The stage '" + mSettings.GetElementName() +
                                                              "' has a setting that cannot be used. " + reason);
}

void CmZKRSourceToolkit::Connect(const CmPropertyNames& requested, CmPropertyNames& provided, std::uint64_t timeout) {
    mBreak.Reset();
    if (mSource == nullptr) {
        using CmInvalidConfiguration = CmConfigurationError<ImConfigurationError::Invalid>;
        // An error from the factory comes first, as it is the real cause. Without one, an empty
        // name means that there was no single outermost element.
        if (mBuildError) throw CmInvalidConfiguration("", *mBuildError);
        const std::string stage = mSettings.GetElementName();
        throw CmInvalidConfiguration(stage.empty() ? "The <config> of a chain must have exactly one element."
                                                   : "The stage '" + stage + "' has no source.");
    }
    ClearingBreak([&] {
        const CmPropertyNames hidden = CheckingSettings([&] { return PrepareConnect(requested); });
        // While the chain is connected, mHidden must keep matching mDelivered and mKept, which a
        // repeated Connect does not compute again.
        if (!mConnected) mHidden = hidden;
        CmPropertyNames all = requested;
        all.insert(hidden.begin(), hidden.end());
        ConnectSource(all, provided, timeout);
    });
}

void CmZKRSourceToolkit::ConnectSource(const CmPropertyNames& requested, CmPropertyNames& provided,
                                       std::uint64_t timeout) {
    // Updates that were held back reach the source before its Connect, so it already connects with
    // them. One that is refused does not stop those after it.
    while (const auto update = mWaitingUpdates.Take()) {
        try {
            mSources.front()->UpdateConfigurationList(update->settings);
        } catch (const ImToolkitError&) {  // The source would have refused the update when it was made.
        }
    }
    CmPropertyNames delivered;
    mSource->Connect(requested, delivered, timeout);
    // A repeated Connect goes to the source but leaves the promise and the settings as they are.
    if (mConnected) return;

    // A chain without stages passes on the promise of its nested toolkit.
    if (mSettings.GetElementName() != "toolkit") {
        // The source's own promise is replaced by the requested names that a stage knows. The list
        // passed in also has the names that only the stage wanted, so those are left out. With
        // NextBeginTime and "Other" requested, the result is NextBeginTime.
        delivered.clear();
        for (const char* name : KnownProperties)
            if (requested.contains(name) && !mHidden.contains(name)) delivered.insert(name);
    }
    provided = mDelivered = std::move(delivered);
    UpdateKeptProperties();
    try {
        // ReadSettings returns a function, which the last pair of parentheses calls. Reading is
        // complete before anything is applied, and errors from applying are not reworded by
        // CheckingSettings.
        CheckingSettings([&] { return ReadSettings(); })();
        SetMaskDrawnLater(nullptr);
    } catch (...) {
        // Disconnect would do nothing, and the source would stay connected.
        try {
            mSource->Disconnect();
        } catch (const std::exception&) {  // The setting is what the host must learn about.
        }
        throw;
    }
    // This is set after the settings are in force, so a failed Connect leaves a chain that counts
    // as not connected.
    mConnected = true;
    if (mDescription) ReportUnreadSettings(*mDescription);  // All stages inside have read theirs.
}

void CmZKRSourceToolkit::ConnectSimple(std::uint64_t timeout) {
    CmPropertyNames provided;
    Connect({}, provided, timeout);
}

// Does nothing without a connection. If the source throws, mConnected stays true and a later call
// tries again. Leaving live mode here makes the next connection start in playback mode.
void CmZKRSourceToolkit::Disconnect() {
    if (!mConnected) return;
    mSource->Disconnect();
    mConnected = false;
    if (std::exchange(mLiveMode, false)) ResetLive();
}

// Works out which properties survive when a stage makes a new item: the promised ones, the
// protecting ones and those that the stages inside add. Hidden names are removed last, so being
// hidden outweighs every reason to keep a name.
void CmZKRSourceToolkit::UpdateKeptProperties() {
    mKept = mDelivered;
    mKept.insert(std::begin(ProtectingProperties), std::end(ProtectingProperties));
    for (const CmZKRSourceToolkit* stage = mInnerStage; stage != nullptr; stage = stage->mInnerStage)
        if (const std::string name = stage->GetAddedProperty(); !name.empty()) mKept.insert(name);
    for (const std::string& name : mHidden) mKept.erase(name);
    ChooseProperties(mKept);
}

void CmZKRSourceToolkit::UpdateConfiguration(const std::string& key, const std::string& value) {
    // The stage gets the update as a list of one, while the source gets it through the function
    // and in the form in which the host made it.
    mUpdates.Apply({{key, value}}, [&](ImSourceToolkit& source) { source.UpdateConfiguration(key, value); });
}

void CmZKRSourceToolkit::UpdateConfigurationList(const ConfigurationList& settings) {
    mUpdates.Apply(settings, [&](ImSourceToolkit& source) { source.UpdateConfigurationList(settings); });
}

void CmZKRSourceToolkit::ApplyMaskingValues(const ConfigurationList& settings) {
    mUpdates.ApplyMaskingValues(settings);
}

SmHeldMasks CmZKRSourceToolkit::GetHeldMasks() { return mUpdates.GetHeldMasks(); }

void CmZKRSourceToolkit::RequireConnection() const {
    if (!mConnected) throw CmNotConnectedError<ImNotConnectedError::NotConnected>();
}

void CmZKRSourceToolkit::RequirePlayback(const char* operation) const {
    RequireConnection();
    if (mLiveMode) throw CmInvalidOperationError<ImInvalidOperationError::InLiveMode>(operation);
}

// A missing connection or live mode is an error, but a source without recordings is only reported
// and gives StatusNone.
std::uint32_t CmZKRSourceToolkit::CheckAndMove(const char* operation, const SmMove& move) {
    RequirePlayback(operation);
    if (mPlayback != nullptr) return ClearingBreak([&] { return Move(move); });
    ReportMistake("The source of a processing chain has no recordings, so the chain cannot play any.");
    return StatusNone;
}

std::uint32_t CmZKRSourceToolkit::GetData(ImData*& data) {
    // Cleared first, so the caller holds null after every exception and every status other than
    // success.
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
    // The pointer is taken over whatever the status is, so an item that came with a failure is
    // released too.
    item.reset(data);
    // Success without an item becomes StatusNone, because ProcessItem expects an item.
    return status == StatusSuccess && !item ? StatusNone : status;
}

void CmZKRSourceToolkit::StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) {
    mBreak.Reset();
    RequireConnection();
    // Starting again while already live keeps the live state and only passes the selection on.
    if (!std::exchange(mLiveMode, true)) ResetLive();
    try {
        StartLive(selection);
    } catch (...) {
        // After a failure the stage is in playback mode, even if it was live before the call.
        mLiveMode = false;
        throw;
    }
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
    // The mode changes before the source is told, so the stage is back in playback mode even if
    // the source throws. The source is told even if the stage was not live.
    if (std::exchange(mLiveMode, false)) ResetLive();
    StopLive();
}

void CmZKRSourceToolkit::StopLive() {
    if (mLive != nullptr) mLive->StopLiveStream();
}

std::uint32_t CmZKRSourceToolkit::GetLiveData(ImData*& data, std::int64_t milliseconds) {
    data = nullptr;
    // One timeout serves all tries, so a retry does not start the waiting time anew.
    CmLiveTimeout timeout(milliseconds);
    for (bool isRetry = false;; isRetry = true) {
        try {
            // These checks are inside the try block, so a waiting break comes before the errors
            // about connection and mode and is cleared below.
            if (!mLiveMode) {
                ThrowIfBroken();
                RequireConnection();
                throw CmInvalidOperationError<ImInvalidOperationError::InPlaybackMode>("GetLiveData");
            }
            // Masks are brought up to date before the item is pulled, so that it is processed with
            // the current ones.
            if (mNestedMasks != nullptr) mUpdates.FollowMasksOfSource();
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
    // Out-of-band items go past Process unchanged. GetKind needs an item, which PullFromSource
    // ensures for a success.
    return status == StatusSuccess && GetKind(*item) != SmItemKind::OutOfBand ? ProcessItem(item) : status;
}

std::uint32_t CmZKRSourceToolkit::PullFromSource(CmDataPtr& item, std::int64_t timeout) {
    if (mLive == nullptr) return StatusNone;
    ImData* data = nullptr;
    const std::uint32_t status = mLive->GetLiveData(data, timeout);
    item.reset(data);
    // Unlike in playback, success without an item is an error here, and it names the stage.
    if (status == StatusSuccess && !item)
        throw CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>(mSettings.GetElementName());
    return status;
}

std::uint32_t CmZKRSourceToolkit::ProcessItem(CmDataPtr& item) {
    try {
        item = Process(std::move(item));
    } catch (const NmError::CmError& error) {
        // RefuseItem throws, so the return below is reached only after Process has succeeded.
        // Process may return null to swallow an item, which gives StatusNone.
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
    // Items of one type often follow each other, so the casts run only when the type differs from
    // the last one. If one type had two type_info objects, the casts would merely run again.
    if (std::exchange(mLastType, &typeid(item)) == &typeid(item)) return mLastKind;
    // The order counts, since an item that fits several interfaces gets the first kind that
    // matches.
    mLastKind = dynamic_cast<const ImImage*>(&item)           ? SmItemKind::Image
                : dynamic_cast<const ImMediaData*>(&item)     ? SmItemKind::CodedMedia
                : dynamic_cast<const ImOutOfBandData*>(&item) ? SmItemKind::OutOfBand
                                                              : SmItemKind::Other;
    return mLastKind;
}

// Records the size before this stage changes it. Values that the item already has stay, since an
// earlier stage may have resized it. If all three are kept and an 8x8 image without them is
// resized to 20x480, the result still says 8 and 8.
void CmZKRSourceToolkit::AddOriginalSize(const ImData& item, CmPropertySet& properties) {
    if (GetKind(item) != SmItemKind::Image) return;
    const auto& image = dynamic_cast<const ImImage&>(item);
    const auto isMissing = [&](const char* name) { return mKept.contains(name) && item.GetProperty(name) == nullptr; };
    if (isMissing(OriginalWidth))
        properties.SetProperty(OriginalWidth, new CmInt32Property(static_cast<std::int32_t>(image.GetWidth())));
    if (isMissing(OriginalHeight))
        properties.SetProperty(OriginalHeight, new CmInt32Property(static_cast<std::int32_t>(image.GetHeight())));
    if (isMissing(OriginalPixelAspectRatio))
        properties.SetProperty(OriginalPixelAspectRatio, new CmDoubleProperty(image.GetPixelAspectRatio()));
}

// For a stage that makes a new item. The source item must still have its original size here.
CmPropertySet CmZKRSourceToolkit::CopyProperties(const ImData& item) {
    CmPropertySet properties;
    CloneProperties(item, mKept, properties);
    AddOriginalSize(item, properties);
    return properties;
}

// Leaves the item as it is and lays new properties over it, with both parts sharing its ownership.
// The function add runs last, so it can replace the original size. The item must not be null.
CmDataPtr CmZKRSourceToolkit::AddProperties(CmDataPtr item, const std::function<void(CmPropertySet&)>& add) {
    const std::shared_ptr<ImData> shared = std::move(item);
    auto properties = std::make_shared<CmPropertySetOverData>(shared);
    AddOriginalSize(*shared, *properties);
    add(*properties);
    return AddPropertiesToData(shared, std::move(properties));
}

CmDataPtr CmZKRSourceToolkit::ReplaceMask(CmDataPtr item, const ImProperty& mask) {
    // The property set gets a clone, so the caller keeps its own mask.
    return AddProperties(HideMasksOfPackets(std::move(item)),
                         [&](CmPropertySet& properties) { properties.SetProperty(PrivacyMask, mask.Clone()); });
}

}  // namespace NmToolkit
