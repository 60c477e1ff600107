// Simulated graphics for tests: any list of adapters, session events, held fences and blanks, and failing calls.
//
//     CmTestGraphics& graphics = CmTestGraphics::Install();
//     graphics.Calls().Fail("CreateTexture", SmGraphicsStatus::OutOfMemory);
//
// Its devices are software devices, so they really draw. Every function of the interfaces in Graphics.h and
// GraphicsDevice.h is counted under its own name, and can fail if it returns a status or a fence. The two functions
// GetDescription are called "GetAdapterDescription" and "GetOutputDescription". Thread-safe.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "Platform/Graphics/Graphics.h"
#include "Platform/Testing/CallScript.h"

namespace NmPlatform {

struct SmTestAdapter {
    static constexpr std::uint32_t IntelVendor = 0x8086, NvidiaVendor = 0x10DE;

    std::string description = "Test adapter";
    std::uint32_t vendorId = 0;
    // Each output is also a display. They are named "DISPLAY1", "DISPLAY2" and so on, across all adapters.
    std::uint32_t outputs = 1;
    SmAdapterLuid luid{};
};

class CmTestGraphics final : public ImGraphics {
public:
    // Installs the process's one instance and resets it: the given adapters, no failures, nothing held. The adapter at
    // a position keeps its identity. The library's lists of adapters see a change after their RefreshAdapters.
    static CmTestGraphics& Install(std::vector<SmTestAdapter> adapters = {SmTestAdapter()});

    CmCallScript& Calls() { return mCalls; }
    std::size_t GetLiveTextureCount();
    std::int64_t GetMappingCount();

    void SendSessionEvent(SmSessionEvent event);
    // Fences that are set after HoldFences are not reached until ReleaseFences.
    void HoldFences();
    void ReleaseFences();
    // After HoldBlanks, each WaitForVerticalBlank takes one blank from GiveBlanks. ReleaseBlanks ends this.
    void HoldBlanks();
    void GiveBlanks(std::uint64_t count);
    void ReleaseBlanks();

    SmGraphicsStatus GetAdapters(std::vector<AdapterPtr>& adapters) override;
    SmGraphicsStatus GetDisplays(std::vector<DisplayPtr>& displays) override;
    SmGraphicsStatus SetSessionListener(SessionListener listener) override;

private:
    class CmAdapter;
    class CmDevice;
    class CmDisplay;
    class CmFence;
    class CmPresenter;

    CmTestGraphics() = default;
    static CmTestGraphics& Get();
    // Counts the call, and returns the scripted failure or the result of `work`.
    template <class Work>
    static SmGraphicsStatus Call(const char* name, Work&& work);
    template <class Work>
    void Change(Work&& work);

    CmCallScript mCalls;
    std::mutex mMutex;  // Guards everything below.
    std::condition_variable mChanged;
    std::vector<SmTestAdapter> mDescriptions;
    std::vector<AdapterPtr> mAdapters;
    SessionListener mListener;
    std::vector<std::weak_ptr<ImTexture>> mTextures;
    std::int64_t mMappings = 0;
    bool mHoldsFences = false, mHoldsBlanks = false;
    std::uint64_t mFenceReleases = 0, mBlanks = 0;
};

}  // namespace NmPlatform
