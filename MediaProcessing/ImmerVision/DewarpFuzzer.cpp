// The input is a lens description, a zero byte, and a list of commands with their arguments.
#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "MediaProcessing/ImmerVision/ImmerVisionDirectX11.h"
#include "MediaProcessing/ImmerVision/ImmerVisionTransformation.h"
#include "Primitives/Xerces/Xerces.h"

using namespace NmMediaProcessing;

namespace {

// Hands out the input piece by piece from the front. Reading past the end is no error and gives
// zeros, so a command cut short still runs.
class CmCommands {
public:
    explicit CmCommands(std::string_view bytes) : mBytes(bytes) {}

    bool IsEmpty() const { return mBytes.empty(); }
    std::uint8_t Byte() { return Read<std::uint8_t>(); }
    // Mostly a number from -scale / 2 to 3 * scale / 2, sometimes any bit pattern.
    float Number(float scale) {
        const std::uint8_t byte = Byte();
        // For a scale of 360, byte 0 gives -180, 64 gives 0 and 192 gives 360. Byte 255 takes four
        // more bytes as they are, which lets infinities and NaN through.
        return byte == 255 ? Read<float>() : (byte / 128.0f - 0.5f) * scale;
    }

private:
    template <class T>
    T Read() {
        T value{};
        // copy returns how many bytes it took, at most those that are left, so remove_prefix
        // cannot run past the end. With two bytes left, a float takes both and its other two stay
        // zero.
        mBytes.remove_prefix(mBytes.copy(reinterpret_cast<char*>(&value), sizeof value));
        return value;
    }

    std::string_view mBytes;
};

void DrawImage(CmImmerVision& dewarper, CmCommands& commands) {
    // Sides run from 1 to 256, so an image is never empty.
    const std::uint64_t width = commands.Byte() + 1, height = commands.Byte() + 1;
    CmImage input, output;
    input.Allocate(width, height, SmColorFormat{commands.Byte() % 11u}, 1);
    if (!IsRGB(input.GetColorFormat())) input.GetAttributes().subColorFormat = SmSubColorFormat::BT601;
    input.GetAttributes().orientation.quarterTurns = commands.Byte() % 4;
    dewarper.Transform(input, output);
}

void DrawSurface(CmImmerVisionDirectX11& dewarper, CmCommands& commands) {
    constexpr SmTextureFormat Formats[] = {SmTextureFormat::BGRA, SmTextureFormat::Gray, SmTextureFormat::NV12};
    // Unlike in DrawImage, a side can be 0 here.
    const std::uint64_t width = commands.Byte(), height = commands.Byte();
    auto surface =
        std::make_shared<CmDxSurface>(width, height, Formats[commands.Byte() % 3], SmSubColorFormat::NotApplicable,
                                      NmHardwareInformation::CmDX11Information::GetInstance().GetSharedDefaultDevice(),
                                      SmTextureKind::ShaderResource);
    dewarper.Transform(surface);
}

void Run(CmImmerVisionDirectX11& dewarper, CmCommands& commands) {
    const std::uint8_t command = commands.Byte(), option = commands.Byte();
    if (command % 8 == 0) return DrawImage(dewarper, commands);
    if (command % 8 == 1) return DrawSurface(dewarper, commands);
    // Separate declarations fix the order in which the bytes are read, which function arguments
    // would not. All four numbers are consumed even by commands that use fewer.
    const float a = commands.Number(1), b = commands.Number(1), c = commands.Number(1), d = commands.Number(1);
    switch (command % 8) {
        case 2:
            // The view runs from 0 to 5. Views count from 1, so 0 tests the refusal.
            return dewarper.SetPosition(a * 360, b * 180 - 90, c * 180, option % 6);
        case 3:
            return dewarper.SetZoomLimits(a * 180, b * 180);
        case 4:
            return dewarper.MoveView(a, b);
        case 5:
            return dewarper.ZoomToRectangle(a, b, c, d, option % 2 != 0);
        case 6:
            return dewarper.SetOutputSize(option, commands.Byte());
        default:
            dewarper.SetFieldOfView(a * 360);
            dewarper.SetCameraPosition(SmCameraPosition{option % 4u});
            dewarper.SetFlipVertical(option >= 128);
    }
}

// Only the library's own errors count as a refusal. Any other exception escapes and ends the run,
// which the fuzzer reports.
template <class Work>
void IgnoreRefusal(Work&& work) {
    try {
        work();
    } catch (const NmError::CmError&) {
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    // Without a zero byte, find gives npos and the whole input is the lens description.
    const std::string_view xml = input.substr(0, input.find('\0'));
    IgnoreRefusal([&] {
        std::string error;
        const auto transformation =
            LoadTransformation(*NmXerces::CmXmlWrapper::LoadXml(std::string(xml)), false, error);
        if (!transformation) return;
        CmImage image;
        image.Allocate(9, 7, SmColorFormat::BGR24, 1);
        transformation->SetOutputSize(16, 12);
        transformation->Execute(image);
    });

    CmImmerVisionDirectX11 dewarper;
    // The field of view is used only with the generic lens, so another lens would make
    // SetFieldOfView pointless here.
    dewarper.SetLensRPL("Generic");
    dewarper.SetOutputSize(32, 24);
    // substr throws if it starts past the end. Five bytes without a zero would give 6, and min
    // makes that 5, which leaves no commands.
    CmCommands commands(input.substr(std::min(xml.size() + 1, size)));
    // One dewarper serves all commands, so each starts from the state the earlier ones left, even
    // after a refusal. The limit of 16 bounds the time for one input.
    for (int i = 0; i < 16 && !commands.IsEmpty(); ++i) IgnoreRefusal([&] { Run(dewarper, commands); });
    return 0;
}
