// Feeds packets to a live queue, draws and takes a snapshot. Each packet is preceded by a byte of options and its
// length in two bytes, the high one first.
#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <cstdlib>

#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Renderer/Queues/ImageQueueLive.h"
#include "Toolkits/Renderer/Queues/QueuesForTests.h"

namespace {

using namespace NmTesting;
using namespace NmToolkit;

// The bits can be combined; 9 draws and then takes a snapshot.
enum SmOption : std::uint8_t { Draw = 1, Mask = 2, Resize = 4, Snapshot = 8 };

// Larger pictures are valid, but take all the time.
constexpr std::int64_t MostSnapshotPixels = 1 << 16;

// Returns null for bytes that the factory rejects, and the caller then skips PutData.
std::unique_ptr<ImData> MakeData(const std::uint8_t* bytes, std::size_t size, bool isMasked) {
    auto properties = std::make_unique<CmPropertySet>();
    if (isMasked) properties->SetProperty(PropertyKeys::PrivacyMask, new CmPrivacyMaskProperty(1, MakeGreenMask()));
    try {
        return CmMediaDataFactory().CreateSingleMediaData(bytes, size, ToTimeStamp(0), std::move(properties));
    } catch (const NmError::CmError&) {
        return nullptr;
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    SmTestQueueObserver observer;
    CmImageQueueLive queue({MakeWindow(32, 32)}, observer);
    std::int64_t shownPixels = 0;
    for (std::size_t at = 0; at + 3 <= size;) {
        const std::uint8_t options = data[at];
        // A length beyond the input is cut to what is left: the bytes 1 and 44 ask for 300, but
        // get 50 if only 50 follow.
        const std::size_t length = std::min<std::size_t>(data[at + 1] << 8 | data[at + 2], size - at - 3);
        auto packet = MakeData(data + at + 3, length, (options & Mask) != 0);
        // Even an empty or rejected packet uses up its three leading bytes, so the loop ends.
        at += 3 + length;
        // The whole option byte serves as the width, so 5 draws in a window 5 wide.
        if ((options & Resize) != 0) queue.UpdateRenderingParameters(MakeWindow(options, 32));
        try {
            if (packet) queue.PutData(std::move(packet));
        } catch (const NmMediaProcessing::CmVideoProcessingError&) {
            // After a failure the same queue goes on, emptied, with the next packet.
            queue.Clear();
        }
        if (const auto image = (options & Draw) != 0 ? TakeImage(queue) : std::nullopt) {
            // A surface in another format than BGRA counts as a crash.
            if (image->surface && image->surface->GetFormat() != NmMediaProcessing::SmTextureFormat::BGRA) std::abort();
            // Kept for later rounds, since a snapshot can be asked for without drawing. The
            // product is computed in 64 bits.
            shownPixels = std::int64_t{image->imageSize.width} * image->imageSize.height;
        }
        try {
            if ((options & Snapshot) != 0 && shownPixels <= MostSnapshotPixels)
                queue.GetShownPicture().DecodeSnapshot({});
        } catch (const NmError::CmError&) {
        }
    }
    return 0;
}
