// The processing toolkit (provider "zkr"), which is also the base class of every stage.
//
// A stage owns the source that it processes, and is a live and playback source itself. The public methods do what all
// stages have in common: they check the state, follow the break rule, and forward control calls inwards. A stage
// overrides the protected hooks. Most need only ReadSettings and Process.
//
// A chain that cannot be built is still created. Its Connect throws ImConfigurationError.
//
// Threads: one call at a time, except for Break. Failures: see doc/toolkits/processing-chain.md.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <typeinfo>
#include <vector>

#include "MediaProcessing/GenericByteData/PacketNotes.h"
#include "Primitives/Thread/Condition.h"
#include "Toolkits/Framework/Configuration/WaitingUpdates.h"
#include "Toolkits/Framework/Live/HeldMasks.h"
#include "Toolkits/Processing/Stage/ChainUpdates.h"
#include "Toolkits/Processing/Stage/Commit.h"
#include "Toolkits/Processing/Stage/Items.h"
#include "Toolkits/Processing/Stage/LiveTimeout.h"
#include "Toolkits/Processing/Stage/Move.h"
#include "Toolkits/Processing/Stage/StageSettings.h"

namespace NmToolkit {

using CmSourcePtr = std::shared_ptr<ImSourceToolkit>;
// Creates the stage or nested toolkit that an element describes. Throws a toolkit error or CmXmlError if it cannot.
using CmStageFactory = CmSourcePtr (*)(const CmStageElement& element);

// What a stage is built from. The factory is applied to each child of the element.
struct SmStageDefinition {
    CmStageElement element;
    CmStageFactory factory;
};

class CmZKRSourceToolkit : public ImPlaybackSourceToolkit, public ImLiveSourceToolkit, public ImHeldMasksSource {
public:
    // Creates the outermost toolkit, whose source is the one element under /toolkit/config.
    CmZKRSourceToolkit(const std::string& description, CmStageFactory factory);
    explicit CmZKRSourceToolkit(const SmStageDefinition& definition);
    ~CmZKRSourceToolkit() override;

    void Break() final;
    void Connect(const CmPropertyNames& requested, CmPropertyNames& provided, std::uint64_t timeout) override;
    void ConnectSimple(std::uint64_t timeout) final;
    void Disconnect() final;
    void UpdateConfigurationList(const ConfigurationList& settings) final;
    void UpdateConfiguration(const std::string& key, const std::string& value) final;

    std::uint32_t MoveFirst() final { return CheckAndMove("MoveFirst", {SmMove::SmKind::First}); }
    std::uint32_t MoveLast() final { return CheckAndMove("MoveLast", {SmMove::SmKind::Last}); }
    std::uint32_t MoveNext() final { return CheckAndMove("MoveNext", {SmMove::SmKind::Next}); }
    std::uint32_t MovePrevious() final { return CheckAndMove("MovePrevious", {SmMove::SmKind::Previous}); }
    std::uint32_t MoveNextSequence() final { return CheckAndMove("MoveNextSequence", {SmMove::SmKind::NextSequence}); }
    std::uint32_t MovePreviousSequence() final {
        return CheckAndMove("MovePreviousSequence", {SmMove::SmKind::PreviousSequence});
    }
    std::uint32_t MoveTo(std::int64_t time, MoveToMode mode) final {
        return CheckAndMove("MoveTo", {SmMove::SmKind::To, time, mode});
    }
    std::uint32_t GetData(ImData*& data) final;

    void StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) final;
    void UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection> selection) override;
    void StopLiveStream() final;
    std::uint32_t GetLiveData(ImData*& data, std::int64_t timeout) final;

    SmHeldMasks GetHeldMasks() final;
    void ApplyMaskingValues(const ConfigurationList& settings) final;

