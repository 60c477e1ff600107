// One creator function for each toolkit that a description can name. It is defined in the toolkit's own folder,
// receives the whole description and returns a new toolkit. If it throws, CreateInstance returns null.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <string>

namespace NmToolkit {

ImToolkit* CreateAudioToolkit(const std::string& description);
ImToolkit* CreateChRecCompositeToolkit(const std::string& description);
ImToolkit* CreateDeviceDriverSourceToolkit(const std::string& description);
ImToolkit* CreateImageFolderSourceToolkit(const std::string& description);
ImToolkit* CreateImageServerSourceToolkit(const std::string& description);
ImToolkit* CreateMKVExportToolkit(const std::string& description);
ImToolkit* CreateMobileServerSourceToolkit(const std::string& description);
ImToolkit* CreateMetadataSearchToolkit(const std::string& description);
ImToolkit* CreateProcessingSourceToolkit(const std::string& description);
ImToolkit* CreateQVStillImageExportToolkit(const std::string& description);
ImToolkit* CreateVideoRendererToolkit(const std::string& description);
ImToolkit* CreateQTDToolkit(const std::string& description);
ImToolkit* CreateZFORKToolkit(const std::string& description);
ImToolkit* CreateQVKStorageExportToolkit(const std::string& description);
ImToolkit* CreateQVKStorageToolkit(const std::string& description);

}  // namespace NmToolkit
