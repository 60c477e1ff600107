/*
 * Hands out the process's graphics object: the one given to InstallGraphics, or else a software
 * renderer built on first use. The software one leads from an adapter to its devices and from a
 * display to its presenters, and both are created with the same adapter key. Descriptions are
 * fixed values, and fields without one keep their defaults.
 */
#include "Platform/Graphics/Graphics.h"

#include <atomic>

#include "Platform/Graphics/SoftwareDevice.h"

namespace NmPlatform {

namespace {

constexpr SmAdapterKey SoftwareAdapter{0};
constexpr char AdapterName[] = "Software renderer";
constexpr char DisplayName[] = "DISPLAY1";
constexpr SmRectangle Desktop{0, 0, 1920, 1080};

// One class serves as the adapter's output and as the display, so both report the same device
// name.
class CmSoftwareDisplay final : public ImOutput, public ImDisplay {
public:
    SmGraphicsStatus GetDescription(SmOutputDescription& description) override {
        description = {};
        description.deviceName = DisplayName;
        description.desktopCoordinates = Desktop;
        return SmGraphicsStatus::Ok;
    }
    SmGraphicsStatus GetIdentifier(SmDisplayIdentifier& identifier) override {
        identifier = {};
        identifier.deviceName = DisplayName;
        identifier.description = AdapterName;
        return SmGraphicsStatus::Ok;
    }
    SmGraphicsStatus CreatePresenter(PresenterPtr& presenter) override {
        presenter = CreateSoftwarePresenter(SoftwareAdapter);
        return SmGraphicsStatus::Ok;
    }
};

class CmSoftwareAdapter final : public ImAdapter {
public:
    SmGraphicsStatus GetDescription(SmAdapterDescription& description) override {
        description = {};
        description.description = AdapterName;
        return SmGraphicsStatus::Ok;
    }
    SmGraphicsStatus GetOutput(std::uint32_t number, std::shared_ptr<ImOutput>& output) override {
        if (number != 0) return SmGraphicsStatus::NotFound;
        output = std::make_shared<CmSoftwareDisplay>();
        return SmGraphicsStatus::Ok;
    }
    SmGraphicsStatus CreateDevice(GraphicsDevicePtr& device) override {
        device = CreateSoftwareDevice(SoftwareAdapter);
        return SmGraphicsStatus::Ok;
    }
};

class CmSoftwareGraphics final : public ImGraphics {
public:
    SmGraphicsStatus GetAdapters(std::vector<AdapterPtr>& adapters) override {
        adapters = {mAdapter};
        return SmGraphicsStatus::Ok;
    }
    SmGraphicsStatus GetDisplays(std::vector<DisplayPtr>& displays) override {
        displays = {std::make_shared<CmSoftwareDisplay>()};
        return SmGraphicsStatus::Ok;
    }
    // The software display belongs to no desktop session, so there are no events.
    SmGraphicsStatus SetSessionListener(SessionListener) override { return SmGraphicsStatus::Ok; }

private:
    // Made once, because every enumeration must return the same adapter object. Displays are made
    // anew on each call.
    const AdapterPtr mAdapter = std::make_shared<CmSoftwareAdapter>();
};

// Constant initialization lets a static initializer elsewhere call InstallGraphics without its
// pointer being overwritten by null later.
constinit std::atomic<ImGraphics*> installed{nullptr};

}  // namespace

ImGraphics& GetGraphics() {
    if (ImGraphics* graphics = installed.load(std::memory_order_acquire)) return *graphics;
    // Never deleted, so references stay valid while static objects are destroyed at exit.
    static auto* const software = new CmSoftwareGraphics;
    return *software;
}

// The release store pairs with the acquire load in GetGraphics: a thread that sees the pointer
// also sees the finished object.
void InstallGraphics(ImGraphics& graphics) { installed.store(&graphics, std::memory_order_release); }

}  // namespace NmPlatform
