#include "DeviceInterface/Object/DeviceDriverObject.h"

#include <algorithm>
#include <array>
#include <limits>
#include <optional>

#include "DeviceInterface/Driver/DeviceDriver.h"
#include "DeviceInterface/Object/BSTRHolder.h"
#include "Primitives/GUID/GUID.h"
#include "Primitives/Thread/MultiWait.h"

namespace NmDeviceInterface {

using NmTimeStamp::CmTimeSpan;

namespace {

// A driver may have started threads in Initialize, so its module is never freed without Terminate.
struct SmUnloadDriver {
    void operator()(ImDeviceDriver* driver) const {
        const std::unique_ptr<ImDeviceDriver> owner(driver);
        try {
            driver->Unload();
        } catch (const NmError::CmError&) {
        }
    }
};

struct SmDevice {
    std::unique_ptr<ImDeviceDriver, SmUnloadDriver> driver;
    std::string address, userName, password;
};

bool HasNoLimit(const CmTimeSpan& timeout) {
    return timeout.IsNegative() || timeout.GetMilliseconds() > std::numeric_limits<std::int32_t>::max();
}

std::uint32_t ToBlockSize(std::int32_t result) { return static_cast<std::uint32_t>(std::max(result, 0)); }

std::int32_t GetMediaType(const SmStreamId& stream) { return static_cast<std::int32_t>(stream.mediaType); }

// The operations that do not depend on the way of waiting.
class CmDeviceDriverObjectBase : public ImDeviceDriverObject {
public:
    explicit CmDeviceDriverObjectBase(SmDevice device) : mDevice(std::move(device)) {}

    bool IsFunctionSupported(SmExport id) const override { return Driver().IsFunctionSupported(id); }
    std::string GetName() const override { return Driver().GetName(); }
    std::string GetDeviceAddress() const override { return mDevice.address; }
    std::string GetUserName() const override { return mDevice.userName; }
    std::string GetPassword() const override { return mDevice.password; }

    bool GetInfo(std::string& first, std::string& second) override {
        std::array<char, OSTRAKIT_INFO_SIZE> firstBuffer{}, secondBuffer{};
        const auto result = Driver().TryGetInfo(Address(), Password(), firstBuffer.data(), secondBuffer.data());
        if (result != OSTRAKIT_INFO_OK && result != OSTRAKIT_INFO_ALSO_OK) return false;
        first.assign(firstBuffer.begin(), std::find(firstBuffer.begin(), firstBuffer.end(), '\0'));
        second.assign(secondBuffer.begin(), std::find(secondBuffer.begin(), secondBuffer.end(), '\0'));
        return true;
    }
    bool GetXml(std::string& xml, const char* request) override {
        CmBSTRHolder holder;
        if (Driver().GetXml(Address(), UserName(), Password(), request != nullptr ? request : "",
                            holder.GetAddress()) == 0)
            return false;
        xml = holder.GetString();
        return true;
    }
    bool SetXmlParams(std::string& xml) override {
        return Exchange(xml, [&](BSTR* string) {
                   return Driver().SetXmlParams(Address(), UserName(), Password(), string);
               }) != 0;
    }
    bool SetXmlEvents(std::string& xml) override {
        return Exchange(xml, [&](BSTR* string) {
                   return Driver().SetXmlEvents(Address(), UserName(), Password(), string);
               }) != 0;
    }
    std::int32_t ParseXmlEventData(std::uint16_t parser, const void* data, std::uint32_t size,
                                   std::string& xml) override {
        return Exchange(xml, [&](BSTR* string) {
            return Driver().ParseXmlEventData(parser, data, static_cast<std::int32_t>(size), string);
        });
    }
    std::uint16_t OpenXmlEventParser(const std::string& settings) override {
        return Driver().OpenXmlEventParser(settings.c_str());
    }
    void CloseXmlEventParser(std::uint16_t parser) override { Driver().CloseXmlEventParser(parser); }
    bool MoveCamera2(std::uint32_t camera, std::uint32_t movement) override {
        Driver().MoveCamera2(Address(), static_cast<std::int32_t>(camera + 1), static_cast<std::int32_t>(movement));
        return true;
    }
    void CloseMediaStream(const SmStreamId& stream) override {
        Driver().CloseMediaStream(Address(), GetMediaType(stream), stream.deviceIndex, stream.streamIndex);
    }
    void DeleteBuffer(std::uint8_t* block) override { Driver().DeleteBuffer(block); }

protected:
    const ImDeviceDriver& Driver() const { return *mDevice.driver; }
    const char* Address() const { return mDevice.address.c_str(); }
    bool Open(const SmStreamId& stream, const char* eventName) {
        return Driver().OpenMediaStream(Address(), Password(), GetMediaType(stream), stream.deviceIndex,
                                        stream.streamIndex, eventName) != 0;
    }

private:
    const char* UserName() const { return mDevice.userName.c_str(); }
    const char* Password() const { return mDevice.password.c_str(); }
    template <class Call>
    static std::int32_t Exchange(std::string& string, Call call) {
        CmBSTRHolder holder(string);
        const std::int32_t result = call(holder.GetAddress());
        string = holder.GetString();
        return result;
    }

