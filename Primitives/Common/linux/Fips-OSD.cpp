#include "Primitives/Common/Fips.h"

#include <fstream>

bool NmCommon::IsFipsModeEnabled() {
    int enabled = 0;
    std::ifstream("/proc/sys/crypto/fips_enabled") >> enabled;  // a kernel without the setting has no such file
    return enabled != 0;
}
