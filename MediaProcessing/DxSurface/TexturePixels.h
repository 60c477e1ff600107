// Moves pixels between images and mapped textures. Private to the module.
#pragma once

#include "MediaProcessing/Image/Image.h"
#include "Platform/Graphics/Texture.h"

namespace NmMediaProcessing {

// Scales and converts the image to fill the planes. Returns the sub colour format of what was written.
SmSubColorFormat WriteTexturePixels(const CmImage& image, NmPlatform::SmTextureFormat format,
                                    const NmPlatform::TexturePlanes& planes);

// Returns an image over the memory of a texture of one plane, without a copy.
CmImage ViewTexturePixels(SmColorFormat format, const NmPixels::SmTarget& plane);

// Allocates the image and copies the planes into it.
void ReadTexturePixels(const NmPlatform::TexturePlanes& planes, SmColorFormat format, CmImage& image);

}  // namespace NmMediaProcessing
