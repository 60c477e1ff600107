/*
 * Lets one consumer read a fork with a reader state of its own, mState. The calls build on each
 * other: Connect, then StartLiveStream, then GetLiveData, with mIsConnected and mIsStarted
 * recording how far the branch has come. Break comes from another thread and acts through the flag
 * in mState, which Breakable checks around calls into the fork. Configuration updates take a path
 * of their own through Forward, which passes on only the keys named in the configuration.
 */
#include "Toolkits/Fork/ZFORKOutputSourceToolkit.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <utility>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Factory/NestedToolkit.h"

namespace NmToolkit {

CmZFORKOutputSourceToolkit::CmZFORKOutputSourceToolkit(const NmXerces::CmXmlNodeWrapper& configuration) {
    using CmInvalidConfiguration = CmConfigurationError<ImConfigurationError::Invalid>;
    const auto nested = configuration.SelectNodes("toolkit");
    if (nested.size() != 1)
        throw CmInvalidConfiguration("Did not find /toolkit/config/get_branch/toolkit node in xml.");

    // These reader options are fixed before the fork is looked up and travel with mState in later
    // calls.
    mState.reader.includeBufferedGOP = configuration.SelectSingleNode("include_buffered_gop") != nullptr;
    mState.reader.skipToMostRecentGOP =
        configuration.SelectSingleNode("on_overflow_skip_to_most_recent_gop") != nullptr;
    for (const auto& forward : configuration.SelectNodes("forward_configuration_update")) {
        std::string key;
        if (!forward->GetAttributeValue("key", key)) continue;
        bool isUrgent = false;
        forward->GetAttributeValue("urgent", isUrgent);
        // If a key is listed twice, urgent wins in either order: try_emplace does not replace an
        // entry, and only an urgent element overwrites it.
        mForwardedKeys.try_emplace(key, SmUrgency::Normal);
        if (isUrgent) mForwardedKeys[key] = SmUrgency::Urgent;
    }

    const auto composite = std::dynamic_pointer_cast<ImCompositeToolkit>(CreateNestedToolkit(nested.front()));
    if (!composite) throw CmInvalidConfiguration("Did not find configuration for composite toolkit.");
    mFork = FindFork<ImZFORKOutputSource>(composite);
    if (!mFork) throw CmInvalidConfiguration("Composite toolkit does not contain an input source toolkit.");
}

CmZFORKOutputSourceToolkit::~CmZFORKOutputSourceToolkit() {
    // An exception that left the destructor would end the process, so a failing disconnect must
    // stop here.
    try {
        CmZFORKOutputSourceToolkit::Disconnect();
    } catch (...) {  // The fork has stopped counting this branch, whatever its source threw.
    }
}

template <class Call>
auto CmZFORKOutputSourceToolkit::Breakable(Call call) {
    for (;;) {
        try {
            // The error thrown here is caught just below, so a Break that came before the call is
            // consumed in the same way as one that came during it.
            if (mState.breakRequested) throw CmBreakError<ImBreakError::Requested>();
            return call();
        } catch (const ImBreakError&) {
            // Testing and clearing are one atomic step. If the flag was not set, the Break was not
            // meant for this branch and the loop calls again. Other kinds of exception pass
            // through and leave the flag alone.
            if (mState.breakRequested.exchange(false)) throw;
        }
    }
}

void CmZFORKOutputSourceToolkit::Break() {
    // The flag must be set before the fork is woken. A reader that woke earlier would find it
    // clear, and Breakable would take the Break for somebody else's and repeat the call.
    mState.breakRequested = true;
    mFork->BreakBranch(mState);
}

void CmZFORKOutputSourceToolkit::Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                                         std::uint64_t timeout) {
    mState.breakRequested = false;
    if (mIsConnected) return;
    std::set<std::string> forSource = requested;
    // The preamble is not asked of the source. The branch answers for it further down, and only if
    // it was configured to include the buffered GOP.
    const bool wantsPreamble = forSource.erase(PropertyKeys::LivePreamble) != 0;
    provided = Breakable([&] { return mFork->Connect(mState, forSource, static_cast<std::int64_t>(timeout)); });
    // Set only once the fork has connected, so a failed call leaves nothing to undo. If the check
    // for a late Break throws afterwards, the flag stays true and Disconnect still reaches the
    // fork.
    mIsConnected = true;
    if (wantsPreamble && mState.reader.includeBufferedGOP) provided.insert(PropertyKeys::LivePreamble);
    // The source may have completed its call in spite of a Break, which StartLiveStream would then discard.
    if (mState.breakRequested.exchange(false)) throw CmBreakError<ImBreakError::Requested>();
}

