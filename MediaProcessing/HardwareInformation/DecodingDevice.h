// The devices on which a stream can be decoded: NVIDIA cards, Intel graphics and the processor.
//
// These are plain records. The information classes fill them, and the load balancer reads them.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "MediaProcessing/HardwareInformation/DecodingCodec.h"
#include "Platform/Nvidia/CudaDriver.h"

namespace NmHardwareInformation {

// The adapter index of a device for which no graphics adapter is known.
constexpr std::int32_t NoAdapter = -1;

struct SmCodecCapability {
    SmDecodingCodec Codec = SmDecodingCodec::H264;
    std::uint64_t MaxWidth = 0, MaxHeight = 0;
};

// What a stream needs of a device.
struct SmDecodingRequest {
    SmDecodingCodec codec = SmDecodingCodec::H264;
    std::uint64_t width = 0, height = 0;
};

struct SmDecodingDevice {
    virtual ~SmDecodingDevice() = default;

    // Only the first capability of the requested codec counts.
    bool IsSuitable(const SmDecodingRequest& request) const;

    std::string Name;
    std::string Id;  // The PCI bus id of an NVIDIA card, "intel" or "ipp".
    std::vector<SmCodecCapability> SupportedCodecs;
};

// One NVIDIA card as its drivers know it.
struct SmNvidiaHardwareDevice {
    virtual ~SmNvidiaHardwareDevice() = default;

    void* NvmlDevice = nullptr;
    std::int32_t CudaDevice = 0;
    void* CudaContext = nullptr;
    NmPlatform::SmCardProperties Properties;
    std::uint32_t MemoryTotalMB = 0;  // 0 until it is known.
    std::int32_t DeviceIndex = -1;
    std::int32_t DX11Index = NoAdapter;
};

struct SmNvidiaDeviceLoad {
    std::uint32_t DecoderCount = 0;
    // In percent.
    std::uint32_t DecoderUtilization = 0, EncoderUtilization = 0, GpuUtilization = 0, MemoryUtilization = 0;
};

struct SmNvidiaDecodingDevice : SmDecodingDevice {
    // Requires HardwareDevice to be set.
    std::string GetReport() const;

    std::shared_ptr<SmNvidiaHardwareDevice> HardwareDevice;
    SmNvidiaDeviceLoad Load;
};

struct SmIntelDeviceLoad {
    std::uint32_t DecoderCount = 0;
    std::uint32_t TotalWidth = 0;  // The sum of the picture widths of all streams.
};

struct SmIntelDecodingDevice : SmDecodingDevice {
    std::string GetReport() const;

    std::int32_t DX11Index = NoAdapter;
    SmIntelDeviceLoad Load;
};

struct SmIppDeviceLoad {
    std::uint32_t DecoderCount = 0;
    double CpuUtilization = 0;  // In percent.
};

struct SmIppDecodingDevice : SmDecodingDevice {
    SmIppDeviceLoad Load;
};

}  // namespace NmHardwareInformation
