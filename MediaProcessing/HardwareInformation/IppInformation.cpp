/*
 * Describes the processor as a decoding device and reports its load.
 */
#include "MediaProcessing/HardwareInformation/IppInformation.h"

#include <limits>

namespace NmHardwareInformation {

void CmIppInformation::Initialize() {
    // The largest 32-bit number serves as the limit in a 64-bit field.
    constexpr std::uint64_t NoLimit = std::numeric_limits<std::uint32_t>::max();
    mDevice.Id = "ipp";
    mDevice.SupportedCodecs = {{SmDecodingCodec::JPEG, NoLimit, NoLimit}, {SmDecodingCodec::H264, NoLimit, NoLimit}};
}

bool CmIppInformation::GetSuitableDevice(const SmDecodingRequest& request, std::string& id,
                                         SmIppDeviceLoad& load) const {
    if (!mDevice.IsSuitable(request)) return false;
    id = mDevice.Id;
    // The decoder count comes from the record, but the utilisation is asked for at each call.
    load = {mDevice.Load.DecoderCount, mCpu.GetUtilization()};
    return true;
}

}  // namespace NmHardwareInformation
