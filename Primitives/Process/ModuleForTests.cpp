// A library that holds this module's code, for the tests to load.
#include "Primitives/Process/Process.h"

extern "C" __attribute__((visibility("default"))) void GetModulePath(std::string& path) {
    path = NmProcess::CmProcess::CurrentModule().GetPath();
}
