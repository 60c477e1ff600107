#include "Primitives/Common/Fips.h"

#include <atomic>
#include <fstream>

namespace NmCommon {

namespace {
enum class SmReplacement { None, Disabled, Enabled };
constinit std::atomic<SmReplacement> replacement{SmReplacement::None};

std::optional<bool> ToMode(SmReplacement value) {
    if (value == SmReplacement::None) return std::nullopt;
    return value == SmReplacement::Enabled;
}
}  // namespace

bool IsFipsModeEnabled() {
    if (const std::optional<bool> mode = ToMode(replacement)) return *mode;
    int enabled = 0;
    std::ifstream("/proc/sys/crypto/fips_enabled") >> enabled;  // A kernel without the setting has no such file.
    return enabled != 0;
}

std::optional<bool> ReplaceFipsMode(std::optional<bool> enabled) {
    if (!enabled) return ToMode(replacement.exchange(SmReplacement::None));
    return ToMode(replacement.exchange(*enabled ? SmReplacement::Enabled : SmReplacement::Disabled));
}

}  // namespace NmCommon
