// The connection to a camera, which adds alarms, PTZ, presets and outputs, and the one to a metadata device.
//
// Thread-safe. The request methods return whether the request was queued. The other methods read the camera's
// configuration and return false unless the connection is established. A number in it that cannot be read throws
// NmXerces::CmXmlError.
#pragma once

#include "Toolkits/ImageServerConnection/DatabaseConnection.h"

namespace NmMediaProcessing {
class ImPanoramicLensConfiguration;
}

namespace NmImageServer {

// A view of a fish-eye camera.
struct SmIpixPosition {
    float pan = 0, tilt = 0, zoom = 0;
};

struct SmIpixHemisphere {
    std::uint32_t radiusX = 0, radiusY = 0, centerX = 0, centerY = 0;
    bool ceilingMount = false;
    SmIpixPosition home;
};

class CmImageServerVideoDatabaseConnection : public CmImageServerDatabaseConnection {
public:
    using Time = NmTimeStamp::CmTimeStamp;

    explicit CmImageServerVideoDatabaseConnection(bool privacyMasks = true)
        : CmImageServerDatabaseConnection("camera", privacyMasks) {}
    ~CmImageServerVideoDatabaseConnection() override { Disconnect(); }

    // Always asks for transcoding.
    bool Connect(const SmConnectTarget& target) override;
    bool Configure(const std::string& configuration, bool alwaysStandardJpeg = false) override;
    // The camera id in the configuration; empty unless connected.
    std::string GetDeviceName() const override;

    bool GetAlarms(const Time& start, const Time& stop);
    bool GetAlarms(const Time& center, std::int32_t count, const NmTimeStamp::CmTimeSpan& span);
    bool GetAviInformation(const Time& start, const Time& stop);

    bool PtzMoveLeft() { return PtzMove("left"); }
    bool PtzMoveRight() { return PtzMove("right"); }
    bool PtzMoveUp() { return PtzMove("up"); }
    bool PtzMoveDown() { return PtzMove("down"); }
    bool PtzMoveUpLeft() { return PtzMove("upleft"); }
    bool PtzMoveDownLeft() { return PtzMove("downleft"); }
    bool PtzMoveUpRight() { return PtzMove("upright"); }
    bool PtzMoveDownRight() { return PtzMove("downright"); }
    bool PtzMoveHome() { return PtzMove("home"); }
    bool PtzMoveZoomIn() { return PtzMove("zoomin"); }
    bool PtzMoveZoomOut() { return PtzMove("zoomout"); }
    // The coordinates refer to a picture of the given width and height.
    bool PtzCenter(std::int32_t width, std::int32_t height, std::int32_t x, std::int32_t y, std::int32_t zoom);
    bool PtzRectangle(std::int32_t width, std::int32_t height, std::int32_t left, std::int32_t top, std::int32_t right,
                      std::int32_t bottom);
    // `commandList` is an XML document whose root is "commandlist".
    bool PtzCommandList(const std::string& commandList);

    bool GotoPreset(const std::string& name) { return SendCommand("preset", {{"presetname", name}}); }
    bool SetPreset(std::int32_t number, const std::string& name);
    bool GetPresetList() { return SendCommand("getpresetlist"); }
    bool SetOutput(const std::string& name) { return SendCommand("output", {{"outputname", name}}); }

    bool IsPtzCenterSupported() const { return IsYes("/camera/ptz/ptzcenter"); }
    bool IsPtzRectangleSupported() const { return IsYes("/camera/ptz/ptzrectangle"); }
    bool IsPtzScaleZoomSupported() const { return IsYes("/camera/ptz/ptzscalezoom"); }
    bool IsPtzJoystickSupported() const { return IsYes("/camera/ptz/ptzjoystick"); }
    bool IsPtzVirtualJoystickSupported() const { return IsYes("/camera/ptz/ptzvirtualjoystick"); }
    bool IsIpixEnabled() const { return IsYes("/camera/ipix/enabled"); }
    bool IsPanoramicLensEnabled() const { return IsYes("/camera/panoramiclens/enabled"); }
    // Both fill the fields in order and return false at the first one that is missing.
    bool GetIpixHemisphere(SmIpixHemisphere& hemisphere) const;
    bool GetIpixPreset(const std::string& name, SmIpixPosition& position) const;
    // Returns null if the lens is not enabled or its description is incomplete or invalid. No reading error is thrown.
    std::unique_ptr<NmMediaProcessing::ImPanoramicLensConfiguration> GetPanoramicLensConfiguration() const;

private:
    bool PtzMove(const std::string& command) { return SendCommand("ptz", {{"ptzcommand", command}}); }
    bool IsYes(const char* path) const { return IsYes(GetConfigurationDocument(), path); }
    static bool IsYes(const Document& document, const char* path);
};

class CmImageServerMetaDataDatabaseConnection final : public CmImageServerVideoDatabaseConnection {
public:
    ~CmImageServerMetaDataDatabaseConnection() override { Disconnect(); }

    // Asks neither for transcoding nor for standard JPEG.
    bool Connect(const SmConnectTarget& target) override { return CmImageServerConnection::Connect(target); }
    // A metadata device has no configuration of its own.
    bool Configure(const std::string&, bool = false) override { return false; }
};

}  // namespace NmImageServer
