#include "Toolkits/DeviceDriver/DeviceDriverSourceToolkit.h"

#include <exception>
#include <limits>
#include <utility>

#include "Primitives/Common/ValueText.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Live/DamagedItems.h"
#include "Toolkits/ToolkitCreators.h"

namespace NmToolkit {
namespace {

using NmDeviceInterface::ImDeviceDriverObject;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSpan;
using CmReadError = CmStreamError<ImStreamError::Read>;

// The limit is tested before the conversion, which would wrap for the largest values.
CmTimeSpan ToTimeSpan(std::int64_t timeout) {
    const bool hasNoLimit = timeout < 0 || timeout > std::numeric_limits<std::int32_t>::max();
    return CmTimeSpan::FromMilliseconds(hasNoLimit ? -1 : timeout);
}

}  // namespace

ImToolkit* CreateDeviceDriverSourceToolkit(const std::string& description) {
    return new CmDeviceDriverSourceToolkit(description);
}

CmDeviceDriverSourceToolkit::~CmDeviceDriverSourceToolkit() {
    try {
        CmDeviceDriverSourceToolkit::Disconnect();
    } catch (const std::exception&) {
    }
}

void CmDeviceDriverSourceToolkit::Break() {
    const CmScopedCriticalSectionLock lock(mLock);
    mBreakRequested = true;
    if (mLive) mDevice->CancelMediaStream(mConfiguration.stream);
}

// Taking the lock waits for a Break in progress, whose cancel could otherwise outlive its request.
void CmDeviceDriverSourceToolkit::ForgetBreak() {
    const CmScopedCriticalSectionLock lock(mLock);
    mBreakRequested = false;
}

void CmDeviceDriverSourceToolkit::ThrowIfBroken() {
    if (mBreakRequested && mBreakRequested.exchange(false)) throw CmBreakError<ImBreakError::Requested>();
}

void CmDeviceDriverSourceToolkit::Connect(const std::set<std::string>&, std::set<std::string>& provided,
                                          std::uint64_t timeout) {
    ConnectSimple(timeout);
    provided.clear();
}

void CmDeviceDriverSourceToolkit::ConnectSimple(std::uint64_t) {
    ForgetBreak();
    if (mDevice) return;
    if (!mConfigurationRead) {
        mConfiguration = SmDeviceDriverConfiguration::Read(mDescription);
        mConfigurationRead = true;
        mPendingStreamIndex = mConfiguration.stream.streamIndex;
    }
    try {
        auto device = ImDeviceDriverObject::CreateInstance(
            mConfiguration.driverFile, mConfiguration.deviceAddress, mConfiguration.userName, mConfiguration.password,
            mConfiguration.httpPort, mConfiguration.ftpPort, mConfiguration.featureSet);
        const CmScopedCriticalSectionLock lock(mLock);
        mDevice = std::move(device);
    } catch (const NmError::CmError& error) {
        error.Print();
        using CmConnectFailed = CmNotConnectedError<ImNotConnectedError::ConnectFailed>;
        throw CmConnectFailed({}, CmConnectFailed(error.GetDescription()));
    }
}

void CmDeviceDriverSourceToolkit::Disconnect() {
    if (!mDevice) return;
    StopLiveStream();
    std::unique_ptr<ImDeviceDriverObject> device;  // It outlives the lock, so a slow Terminate does not hold Break.
    const CmScopedCriticalSectionLock lock(mLock);
    device = std::move(mDevice);
}

void CmDeviceDriverSourceToolkit::UpdateConfigurationList(const ConfigurationList& settings) {
    for (const auto& [name, value] : settings) UpdateConfiguration(name, value);
}

void CmDeviceDriverSourceToolkit::UpdateConfiguration(const std::string& name, const std::string& value) {
    if (name == mConfiguration.streamIndexUpdateKey) {
        std::int64_t index = 0;
        if (!NmCommon::FromString(value, index))
            throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>("stream_index");
        if (index == mPendingStreamIndex) return;
        mPendingStreamIndex = static_cast<std::int32_t>(index);
        mStreamIndexUpdated = true;
    } else if (name == mConfiguration.invalidationUpdateKey && value != mConfiguration.invalidationValue) {
        mConfiguration.invalidationValue = value;
        mConfigurationInvalidated = true;
    }
}

void CmDeviceDriverSourceToolkit::StartLiveStream(std::shared_ptr<ImLiveStreamSelection>) {
    if (!mDevice) throw CmNotConnectedError<ImNotConnectedError::NotConnected>();
    ForgetBreak();
    if (mLive) return;
    mConfiguration.stream.streamIndex = mPendingStreamIndex;
    if (!mDevice->OpenMediaStream(mConfiguration.stream))
        throw CmStreamError<ImStreamError::StartLive>(
            "The device driver refused to open stream " + std::to_string(mConfiguration.stream.streamIndex) +
            " of device " + std::to_string(mConfiguration.stream.deviceIndex) + ".");
    const CmScopedCriticalSectionLock lock(mLock);
    mLive = true;
}

void CmDeviceDriverSourceToolkit::StopLiveStream() {
    {
        const CmScopedCriticalSectionLock lock(mLock);
        mBreakRequested = false;
        if (!std::exchange(mLive, false)) return;
    }
    mDevice->CloseMediaStream(mConfiguration.stream);
    mFetchFailed = false;
}

std::uint32_t CmDeviceDriverSourceToolkit::GetLiveData(ImData*& data, std::int64_t timeout) {
    data = nullptr;
    ThrowIfBroken();
    if (!mDevice) throw CmNotConnectedError<ImNotConnectedError::NotConnected>();
    if (!mLive) throw CmInvalidOperationError<ImInvalidOperationError::WrongState>("GetLiveData");
    if (mFetchFailed) throw CmReadError(NM_LOCATION + ": Live in error state");
    if (std::exchange(mStreamIndexUpdated, false)) throw CmReadError(NM_LOCATION + ": Stream index updated");
    if (std::exchange(mConfigurationInvalidated, false)) throw CmReadError(NM_LOCATION + ": Configuration invalidated");

    std::uint8_t* block = nullptr;
    bool timedOut = false;
    const std::uint32_t size = mDevice->GetMediaDataBlock(block, mConfiguration.stream, ToTimeSpan(timeout), &timedOut);
    if (timedOut) return StatusNone;
    if (size == 0) {
        mFetchFailed = true;
        ThrowIfBroken();
        throw CmReadError(NM_LOCATION +
                          ": The driver has ended the stream, as if the camera were lost. Break not requested");
    }
    try {
        data = TakeBlock(block, size).release();
    } catch (const NmError::CmError& error) {
        throw CmDamagedItemError(NM_LOCATION + ": " + error.GetMessage());
    }
    if (data == nullptr) throw CmDamagedItemError(NM_LOCATION + ": Data is null");
    return StatusSuccess;
}

// Copies the block into a data object, and gives it back to the driver on every path.
std::unique_ptr<ImData> CmDeviceDriverSourceToolkit::TakeBlock(std::uint8_t* block, std::uint32_t size) {
    const auto giveBack = [this](std::uint8_t* bytes) { mDevice->DeleteBuffer(bytes); };
    const std::unique_ptr<std::uint8_t, decltype(giveBack)> borrowed(block, giveBack);
    NmTimeStamp::CmTimeStamp now;
    now.SetCurrentTime();
    return mFactory.CreateSingleMediaData(static_cast<const std::uint8_t*>(block), size, now, nullptr);
}

}  // namespace NmToolkit
