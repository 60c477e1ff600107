/*
 * Brings together what NVML, CUDA and DirectX each know about the same card, and keeps the result
 * in one list for the whole process. Initialize checks for the drivers, starts both libraries,
 * adds a card for each NVML index and finally matches the cards with the graphics adapters. The
 * other methods only read what it has stored. All of them take the same lock, so a call that
 * arrives during Initialize waits for its end.
 */
#include "MediaProcessing/NvidiaSDKCodec/NvidiaInitialization.h"

#include <iterator>
#include <map>
#include <utility>

#include "MediaProcessing/HardwareInformation/DX11Information.h"
#include "MediaProcessing/NvidiaSDKCodec/NvidiaCalls.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmHardwareInformation {
namespace {

using namespace NmMediaProcessing;
using NmThread::CmScopedCriticalSectionLock;
using HardwareList = std::map<std::string, std::shared_ptr<SmNvidiaHardwareDevice>>;

constexpr std::uint32_t NvidiaVendorId = 0x10DE;

struct SmState {
    NmThread::CmCriticalSection lock{"NVIDIA initialization"};
    bool initialized NM_GUARDED_BY(lock) = false;
    std::uint32_t deviceCount NM_GUARDED_BY(lock) = 0;
    HardwareList cards NM_GUARDED_BY(lock);
};

// The state is never deleted, so calls made while the process destroys its static objects still
// find the lock and the list.
SmState& GetState() {
    static auto* const state = new SmState;
    return *state;
}

// The drivers come from the platform layer, so no search path has to be changed.
void AppendNVSMIToPath() {
    if (NmPlatform::GetNvidiaDrivers() == nullptr)
        NM_THROW(NmError::CmIntegrityError,
                 "NVSMI - Could not find the file 'nvml.dll' in ''!Is the latest NVIDIA driver installed ? ",
                 NmError::CmIntegrityErrorCode::OutOfRange);
}

// Goes from the NVML index to the NVML handle, then to the bus ID and from there to the CUDA
// device, because NVML and CUDA may number the cards differently. The card enters the list in the
// last step, so a failure on the way leaves no half-filled entry.
void AddCard(std::uint32_t index, HardwareList& cards) {
    auto card = std::make_shared<SmNvidiaHardwareDevice>();
    card->DeviceIndex = static_cast<std::int32_t>(index);
    std::string id;
    RequireSuccess(Nvml().GetCard(index, card->NvmlDevice), NM_LOCATION, "NVSMI - Error getting handle of device!");
    RequireSuccess(Nvml().GetBusId(card->NvmlDevice, id), NM_LOCATION, "NVSMI - Error getting PCI info of device!");
    RequireSuccess(Cuda().GetDeviceByBusId(id, card->CudaDevice), NM_LOCATION,
                   "CUDA - Error getting bus id of device!");
    RequireSuccess(Cuda().GetProperties(card->CudaDevice, card->Properties), NM_LOCATION,
                   "CUDA - Error getting properties for decvice!");
    NmPlatform::SmCardMemory memory;
    RequireSuccess(Nvml().GetMemory(card->NvmlDevice, memory), NM_LOCATION, "Error collecting hardware memory total.");
    // Shifting by 20 bits turns bytes into units of 1024 * 1024 bytes: 8589934592 becomes 8192.
    card->MemoryTotalMB = static_cast<std::uint32_t>(memory.total >> 20);
    // The context comes last, so that no failure leaves it on the thread.
    RequireSuccess(Cuda().CreateContext(card->CudaDevice, card->CudaContext), NM_LOCATION,
                   "CUDA - Error creating CUDA context for device!");
    // CUDA makes a new context current on the thread that creates it. Once popped, it can be made
    // current on whichever thread needs it.
    RequireSuccess(Cuda().PopContext(), NM_LOCATION, "CUDA - Error popping created CUDA context!");
    cards[id] = std::move(card);
}

// The LUID is the link between the two worlds: an adapter and a card with the same LUID are the
// same hardware. A card that matches no adapter keeps the DX11Index it was created with.
void UpdateDX11AdapterIndex(const HardwareList& cards) {
    for (const DX11DeviceInfoPtr& adapter : CmDX11Information::GetInstance().GetAllAdapters()) {
        if (adapter->Description.vendorId != NvidiaVendorId) continue;
        const NmPlatform::SmAdapterLuid luid = adapter->Description.luid;
        for (const auto& [id, card] : cards) {
            if (card->Properties.luid != luid) continue;
            const std::string low = "-" + std::to_string(luid.lowPart);
            NmThread::WriteDebugDetail(
                "UpdateDX11AdapterIndex:Adapter matched to Dx Index:" + std::to_string(adapter->Index) +
                " DxLuid:" + std::to_string(luid.highPart) + low +
                " NvidiaLuid: " + std::to_string(static_cast<std::uint32_t>(luid.highPart)) + low);
            card->DX11Index = adapter->Index;
            break;
        }
    }
}

}  // namespace

void CmNvidiaInitialization::Initialize() {
    SmState& state = GetState();
    const CmScopedCriticalSectionLock lock(state.lock);
    if (state.initialized) return;
    // Set before the work starts, so a failed run is not repeated. A second run would create
    // another context for each card that is already in the list.
    state.initialized = true;
    AppendNVSMIToPath();
    RequireSuccess(Nvml().InitializeManagement(), NM_LOCATION, "NVSMI - Error initializing NVML!");
    RequireSuccess(Cuda().InitializeCuda(), NM_LOCATION, "NVSMI - Error initializing CUDA!");
    std::uint32_t count = 0;
    RequireSuccess(Nvml().GetCardCount(count), NM_LOCATION, "NVSMI - Error getting device count!");
    state.deviceCount = count;
    for (std::uint32_t index = 0; index < count; ++index) AddCard(index, state.cards);
    // Needs the finished list, because it looks through the cards for every NVIDIA adapter.
    UpdateDX11AdapterIndex(state.cards);
}

// This is the number NVML reported, which is larger than the list if adding a card failed.
std::uint32_t CmNvidiaInitialization::GetNumberOfDevices() {
    SmState& state = GetState();
    const CmScopedCriticalSectionLock lock(state.lock);
    return state.deviceCount;
}

std::shared_ptr<SmNvidiaHardwareDevice> CmNvidiaInitialization::GetHardwareDeviceById(const std::string& id) {
    SmState& state = GetState();
    const CmScopedCriticalSectionLock lock(state.lock);
    const auto card = state.cards.find(id);
    return card != state.cards.end() ? card->second : nullptr;
}

// The ID is written only when a card is found. With two cards, positions 0 and 1 are valid, and 2
// or -1 gives null and leaves the ID untouched.
std::shared_ptr<SmNvidiaHardwareDevice> CmNvidiaInitialization::GetHardwareDeviceByIndex(std::int32_t position,
                                                                                         std::string& id) {
    SmState& state = GetState();
    const CmScopedCriticalSectionLock lock(state.lock);
    if (position < 0 || static_cast<std::size_t>(position) >= state.cards.size()) return nullptr;
    const auto card = std::next(state.cards.begin(), position);
    id = card->first;
    return card->second;
}

}  // namespace NmHardwareInformation
