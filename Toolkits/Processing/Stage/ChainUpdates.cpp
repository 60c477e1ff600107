/*
 * Carries a settings update through a chain of nested stages in two phases. Reading may throw and
 * yields at most one commit for each stage; Commit then runs these from the innermost stage
 * outwards. Stages, snapshots and commits share one index, with 0 for the outermost stage. The
 * nested toolkit gets the update between the phases, while the snapshots can still undo
 * everything. What this means for items already delivered collects in mMasks, fed by commits as
 * well as by polling a nested source of masks.
 */
#include "Toolkits/Processing/Stage/ChainUpdates.h"

#include <cstddef>
#include <exception>
#include <stdexcept>
#include <string>
#include <utility>

#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Configuration/WaitingUpdates.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"
#include "Toolkits/Processing/Stage/StageSettings.h"
#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

namespace NmToolkit {

// Never empty, since it begins with mStage itself. Callers rely on the order: back() is the
// innermost stage, whose source is the nested toolkit.
std::vector<CmZKRSourceToolkit*> CmChainUpdates::GetStages() {
    std::vector<CmZKRSourceToolkit*> stages;
    for (CmZKRSourceToolkit* stage = &mStage; stage != nullptr; stage = stage->mInnerStage) stages.push_back(stage);
    return stages;
}

void CmChainUpdates::Apply(const ConfigurationList& settings,
                           const std::function<void(ImSourceToolkit&)>& updateSource) {
    const std::vector<CmZKRSourceToolkit*> stages = GetStages();
    std::vector<CmStageSettings::CmUpdates> before;
    for (CmZKRSourceToolkit* stage : stages) {
        stage->PrepareUpdate();
        before.push_back(stage->mSettings.GetUpdates());
    }
    CmCommits commits;
    // If the updates stayed, all later ones would be refused too, and the chain could never connect again.
    const auto takeBack = [&] {
        // This moves the snapshots away, so takeBack can run only once. Both callers throw right
        // after it.
        for (std::size_t i = 0; i < stages.size(); ++i) stages[i]->mSettings.RestoreUpdates(std::move(before[i]));
        // After a refusal in the middle of the chain there are fewer commits than stages. Commit
        // indexes them by stage, so the list is rebuilt with one entry for each.
        commits.clear();
        for (CmZKRSourceToolkit* stage : stages) commits.push_back(ReadMaskingValues(*stage, settings));
        Commit(stages, commits);
    };
    try {
        for (CmZKRSourceToolkit* stage : stages) commits.push_back(ReadUpdate(*stage, settings));
    } catch (...) {
        takeBack();
        // The nested toolkit has not been given the update at this point, so its masking values
        // need a call of their own. When updateSource throws below, it has already been called
        // with the update.
        if (mStage.mNestedMasks != nullptr) mStage.mNestedMasks->ApplyMaskingValues(settings);
        throw;
    }
    CmZKRSourceToolkit& innermost = *stages.back();
    try {
        if (!innermost.mSources.empty()) updateSource(*innermost.mSources.front());
    } catch (const std::exception& error) {
        if (!IsUnreachable(error)) {
            takeBack();
            throw;
        }
        // The stages keep their new settings although the caller still gets the error.
        innermost.mWaitingUpdates.Add({settings});
        Commit(stages, commits);
        throw;
    }
    Commit(stages, commits);
}

// Each stage is read on its own and yields no commit if it refuses, so one refusal does not keep
// the others from masking.
void CmChainUpdates::ApplyMaskingValues(const ConfigurationList& settings) {
    const std::vector<CmZKRSourceToolkit*> stages = GetStages();
    CmCommits commits;
    for (CmZKRSourceToolkit* stage : stages) {
        stage->PrepareUpdate();
        commits.push_back(ReadMaskingValues(*stage, settings));
    }
    Commit(stages, commits);
    if (mStage.mNestedMasks != nullptr) mStage.mNestedMasks->ApplyMaskingValues(settings);
}

// newMask is what items from further in must now show, or null if nothing has changed for them;
// innerMask is the mask in force there. For example, the inner stage imposes A and an update
// removes B from the outer one. The inner pass leaves newMask null and sets innerMask to A. The
// outer pass finds that its stage was imposing and no longer is, so newMask becomes A.
void CmChainUpdates::Commit(const std::vector<CmZKRSourceToolkit*>& stages, CmCommits& commits) {
    // The source's own masks of held items are no longer known once another one has been imposed on them.
    static const CmPrivacyMaskProperty wholePicture(0, PrivacyMaskFromString("1x1;1"));
    const ImProperty* newMask = nullptr;
    const ImProperty* innerMask = &wholePicture;
    bool isRedrawn = false;
    for (std::size_t i = stages.size(); i-- > 0;) {
        CmZKRSourceToolkit& stage = *stages[i];
        // Must precede the assignment below: the items this stage holds come from further in, so
        // they take the mask from there and not the stage's own.
        if (newMask != nullptr) stage.ReplaceHeldMasks(*newMask);
        // Read before the commit, which can remove the mask.
        const bool wasImposing = stage.GetImposedMask() != nullptr;
        if (commits[i]) (*commits[i])();
        const ImProperty* const ownMask = stage.GetImposedMask();
        if (ownMask != nullptr) {
            // An own mask covers the inner one, so it replaces whatever came from further in. Any
            // commit of an imposing stage counts as a new mask, even if the mask has stayed the
            // same.
            if (commits[i] || newMask != nullptr) newMask = ownMask;
            innerMask = ownMask;
        } else if (wasImposing && newMask == nullptr) {
            newMask = innerMask;
        }
        isRedrawn |= stage.DrawsMasks() && (commits[i] || newMask != nullptr);
        if (stage.mConnected) stage.UpdateKeptProperties();
    }
    mStage.SetMaskDrawnLater(nullptr);
    if (newMask != nullptr) mMasks.mask.reset(newMask->Clone());
    if (isRedrawn) ++mMasks.redraws;
}

SmHeldMasks CmChainUpdates::GetHeldMasks() {
    if (mStage.mNestedMasks != nullptr) FollowMasksOfSource();
    return mMasks;
}

void CmChainUpdates::FollowMasksOfSource() {
    SmHeldMasks masks = mStage.mNestedMasks->GetHeldMasks();
    if (masks == mMasksOfSource) return;
    // Both comparisons need the old state, which the move below overwrites.
    const bool isNewMask = masks.mask != mMasksOfSource.mask;
    bool isRedrawn = masks.redraws != mMasksOfSource.redraws;
    mMasksOfSource = std::move(masks);
    mStage.PrepareUpdate();
    for (const CmZKRSourceToolkit* stage : GetStages()) isRedrawn |= isNewMask && stage->DrawsMasks();
    if (isRedrawn) ++mMasks.redraws;
    if (!isNewMask) return;
    // A stage further in that imposes its own mask covers the new one of the source, so the masks
    // of held items stay valid. The redraw has been counted before this.
    for (const CmZKRSourceToolkit* stage = mStage.mInnerStage; stage != nullptr; stage = stage->mInnerStage)
        if (stage->GetImposedMask() != nullptr) return;
    mStage.ReplaceHeldMasks(*mMasksOfSource.mask);
    if (mStage.GetImposedMask() == nullptr) mMasks.mask = mMasksOfSource.mask;
}

std::optional<CmCommit> CmChainUpdates::ReadUpdate(CmZKRSourceToolkit& stage, const ConfigurationList& settings) {
    const CmStageSettings::CmUpdates before = stage.mSettings.GetUpdates();
    bool changed = false;
    // The compound assignment does not short-circuit, so every pair is stored even after the first
    // change.
    for (const auto& [key, value] : settings) changed |= stage.mSettings.Update(key, value);
    if (!changed) return std::nullopt;
    std::string reason;
    if (std::optional<CmCommit> commit = TryReadSettings(stage, reason)) return commit;
    // Where a connection has failed because of several settings, they must be mended one after the other.
    CmStageSettings::CmUpdates after = stage.mSettings.GetUpdates();
    stage.mSettings.RestoreUpdates(before);
    std::string earlierReason;
    // Tells whether the earlier settings were readable. If they were, the update is to blame and
    // is refused below. If not, it is kept without a commit. A connected stage skips this trial.
    if (!stage.mConnected && !TryReadSettings(stage, earlierReason)) {
        stage.mSettings.RestoreUpdates(std::move(after));
        return std::nullopt;
    }

    using CmInvalidValue = CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>;
    const std::string refusal = "The stage '" + stage.mSettings.GetElementName() + "' does not accept ";
    // Tries each pair alone on top of the earlier updates to name the culprit. The trials leave
    // their last pair stored, so callers must restore the updates after the throw.
    for (const auto& [key, value] : settings) {
        stage.mSettings.RestoreUpdates(before);
        if (!stage.mSettings.Update(key, value) || TryReadSettings(stage, reason)) continue;
        throw CmInvalidValue(
            key, value, refusal + "this value of '" + *stage.mSettings.GetSettingsOf(key).begin() + "'. " + reason);
    }
    // Reached if each pair is acceptable alone. The reason is then still that of the first, joint
    // attempt.
    throw CmInvalidValue(settings.front().first, settings.front().second, refusal + "these values together. " + reason);
}

std::optional<CmCommit> CmChainUpdates::TryReadSettings(CmZKRSourceToolkit& stage, std::string& reason) {
    try {
        return stage.ReadSettings();
    } catch (const NmError::CmError& error) {
        reason = error.GetMessage();
    } catch (const std::invalid_argument& error) {  // The text of a mask.
        reason = error.what();
    }
    return std::nullopt;
}

std::optional<CmCommit> CmChainUpdates::ReadMaskingValues(CmZKRSourceToolkit& stage,
                                                          const ConfigurationList& settings) {
    // One key can serve several settings and so appear here more than once; the last value wins.
    // An empty list leads to no commit.
    ConfigurationList masking;
    for (const auto& [key, value] : settings)
        for (const std::string& setting : stage.mSettings.GetSettingsOf(key))
            if (const auto masked = stage.FindMaskingValue(setting, value)) masking.emplace_back(key, *masked);
    const CmStageSettings::CmUpdates before = stage.mSettings.GetUpdates();
    try {
        return ReadUpdate(stage, masking);
    } catch (const std::exception&) {  // Another setting that has the same key refuses the value.
        stage.mSettings.RestoreUpdates(before);
        return std::nullopt;
    }
}

}  // namespace NmToolkit
