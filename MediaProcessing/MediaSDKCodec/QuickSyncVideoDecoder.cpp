#include "MediaProcessing/MediaSDKCodec/QuickSyncVideoDecoder.h"

#include <utility>

#include "MediaProcessing/MediaSDKCodec/MediaSDKVideoDecoder.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmMediaProcessing {

CmQuickSyncVideoDecoder::CmQuickSyncVideoDecoder(SmIntelSelector selector, SmDecodingCodec codec)
    : mSelector(selector <= SmIntelSelector::FourthAdapter ? selector : SmIntelSelector::Automatic), mCodec(codec) {}

CmQuickSyncVideoDecoder::~CmQuickSyncVideoDecoder() = default;

std::unique_ptr<CmMediaSDKVideoDecoder> CmQuickSyncVideoDecoder::MakeImplementation() const {
    SmVideoDecoderConfiguration configuration = mConfiguration;
    // Hardware loses no time by a deep pipeline, but in software each thread would hold a live picture back.
    configuration.lowDelay = mLowDelay && mSelector == SmIntelSelector::Software;
    return std::make_unique<CmMediaSDKVideoDecoder>(configuration, static_cast<mfxIMPL>(mSelector), mCodec);
}

bool CmQuickSyncVideoDecoder::CreateImplementation() {
    mImplementation.reset();
    return MakeImplementation()->TestDecoding();
}

bool CmQuickSyncVideoDecoder::Decode(const std::uint8_t* data, std::uint64_t size, SmFrameInfo input,
                                     std::shared_ptr<CmDxSurface>& output, SmVideoDecodingResult& status) {
    // A new session waits for the end of a chunk, and a drain still gets the pictures of the old one.
    if (!mImplementation || (mConfigurationChanged && data != nullptr && !mImplementation->IsInputPending())) {
        mImplementation.reset();
        status = {};
        try {
            auto implementation = MakeImplementation();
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
    mLowDelay = std::exchange(mConfiguration.lowDelay, false);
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
