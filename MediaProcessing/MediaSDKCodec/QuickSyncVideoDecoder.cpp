#include "MediaProcessing/MediaSDKCodec/QuickSyncVideoDecoder.h"

#include <utility>

#include "MediaProcessing/MediaSDKCodec/MediaSDKVideoDecoder.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmMediaProcessing {

CmQuickSyncVideoDecoder::CmQuickSyncVideoDecoder(SmDecodingCodec codec) : mCodec(codec) {}

CmQuickSyncVideoDecoder::~CmQuickSyncVideoDecoder() = default;

bool CmQuickSyncVideoDecoder::CreateImplementation() {
    mImplementation.reset();
    return CmMediaSDKVideoDecoder(mConfiguration, mCodec).TestDecoding();
}

bool CmQuickSyncVideoDecoder::Decode(const std::uint8_t* data, std::uint64_t size, SmFrameInfo input,
                                     std::shared_ptr<CmDxSurface>& output, SmVideoDecodingResult& status) {
    // A new session waits for the end of a chunk, and a drain still gets the pictures of the old one.
    if (!mImplementation || (mConfigurationChanged && data != nullptr && !mImplementation->IsInputPending())) {
        mImplementation.reset();
        status = {};
        try {
            auto implementation = std::make_unique<CmMediaSDKVideoDecoder>(mConfiguration, mCodec);
            implementation->CreateMFXVideoDecoder(data, size, status.fallbackPolicy);
            mImplementation = std::move(implementation);
        } catch (const NmError::CmError& error) {
            NmThread::WriteDebugDetail(error.GetDescription());
            return false;
        }
        mConfigurationChanged = false;
    }
    return mImplementation->Decode(data, size, input, output, status);
}

void CmQuickSyncVideoDecoder::Reset() {
    if (mImplementation) mImplementation->Reset();
    mConfigurationChanged = false;
}

void CmQuickSyncVideoDecoder::SetConfiguration(const SmVideoDecoderConfiguration& configuration) {
    const SmVideoDecoderConfiguration previous = std::exchange(mConfiguration, configuration);
    mConfiguration.lowDelay = false;
    if (!mConfiguration.EqualsExceptTarget(previous)) mConfigurationChanged = true;
    if (mImplementation) mImplementation->SetConfiguration(configuration);
}

void CmQuickSyncVideoDecoder::GetImplementationDetails(std::string& first, std::string& second) const {
    if (!mImplementation) return;
    first = mImplementation->GetDeviceText();
    second = "N/A";
}

void CmQuickSyncVideoDecoder::SetSeekTarget(const NmTimeStamp::CmTimeStamp& time) {
    if (mImplementation) mImplementation->SetSeekTarget(time);
}

}  // namespace NmMediaProcessing
