// Feeds a sequence of packets, each with a 16-bit length in front, to the pre-buffer and the package information.
#include <Ostrakit/Ostrakit.h>

#include <cstdlib>

#include "Primitives/BitStream/ByteReader.h"
#include "Toolkits/Audio/AudioPackageInfo.h"
#include "Toolkits/Audio/AudioPrebuffer.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"

using namespace NmToolkit;

// The module refers to the entry points, but nothing here creates a toolkit.
ImToolkit* CreateInstance(const char*) { return nullptr; }
void DeleteInstance(ImToolkit*) {}

namespace {

// Returns null for bytes that no source would deliver.
std::shared_ptr<ImData> MakePackage(std::span<const std::uint8_t> bytes) {
    try {
        return CmMediaDataFactory().CreateSingleMediaData(bytes.data(), bytes.size(), {}, nullptr);
    } catch (const NmError::CmError&) {
        return nullptr;
    }
}

void Inspect(const std::shared_ptr<ImData>& package) {
    try {
        const CmAudioPackageInfo info(package);
        const std::uint8_t* const begin = package->GetDataPointer();
        if (info.GetData() < begin || info.GetData() + info.GetDataSize() > begin + package->GetDataSize() ||
            info.GetCodecName() == "Invalid")
            std::abort();
    } catch (const NmError::CmIntegrityError&) {
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    NmBitStream::CmBigEndianReader reader(data, size);
    std::uint8_t prebufferTime;
    if (!reader.Read(prebufferTime)) return 0;
    CmAudioPrebuffer prebuffer(prebufferTime);
    std::size_t held = 0;

    std::uint16_t length;
    for (std::span<const std::uint8_t> bytes; reader.Read(length) && reader.ReadBytes(length, bytes);) {
        const std::shared_ptr<ImData> package = MakePackage(bytes);
        if (!package) continue;
        prebuffer.Add(package);
        ++held;
        for (const auto& released : prebuffer.TakeReleasable()) {
            Inspect(released);
            --held;
        }
        if (held > prebufferTime + 1u) std::abort();  // Every package counts for at least a millisecond.
    }
    return 0;
}
