// The entry point of the graphics layer: the machine's adapters and displays, and the events of the user's session.
//
// Adapters create the devices that draw. Displays create the presenters through which a host sees the result. A display
// and the adapter output that drives it have the same name.
//
// Threads: all calls are thread-safe. Failures: returned as a status; only std::bad_alloc is thrown.
#pragma once

#include <Ostrakit/PresentSurface.h>

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "Platform/Graphics/GraphicsDevice.h"

namespace NmPlatform {

// Identifies an adapter across driver interfaces.
struct SmAdapterLuid {
    std::uint32_t lowPart = 0;
    std::int32_t highPart = 0;

    bool operator==(const SmAdapterLuid&) const = default;
};

struct SmAdapterDescription {
    std::string description;
    std::uint32_t vendorId = 0, deviceId = 0, subSysId = 0, revision = 0;
    std::uint64_t dedicatedVideoMemory = 0, dedicatedSystemMemory = 0, sharedSystemMemory = 0;  // In bytes.
    SmAdapterLuid luid;
    std::uint32_t flags = 0;
};

struct SmOutputDescription {
    std::string deviceName;
    SmRectangle desktopCoordinates;
    bool attachedToDesktop = true;
    std::uint32_t rotation = 0;
    const void* monitor = nullptr;
};

class ImOutput {
public:
    virtual ~ImOutput() = default;
    [[nodiscard]] virtual SmGraphicsStatus GetDescription(SmOutputDescription& description) = 0;
};

class ImAdapter {
public:
    virtual ~ImAdapter() = default;
    [[nodiscard]] virtual SmGraphicsStatus GetDescription(SmAdapterDescription& description) = 0;
    // Returns NotFound if the number is past the last output.
    [[nodiscard]] virtual SmGraphicsStatus GetOutput(std::uint32_t number, std::shared_ptr<ImOutput>& output) = 0;
    [[nodiscard]] virtual SmGraphicsStatus CreateDevice(GraphicsDevicePtr& device) = 0;
};

using AdapterPtr = std::shared_ptr<ImAdapter>;

// Hands finished pictures to a host and paces them.
class ImPresenter {
public:
    virtual ~ImPresenter() = default;
    // Blocks until the display's next vertical blank.
    virtual SmGraphicsStatus WaitForVerticalBlank() = 0;
    // Opens a BGRA texture of the display's adapter without copying it. The surface keeps the texture's memory alive.
    [[nodiscard]] virtual SmGraphicsStatus OpenSurface(SmSharedHandle handle,
                                                       std::shared_ptr<NmToolkit::ImPresentSurface>& surface) = 0;
};

using PresenterPtr = std::shared_ptr<ImPresenter>;

struct SmDisplayIdentifier {
    struct SmGuid {
        std::uint32_t data1 = 0;
        std::uint16_t data2 = 0, data3 = 0;
        std::array<std::uint8_t, 8> data4{};
    };

    std::string deviceName, description, driver;
    std::int64_t driverVersion = 0;
    std::uint32_t vendorId = 0, deviceId = 0, subSysId = 0, revision = 0;
    SmGuid deviceIdentifier;
    std::uint32_t certificationLevel = 0;
};

class ImDisplay {
public:
    virtual ~ImDisplay() = default;
    [[nodiscard]] virtual SmGraphicsStatus GetIdentifier(SmDisplayIdentifier& identifier) = 0;
    [[nodiscard]] virtual SmGraphicsStatus CreatePresenter(PresenterPtr& presenter) = 0;
};

using DisplayPtr = std::shared_ptr<ImDisplay>;

enum class SmSessionEvent : std::uint32_t { RemoteConnect = 3, RemoteDisconnect = 4, Lock = 7, Unlock = 8 };

// It may be called on any thread.
using SessionListener = std::function<void(SmSessionEvent)>;

class ImGraphics {
public:
    virtual ~ImGraphics() = default;
    // An adapter is represented by the same object in every enumeration.
    [[nodiscard]] virtual SmGraphicsStatus GetAdapters(std::vector<AdapterPtr>& adapters) = 0;
    [[nodiscard]] virtual SmGraphicsStatus GetDisplays(std::vector<DisplayPtr>& displays) = 0;
    // Replaces the listener; there is one per process.
    [[nodiscard]] virtual SmGraphicsStatus SetSessionListener(SessionListener listener) = 0;
};

// Returns the machine's graphics: one software adapter with one display, unless a test has installed others.
ImGraphics& GetGraphics();

// For Platform/Testing. Call it before the first GetGraphics; the object must live until the process ends.
void InstallGraphics(ImGraphics& graphics);

}  // namespace NmPlatform
