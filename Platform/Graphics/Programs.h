// Finds and runs the programs of the software device. Private to Platform/Graphics. Throws std::bad_alloc.
#pragma once

#include <string_view>

#include "Platform/Graphics/GraphicsStatus.h"
#include "Platform/Graphics/Mesh.h"
#include "Platform/Graphics/Pass.h"
#include "Platform/Graphics/SoftwareTexture.h"

namespace NmPlatform {

// Returns None for an unknown name.
SmProgramId FindSoftwareProgram(std::string_view name);

// The textures are those of the pass, and differ. The target is null if the pass has none.
SmGraphicsStatus RunPass(const SmPass& pass, const CmSoftwareTexture& input, const CmSoftwareTexture* target);
SmGraphicsStatus RunMesh(const SmMesh& mesh, const CmSoftwareTexture& input, const CmSoftwareTexture& target);

}  // namespace NmPlatform
