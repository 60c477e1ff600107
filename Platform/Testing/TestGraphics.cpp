/*
 * Stands in for the graphics system with a list of adapters that a test chooses, while drawing and
 * presenting are forwarded to software implementations. Install fills the one instance and
 * registers it; adapters then create devices and outputs, and displays create presenters. Calls
 * are counted by name and may return a scripted failure before they reach the real work. The held
 * fences and blanks, the adapter list and the counters share one mutex, and a change to them wakes
 * the threads that wait.
 */
#include "Platform/Testing/TestGraphics.h"

#include <utility>

#include "Platform/Graphics/SoftwareDevice.h"

namespace NmPlatform {

namespace {

// Key 0 is the real software adapter.
SmAdapterKey GetKey(std::size_t position) { return static_cast<SmAdapterKey>(position + 1); }

}  // namespace

// Runs the work without holding mMutex, so the work may lock it, call Change or block. A scripted
// failure skips the work entirely.
template <class Work>
SmGraphicsStatus CmTestGraphics::Call(const char* name, Work&& work) {
    const auto failure = Get().mCalls.Enter<SmGraphicsStatus>(name);
    return failure ? *failure : work();
}

// The work runs under a mutex that is not recursive, so it must not call Change or another method
// that locks. Fences and blanks wait on the same condition variable for different conditions,
// hence notify_all.
template <class Work>
void CmTestGraphics::Change(Work&& work) {
    const std::lock_guard lock(mMutex);
    work();
    mChanged.notify_all();
}

// Remembers a release number and not a flag. The number of releases only grows, so a fence that
// was reached stays reached, even after another HoldFences.
class CmTestGraphics::CmFence final : public ImFence {
public:
    explicit CmFence(std::uint64_t releasesNeeded) : mReleasesNeeded(releasesNeeded) {}

    bool IsReached() override {
        const std::lock_guard lock(Get().mMutex);
        return Get().mFenceReleases >= mReleasesNeeded;
    }
    void Wait() override {
        std::unique_lock lock(Get().mMutex);
        Get().mChanged.wait(lock, [&] { return Get().mFenceReleases >= mReleasesNeeded; });
    }

private:
    const std::uint64_t mReleasesNeeded;
};

class CmTestGraphics::CmDevice final : public ImGraphicsDevice {
public:
    explicit CmDevice(SmAdapterKey adapter) : mDevice(CreateSoftwareDevice(adapter)) {}

    SmGraphicsStatus CreateTexture(const SmTextureDescription& description, const TextureContent* content,
                                   TexturePtr& texture) override {
        const auto status =
            Call("CreateTexture", [&] { return mDevice->CreateTexture(description, content, texture); });
        // Recorded only after success, and as a weak pointer, so the record does not keep the
        // texture alive. Textures from OpenShared are not recorded.
        if (!Failed(status)) Get().Change([&] { Get().mTextures.push_back(texture); });
        return status;
    }
    SmGraphicsStatus OpenShared(SmSharedHandle handle, TexturePtr& texture) override {
        return Call("OpenShared", [&] { return mDevice->OpenShared(handle, texture); });
    }
    SmGraphicsStatus Map(ImTexture& texture, SmMapAccess access, TexturePlanes& planes) override {
        const auto status = Call("Map", [&] { return mDevice->Map(texture, access, planes); });
        if (!Failed(status)) Get().Change([] { ++Get().mMappings; });
        return status;
    }
    // There is no status to return, so a scripted failure is counted but has no effect, and the
    // texture is unmapped regardless. An Unmap without a Map takes the signed count below zero.
    void Unmap(ImTexture& texture, SmMapOutcome outcome) override {
        Get().mCalls.Enter<SmGraphicsStatus>("Unmap");
        mDevice->Unmap(texture, outcome);
        Get().Change([] { --Get().mMappings; });
    }
    SmGraphicsStatus Copy(const ImTexture& source, SmRectangle region, ImTexture& target, std::int32_t x,
                          std::int32_t y) override {
        return Call("Copy", [&] { return mDevice->Copy(source, region, target, x, y); });
    }
    SmGraphicsStatus Clear(ImTexture& target, SmRectangle region, SmTexelColor color) override {
        return Call("Clear", [&] { return mDevice->Clear(target, region, color); });
    }
    SmGraphicsStatus FindProgram(std::string_view name, SmProgramId& program) override {
        return Call("FindProgram", [&] { return mDevice->FindProgram(name, program); });
    }
    SmGraphicsStatus Draw(const SmPass& pass) override {
        return Call("Draw", [&] { return mDevice->Draw(pass); });
    }
    SmGraphicsStatus DrawMesh(const SmMesh& mesh, const ImTexture& input, ImTexture& target) override {
        return Call("DrawMesh", [&] { return mDevice->DrawMesh(mesh, input, target); });
    }
    FencePtr SetFence() override {
        if (Get().mCalls.Enter<SmGraphicsStatus>("SetFence")) return nullptr;
        const std::lock_guard lock(Get().mMutex);
        // After 3 releases, a fence set while fences are held needs 4 and waits for the next
        // ReleaseFences; otherwise it needs 3 and is reached at once. The lock keeps the two
        // values consistent.
        return std::make_shared<CmFence>(Get().mFenceReleases + (Get().mHoldsFences ? 1 : 0));
    }

private:
    const GraphicsDevicePtr mDevice;
};

class CmTestGraphics::CmPresenter final : public ImPresenter {
public:
    explicit CmPresenter(SmAdapterKey adapter) : mPresenter(CreateSoftwarePresenter(adapter)) {}

