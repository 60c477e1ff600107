#include "Primitives/Lock/TraceSession.h"

#include <pthread.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "Primitives/Lock/CriticalSection.h"

namespace NmTrace {

namespace {

// The events that a session wants. Level 0 and keyword 0 select all of them.
struct SmFilter {
    std::uint8_t level;
    std::uint64_t matchAny, matchAll;

    [[nodiscard]] bool Passes(std::uint8_t eventLevel, std::uint64_t keyword) const {
        return (level == 0 || eventLevel <= level) &&
               (keyword == 0 || ((keyword & matchAny) != 0 && (keyword & matchAll) == matchAll));
    }
};

}  // namespace

struct CmSession::SmState {
    SmProviderId provider;
    SmFilter filter;
    EventSink sink;
    std::atomic<std::uint32_t> running{
        0};  // The number of running sink calls. It only rises under the registry's lock.
};

namespace {

struct SmProvider {
    std::uint64_t handle;
    SmProviderId id;
    EnableCallback callback;
    void* context;
};

// There is one registry, which is never destroyed, because static objects write events until the process ends.
// It uses a system mutex, because the library's own locks write trace events themselves. No sink runs under it.
struct SmRegistry {
    pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
    std::uint64_t lastHandle = 0;
    std::vector<SmProvider> providers;
    std::vector<CmSession::SmState*> sessions;
};

SmRegistry& Registry() {
    static SmRegistry* const registry = new SmRegistry;
    return *registry;
}

class CmRegistryLock {
public:
    CmRegistryLock() { pthread_mutex_lock(&Registry().mutex); }
    ~CmRegistryLock() { pthread_mutex_unlock(&Registry().mutex); }
    CmRegistryLock(const CmRegistryLock&) = delete;
    CmRegistryLock& operator=(const CmRegistryLock&) = delete;
};

thread_local bool insideSink = false;

// Sessions share the provider's context. It is enabled for every event that any of them wants, and WriteEvent then
// checks the filter of each session. With a single session, the context has exactly that session's filter.
void Notify(const SmProvider& provider) {
    SmFilter all{0, 0, ~std::uint64_t{0}};
    bool any = false, everyLevel = false;
    for (const CmSession::SmState* session : Registry().sessions) {
        if (!(session->provider == provider.id)) continue;
        const SmFilter& filter = session->filter;
        any = true;
        everyLevel = everyLevel || filter.level == 0;
        all.level = std::max(all.level, filter.level);
        all.matchAny |= filter.matchAny;
        all.matchAll &= filter.matchAll;
    }
    if (any)
        provider.callback(ControlEnable, everyLevel ? 0 : all.level, all.matchAny, all.matchAll, provider.context);
    else
        provider.callback(ControlDisable, 0, 0, 0, provider.context);
}

void NotifyAll(const SmProviderId& id) {
    for (const SmProvider& provider : Registry().providers)
        if (provider.id == id) Notify(provider);
}

using CmListeners = std::vector<CmSession::SmState*>;

// Returns the sessions that get the event. They cannot be destroyed until EndSinks.
CmListeners BeginSinks(std::uint64_t handle, const SmEventDescriptor& event) {
    CmListeners listeners;
    const CmRegistryLock lock;
    const SmRegistry& registry = Registry();
    const auto provider = std::find_if(registry.providers.begin(), registry.providers.end(),
                                       [&](const SmProvider& each) { return each.handle == handle; });
    if (provider == registry.providers.end()) return listeners;
    listeners.reserve(registry.sessions.size());
    for (CmSession::SmState* session : registry.sessions) {
        if (!(session->provider == provider->id) || !session->filter.Passes(event.level, event.keyword)) continue;
        ++session->running;
        listeners.push_back(session);
    }
    return listeners;
}

void EndSinks(const CmListeners& listeners) {
    // The lock keeps the session from being destroyed between the decrement and the notification.
    const CmRegistryLock lock;
    for (CmSession::SmState* session : listeners)
        if (--session->running == 0) session->running.notify_all();
}

std::vector<std::uint8_t> Join(const SmEventData* fields, std::uint32_t count) {
    std::vector<std::uint8_t> payload;
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto* bytes = static_cast<const std::uint8_t*>(fields[i].data);
        payload.insert(payload.end(), bytes, bytes + fields[i].size);
    }
    return payload;
}

}  // namespace

std::uint64_t RegisterProvider(const SmProviderId& id, EnableCallback callback, void* context) {
    const CmRegistryLock lock;
    SmRegistry& registry = Registry();
    registry.providers.push_back({++registry.lastHandle, id, callback, context});
    Notify(registry.providers.back());
    return registry.lastHandle;
}