protected:
    enum class SmItemKind { Image, CodedMedia, OutOfBand, Other };

    // Runs at the start of every Connect. Returns the properties that the stage needs for itself. They are requested
    // from the source and hidden from the caller.
    virtual CmPropertyNames PrepareConnect(const CmPropertyNames& /*requested*/) { return {}; }
    // Reads the settings, and throws if one of them cannot be used. It changes nothing itself. The result puts the
    // settings into force, and must not fail. This runs when the stage has connected, and for each update that changes
    // one of its settings.
    virtual CmCommit ReadSettings() { return {}; }
    // Runs for every update. The items of the source may be different afterwards.
    virtual void PrepareUpdate() {}
    // Is asked about the values of a refused update. Returns the value of the setting that masks at least as much as
    // the current one, if that is what the update wanted.
    virtual std::optional<std::string> FindMaskingValue(const std::string& /*setting*/, const std::string& /*value*/) {
        return std::nullopt;
    }
    // Runs when the stage has connected, and after each update. A new item takes these properties over from the one
    // that it is made from: those that were promised, those that protect the picture, and those that a stage inside has
    // added.
    virtual void ChooseProperties(const CmPropertyNames& /*kept*/) {}
    // Returns the name of the property that the stage itself adds to every item, or an empty string.
    virtual std::string GetAddedProperty() const { return {}; }
    // Returns the mask that the stage gives to every item, or null.
    virtual const ImProperty* GetImposedMask() const { return nullptr; }
    // An update has changed the mask that a stage inside imposes. Live items that this stage still holds get it too.
    virtual void ReplaceHeldMasks(const ImProperty& /*mask*/) {}
    // Stages outside hide this, or null, in the pictures that leave this one. A decoder must know of it to protect what
    // is hidden after a loss, so each stage adds what it hides itself, and tells its source. The outermost one gets
    // null whenever the settings of a stage have changed.
    virtual void SetMaskDrawnLater(const NmMediaProcessing::CmSharedMaskGrid& mask) {
        if (mInnerStage != nullptr) mInnerStage->SetMaskDrawnLater(mask);
    }
    // Returns true if the stage draws masks into pictures.
    virtual bool DrawsMasks() const { return false; }
    // Turns an item into the stage's output, or into null if there is none. Live out-of-band data does not get here.
    virtual CmDataPtr Process(CmDataPtr item) { return item; }

    // These two run only in playback mode, and only if the source supports playback.
    virtual std::uint32_t Move(const SmMove& move) { return move.ApplyTo(*mPlayback); }
    virtual std::uint32_t Fetch(CmDataPtr& item);

    virtual void StartLive(const std::shared_ptr<ImLiveStreamSelection>& selection);
    virtual void StopLive();
    // Forgets the live stream. It runs whenever live mode begins or ends.
    virtual void ResetLive() {}
    // Runs only in live mode. It runs again, with the same timeout, after a break that was meant for another call.
    virtual std::uint32_t Pull(CmDataPtr& item, CmLiveTimeout& timeout);

    CmStageSettings& Settings() { return mSettings; }
    bool IsConnected() const { return mConnected; }
    bool IsLive() const { return mLiveMode; }
    // These return null if the source lacks the interface.
    ImPlaybackSourceToolkit* GetPlaybackSource() const { return mPlayback; }
    ImLiveSourceToolkit* GetLiveSource() const { return mLive; }
    // For constructors: sends all calls to a source that the stage has put in front of its own. It is not owned.
    void UseSource(ImSourceToolkit* source);

    // Returns whether the stage has promised the property to its caller.
    bool Delivers(const std::string& name) const { return mDelivered.contains(name); }
    // Returns the kept properties of an item. A picture's original size is added by the first stage that sees it.
    CmPropertySet CopyProperties(const ImData& item);
    // Returns the same item with further properties. It keeps all of its own that have other names.
    CmDataPtr AddProperties(CmDataPtr item, const std::function<void(CmPropertySet&)>& add);
    CmDataPtr ReplaceMask(CmDataPtr item, const ImProperty& mask);
    SmItemKind GetKind(const ImData& item);
    // Throws the error for an item that the stage cannot process.
    [[noreturn]] void RefuseItem(const std::string& reason) const;
    static constexpr char NeedsPictures[] = "The stage needs decoded pictures. Put a video decoder inside it.";
    static constexpr char NeedsCodedVideo[] = "The stage needs coded video, but the chain inside has decoded it.";

    // These get one item from the source. Success always comes with an item.
    std::uint32_t FetchFromSource(CmDataPtr& item);
    std::uint32_t PullFromSource(CmDataPtr& item, std::int64_t timeout);
    // Calls Process. Returns StatusNone if there is no output.
    std::uint32_t ProcessItem(CmDataPtr& item);
    // Calls `step` until it returns a status or the timeout expires, but at least once. A step that has no result yet
    // returns std::nullopt.
    template <class Step>
    std::uint32_t Repeat(const CmLiveTimeout& timeout, Step step) {
        for (;;) {
            if (const std::optional<std::uint32_t> status = step()) return *status;
            ThrowIfBroken();
            if (timeout.IsOver()) return StatusNone;
        }
    }
    void ThrowIfBroken();
    // Throws ImBreakError as soon as Break is called.
    void SleepUntil(const NmThread::CmDeadline& deadline);
    bool IsBreakPending() { return mBreak.IsSet(); }

