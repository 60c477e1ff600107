// The updates of a chain of stages, and what they mean for the masks of items that the chain has already delivered.
//
// An update concerns the whole chain, and the outermost stage carries it out: every stage reads its settings, then the
// nested toolkit gets the update, and only then is anything changed. So a value that one of them refuses leaves all
// stages as they were. The exception are values that put masking back, which are applied in any case. If the nested
// toolkit has lost its connection, that is no refusal: it gets the update again before the next Connect.
//
// A nested media fork gets updates through any of its branches, and applies them later. So each stage asks it before
// each live item whether the masks of what it holds have changed, and tells the same to a fork around the chain.
//
// Every stage has such an object, because every stage can be the outermost one. Not thread-safe.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "Toolkits/Framework/Live/HeldMasks.h"
#include "Toolkits/Processing/Stage/Commit.h"

namespace NmToolkit {

class CmZKRSourceToolkit;

class CmChainUpdates {
public:
    explicit CmChainUpdates(CmZKRSourceToolkit& outermost) : mStage(outermost) {}

    // `updateSource` gives the same update to the nested toolkit. Its error, or that of the stage that refuses the
    // update, propagates.
    void Apply(const ConfigurationList& settings, const std::function<void(ImSourceToolkit&)>& updateSource);
    // See ImHeldMasksSource.
    void ApplyMaskingValues(const ConfigurationList& settings);
    SmHeldMasks GetHeldMasks();
    // Runs before each live item if the nested toolkit can change masks.
    void FollowMasksOfSource();

private:
    using CmCommits = std::vector<std::optional<CmCommit>>;  // One for each stage whose settings change.

    // Returns the stages of the chain, the outermost first.
    std::vector<CmZKRSourceToolkit*> GetStages();
    void Commit(const std::vector<CmZKRSourceToolkit*>& stages, CmCommits& commits);
    // Stores the updates and reads the settings, if one of them has changed. The error names the one that is refused.
    static std::optional<CmCommit> ReadUpdate(CmZKRSourceToolkit& stage, const ConfigurationList& settings);
    static std::optional<CmCommit> TryReadSettings(CmZKRSourceToolkit& stage, std::string& reason);
    // The same for those values of a refused update that put masking back.
    static std::optional<CmCommit> ReadMaskingValues(CmZKRSourceToolkit& stage, const ConfigurationList& settings);

    CmZKRSourceToolkit& mStage;
    SmHeldMasks mMasks;  // The result of GetHeldMasks.
    SmHeldMasks mMasksOfSource;
};

}  // namespace NmToolkit
