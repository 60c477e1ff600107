#include <Ostrakit/Ostrakit.h>

// No toolkit is built into the library yet, so every description answers null.
NmToolkit::ImToolkit* CreateInstance(const char*) { return nullptr; }

void DeleteInstance(NmToolkit::ImToolkit* toolkit) { delete toolkit; }
