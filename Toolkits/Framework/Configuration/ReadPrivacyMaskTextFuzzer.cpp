/*
 * Feeds arbitrary bytes to PrivacyMaskFromString. Only std::invalid_argument counts as a proper
 * refusal, so another exception ends the run.
 */
#include <stdexcept>

#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    try {
        (void)NmToolkit::PrivacyMaskFromString(std::string(reinterpret_cast<const char*>(data), size));
    } catch (const std::invalid_argument&) {
    }
    return 0;
}
