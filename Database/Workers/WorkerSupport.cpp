#include "Database/Workers/WorkerSupport.h"

#include "Primitives/Error/Error.h"

namespace NmDatabase {

bool RunAndLogFailure(ILogger& logger, const char* worker, const std::function<void()>& work) {
    try {
        try {
            work();
            return true;
        } catch (const NmError::CmError& error) {
            logger.LogError(std::string(worker) + " failed: " + error.GetDescription());
        } catch (const std::exception& error) {
            logger.LogError(std::string(worker) + " failed: " + error.what());
        }
    } catch (const std::exception&) {
        // Logging fails for the same reasons as the work: no memory, or a full disk.
    }
    return false;
}

}  // namespace NmDatabase
