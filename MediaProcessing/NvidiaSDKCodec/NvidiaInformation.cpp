/*
 * Keeps a list of the cards that can decode, and answers questions about their abilities and their
 * current load. The first successful Start finds the cards, tests what each can do, takes one
 * round of samples and then starts a thread that repeats the sampling until Shutdown. Callers get
 * copies of the map, but the entries point to shared devices whose loads change under mLock.
 * CmNvidiaInformation stands in front of this and turns a failed Start into "not available"
 * instead of an exception.
 */
#include "MediaProcessing/NvidiaSDKCodec/NvidiaInformation.h"

#include <numeric>

#include "MediaProcessing/NvidiaSDKCodec/NvidiaCalls.h"
#include "MediaProcessing/NvidiaSDKCodec/NvidiaContextManager.h"
#include "MediaProcessing/NvidiaSDKCodec/NvidiaDxSurface.h"
#include "MediaProcessing/NvidiaSDKCodec/NvidiaInitialization.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmHardwareInformation {
namespace {

using namespace NmMediaProcessing;
using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmPlatform::SmNvdecCodec;
using NmPlatform::SmSampleKind;
using NmThread::CmScopedCriticalSectionLock;

constexpr auto SamplingPeriod = NmTimeStamp::CmTimeSpan::FromMilliseconds(500);

// A codec is listed if the card's compute major version is high enough and the driver reports
// support for it. The version is tested first, so a card with major version 5 is not even asked
// about HEVC, which needs 6 here. The query depends on the CUDA context that the caller has set
// up.
void AddSupportedCodecs(SmNvidiaDecodingDevice& device) {
    struct SmQuery {
        SmDecodingCodec codec;
        SmNvdecCodec driverCodec;
        std::int32_t leastComputeMajor;
    };
    for (const SmQuery& query :
         {SmQuery{SmDecodingCodec::JPEG, SmNvdecCodec::JPEG, 3}, SmQuery{SmDecodingCodec::H264, SmNvdecCodec::H264, 3},
          SmQuery{SmDecodingCodec::H265, SmNvdecCodec::HEVC, 6}}) {
        NmPlatform::SmNvdecCapabilities found;
        if (device.HardwareDevice->Properties.major >= query.leastComputeMajor &&
            Nvdec().GetCapabilities(query.driverCodec, found) == SmCudaStatus::Success && found.supported)
            device.SupportedCodecs.push_back({query.codec, found.maxWidth, found.maxHeight});
    }
}

// If registering textures fails on this card, that is remembered now and not in the middle of a stream.
void TryTextureSharing(const SmNvidiaHardwareDevice& card) {
    constexpr std::uint32_t side = 32;
    try {
        // Only the construction matters; the surface is gone again at the end of the try block. A
        // CmError leaves the codecs found before as they are.
        const CmNvidiaDxSurface trial(side, side, SmTextureFormat::Gray, SmSubColorFormat::BT601,
                                      CmDX11Information::GetInstance().CreateDeviceByDX11Index(card.DX11Index),
                                      SmTextureKind::ShaderResource, SmSharing::On);
    } catch (const NmError::CmError&) {
        // The card still decodes, through host memory.
    }
}

CmNvidiaUtilizationRetriever::Devices InitializeDevices() {
    CmNvidiaUtilizationRetriever::Devices devices;
    for (std::uint32_t position = 0; position < CmNvidiaInitialization::GetNumberOfDevices(); ++position) {
        const auto device = std::make_shared<SmNvidiaDecodingDevice>();
        device->HardwareDevice =
            CmNvidiaInitialization::GetHardwareDeviceByIndex(static_cast<std::int32_t>(position), device->Id);
        // The device count is stored before the cards are added, so after an Initialize that
        // failed midway it can exceed the list. With a count of 2 and one listed card, position 1
        // gives null, and the start ends here with an error.
        if (!device->HardwareDevice || device->Id.empty())
            RequireSuccess(SmNvmlStatus::Unknown, NM_LOCATION, "NVSMI - Error getting device!");
        RequireSuccess(Nvml().GetName(device->HardwareDevice->NvmlDevice, device->Name), NM_LOCATION,
                       "NVSMI - Error getting name of device!");
        // Has to exist before the next two calls, which work in this card's context.
        const CmNvidiaContextChecker context(device->Id);
        AddSupportedCodecs(*device);
        TryTextureSharing(*device->HardwareDevice);
        NmThread::WriteDebugDetail(device->GetReport());
        if (!device->SupportedCodecs.empty()) devices[device->Id] = device;
    }
    // Also reached with a device count of 0, when the loop has not run at all.
    if (devices.empty())
        NM_THROW(CmIntegrityError, "NVIDIA devices don't support any codecs, probably old devices",
                 CmIntegrityErrorCode::OutOfRange);
    return devices;
}

// Averages the driver's samples from the last window. A failed query or an empty result gives 0,
// which also avoids a division by zero. The start time is passed in microseconds. Samples of 10,
// 20 and 25 add up to 55 and give 18, because the cast cuts off the fraction.
std::uint32_t AverageSamples(void* card, SmSampleKind kind, std::chrono::milliseconds window) {
    const std::chrono::milliseconds now(NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Now).GetAsMilliseconds());
    std::vector<double> samples;
    if (Nvml().GetSamples(card, kind, std::chrono::microseconds(now - window).count(), samples) !=
            SmNvmlStatus::Success ||
        samples.empty())
        return 0;
    return static_cast<std::uint32_t>(std::accumulate(samples.begin(), samples.end(), 0.0) /
                                      static_cast<double>(samples.size()));
}

}  // namespace