void CmZFORKOutputSourceToolkit::ConnectSimple(std::uint64_t timeout) {
    std::set<std::string> provided;
    Connect({}, provided, timeout);
}

void CmZFORKOutputSourceToolkit::Disconnect() {
    if (!mIsConnected) return;
    // The stream has to stop while the branch still counts as connected. The flag is then cleared
    // before the fork is called, so if that call throws, the destructor does not disconnect a
    // second time.
    CmZFORKOutputSourceToolkit::StopLiveStream();
    mIsConnected = false;
    mFork->Disconnect(mState);
}

void CmZFORKOutputSourceToolkit::StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) {
    mState.breakRequested = false;
    if (!mIsConnected) throw CmNotConnectedError<ImNotConnectedError::NotConnected>();
    if (mIsStarted) return;
    Breakable([&] { mFork->StartLiveStream(mState, selection); });
    mIsStarted = true;
}

void CmZFORKOutputSourceToolkit::UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection> selection) {
    if (mIsStarted) mFork->UpdateLiveStreamSelection(mState, std::move(selection));
}

void CmZFORKOutputSourceToolkit::StopLiveStream() {
    mState.breakRequested = false;
    // The exchange clears the flag before the call, so the fork sees at most one stop for each
    // start, even if the stop throws. A pipe's count of readers depends on this.
    if (std::exchange(mIsStarted, false)) mFork->StopLiveStream(mState);
}

std::uint32_t CmZFORKOutputSourceToolkit::GetLiveData(ImData*& data, std::int64_t timeout) {
    // The caller's pointer is null if anything below throws.
    data = nullptr;
    data = Breakable([&] {
        // Inside Breakable these checks come after the test for a Break, so a pending Break is
        // reported ahead of a wrong state.
        if (!mIsConnected) throw CmNotConnectedError<ImNotConnectedError::NotConnected>();
        if (!mIsStarted) throw CmInvalidOperationError<ImInvalidOperationError::InPlaybackMode>("GetLiveData");
        // The caller takes over ownership of the item. A null result is not an error and becomes
        // StatusNone.
        return mFork->GetLiveData(mState, timeout).release();
    });
    return data != nullptr ? StatusSuccess : StatusNone;
}

void CmZFORKOutputSourceToolkit::Forward(const ConfigurationList& settings, bool isRefused) {
    CmWaitingUpdates::SmUpdate update{{}, isRefused};
    SmUrgency urgency = SmUrgency::Normal;
    for (const auto& setting : settings) {
        const auto key = mForwardedKeys.find(setting.first);
        if (key == mForwardedKeys.end()) continue;
        // The last value of a key wins and takes the later place. If a and b are forwarded, a=1,
        // b=2, a=3 becomes b=2, a=3.
        update.settings.remove_if([&](const auto& earlier) { return earlier.first == setting.first; });
        update.settings.push_back(setting);
        // The update is sent as a whole, so it takes the highest urgency among its keys. This
        // relies on Urgent comparing greater than Normal.
        urgency = std::max(urgency, key->second);
    }
    if (!update.settings.empty()) mFork->Update(std::move(update), urgency);
}

}  // namespace NmToolkit
