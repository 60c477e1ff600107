/*
 * Implements texture creation, copying, clearing, drawing and presenting in ordinary memory. Calls
 * that take textures first turn them into software textures of the device's own adapter and refuse
 * foreign ones. Copy and Clear then clip to the textures, work on plane pointers and mark the
 * target as written. That mark matters: a target that is only partly covered is fetched through
 * GetPlanes, which zeroes unwritten memory, while a full overwrite skips this. Presenters open
 * textures by shared handle, and the surface keeps them alive.
 */
#include "Platform/Graphics/SoftwareDevice.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <new>
#include <thread>
#include <utility>

#include "Platform/Graphics/Programs.h"

namespace NmPlatform {

using NmPixels::SmSource;
using NmPixels::SmTarget;

namespace {

// The stretch of one axis that a copy covers.
struct SmSpan {
    std::int64_t from, to, length;
};

// Drops what lies before either start, then what lies past either end. With begin -1, end 9, to 0
// and both sizes 3, one pixel is skipped: from 0, to 1, length 2. A length of zero or less means
// that nothing remains, which Copy and Clear check. The 64-bit type keeps extreme 32-bit
// coordinates from overflowing.
SmSpan Clip(std::int64_t begin, std::int64_t end, std::int64_t sourceSize, std::int64_t to, std::int64_t targetSize) {
    const std::int64_t skipped = std::max({std::int64_t{0}, -begin, -to});
    begin += skipped;
    to += skipped;
    return {begin, to, std::min(std::min(end, sourceSize) - begin, targetSize - to)};
}

// The part of a chroma plane that belongs to a stretch of luma.
SmSpan Halve(const SmSpan& luma, std::int64_t sourceSize, std::int64_t targetSize) {
    // The start rounds down and the end rounds up, so a half-covered pair is included. Luma from 1
    // with length 4 asks for pairs 0 to 2; clipping again is needed because a target 4 wide has
    // room for just two of them.
    return Clip(luma.from / 2, (luma.from + luma.length + 1) / 2, sourceSize, luma.to / 2, targetSize);
}

void CopyRegion(const SmTarget& source, const SmTarget& target, const SmSpan& across, const SmSpan& down,
                std::uint32_t bytesPerPixel) {
    // Widths are turned into bytes, so the copy need not know the format. Both lengths have to be
    // positive, as they become unsigned.
    const auto width = static_cast<std::uint32_t>(across.length * bytesPerPixel);
    const auto height = static_cast<std::uint32_t>(down.length);
    NmPixels::Copy({source.data + down.from * source.step + across.from * bytesPerPixel, source.step, width, height},
                   {target.data + down.to * target.step + across.to * bytesPerPixel, target.step, width, height});
}

// The spans are already clipped, so a length equal to the side means that they start at 0.
bool CoversAll(const SmSpan& across, const SmSpan& down, const SmTextureDescription& texture) {
    return across.length == texture.width && down.length == texture.height;
}

// Turns a failed allocation into a status; other exceptions pass through.
template <class Work>
SmGraphicsStatus CatchOutOfMemory(Work&& work) {
    try {
        return work();
    } catch (const std::bad_alloc&) {
        return SmGraphicsStatus::OutOfMemory;
    }
}

// Suits a device whose work is done before a call returns, so there is nothing to wait for.
class CmReachedFence final : public ImFence {
public:
    bool IsReached() override { return true; }
    void Wait() override {}
};

class CmSoftwareDevice final : public ImGraphicsDevice {
public:
    explicit CmSoftwareDevice(SmAdapterKey adapter) : mAdapter(adapter) {}

    SmGraphicsStatus CreateTexture(const SmTextureDescription& description, const TextureContent* content,
                                   TexturePtr& texture) override;
    SmGraphicsStatus OpenShared(SmSharedHandle handle, TexturePtr& texture) override;
    SmGraphicsStatus Map(ImTexture& texture, SmMapAccess access, TexturePlanes& planes) override;
    void Unmap(ImTexture& texture, SmMapOutcome outcome) override;
    SmGraphicsStatus Copy(const ImTexture& source, SmRectangle region, ImTexture& target, std::int32_t x,
                          std::int32_t y) override;
    SmGraphicsStatus Clear(ImTexture& target, SmRectangle region, SmTexelColor color) override;
    SmGraphicsStatus FindProgram(std::string_view name, SmProgramId& program) override;
    SmGraphicsStatus Draw(const SmPass& pass) override;
    SmGraphicsStatus DrawMesh(const SmMesh& mesh, const ImTexture& input, ImTexture& target) override;
    FencePtr SetFence() override { return mFence; }

private:
    // Gives null for null, for a texture of another class or adapter, and for a format that From
    // does not list, so callers need a single check.
    const CmSoftwareTexture* Own(const ImTexture* texture) const { return CmSoftwareTexture::From(texture, mAdapter); }

