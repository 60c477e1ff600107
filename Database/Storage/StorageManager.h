// Hands out storages and decides whether a directory may serve as a bank. The engine owns one. Thread-safe.
#pragma once

#include <memory>

#include "Database/Storage/Storage.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

// Says whether a missing directory is created and removed again to prove that this works.
enum class SmProbe { No, Yes };

class CmStorageManager {
public:
    virtual ~CmStorageManager() = default;

    virtual std::shared_ptr<ImStorage> CreateStorage();
    // Returns false for a relative path and for a probe that fails. Parents that the probe creates remain.
    virtual bool VerifyDirectoryAsBank(const NmFile::CmDirectory& directory, SmProbe probe);

private:
    NmThread::CmCriticalSection mProbeLock;  // Keeps two probes from seeing each other's directories.
};

}  // namespace NmDatabase
