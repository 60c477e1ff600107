// A branch: the live source through which one consumer reads a fork. See doc/toolkits/fork.md.
//
// Threads: one at a time, except for Break. Failures: the toolkit errors on that page.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <map>
#include <memory>
#include <string>

#include "Toolkits/Fork/ForkInterfaces.h"

namespace NmXerces {
class CmXmlNodeWrapper;
}

namespace NmToolkit {

class CmZFORKOutputSourceToolkit : public ImLiveSourceToolkit, public ImHeldMasksSource {
public:
    // Takes the "get_branch" element.
    explicit CmZFORKOutputSourceToolkit(const NmXerces::CmXmlNodeWrapper& configuration);
    ~CmZFORKOutputSourceToolkit() override;

    void Break() override;
    void Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                 std::uint64_t timeout) override;
    void ConnectSimple(std::uint64_t timeout) override;
    void Disconnect() override;
    void UpdateConfigurationList(const ConfigurationList& settings) override { Forward(settings, /*isRefused=*/false); }
    void UpdateConfiguration(const std::string& name, const std::string& value) override {
        UpdateConfigurationList({{name, value}});
    }

    void StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) override;
    void UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection> selection) override;
    void StopLiveStream() override;
    std::uint32_t GetLiveData(ImData*& data, std::int64_t timeout) override;

    SmHeldMasks GetHeldMasks() override { return mFork->GetHeldMasks(); }
    void ApplyMaskingValues(const ConfigurationList& settings) override { Forward(settings, /*isRefused=*/true); }

private:
    void Forward(const ConfigurationList& settings, bool isRefused);
    // Runs a call into the fork. This branch's Break ends it and is thereby consumed. A Break that somebody else sent
    // to the fork's source makes the call begin again.
    template <class Call>
    auto Breakable(Call call);

    std::map<std::string, SmUrgency> mForwardedKeys;
    std::shared_ptr<ImZFORKOutputSource> mFork;
    SmBranchState mState;
    bool mIsConnected = false;
    bool mIsStarted = false;
};

}  // namespace NmToolkit
