// Makes the CUDA context of a card current on the calling thread.
//
// Thread-safe; a binding is undone on the thread that made it. Binding throws NmError::CmIntegrityError for an unknown
// card or a failure of the driver, and the guard also throws NmError::CmSystemError.
#pragma once

#include <string>

namespace NmMediaProcessing {

class CmNvidiaContextManager {
public:
    // The first call initializes the drivers.
    static CmNvidiaContextManager& GetInstance();

    void BindThreadToContextOfSpecificDevice(const std::string& deviceId) const;
    // Does nothing if another card's context is current, or none.
    void UnbindThreadFromContextOfSpecificDevice(const std::string& deviceId) const;

private:
    CmNvidiaContextManager();
};

// Binds the thread to the card for the life of this object, unless it is bound to that card already or the ID is empty.
class CmNvidiaContextChecker {
public:
    explicit CmNvidiaContextChecker(const std::string& deviceId);
    CmNvidiaContextChecker(const CmNvidiaContextChecker&) = delete;
    CmNvidiaContextChecker& operator=(const CmNvidiaContextChecker&) = delete;
    ~CmNvidiaContextChecker();

private:
    std::string mBoundDevice;  // Empty if this object has bound nothing.
};

}  // namespace NmMediaProcessing