    SmGraphicsStatus WaitForVerticalBlank() override {
        // A given blank replaces the presenter's own wait. That wait runs after the mutex is
        // released, so it does not block other calls.
        return Call("WaitForVerticalBlank",
                    [&] { return TakeGivenBlank() ? SmGraphicsStatus::Ok : mPresenter->WaitForVerticalBlank(); });
    }
    SmGraphicsStatus OpenSurface(SmSharedHandle handle,
                                 std::shared_ptr<NmToolkit::ImPresentSurface>& surface) override {
        return Call("OpenSurface", [&] { return mPresenter->OpenSurface(handle, surface); });
    }

private:
    // Returns false if blanks are not held.
    static bool TakeGivenBlank() {
        CmTestGraphics& graphics = Get();
        std::unique_lock lock(graphics.mMutex);
        // ReleaseBlanks also ends this wait; the result is then false and the caller goes on to
        // the presenter's wait. While blanks are held, the condition ensures that one is left, so
        // the unsigned count cannot wrap below zero.
        graphics.mChanged.wait(lock, [&] { return !graphics.mHoldsBlanks || graphics.mBlanks > 0; });
        if (graphics.mHoldsBlanks) --graphics.mBlanks;
        return graphics.mHoldsBlanks;
    }

    const PresenterPtr mPresenter;
};

// Serves both as an adapter's output and as a display. It copies its adapter's description, so a
// later Install does not change it.
class CmTestGraphics::CmDisplay final : public ImOutput, public ImDisplay {
public:
    CmDisplay(const std::vector<SmTestAdapter>& adapters, std::size_t position, std::uint32_t output)
        : mAdapter(adapters[position]), mKey(GetKey(position)) {
        // With 2, 1 and 3 outputs on three adapters, output 1 of the last becomes 1 + 2 + 1 = 4
        // and is named "DISPLAY5".
        for (std::size_t i = 0; i < position; ++i) output += adapters[i].outputs;
        mName = "DISPLAY" + std::to_string(output + 1);
    }

    SmGraphicsStatus GetDescription(SmOutputDescription& description) override {
        description = {};
        description.deviceName = mName;
        // Every output reports this same rectangle, so only the names tell displays apart.
        description.desktopCoordinates = {0, 0, 1920, 1080};
        return Call("GetOutputDescription", [] { return SmGraphicsStatus::Ok; });
    }
    SmGraphicsStatus GetIdentifier(SmDisplayIdentifier& identifier) override {
        identifier = {};
        identifier.deviceName = mName;
        identifier.description = mAdapter.description;
        identifier.vendorId = mAdapter.vendorId;
        return Call("GetIdentifier", [] { return SmGraphicsStatus::Ok; });
    }
    SmGraphicsStatus CreatePresenter(PresenterPtr& presenter) override {
        return Call("CreatePresenter", [&] {
            presenter = std::make_shared<CmPresenter>(mKey);
            return SmGraphicsStatus::Ok;
        });
    }

private:
    const SmTestAdapter mAdapter;
    const SmAdapterKey mKey;
    std::string mName;
};

// Keeps only its position and looks up the description on each call. The same object thus shows
// new data after Install, and reports DeviceRemoved if the new list is too short. Devices it has
// already created do not check this.
class CmTestGraphics::CmAdapter final : public ImAdapter {
public:
    explicit CmAdapter(std::size_t position) : mPosition(position) {}

