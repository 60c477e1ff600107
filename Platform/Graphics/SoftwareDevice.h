// The device and the presenter that work on the processor. Each call finishes on the caller's thread before it returns.
// Private to Platform/Graphics and Platform/Testing.
#pragma once

#include "Platform/Graphics/Graphics.h"
#include "Platform/Graphics/SoftwareTexture.h"

namespace NmPlatform {

// Devices and presenters with the same key can open each other's textures.
GraphicsDevicePtr CreateSoftwareDevice(SmAdapterKey adapter);
PresenterPtr CreateSoftwarePresenter(SmAdapterKey adapter);

}  // namespace NmPlatform
