/*
 * Holds the configuration and one replaceable implementation, which does the actual decoding.
 * Decode builds the implementation from the chunk at hand, since the constructor gets the codec
 * but no data. SetConfiguration and Reset set or recompute a mark, and the next suitable Decode
 * acts on it.
 */
#include "MediaProcessing/NvidiaSDKCodec/NvdecVideoDecoder.h"

#include <utility>

#include "MediaProcessing/NvidiaSDKCodec/NvidiaSDKVideoDecoder.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmMediaProcessing {

CmNvdecVideoDecoder::CmNvdecVideoDecoder(SmDecodingCodec codec) : mCodec(codec) {}

CmNvdecVideoDecoder::~CmNvdecVideoDecoder() = default;

void CmNvdecVideoDecoder::CreateImplementation(SmFallbackPolicy& fallbackPolicy, const std::uint8_t* data,
                                               std::uint64_t size) {
    mImplementation.reset();  // The old stream leaves the load balancer first.
    // Kept local until the card's decoder exists: if CreateNvidiaDecoder throws, mImplementation
    // stays null and the next Decode tries again.
    auto implementation = std::make_unique<CmNvidiaSDKVideoDecoder>(mConfiguration, mCodec);
    implementation->CreateNvidiaDecoder(fallbackPolicy, data, size);
    mImplementation = std::move(implementation);
    mConfigurationChanged = false;
}

bool CmNvdecVideoDecoder::Decode(const std::uint8_t* data, std::uint64_t size, SmFrameInfo input,
                                 std::shared_ptr<CmDxSurface>& output, SmVideoDecodingResult& status) {
    // A new implementation waits for the end of a chunk, and a drain still gets the pictures of the old one.
    if (!mImplementation || (mConfigurationChanged && data != nullptr && !mImplementation->IsInputPending())) {
        // Cleared first, so that the caller finds the policy of this attempt and nothing left from
        // an earlier chunk.
        status = {};
        try {
            CreateImplementation(status.fallbackPolicy, data, size);
        } catch (const NmError::CmError& error) {
            NmThread::WriteDebugDetail(error.GetDescription());
            return false;
        }
    }
    return mImplementation->Decode(data, size, input, output, status);
}

void CmNvdecVideoDecoder::Reset() {
    // Asks the implementation instead of keeping the mark, so a change from A to B and back to A
    // need not cost a new decoder.
    mConfigurationChanged = mImplementation && !mImplementation->SuitsConfiguration();
    if (mImplementation) mImplementation->Reset();
}

void CmNvdecVideoDecoder::SetConfiguration(const SmVideoDecoderConfiguration& configuration) {
    // Compared before the assignment below overwrites the old values. An equal configuration
    // leaves an earlier mark set.
    if (!configuration.EqualsExceptTarget(mConfiguration)) mConfigurationChanged = true;
    mConfiguration = configuration;
    if (mImplementation) mImplementation->SetConfiguration(configuration);
}

void CmNvdecVideoDecoder::GetImplementationDetails(std::string& first, std::string& second) const {
    if (!mImplementation) return;
    first = mImplementation->GetDeviceName();
    second = mImplementation->GetDeviceId();
}

void CmNvdecVideoDecoder::SetSeekTarget(const NmTimeStamp::CmTimeStamp& time) {
    if (mImplementation) mImplementation->SetSeekTarget(time);
}

}  // namespace NmMediaProcessing