    SmGraphicsStatus GetDescription(SmAdapterDescription& description) override {
        return CallIfPresent("GetAdapterDescription", [&](const std::vector<SmTestAdapter>& adapters) {
            description = {};
            description.description = adapters[mPosition].description;
            description.vendorId = adapters[mPosition].vendorId;
            description.luid = adapters[mPosition].luid;
            return SmGraphicsStatus::Ok;
        });
    }
    SmGraphicsStatus GetOutput(std::uint32_t number, std::shared_ptr<ImOutput>& output) override {
        return CallIfPresent("GetOutput", [&](const std::vector<SmTestAdapter>& adapters) {
            if (number >= adapters[mPosition].outputs) return SmGraphicsStatus::NotFound;
            output = std::make_shared<CmDisplay>(adapters, mPosition, number);
            return SmGraphicsStatus::Ok;
        });
    }
    SmGraphicsStatus CreateDevice(GraphicsDevicePtr& device) override {
        return CallIfPresent("CreateDevice", [&](const std::vector<SmTestAdapter>&) {
            device = std::make_shared<CmDevice>(GetKey(mPosition));
            return SmGraphicsStatus::Ok;
        });
    }

private:
    template <class Work>
    SmGraphicsStatus CallIfPresent(const char* name, Work&& work) {
        return Call(name, [&] {
            // The lock keeps the list unchanged while the work reads it, so the work must not call
            // Change.
            const std::lock_guard lock(Get().mMutex);
            return mPosition < Get().mDescriptions.size() ? work(Get().mDescriptions) : SmGraphicsStatus::DeviceRemoved;
        });
    }

    const std::size_t mPosition;
};

CmTestGraphics& CmTestGraphics::Get() {
    static auto* const instance = new CmTestGraphics;
    return *instance;
}

CmTestGraphics& CmTestGraphics::Install(std::vector<SmTestAdapter> adapters) {
    CmTestGraphics& graphics = Get();
    graphics.Change([&] {
        graphics.mDescriptions = std::move(adapters);
        // Adapters are added but never removed, which keeps their identity and ensures that there
        // are at least as many as descriptions. GetAdapters relies on this.
        while (graphics.mAdapters.size() < graphics.mDescriptions.size())
            graphics.mAdapters.push_back(std::make_shared<CmAdapter>(graphics.mAdapters.size()));
    });
    graphics.mCalls.Reset();
    // Lets go of threads that still wait on fences or blanks held before this call.
    graphics.ReleaseFences();
    graphics.ReleaseBlanks();
    InstallGraphics(graphics);
    return graphics;
}

std::size_t CmTestGraphics::GetLiveTextureCount() {
    const std::lock_guard lock(mMutex);
    std::erase_if(mTextures, [](const auto& texture) { return texture.expired(); });
    return mTextures.size();
}

std::int64_t CmTestGraphics::GetMappingCount() {
    const std::lock_guard lock(mMutex);
    return mMappings;
}

void CmTestGraphics::SendSessionEvent(SmSessionEvent event) {
    SessionListener listener;
    // The listener is copied and then called without the lock, so it may call back into this
    // class. One that is replaced meanwhile can still receive this event.
    Change([&] { listener = mListener; });
    if (listener) listener(event);
}

void CmTestGraphics::HoldFences() {
    Change([&] { mHoldsFences = true; });
}

void CmTestGraphics::ReleaseFences() {
    Change([&] {
        mHoldsFences = false;
        // Fences held since the last release all need this same number, so one step releases them
        // together.
        ++mFenceReleases;
    });
}

void CmTestGraphics::HoldBlanks() {
    Change([&] {
        mHoldsBlanks = true;
        // Blanks left over or given before the hold do not count.
        mBlanks = 0;
    });
}

void CmTestGraphics::GiveBlanks(std::uint64_t count) {
    Change([&] { mBlanks += count; });
}

void CmTestGraphics::ReleaseBlanks() {
    Change([&] { mHoldsBlanks = false; });
}

SmGraphicsStatus CmTestGraphics::GetAdapters(std::vector<AdapterPtr>& adapters) {
    return Call("GetAdapters", [&] {
        const std::lock_guard lock(mMutex);
        // After a shorter list was installed, mAdapters holds more entries than there are
        // descriptions, so only the first ones are returned.
        adapters.assign(mAdapters.begin(), mAdapters.begin() + std::ssize(mDescriptions));
        return SmGraphicsStatus::Ok;
    });
}

SmGraphicsStatus CmTestGraphics::GetDisplays(std::vector<DisplayPtr>& displays) {
    return Call("GetDisplays", [&] {
        const std::lock_guard lock(mMutex);
        displays.clear();
        // This order matches the numbering in CmDisplay, so the first entry is "DISPLAY1". Each
        // call creates new display objects, unlike GetAdapters.
        for (std::size_t position = 0; position < mDescriptions.size(); ++position)
            for (std::uint32_t output = 0; output < mDescriptions[position].outputs; ++output)
                displays.push_back(std::make_shared<CmDisplay>(mDescriptions, position, output));
        return SmGraphicsStatus::Ok;
    });
}

SmGraphicsStatus CmTestGraphics::SetSessionListener(SessionListener listener) {
    // A scripted failure leaves the previous listener in place.
    return Call("SetSessionListener", [&] {
        Change([&] { mListener = std::move(listener); });
        return SmGraphicsStatus::Ok;
    });
}

}  // namespace NmPlatform
