// The live source "dd", which delivers one stream of a camera through its driver. See doc/toolkits/device-driver.md.
//
// The toolkit has no thread: the caller of GetLiveData waits in the driver or for the driver's event.
//
// One thread at a time uses it, and any thread may call Break. Break cancels the fetch under mLock, and only while
// mLive is true. The stream is opened before mLive is set and closed after it is cleared, so a cancel never meets a
// stream that is being opened or closed, and a driver that hangs there does not hold Break.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <atomic>
#include <memory>
#include <string>

#include "DeviceInterface/Object/DeviceDriverObject.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/DeviceDriver/DeviceDriverConfiguration.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"

namespace NmToolkit {

class CmDeviceDriverSourceToolkit : public ImLiveSourceToolkit {
public:
    explicit CmDeviceDriverSourceToolkit(const std::string& description) : mDescription(description) {}
    ~CmDeviceDriverSourceToolkit() override;

    void Break() override;
    void Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                 std::uint64_t timeout) override;
    void ConnectSimple(std::uint64_t timeout) override;
    void Disconnect() override;
    void UpdateConfigurationList(const ConfigurationList& settings) override;
    void UpdateConfiguration(const std::string& name, const std::string& value) override;

    void StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) override;
    void UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection>) override {}
    void StopLiveStream() override;
    std::uint32_t GetLiveData(ImData*& data, std::int64_t timeout) override;

private:
    void ForgetBreak();
    void ThrowIfBroken();
    std::unique_ptr<ImData> TakeBlock(std::uint8_t* block, std::uint32_t size);

    const std::string mDescription;
    SmDeviceDriverConfiguration mConfiguration;  // Its stream is the one that was opened last.
    bool mConfigurationRead = false;
    CmMediaDataFactory mFactory;

    NmThread::CmCriticalSection mLock{"DeviceDriverSourceToolkit"};
    // The user's thread writes these two under mLock and reads them without it. Break reads them under mLock.
    std::unique_ptr<NmDeviceInterface::ImDeviceDriverObject> mDevice;  // Null while not connected.
    bool mLive = false;
    std::atomic<bool> mBreakRequested{false};

    bool mFetchFailed = false;
    std::int32_t mPendingStreamIndex = -1;
    // Updates that GetLiveData has not reported yet.
    bool mStreamIndexUpdated = false;
    bool mConfigurationInvalidated = false;
};

}  // namespace NmToolkit