    const SmAdapterKey mAdapter;
    const FencePtr mFence = std::make_shared<CmReachedFence>();
};

// The caller's texture is assigned only after the content has been copied, so it stays as it was
// on failure.
SmGraphicsStatus CmSoftwareDevice::CreateTexture(const SmTextureDescription& description, const TextureContent* content,
                                                 TexturePtr& texture) {
    if (std::min(description.width, description.height) == 0 ||
        std::max(description.width, description.height) > SmTextureDescription::MaximumSide)
        return SmGraphicsStatus::InvalidArgument;
    return CatchOutOfMemory([&] {
        auto created = CmSoftwareTexture::Create(description, mAdapter);
        // Without content the loop is skipped and the texture stays unwritten, so its first reader
        // sees zeros. With content, the planes have to match in size exactly; they are overwritten
        // whole, so clearing them first would be wasted.
        for (std::size_t i = 0; content != nullptr && i < created->GetPlaneCount(); ++i) {
            const SmSource& from = (*content)[i];
            const SmTarget& to = created->GetPlanesToOverwrite()[i];
            if (from.data == nullptr || from.width != to.width || from.height != to.height)
                return SmGraphicsStatus::InvalidArgument;
            NmPixels::Copy(AsBytes(from, created->GetBytesPerPixel(i)), AsBytes(to, created->GetBytesPerPixel(i)));
        }
        // Follows the last plane, so that a later GetPlanes does not clear what was copied.
        if (content != nullptr) created->SetWritten();
        texture = std::move(created);
        return SmGraphicsStatus::Ok;
    });
}

SmGraphicsStatus CmSoftwareDevice::OpenShared(SmSharedHandle handle, TexturePtr& texture) {
    auto opened = CmSoftwareTexture::Open(handle, mAdapter);
    if (!opened) return SmGraphicsStatus::InvalidArgument;
    texture = std::move(opened);
    return SmGraphicsStatus::Ok;
}

SmGraphicsStatus CmSoftwareDevice::Map(ImTexture& texture, SmMapAccess access, TexturePlanes& planes) {
    const CmSoftwareTexture* own = Own(&texture);
    if (own == nullptr) return SmGraphicsStatus::InvalidArgument;
    // Reading must not reveal old memory, so it goes through GetPlanes. With other access the
    // bytes may be leftovers until the caller has written them, and Unmap with Written has to
    // follow, or the next GetPlanes may clear them.
    planes = access == SmMapAccess::Read ? own->GetPlanes() : own->GetPlanesToOverwrite();
    return SmGraphicsStatus::Ok;
}

// A foreign texture is ignored, as there is no status to return. After another outcome, a texture
// that had no content still counts as unwritten.
void CmSoftwareDevice::Unmap(ImTexture& texture, SmMapOutcome outcome) {
    const CmSoftwareTexture* own = Own(&texture);
    if (own != nullptr && outcome == SmMapOutcome::Written) own->SetWritten();
}

SmGraphicsStatus CmSoftwareDevice::Copy(const ImTexture& source, SmRectangle region, ImTexture& target, std::int32_t x,
                                        std::int32_t y) {
    const CmSoftwareTexture *from = Own(&source), *to = Own(&target);
    // Copying within one texture is refused even when the rectangles do not overlap.
    if (from == nullptr || to == nullptr || from == to || from->GetFormat() != to->GetFormat())
        return SmGraphicsStatus::InvalidArgument;
    const SmTextureDescription &sourceSize = from->GetDescription(), &targetSize = to->GetDescription();
    const SmSpan across = Clip(region.left, region.right, sourceSize.width, x, targetSize.width);
    const SmSpan down = Clip(region.top, region.bottom, sourceSize.height, y, targetSize.height);
    // An empty copy succeeds and leaves the target unmarked.
    if (across.length <= 0 || down.length <= 0) return SmGraphicsStatus::Ok;

    const TexturePlanes& input = from->GetPlanes();
    // When part of the target stays outside the copy, GetPlanes zeroes unwritten memory first;
    // otherwise SetWritten below would expose leftovers around the copied area.
    const TexturePlanes& output = CoversAll(across, down, targetSize) ? to->GetPlanesToOverwrite() : to->GetPlanes();
    CopyRegion(input[0], output[0], across, down, from->GetBytesPerPixel(0));
    if (from->GetPlaneCount() == 2)
        CopyRegion(input[1], output[1], Halve(across, input[1].width, output[1].width),
                   Halve(down, input[1].height, output[1].height), from->GetBytesPerPixel(1));
    to->SetWritten();
    return SmGraphicsStatus::Ok;
}

SmGraphicsStatus CmSoftwareDevice::Clear(ImTexture& target, SmRectangle region, SmTexelColor color) {
    const CmSoftwareTexture* own = Own(&target);
    // One pixel value is written to one plane below, which does not suit the two planes of NV12.
    if (own == nullptr || own->GetFormat() == SmTextureFormat::NV12) return SmGraphicsStatus::InvalidArgument;
    const SmTextureDescription& size = own->GetDescription();
    // Source and target are the same axis here, so from and to stay equal.
    const SmSpan across = Clip(region.left, region.right, size.width, region.left, size.width);
    const SmSpan down = Clip(region.top, region.bottom, size.height, region.top, size.height);
    if (across.length <= 0 || down.length <= 0) return SmGraphicsStatus::Ok;

    NmPixels::SmColor bytes{color.red, color.green, color.blue, color.alpha};
    // Red 1, green 2, blue 3 and alpha 4 are stored as 3, 2, 1, 4. Gray copies just the first
    // byte, red.
    if (size.format == SmTextureFormat::BGRA) std::swap(bytes[0], bytes[2]);
    const std::uint32_t pixelSize = own->GetBytesPerPixel(0);
    const SmTarget& plane = (CoversAll(across, down, size) ? own->GetPlanesToOverwrite() : own->GetPlanes())[0];
    std::uint8_t* const first = plane.data + down.to * plane.step + across.to * pixelSize;
    // Builds the top row pixel by pixel; the rows below are copied from it.
    for (std::int64_t x = 0; x < across.length; ++x) std::memcpy(first + x * pixelSize, bytes.data(), pixelSize);
    for (std::int64_t y = 1; y < down.length; ++y)
        std::memcpy(first + y * plane.step, first, across.length * pixelSize);
    own->SetWritten();
    return SmGraphicsStatus::Ok;
}

SmGraphicsStatus CmSoftwareDevice::FindProgram(std::string_view name, SmProgramId& program) {
    // Unlike CreateTexture and OpenShared, this overwrites the result on failure too, with None.
    program = FindSoftwareProgram(name);
    return program != SmProgramId::None ? SmGraphicsStatus::Ok : SmGraphicsStatus::InvalidArgument;
}

SmGraphicsStatus CmSoftwareDevice::Draw(const SmPass& pass) {
    const CmSoftwareTexture *input = Own(pass.input), *target = Own(pass.target);
    // pass.target may be null, which reaches RunPass as null. A target that is given but is not
    // the device's own turns null in Own, and the last comparison catches that.
    if (input == nullptr || input == target || target != pass.target) return SmGraphicsStatus::InvalidArgument;
    return CatchOutOfMemory([&] { return RunPass(pass, *input, target); });
}

SmGraphicsStatus CmSoftwareDevice::DrawMesh(const SmMesh& mesh, const ImTexture& input, ImTexture& target) {
    const CmSoftwareTexture *from = Own(&input), *to = Own(&target);
    if (from == nullptr || to == nullptr || from == to) return SmGraphicsStatus::InvalidArgument;
    return CatchOutOfMemory([&] { return RunMesh(mesh, *from, *to); });
}

class CmPresentSurface final : public NmToolkit::ImPresentSurface {
public:
    explicit CmPresentSurface(std::shared_ptr<CmSoftwareTexture> texture)
        : mTexture(std::move(texture)), mPlane(mTexture->GetPlanes()[0]) {}