void UnregisterProvider(std::uint64_t handle) {
    const CmRegistryLock lock;
    std::erase_if(Registry().providers, [&](const SmProvider& provider) { return provider.handle == handle; });
}

void WriteEvent(std::uint64_t handle, const SmEventDescriptor& event, const SmEventData* fields, std::uint32_t count) {
    if (handle == 0 || insideSink) return;
    const int savedErrno = errno;
    insideSink = true;
    try {
        const std::vector<std::uint8_t> payload = Join(fields, count);
        const CmListeners listeners = BeginSinks(handle, event);
        for (const CmSession::SmState* session : listeners) {
            try {
                session->sink(event, payload);
            } catch (...) {  // A failing sink must not affect the traced code or the other sinks.
            }
        }
        EndSinks(listeners);
    } catch (const std::exception&) {  // There is no memory for the event.
    }
    insideSink = false;
    errno = savedErrno;
}

CmSession::CmSession(const SmProviderId& provider, std::uint8_t level, std::uint64_t matchAny, std::uint64_t matchAll,
                     EventSink sink)
    : mState(new SmState{provider, {level, matchAny, matchAll}, std::move(sink)}) {
    const CmRegistryLock lock;
    Registry().sessions.push_back(mState.get());
    NotifyAll(provider);
}

CmSession::~CmSession() {
    {
        const CmRegistryLock lock;
        std::erase(Registry().sessions, mState.get());
        NotifyAll(mState->provider);
    }
    while (const std::uint32_t running = mState->running) mState->running.wait(running);
    const CmRegistryLock lock;  // Waits until the last EndSinks has left the lock and no longer uses this object.
}

namespace {

struct SmEventClass {
    std::uint8_t bit, level;
    std::uint64_t keyword;
};
constexpr SmEventClass eventClasses[] = {{BitErrors, 4, KeywordErrors},
                                         {BitSectionUse, 5, KeywordCriticalSections},
                                         {BitSectionLife, 4, KeywordCriticalSections}};

constinit std::atomic<std::uint64_t> primitivesHandle{0};
constinit std::uint32_t primitivesUsers = 0;  // Guarded by RegistrationLock().

NmThread::CmCriticalSection& RegistrationLock() {
    static auto* const section = new NmThread::CmCriticalSection("PrimitivesTracingInit");
    return *section;
}

void EnablePrimitives(std::uint32_t control, std::uint8_t level, std::uint64_t matchAny, std::uint64_t matchAll,
                      void*) {
    std::uint8_t bits = 0;
    if (control == ControlEnable) {
        const SmFilter filter{level, matchAny, matchAll};
        for (const SmEventClass& each : eventClasses)
            if (filter.Passes(each.level, each.keyword)) bits |= each.bit;
    } else if (control != ControlDisable) {
        return;
    }
    primitivesEnableBits.store(bits, std::memory_order_relaxed);
}

SmEventData Text(const char* text) {
    if (text == nullptr) text = "NULL";
    return {text, static_cast<std::uint32_t>(std::strlen(text) + 1)};
}

}  // namespace

void WriteErrorCreated(const void* error, const char* location, const char* message, const void* nested) {
    const SmEventData fields[] = {{&error, sizeof error}, Text(location), Text(message), {&nested, sizeof nested}};
    WriteEvent(primitivesHandle, {1, 4, 0, KeywordErrors}, fields, 4);
}

void WriteSectionEvent(std::uint16_t id, const void* section) {
    const SmEventData field{&section, sizeof section};
    WriteEvent(primitivesHandle, {id, 5, 1, KeywordCriticalSections}, &field, 1);
}

void WriteNamedSectionEvent(std::uint16_t id, const void* section, const char* name) {
    const SmEventData fields[] = {{&section, sizeof section}, Text(name)};
    const std::uint8_t level = id <= 101 ? 4 : 5;
    WriteEvent(primitivesHandle, {id, level, 1, KeywordCriticalSections}, fields, 2);
}

}  // namespace NmTrace

void RegisterPrimitivesTracing() {
    using namespace NmTrace;
    const NmThread::CmScopedCriticalSectionLock lock(RegistrationLock());
    if (++primitivesUsers == 1 && primitivesHandle == 0)
        primitivesHandle = RegisterProvider(PrimitivesProvider, EnablePrimitives, nullptr);
}

void UnregisterPrimitivesTracing() {
    using namespace NmTrace;
    const NmThread::CmScopedCriticalSectionLock lock(RegistrationLock());
    if (primitivesUsers == 0 || --primitivesUsers != 0) return;
    UnregisterProvider(primitivesHandle.exchange(0));
}
