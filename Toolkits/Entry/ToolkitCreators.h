// One creator for each toolkit that a description can name. It stands in the toolkit's own folder, gets the whole text
// and answers a new toolkit. What it throws makes CreateInstance answer null.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <string>

namespace NmToolkit {

ImToolkit* CreateImageFolderSourceToolkit(const std::string& description);

}  // namespace NmToolkit