CmNvidiaUtilizationRetriever& CmNvidiaUtilizationRetriever::GetInstance() {
    // As a local struct of a member function, it may use the private constructor and Shutdown.
    static const struct SmShutdownAtExit {
        ~SmShutdownAtExit() { instance->Shutdown(); }
        CmNvidiaUtilizationRetriever* instance = new CmNvidiaUtilizationRetriever;
    } holder;
    return *holder.instance;
}

// Holds mLock throughout while SampleAllDevices takes it again, so the lock must let its owner
// enter twice. If the discovery throws, mDevices stays empty, no thread is started, and a later
// call tries again.
void CmNvidiaUtilizationRetriever::Start() {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mDevices.empty()) {
        CmNvidiaInitialization::Initialize();
        mDevices = InitializeDevices();
        SampleAllDevices();
    }
    if (!IsRunning(true)) Run(nullptr);
}

void CmNvidiaUtilizationRetriever::Shutdown() {
    // The thread is joined before the contexts are destroyed, so that no sampling round is still
    // running then.
    mStopRequested.Set();
    Join();
    for (const auto& [id, device] : GetDevices()) Cuda().DestroyContext(device->HardwareDevice->CudaContext);
}

// The wait is both the timer and the stop signal: a request ends it without waiting out the 500
// ms. Waiting before the first round loses nothing, since Start has already sampled.
bool CmNvidiaUtilizationRetriever::ThreadFunction(void*) {
    SetThreadName("NVIDIA load");
    while (!mStopRequested.Wait(SamplingPeriod)) SampleAllDevices();
    return true;
}

void CmNvidiaUtilizationRetriever::SampleAllDevices() {
    for (const auto& [id, device] : GetDevices()) Sample(*device);
}

// The driver is asked outside the lock, so that the load balancer never waits for it.
void CmNvidiaUtilizationRetriever::Sample(SmNvidiaDecodingDevice& device) {
    void* const card = device.HardwareDevice->NvmlDevice;
    std::uint32_t decoder = 0;
    if (Nvml().GetDecoderUtilization(card, decoder) != SmNvmlStatus::Success) decoder = 0;
    const std::uint32_t encoder = AverageSamples(card, SmSampleKind::Encoder, mSamplingWindow);
    const std::uint32_t gpu = AverageSamples(card, SmSampleKind::Gpu, mSamplingWindow);
    NmPlatform::SmCardMemory memory;
    const bool hasMemory = Nvml().GetMemory(card, memory) == SmNvmlStatus::Success && memory.total > 0;

    const CmScopedCriticalSectionLock lock(mLock);
    // The fields are set one by one because DecoderCount, in the same Load, belongs to
    // ChangeDecoderCount. Replacing the whole Load could undo a change made while the driver was
    // being asked.
    device.Load.DecoderUtilization = decoder;
    device.Load.EncoderUtilization = encoder;
    device.Load.GpuUtilization = gpu;
    // Multiplying first keeps the integer division useful: 3 units used of 8 give 300 / 8 = 37,
    // where 3 / 8 would give 0.
    if (hasMemory) device.Load.MemoryUtilization = static_cast<std::uint32_t>(memory.used * 100 / memory.total);
}

auto CmNvidiaUtilizationRetriever::GetDevices() const -> Devices {
    const CmScopedCriticalSectionLock lock(mLock);
    return mDevices;
}

SmNvidiaDeviceLoad CmNvidiaUtilizationRetriever::GetLoad(const std::string& id) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto device = mDevices.find(id);
    return device != mDevices.end() ? device->second->Load : SmNvidiaDeviceLoad();
}

void CmNvidiaUtilizationRetriever::ChangeDecoderCount(const std::string& id, std::int32_t change) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (const auto device = mDevices.find(id); device != mDevices.end())
        device->second->Load.DecoderCount += change == -1 ? -1 : 1;
}

void CmNvidiaInformation::Start() {
    try {
        mRetriever.Start();
        // Reached only if the retriever did not throw, so mAvailable stays false after a failed
        // first start.
        mAvailable = true;
    } catch (const NmError::CmError& error) {
        NmThread::WriteDebugDetail(error.GetDescription());
    }
}

std::vector<std::string> CmNvidiaInformation::GetDeviceIds() const {
    std::vector<std::string> ids;
    for (const auto& [id, device] : mRetriever.GetDevices()) ids.push_back(id);
    return ids;
}

std::shared_ptr<SmNvidiaDecodingDevice> CmNvidiaInformation::GetDevice(const std::string& id) const {
    // The index operator works on a temporary copy of the map, so an unknown ID gives null and
    // adds nothing to the retriever's own list.
    return mRetriever.GetDevices()[id];
}

std::string CmNvidiaInformation::GetDeviceName(const std::string& id) const {
    const auto device = GetDevice(id);
    return device ? device->Name : "Unknown";
}

std::uint32_t CmNvidiaInformation::GetMemoryTotal(const std::string& id) const {
    const auto device = GetDevice(id);
    return device ? device->HardwareDevice->MemoryTotalMB : 0;
}

std::map<std::string, SmNvidiaDeviceLoad> CmNvidiaInformation::GetSuitableDevices(
    const SmDecodingRequest& request) const {
    std::map<std::string, SmNvidiaDeviceLoad> suitable;
    // Each load is fetched under its own lock, so the figures of two cards may come from different
    // sampling rounds.
    for (const auto& [id, device] : mRetriever.GetDevices())
        if (device->IsSuitable(request)) suitable[id] = mRetriever.GetLoad(id);
    return suitable;
}

}  // namespace NmHardwareInformation