private:
    friend class CmChainUpdates;

    CmZKRSourceToolkit(const CmStageElement& element, const std::vector<CmStageElement>& sources,
                       CmStageFactory factory);
    CmZKRSourceToolkit(const CmStageElement& outermost, CmStageFactory factory);

    void ConnectSource(const CmPropertyNames& requested, CmPropertyNames& provided, std::uint64_t timeout);
    void UpdateKeptProperties();
    void AddOriginalSize(const ImData& item, CmPropertySet& properties);

    // Does some of the work of Connect. A setting that cannot be used becomes an ImConfigurationError.
    template <class Work>
    auto CheckingSettings(Work work);
    void RequireConnection() const;
    void RequirePlayback(const char* operation) const;
    // Runs the work. A break that it throws has been reported, and is no longer pending.
    template <class Work>
    auto ClearingBreak(Work work);
    std::uint32_t CheckAndMove(const char* operation, const SmMove& move);

    CmStageSettings mSettings;
    boost::shared_ptr<NmXerces::CmXmlDocumentWrapper> mDescription;  // Only in the toolkit that the host has created.
    std::vector<CmSourcePtr> mSources;                               // Only the first receives calls.
    CmZKRSourceToolkit* mInnerStage = nullptr;                       // The first, if it is a stage or a chain.
    ImHeldMasksSource* mNestedMasks = nullptr;    // The innermost source, if it is no stage and can change masks.
    ImSourceToolkit* mSource = nullptr;           // Null if the chain could not be built.
    std::unique_ptr<ImToolkitError> mBuildError;  // The reason, if it was a toolkit error.
    ImPlaybackSourceToolkit* mPlayback = nullptr;
    ImLiveSourceToolkit* mLive = nullptr;

    CmChainUpdates mUpdates{*this};
    CmWaitingUpdates mWaitingUpdates;  // For the innermost source, which could not be reached.

    bool mConnected = false;
    bool mLiveMode = false;
    CmPropertyNames mDelivered;
    CmPropertyNames mHidden;  // What the stage needs for itself and does not pass on.
    CmPropertyNames mKept;    // See ChooseProperties.
    NmThread::CmCondition mBreak{/*initiallySet=*/false, /*autoReset=*/false};

    // The items of a stream are of few classes, and casts that fail would cost more than the rest of a stage.
    const std::type_info* mLastType = nullptr;
    SmItemKind mLastKind = SmItemKind::Other;
};

}  // namespace NmToolkit