    std::uint32_t GetWidth() const override { return mPlane.width; }
    std::uint32_t GetHeight() const override { return mPlane.height; }
    std::uint64_t GetRowStride() const override { return mPlane.step; }
    const std::uint8_t* GetData() const override { return mPlane.data; }

private:
    // Keeps the pixels alive while the surface exists. It has to be declared before mPlane, whose
    // initializer reads it; the constructor's parameter has been moved from by then.
    const std::shared_ptr<CmSoftwareTexture> mTexture;
    const SmSource mPlane;
};

class CmSoftwarePresenter final : public ImPresenter {
public:
    explicit CmSoftwarePresenter(SmAdapterKey adapter) : mAdapter(adapter) {}

    // Blanks lie on a fixed grid of the monotonic clock, so the time spent between two waits does not add up.
    SmGraphicsStatus WaitForVerticalBlank() override {
        using Clock = std::chrono::steady_clock;
        constexpr std::chrono::nanoseconds Period(1'000'000'000 / 60);
        // Integer division finds the last grid point, and one more period gives the next, strictly
        // later than now. At 40 ms the quotient is 2, so the wait ends at 3 * 16,666,666 ns, just
        // under 50 ms.
        std::this_thread::sleep_until(Clock::time_point((Clock::now().time_since_epoch() / Period + 1) * Period));
        return SmGraphicsStatus::Ok;
    }

    SmGraphicsStatus OpenSurface(SmSharedHandle handle,
                                 std::shared_ptr<NmToolkit::ImPresentSurface>& surface) override {
        auto texture = CmSoftwareTexture::Open(handle, mAdapter);
        // The surface exposes one plane and no format, so the format is settled here.
        if (!texture || texture->GetFormat() != SmTextureFormat::BGRA) return SmGraphicsStatus::InvalidArgument;
        surface = std::make_shared<CmPresentSurface>(std::move(texture));
        return SmGraphicsStatus::Ok;
    }

private:
    const SmAdapterKey mAdapter;
};

}  // namespace

// The key is not checked here; it takes effect when textures are opened or passed in.
GraphicsDevicePtr CreateSoftwareDevice(SmAdapterKey adapter) { return std::make_shared<CmSoftwareDevice>(adapter); }

PresenterPtr CreateSoftwarePresenter(SmAdapterKey adapter) { return std::make_shared<CmSoftwarePresenter>(adapter); }

}  // namespace NmPlatform
