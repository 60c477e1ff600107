/*
 * Fills the record of the Intel device and keeps the sum of the picture widths placed on it.
 * Initialize has to run first, because the other methods work on the id and codecs it sets.
 * Afterwards GetSuitableDevice hands out copies of the id and the load, so a caller's figures do
 * not follow later changes.
 */
#include "MediaProcessing/HardwareInformation/IntelInformation.h"

#include "MediaProcessing/HardwareInformation/DX11Information.h"
#include "MediaProcessing/HardwareInformation/Processor.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmHardwareInformation {

namespace {

bool IsIntelVendor(std::uint32_t vendorId) { return vendorId == 0x8086 || vendorId == 0x8087 || vendorId == 0x163C; }

// An empty probe and a CmError both mean no hardware, so a failing driver does not stop the
// initialisation. Exceptions of other types pass through.
bool ProbeHardwareDecoding(const IntelProbe& probe) {
    try {
        return probe && probe();
    } catch (const NmError::CmError& error) {
        NmThread::WriteDebugDetail(error.GetDescription());
        return false;
    }
}

}  // namespace

void CmIntelInformation::Initialize(const IntelProbe& probe) {
    mDevice.Id = "intel";
    mDevice.Name = GetProcessorName().value_or("Failed to obtain CPU info");
    mDevice.SupportedCodecs = {{SmDecodingCodec::H265, 8192, 8192}};
    mHardwareAvailable = ProbeHardwareDecoding(probe);
    if (mHardwareAvailable) {
        mDevice.SupportedCodecs.push_back({SmDecodingCodec::H264, 4096, 4096});
        // The loop does not stop at a match, so the last Intel adapter wins: with Intel adapters
        // at 0 and 1, the index becomes 1.
        for (const DX11DeviceInfoPtr& adapter : CmDX11Information::GetInstance().GetAllAdapters())
            if (IsIntelVendor(adapter->Description.vendorId)) mDevice.DX11Index = adapter->Index;
    }
    NmThread::WriteDebugDetail(mDevice.GetReport());
}

bool CmIntelInformation::GetSuitableDevice(const SmDecodingRequest& request, std::string& id,
                                           SmIntelDeviceLoad& load) const {
    if (!mDevice.IsSuitable(request)) return false;
    id = mDevice.Id;
    load = mDevice.Load;
    return true;
}

void CmIntelInformation::DecreaseTotalWidth(std::uint32_t width) {
    // Checked before subtracting, because the unsigned total would wrap around: 1280 - 1281 would
    // become 4294967295. When this throws, the total is unchanged.
    if (width > mDevice.Load.TotalWidth)
        NM_THROW(NmError::CmIntegrityError,
                 "Decreasing width with invalid amount: " + std::to_string(width) +
                     " - actual max: " + std::to_string(mDevice.Load.TotalWidth),
                 NmError::CmIntegrityErrorCode::InvalidState);
    mDevice.Load.TotalWidth -= width;
}

}  // namespace NmHardwareInformation
