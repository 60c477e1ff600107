// Makes textures from bytes and reads them back. The bytes are those of all planes, row after row, without padding.
#pragma once

#include <random>
#include <stdexcept>
#include <vector>

#include "Platform/Graphics/SoftwareDevice.h"

namespace NmPlatform {

// Each transfer runs through ForEachByte, which maps a texture on the maker's own device, hands
// its bytes to a callback one by one and unmaps it. Make and MakeNoise write through the reference
// they are given, while Read copies. A texture that is not a software texture makes the cast there
// throw.
class CmTextureMaker {
public:
    using Bytes = std::vector<std::uint8_t>;

    TexturePtr MakeEmpty(std::uint32_t width, std::uint32_t height, SmTextureFormat format) const {
        TexturePtr texture;
        if (Failed(device->CreateTexture({width, height, format}, nullptr, texture))) throw std::logic_error("create");
        return texture;
    }
    TexturePtr Make(std::uint32_t width, std::uint32_t height, SmTextureFormat format, const Bytes& bytes) const {
        const TexturePtr texture = MakeEmpty(width, height, format);
        // The one counter runs on from plane to plane. Too few bytes make at() throw
        // std::out_of_range; surplus bytes are ignored.
        ForEachByte(*texture, [&, i = 0](std::uint8_t& byte) mutable { byte = bytes.at(i++); });
        return texture;
    }
    TexturePtr MakeNoise(std::uint32_t width, std::uint32_t height, SmTextureFormat format) {
        const TexturePtr texture = MakeEmpty(width, height, format);
        ForEachByte(*texture, [&](std::uint8_t& byte) { byte = static_cast<std::uint8_t>(mRandom() >> 8); });
        return texture;
    }
    Bytes Read(ImTexture& texture) const {
        Bytes bytes;
        ForEachByte(texture, [&](std::uint8_t byte) { bytes.push_back(byte); });
        return bytes;
    }

    const GraphicsDevicePtr device = CreateSoftwareDevice({});

private:
    template <class Work>
    void ForEachByte(ImTexture& texture, Work work) const {
        TexturePlanes planes;
        if (Failed(device->Map(texture, SmMapAccess::Read, planes))) throw std::logic_error("map");
        for (std::size_t i = 0; i < planes.size(); ++i) {
            // Widths become bytes here, so ten pixels of four bytes give 40 calls a row.
            const auto rows = AsBytes(planes[i], dynamic_cast<CmSoftwareTexture&>(texture).GetBytesPerPixel(i));
            for (std::uint32_t y = 0; y < rows.height; ++y)
                for (std::uint32_t x = 0; x < rows.width; ++x) work(rows.Row(y)[x]);
        }
        device->Unmap(texture, SmMapOutcome::Written);
    }

    // Default seeding makes a new maker start with the same noise each time; later calls continue
    // the sequence.
    std::minstd_rand mRandom;
};

}  // namespace NmPlatform