    const SmDevice mDevice;
};

}  // namespace

// For drivers that wait for data themselves.
class CmDeviceDriverObjectExplorerImpl final : public CmDeviceDriverObjectBase {
public:
    using CmDeviceDriverObjectBase::CmDeviceDriverObjectBase;

    bool OpenMediaStream(const SmStreamId& stream) override { return Open(stream, nullptr); }
    bool CancelMediaStream(const SmStreamId& stream) override {
        return Driver().CancelMediaStream(Address(), GetMediaType(stream), stream.deviceIndex, stream.streamIndex);
    }
    std::uint32_t GetMediaDataBlock(std::uint8_t*& block, const SmStreamId& stream, const CmTimeSpan& timeout,
                                    bool* timedOut) override {
        // The shortest wait is a millisecond, because the driver takes 0 as no limit.
        const std::int32_t milliseconds = HasNoLimit(timeout)
                                              ? OSTRAKIT_WAIT_FOREVER
                                              : std::max(static_cast<std::int32_t>(timeout.GetMilliseconds()), 1);
        return ToBlockSize(Driver().GetMediaDataBlock2(Address(), GetMediaType(stream), stream.deviceIndex,
                                                       stream.streamIndex, &block, milliseconds, timedOut));
    }
};

// For drivers that set a named event while a block is ready. Only the driver resets that event. The quit event stays
// set until the stream is closed.
class CmDeviceDriverObjectWinImpl final : public CmDeviceDriverObjectBase {
public:
    using CmDeviceDriverObjectBase::CmDeviceDriverObjectBase;

    bool OpenMediaStream(const SmStreamId& stream) override {
        NmGUID::CmGUID guid;
        guid.GenerateNew();
        const std::string name = guid.GetAsString();
        if (!Open(stream, name.c_str())) return false;
        mQuit.emplace(/*initiallySet=*/false, /*autoReset=*/false);
        mDataReady.emplace(/*initiallySet=*/false, /*autoReset=*/false, name);
        return true;
    }
    bool CancelMediaStream(const SmStreamId&) override {
        if (mQuit) mQuit->Set();
        return mQuit.has_value();
    }
    void CloseMediaStream(const SmStreamId& stream) override {
        CmDeviceDriverObjectBase::CloseMediaStream(stream);
        mQuit.reset();
        mDataReady.reset();
    }
    std::uint32_t GetMediaDataBlock(std::uint8_t*& block, const SmStreamId& stream, const CmTimeSpan& timeout,
                                    bool* timedOut) override {
        if (!mQuit) NM_THROW(CmDeviceDriverError, "Quit event is null!", CmDeviceDriverErrorCode::MissingEvent);
        if (!mDataReady)
            NM_THROW(CmDeviceDriverError, "Data ready event is null!", CmDeviceDriverErrorCode::MissingEvent);
        const std::optional<std::size_t> ready = Wait(timeout);
        if (!ready && timedOut != nullptr) *timedOut = true;
        if (ready != DataReady) return 0;
        return ToBlockSize(Driver().GetMediaDataBlock(Address(), GetMediaType(stream), stream.deviceIndex,
                                                      stream.streamIndex, &block));
    }

private:
    enum SmEvent : std::size_t { Quit, DataReady };

