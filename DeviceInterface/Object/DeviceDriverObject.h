// One camera device, reached through a loaded driver with a fixed address and credentials.
//
// The order of calls for a stream is OpenMediaStream, any number of GetMediaDataBlock each followed by DeleteBuffer,
// and CloseMediaStream. Close the stream before destroying the object.
//
// CancelMediaStream may be called while another thread waits in GetMediaDataBlock, but not while one opens or closes
// the stream. A failure of the driver is a result of false or 0. Calling an export that the driver lacks throws
// CmDeviceDriverError.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "DeviceInterface/Driver/DeviceDriverError.h"
#include "DeviceInterface/Driver/Exports.h"
#include "Primitives/File/File.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmDeviceInterface {

enum class SmMediaType : std::int32_t { Video = 0, Audio = 1 };

struct SmStreamId {
    SmMediaType mediaType = SmMediaType::Video;
    std::int32_t deviceIndex = 0;
    std::int32_t streamIndex = -1;
};

class ImDeviceDriverObject {
public:
    // Loads the driver and chooses the implementation by its exports. Nothing stays loaded after a failure.
    static std::unique_ptr<ImDeviceDriverObject> CreateInstance(const NmFile::CmFile& driverFile,
                                                                const std::string& address, const std::string& userName,
                                                                const std::string& password, std::uint16_t httpPort,
                                                                std::uint16_t ftpPort, const std::string& featureSet);
    // Unloads the driver.
    virtual ~ImDeviceDriverObject() = default;

    virtual bool IsFunctionSupported(SmExport id) const = 0;
    virtual std::string GetName() const = 0;
    // Returns "address:FTP port:HTTP port".
    virtual std::string GetDeviceAddress() const = 0;
    virtual std::string GetUserName() const = 0;
    virtual std::string GetPassword() const = 0;

    // These two leave their outputs unchanged on failure. The request may be null.
    virtual bool GetInfo(std::string& first, std::string& second) = 0;
    virtual bool GetXml(std::string& xml, const char* request) = 0;
    // These three replace the XML with the driver's, whatever the result.
    virtual bool SetXmlParams(std::string& xml) = 0;
    virtual bool SetXmlEvents(std::string& xml) = 0;
    virtual std::int32_t ParseXmlEventData(std::uint16_t parser, const void* data, std::uint32_t size,
                                           std::string& xml) = 0;
    virtual std::uint16_t OpenXmlEventParser(const std::string& settings) = 0;
    virtual void CloseXmlEventParser(std::uint16_t parser) = 0;
    // Cameras count from 0 here. Always returns true.
    virtual bool MoveCamera2(std::uint32_t camera, std::uint32_t movement) = 0;

    virtual bool OpenMediaStream(const SmStreamId& stream) = 0;
    virtual bool CancelMediaStream(const SmStreamId& stream) = 0;
    virtual void CloseMediaStream(const SmStreamId& stream) = 0;
    // Returns the size of the block, or 0 if there is none. *timedOut, if given, is set on a timeout and otherwise left
    // alone. A timeout that is negative or does not fit 31 bits of milliseconds has no limit.
    virtual std::uint32_t GetMediaDataBlock(std::uint8_t*& block, const SmStreamId& stream,
                                            const NmTimeStamp::CmTimeSpan& timeout, bool* timedOut) = 0;
    virtual void DeleteBuffer(std::uint8_t* block) = 0;
};

}  // namespace NmDeviceInterface
