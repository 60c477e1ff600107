/*
 * Keeps toolkits by name and counts the references to each. Add reserves the name, creates the
 * toolkit without the lock and then completes the entry; Remove and the exit handler take an entry
 * out under the lock and delete its toolkit afterwards. A reference raises the count of its entry
 * for as long as it lives, and an entry with a count above zero is left alone by both.
 */
#include "Toolkits/Dictionary/ToolkitRegistry.h"

#include <unistd.h>

#include <cstdlib>
#include <memory>
#include <thread>

#include "Primitives/Thread/Condition.h"
#include "Primitives/Thread/Thread.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {

using CmLock = NmThread::CmScopedCriticalSectionLock;
using CmInvalidName = CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>;

// An entry that has references cannot be removed, so a reference can point to it directly.
class CmToolkitRegistry::CmQTDReference : public ImCompositeToolkit {
public:
    CmQTDReference(CmToolkitRegistry& registry, SmEntry& entry) : mRegistry(registry), mEntry(entry) {
        // CreateReference already holds this section when it gets here, so the section has to
        // admit the same thread twice.
        const CmLock lock(mRegistry.mSection);
        ++mEntry.references;
    }
    ~CmQTDReference() override {
        const CmLock lock(mRegistry.mSection);
        --mEntry.references;
    }
    CmQTDReference(const CmQTDReference&) = delete;
    CmQTDReference& operator=(const CmQTDReference&) = delete;

    void Break() override {}
    // Needs no lock: the toolkit is set before a reference can exist, and the entry stays in place
    // while there is one.
    ImToolkit* GetInnerToolkit() override { return mEntry.toolkit; }

private:
    CmToolkitRegistry& mRegistry;
    SmEntry& mEntry;
};

CmToolkitRegistry& CmToolkitRegistry::Get() {
    static auto* const registry = new CmToolkitRegistry;
    return *registry;
}

void CmToolkitRegistry::Add(const std::string& name, const std::string& description) {
    {
        const CmLock lock(mSection);
        if (!mEntries.try_emplace(name).second) throw CmInvalidName("name", name, "This name is registered already.");
    }
    ImToolkit* toolkit = nullptr;
    try {
        toolkit = mFactory.CreateToolkit(description);
    } catch (...) {
        const CmLock lock(mSection);
        mEntries.erase(name);
        throw;
    }
    const CmLock lock(mSection);
    // The entry is unchanged since it was reserved, because a null toolkit rules out both
    // references and removal. The serial is given on completion, so a toolkit that has looked up
    // another during its creation gets the higher one.
    mEntries.at(name) = {.toolkit = toolkit, .serial = ++mCompleted, .process = getpid()};
    // Atomic, so that DeleteAtExit can compare it before it touches the lock. A forked child
    // inherits both the count and the exit handler, so it does not register a second one.
    mLastProcess = getpid();
    // Registering this late makes the handler run before the static objects that the creation has initialized are gone.
    if (mCompleted == 1) std::atexit(DeleteAtExit);
}

bool CmToolkitRegistry::Remove(const std::string& name) {
    ImToolkit* toolkit = nullptr;
    {
        const CmLock lock(mSection);
        const auto found = mEntries.find(name);
        if (found == mEntries.end()) throw CmInvalidName("name", name, "No toolkit is registered under this name.");
        if (!found->second.IsRemovable())
            throw CmInvalidOperationError<ImInvalidOperationError::WrongState>(
                "Remove", "'" + name + "' still has references. Delete the toolkits that use it first.");
        toolkit = found->second.toolkit;
        mEntries.erase(found);
    }
    // The name is free before the deletion starts, so another thread may already be adding it
    // again.
    return mFactory.DeleteToolkit(toolkit);
}

std::unique_ptr<ImCompositeToolkit> CmToolkitRegistry::CreateReference(const std::string& name) {
    const CmLock lock(mSection);
    const auto found = mEntries.find(name);
    if (found == mEntries.end() || found->second.toolkit == nullptr) return nullptr;
    // Still under the lock, so that no Remove can come between finding the entry and counting the
    // reference.
    return std::make_unique<CmQTDReference>(*this, found->second);
}

ImToolkit* CmToolkitRegistry::TakeNewestRemovable() {
    const CmLock lock(mSection);
    const pid_t process = getpid();
    auto newest = mEntries.end();
    for (auto each = mEntries.begin(); each != mEntries.end(); ++each)
        if (each->second.IsRemovable() && each->second.process == process &&
            (newest == mEntries.end() || each->second.serial > newest->second.serial))
            newest = each;
    return newest != mEntries.end() ? mEntries.extract(newest).mapped().toolkit : nullptr;
}

void CmToolkitRegistry::DeleteAtExit() {
    CmToolkitRegistry& registry = Get();
    // In a forked child that has added nothing, the lock may be held by a thread that only its parent has.
    if (registry.mLastProcess != getpid()) return;
    // Deleting a toolkit releases its references, which can make older toolkits removable.
    while (ImToolkit* const toolkit = registry.TakeNewestRemovable()) {
        if (NmThread::CmThread::IsCallerOnOne())
            registry.DeleteFromHandler(toolkit);
        else
            registry.mFactory.DeleteToolkit(toolkit);
    }
}

void CmToolkitRegistry::DeleteFromHandler(ImToolkit* toolkit) {
    // Fixed before the thread starts, so the time that the thread needs to get going counts too.
    const auto deadline = NmThread::CmDeadline::After(NmTimeStamp::CmTimeSpan::FromSeconds(5));
    // Shared, because the thread may still use it after this method has given up and returned.
    const auto isDeleted = std::make_shared<NmThread::CmCondition>(/*initiallySet=*/false, /*autoReset=*/false);
    std::thread([this, toolkit, isDeleted] {
        mFactory.DeleteToolkit(toolkit);
        isDeleted->Set();
    }).detach();
    isDeleted->WaitUntil(deadline);
}

}  // namespace NmToolkit
