// The NVIDIA cards as decoding devices: their capabilities, and their load, which a thread samples every 500 ms.
//
// Only cards that decode at least one codec are listed. Without such a card no thread starts.
//
// Thread-safe. Only CmNvidiaUtilizationRetriever::Start throws, an NmError::CmError.
#pragma once

#include <atomic>
#include <chrono>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "MediaProcessing/HardwareInformation/NvidiaInformationInterface.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/Thread.h"

namespace NmHardwareInformation {

class CmNvidiaUtilizationRetriever final : private NmThread::CmThread {
public:
    using Devices = std::map<std::string, std::shared_ptr<SmNvidiaDecodingDevice>>;

    // At process exit the thread ends and the contexts are destroyed. The object stays, for decoders that still exist.
    static CmNvidiaUtilizationRetriever& GetInstance();

    // The first figures are there when this returns.
    void Start();
    void SetSamplingWindow(std::chrono::milliseconds window) { mSamplingWindow = window; }
    // A figure that cannot be read becomes 0; only the memory keeps its last value.
    void SampleAllDevices();

    // Use GetLoad instead of the devices' Load fields, which change.
    Devices GetDevices() const;
    SmNvidiaDeviceLoad GetLoad(const std::string& id) const;
    void ChangeDecoderCount(const std::string& id, std::int32_t change);

private:
    CmNvidiaUtilizationRetriever() = default;

    bool ThreadFunction(void*) override;
    void Sample(SmNvidiaDecodingDevice& device);
    void Shutdown();

    mutable NmThread::CmCriticalSection mLock{"NVIDIA utilization"};
    Devices mDevices NM_GUARDED_BY(mLock);  // The lock also guards their loads.
    std::atomic<std::chrono::milliseconds> mSamplingWindow{std::chrono::seconds(1)};
    NmThread::CmCondition mStopRequested{false, false};
};

// The load balancer's view of the retriever.
class CmNvidiaInformation final : public ImNvidiaInformation {
public:
    void SetSamplingWindow(std::chrono::milliseconds window) override { mRetriever.SetSamplingWindow(window); }
    void Start() override;
    bool IsAvailable() const override { return mAvailable; }

    std::vector<std::string> GetDeviceIds() const override;
    std::shared_ptr<SmNvidiaDecodingDevice> GetDevice(const std::string& id) const override;
    std::string GetDeviceName(const std::string& id) const override;
    std::uint32_t GetMemoryTotal(const std::string& id) const override;
    std::map<std::string, SmNvidiaDeviceLoad> GetSuitableDevices(const SmDecodingRequest& request) const override;
    void ChangeDecoderCount(const std::string& id, std::int32_t change) override {
        mRetriever.ChangeDecoderCount(id, change);
    }

private:
    CmNvidiaUtilizationRetriever& mRetriever = CmNvidiaUtilizationRetriever::GetInstance();
    std::atomic<bool> mAvailable{false};
};

}  // namespace NmHardwareInformation
