// Records everything that an audio toolkit tells its host. It uses only the public headers.
//
// Thread-safe. The methods that wait give up after a minute of real time and return what has arrived.
#pragma once

#include <Ostrakit/AudioToolkit.h>

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace NmToolkit {

class CmListener : public ImAudioHandler,
                   public ImAudioOutOfBandHandler,
                   public ImAudioStateHandler,
                   public std::enable_shared_from_this<CmListener> {
public:
    using Packages = std::vector<std::shared_ptr<ImAudioToolkit::ImAudioInformation>>;

    void Attach(ImAudioToolkit& toolkit) {
        toolkit.SetAudioHandler(shared_from_this());
        toolkit.SetOutOfBandHandler(shared_from_this());
        toolkit.SetStateHandler(shared_from_this());
    }
    // The hook runs within the audio handler, before the package is recorded.
    void OnAudio(std::function<void()> hook) {
        const std::lock_guard lock(mMutex);
        mHook = std::move(hook);
    }

    Packages GetPackages() { return AwaitPackages(0); }
    Packages AwaitPackages(std::size_t count) {
        std::unique_lock lock(mMutex);
        mChanged.wait_for(lock, std::chrono::minutes(1), [&] { return mPackages.size() >= count; });
        return mPackages;
    }
    // Removes the next reports and returns their numbers: "1 3/4" is state 1, then state 3 with reason 4.
    std::string TakeStates(std::size_t count) {
        std::unique_lock lock(mMutex);
        mChanged.wait_for(lock, std::chrono::minutes(1), [&] { return mStates.size() >= count; });
        std::string text;
        for (; count > 0 && !mStates.empty(); --count, mStates.pop_front())
            text += (text.empty() ? "" : " ") + mStates.front();
        return text;
    }
    int CountOutOfBand() {
        const std::lock_guard lock(mMutex);
        return mOutOfBand;
    }

private:
    void OnAudioData(const std::shared_ptr<ImAudioToolkit::ImAudioInformation>& audio) override {
        const std::lock_guard lock(mMutex);
        if (mHook) mHook();
        mPackages.push_back(audio);
        mChanged.notify_all();
    }
    void OnOutOfBandData(ImOutOfBandData*) override {
        const std::lock_guard lock(mMutex);
        ++mOutOfBand;
    }
    void OnStateChanged(AudioState state, AudioStateReason reason) override {
        const std::lock_guard lock(mMutex);
        mStates.push_back(std::to_string(static_cast<int>(state)));
        if (reason != AudioStateReason::None) mStates.back() += "/" + std::to_string(static_cast<int>(reason));
        mChanged.notify_all();
    }

    std::mutex mMutex;  // Guards all other members.
    std::condition_variable mChanged;
    std::function<void()> mHook;
    Packages mPackages;
    std::deque<std::string> mStates;
    int mOutOfBand = 0;
};

}  // namespace NmToolkit