    // Returns the event that is set, or nothing on a timeout. Looking first saves a system call for most blocks.
    std::optional<std::size_t> Wait(const CmTimeSpan& timeout) {
        if (mQuit->IsSet()) return Quit;
        if (mDataReady->IsSet()) return DataReady;
        if (timeout == CmTimeSpan()) return std::nullopt;
        try {
            using NmThread::CmDeadline;
            return NmThread::CmMultiWaitOS::WaitAny(
                {*mQuit, *mDataReady}, HasNoLimit(timeout) ? CmDeadline::Never() : CmDeadline::After(timeout));
        } catch (const NmError::CmSystemError& error) {
            NmError::SetSystemErrorCode(error.GetErrorCode());
            NM_THROW(NmError::CmSystemError, "WaitForMultipleObjects failed!");
        }
    }

    std::optional<NmThread::CmCondition> mQuit, mDataReady;  // Both exist while a stream is open.
};

std::unique_ptr<ImDeviceDriverObject> ImDeviceDriverObject::CreateInstance(
    const NmFile::CmFile& driverFile, const std::string& address, const std::string& userName,
    const std::string& password, std::uint16_t httpPort, std::uint16_t ftpPort, const std::string& featureSet) {
    SmDevice device{nullptr, address + ':' + std::to_string(ftpPort) + ':' + std::to_string(httpPort), userName,
                    password};
    auto loaded = ImDeviceDriver::CreateInstance(driverFile);
    loaded->Load();
    device.driver.reset(loaded.release());
    const ImDeviceDriver& driver = *device.driver;

    if (!featureSet.empty()) driver.SetFeatureSet(featureSet.c_str());
    if (driver.IsFunctionSupported(SmExport::GenerateCredentials)) {
        CmBSTRHolder credentials;
        const bool generated =
            driver.GenerateCredentials(userName.c_str(), password.c_str(), credentials.GetAddress()) != 0;
        device.userName = generated ? userName : std::string();
        device.password = generated ? credentials.GetString() : std::string();
    }

    try {
        for (const SmExport id : {SmExport::GetInfo, SmExport::GetXml, SmExport::SetXmlParams,
                                  SmExport::OpenMediaStream, SmExport::CloseMediaStream, SmExport::DeleteBuffer})
            driver.RequireFunction(id);
        const bool waits = driver.IsFunctionSupported(SmExport::GetMediaDataBlock2);
        const bool hasEvent = driver.IsFunctionSupported(SmExport::GetMediaDataBlock);
        if (waits && driver.IsFunctionSupported(SmExport::CancelMediaStream))
            return std::make_unique<CmDeviceDriverObjectExplorerImpl>(std::move(device));
        driver.RequireFunction(waits && !hasEvent ? SmExport::CancelMediaStream : SmExport::GetMediaDataBlock);
        return std::make_unique<CmDeviceDriverObjectWinImpl>(std::move(device));
    } catch (const CmDeviceDriverError& error) {
        NM_THROW(CmDeviceDriverError, "The " + driver.GetName() + " contains an unsupported device driver interface!",
                 CmDeviceDriverErrorCode::UnsupportedInterface, error);
    }
}

}  // namespace NmDeviceInterface
