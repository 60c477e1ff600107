/*
 * Keeps one record per stream in step with the load balancer: chunks are measured into it, the
 * balancer is asked with it, and the destructor releases it if it was registered.
 */
#include "MediaProcessing/VideoDecoderBase/BalancedStream.h"

#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmMediaProcessing {

using Balancer = NmDecodingHardwareLoadBalancer::CmDecodingLoadBalancerHelper;

CmBalancedStream::CmBalancedStream(SmDecoderKind kind, SmDecodingCodec codec) {
    mRecord.decoderKind = kind;
    mRecord.codec = codec;
}

CmBalancedStream::~CmBalancedStream() {
    if (mRecord.registered) Balancer::ReleaseLoadBalancing(mRecord);
}

void CmBalancedStream::Measure(Bytes chunk) {
    mChecker.GetPictureSize(mRecord.codec, chunk.data(), chunk.size(), mRecord.width, mRecord.height);
}

std::string CmBalancedStream::Register(const SmVideoDecoderConfiguration& configuration, Bytes chunk,
                                       SmFallbackPolicy& policy) {
    Measure(chunk);
    mRecord.configurationValue = configuration.displayAdapter;
    return Balancer::IntializeLoadBalancing(configuration, mRecord, policy);
}

bool CmBalancedStream::MustMove(Bytes keyFrame, SmVideoDecodingResult& status) {
    if (!mRecord.registered) return false;
    // The balancer judges by the size in the record, so that is refreshed first. A key frame in
    // which no size is found sets it to zero.
    Measure(keyFrame);
    return Balancer::CheckDecoderSwitch(mRecord, status);
}

bool CmBalancedStream::MayDecodeInSoftware(const SmVideoDecoderConfiguration& configuration, Bytes chunk, bool mayMove,
                                           SmVideoDecodingResult& status) {
    if (configuration.decoderImplementation == SmDecoderImplementation::Ipp) return true;
    // With mayMove false the short circuit neither measures the chunk nor asks the balancer, and
    // the stream stays where it is.
    if (mRecord.registered) return !mayMove || !MustMove(chunk, status);
    try {
        Register(configuration, chunk, status.fallbackPolicy);
        return true;
    } catch (const NmError::CmError& error) {
        // Only CmError becomes false here; other exceptions reach the caller.
        NmThread::WriteDebugDetail(error.GetDescription());
        return false;
    }
}

}  // namespace NmMediaProcessing
