/*
 * Decides whether a device can take a stream and describes device records as text. IsSuitable
 * reads the capability list alone; how busy the device is plays no part here. The two GetReport
 * methods write different headers, then share AddCodecs for the codec list and end with the
 * closing line of CmReport.
 */
#include "MediaProcessing/HardwareInformation/DecodingDevice.h"

#include "MediaProcessing/HardwareInformation/Report.h"

namespace NmHardwareInformation {

namespace {

const char* GetCodecName(SmDecodingCodec codec) {
    switch (codec) {
        case SmDecodingCodec::H264:
            return "H264";
        case SmDecodingCodec::H265:
            return "H265(HEVC)";
        case SmDecodingCodec::JPEG:
            return "JPEG";
    }
    // Reached only by a value outside the enumeration, because the switch returns for each of its
    // codecs.
    return "Unsupported codec";
}

// Each capability takes two report lines, because every AddLine call ends its line: first the
// codec and its width, then the height.
void AddCodecs(CmReport& report, const SmDecodingDevice& device) {
    report.AddLine("----- SUPPORTED CODECS -----");
    for (const SmCodecCapability& capability : device.SupportedCodecs) {
        report.AddLine("      ", GetCodecName(capability.Codec), " MAX width: ", capability.MaxWidth);
        report.AddLine(" MAX height: ", capability.MaxHeight);
    }
}

}  // namespace

bool SmDecodingDevice::IsSuitable(const SmDecodingRequest& request) const {
    // The first entry of the codec settles the answer, and both limits are inclusive. With H264
    // entries of 4096x2048 and 8192x8192, a request for 4097x1 is refused although the second
    // entry would cover it.
    for (const SmCodecCapability& capability : SupportedCodecs)
        if (capability.Codec == request.codec)
            return request.width <= capability.MaxWidth && request.height <= capability.MaxHeight;
    return false;
}

std::string SmNvidiaDecodingDevice::GetReport() const {
    const SmNvidiaHardwareDevice& card = *HardwareDevice;
    CmReport report;
    report.AddLine("----- DEVICE INFORMATION -----");
    report.AddLine(" Name              : ", Name);
    report.AddLine(" DeviceIndex       : ", card.DeviceIndex);
    report.AddLine(" Id                : ", Id);
    report.AddLine(" Memory total (MB) : ", card.MemoryTotalMB);
    // The context is a void pointer, so the report shows an address.
    report.AddLine(" CUDA context      : ", card.CudaContext);
    report.AddLine(" CUDA device       : ", card.CudaDevice);
    report.AddLine(" NVML device       : ", card.NvmlDevice);
    report.AddLine("----- DEVICE PROPERTIES -----");
    report.AddLine("   Clock rate    : ", card.Properties.clockRate);
    report.AddLine("   Version major : ", card.Properties.major);
    report.AddLine("   Version minor : ", card.Properties.minor);
    AddCodecs(report, *this);
    return report.Finish();
}

std::string SmIntelDecodingDevice::GetReport() const {
    CmReport report;
    report.AddLine("----- DEVICE INFORMATION -----");
    report.AddLine(" Name              : ", Name);
    report.AddLine(" Id                : ", Id);
    report.AddLine(" DX11 index        : ", DX11Index);
    AddCodecs(report, *this);
    return report.Finish();
}

}  // namespace NmHardwareInformation
