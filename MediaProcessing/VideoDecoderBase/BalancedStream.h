// One stream's registration with the load balancer, which lasts until this object is destroyed.
//
// Not thread-safe. An object that was never registered does not touch the balancer.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "MediaProcessing/HardwareLoadBalancer/DecodingHardwareLoadBalancer.h"
#include "MediaProcessing/VideoCodecCommon/VideoDecoder.h"
#include "MediaProcessing/VideoDecoderBase/ResolutionChecker.h"

namespace NmMediaProcessing {

using NmDecodingHardwareLoadBalancer::SmDecoderKind;

class CmBalancedStream {
public:
    using Bytes = std::span<const std::uint8_t>;

    CmBalancedStream(SmDecoderKind kind, SmDecodingCodec codec);
    CmBalancedStream(const CmBalancedStream&) = delete;
    CmBalancedStream& operator=(const CmBalancedStream&) = delete;
    ~CmBalancedStream();

    // Returns the name of the device. If the stream belongs elsewhere, sets the policy and throws
    // NmError::CmSystemError.
    std::string Register(const SmVideoDecoderConfiguration& configuration, Bytes chunk, SmFallbackPolicy& policy);
    // Asks at a key frame whether the stream must leave its device. If so, the status has the policy.
    bool MustMove(Bytes keyFrame, SmVideoDecodingResult& status);

    // Both of the above for a software decoder, without throwing: registers at the first chunk and later asks if
    // `mayMove` is set. The implementation Ipp never involves the balancer.
    bool MayDecodeInSoftware(const SmVideoDecoderConfiguration& configuration, Bytes chunk, bool mayMove,
                             SmVideoDecodingResult& status);

    // Names the device once the stream is registered.
    const NmDecodingHardwareLoadBalancer::SmLoadBalancingInfo& GetRecord() const { return mRecord; }

private:
    void Measure(Bytes chunk);

    NmDecodingHardwareLoadBalancer::SmLoadBalancingInfo mRecord;
    CmResolutionChecker mChecker;
};

}  // namespace NmMediaProcessing
