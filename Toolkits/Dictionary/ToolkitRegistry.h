// The process-wide table of named toolkits, and the references that keep its entries from being removed.
//
// The registry is never destroyed, because hosts may delete references from their own static objects. When the process
// exits, the toolkits that have no references are deleted, newest first. A forked child that exits leaves its parent's
// toolkits alone: their connections and files are still in use there, and their threads do not exist in the child.
//
// Thread-safe. Toolkits are created and deleted outside the lock, so they may use the registry themselves.
#pragma once

#include <Ostrakit/WorkToolkits.h>
#include <sys/types.h>

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/Framework/Factory/ToolkitFactory.h"

namespace NmToolkit {

class CmToolkitRegistry {
public:
    static CmToolkitRegistry& Get();

    // Throws ImInvalidArgumentError if the name is taken. If the toolkit cannot be created, the name is free again.
    void Add(const std::string& name, const std::string& description);
    // Throws ImInvalidArgumentError for an unknown name, and ImInvalidOperationError if the toolkit has references or
    // is still being created.
    bool Remove(const std::string& name);
    // Returns null if no toolkit has that name.
    std::unique_ptr<ImCompositeToolkit> CreateReference(const std::string& name);

private:
    class CmQTDReference;

    struct SmEntry {
        ImToolkit* toolkit = nullptr;  // Null while Add is creating it.
        std::uint64_t references = 0;
        std::uint64_t serial = 0;  // Rises in the order in which the toolkits were completed.
        pid_t process = 0;         // The process that created the toolkit.

        bool IsRemovable() const { return toolkit != nullptr && references == 0; }
    };

    CmToolkitRegistry() = default;
    // Unregisters the newest toolkit of this process that has no references and returns it, or returns null if there is
    // none.
    ImToolkit* TakeNewestRemovable();
    static void DeleteAtExit();
    // For a process that exits in a handler. The toolkit that has called the handler waits for it to return, which it
    // never does, so this gives up after a while.
    void DeleteFromHandler(ImToolkit* toolkit);

    CmToolkitFactory mFactory;
    NmThread::CmCriticalSection mSection{"CmToolkitRegistry"};
    std::map<std::string, SmEntry> mEntries NM_GUARDED_BY(mSection);
    std::uint64_t mCompleted NM_GUARDED_BY(mSection) = 0;
    std::atomic<pid_t> mLastProcess = 0;  // The process that has completed the newest toolkit.
};

}  // namespace NmToolkit
