// Decides for each stream whether it is decoded on an NVIDIA card, on the Intel graphics or on the processor.
//
// Decoders use the static functions of CmDecodingLoadBalancerHelper. A registration gathers the devices that could take
// the stream into an accepted list (under their limits) and a reserve list (over them), and picks the one with the
// fewest streams. If that device belongs to another kind of decoder, the caller gets a fallback policy instead. At key
// frames a running stream is checked again, at most every two seconds per device and codec, and against slightly higher
// limits, so that it does not flap between devices.
//
// The implementation mode is process-wide and follows the latest registration.
//
// Threads: all calls are thread-safe; one lock guards all state. Failures: see CmDecodingLoadBalancerHelper.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "MediaProcessing/HardwareInformation/IntelInformation.h"
#include "MediaProcessing/HardwareInformation/IppInformation.h"
#include "MediaProcessing/HardwareInformation/NvidiaInformationInterface.h"
#include "MediaProcessing/HardwareLoadBalancer/LoadBalancingInfo.h"
#include "MediaProcessing/VideoCodecCommon/VideoDecoder.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Deadline.h"

namespace NmDecodingHardwareLoadBalancer {

using NmHardwareInformation::SmDecodingCodec;
using NmMediaProcessing::SmFallbackPolicy;

// How the balancer finds the machine's hardware. Either member may be empty if there is none.
struct SmDecodingHardware {
    NmHardwareInformation::IntelProbe probeIntel;  // It must not call the balancer.
    std::shared_ptr<NmHardwareInformation::ImNvidiaInformation> nvidia;
};

class CmDecodingHardwareLoadBalancer {
public:
    // The codec factories call this before they create their first decoder. It has no effect after GetInstance.
    static void SetHardware(SmDecodingHardware hardware);
    static CmDecodingHardwareLoadBalancer& GetInstance();

    // Starts `cpu` only if there is decoding hardware.
    CmDecodingHardwareLoadBalancer(const SmDecodingHardware& hardware, NmHardwareInformation::ImCpuUtilization& cpu);

    // Takes the mode from the configuration and evaluates the stream. If the result is None, the stream is counted on
    // the device in its record.
    SmFallbackPolicy Register(const NmMediaProcessing::SmVideoDecoderConfiguration& configuration,
                              SmLoadBalancingInfo& record);
    // Returns None if the stream may stay where it is.
    SmFallbackPolicy Reevaluate(SmLoadBalancingInfo& record);
    // Does nothing if the stream is not counted.
    void Release(SmLoadBalancingInfo& record);

    std::string GetAssignedDeviceName(const SmLoadBalancingInfo& record) const;
    // The number of registered streams on all devices.
    std::uint32_t GetStreamCount() const;

    // An NVIDIA card is passed over for a codec from its fifth failure until RemoveFromBlacklist.
    void ReportFailure(const std::string& deviceId, SmDecodingCodec codec);
    bool IsBlacklisted(const std::string& deviceId, SmDecodingCodec codec) const;
    void RemoveFromBlacklist(const std::string& deviceId, SmDecodingCodec codec);

private:
    using DeviceAndCodec = std::pair<std::string, SmDecodingCodec>;
    struct SmCandidates;
    // Strict limits apply to placing a stream, relaxed ones to leaving it where it is.
    enum class SmLimits { Strict, Relaxed };

    SmFallbackPolicy EvaluateStream(SmLoadBalancingInfo& record) NM_REQUIRES(mLock);
    bool NeedsReevaluation(const SmLoadBalancingInfo& record) NM_REQUIRES(mLock);
    void UpdateDeviceLoad(SmLoadBalancingInfo& record, std::int32_t change) NM_REQUIRES(mLock);

    SmCandidates GatherCandidates(const SmLoadBalancingInfo& record) const NM_REQUIRES(mLock);
    void GatherNvidia(const SmLoadBalancingInfo& record, SmLimits limits, SmCandidates& candidates) const
        NM_REQUIRES(mLock);
    // Returns whether the Intel device came into question.
    bool GatherIntel(const SmLoadBalancingInfo& record, SmLimits limits, SmCandidates& candidates) const
        NM_REQUIRES(mLock);
    void GatherSoftware(const SmLoadBalancingInfo& record, SmLimits limits, SmCandidates& candidates) const
        NM_REQUIRES(mLock);

    mutable NmThread::CmCriticalSection mLock{"Decoding load balancer"};
    std::shared_ptr<NmHardwareInformation::ImNvidiaInformation> mNvidia NM_GUARDED_BY(mLock);  // Null without cards.
    NmHardwareInformation::CmIntelInformation mIntel NM_GUARDED_BY(mLock);
    NmHardwareInformation::CmIppInformation mSoftware NM_GUARDED_BY(mLock);
    std::map<DeviceAndCodec, NmThread::CmDeadline> mNextCheck NM_GUARDED_BY(mLock);
    std::map<DeviceAndCodec, std::uint32_t> mFailures NM_GUARDED_BY(mLock);
    std::uint32_t mStreamCount NM_GUARDED_BY(mLock) = 0;
    NmMediaProcessing::SmDecoderImplementation mMode NM_GUARDED_BY(mLock) =
        NmMediaProcessing::SmDecoderImplementation::None;
    bool mSoftwareJpeg NM_GUARDED_BY(mLock) = false;
    bool mKeyFramesOnly NM_GUARDED_BY(mLock) = false;
};

// The decoders' entry points to the process-wide balancer.
class CmDecodingLoadBalancerHelper {
public:
    // Registers a stream and returns the name of its device. If the stream belongs to another decoder, this sets the
    // policy and throws NmError::CmSystemError.
    static std::string IntializeLoadBalancing(const NmMediaProcessing::SmVideoDecoderConfiguration& configuration,
                                              SmLoadBalancingInfo& record, SmFallbackPolicy& fallbackPolicy);
    // Call it at key frames. Returns true, with the policy in the result, if the stream must leave its device.
    static bool CheckDecoderSwitch(SmLoadBalancingInfo& record, NmMediaProcessing::SmVideoDecodingResult& result);
    // Takes back exactly what the registration added, whatever the record's picture size is by now.
    static void ReleaseLoadBalancing(SmLoadBalancingInfo& record);
};

}  // namespace NmDecodingHardwareLoadBalancer
