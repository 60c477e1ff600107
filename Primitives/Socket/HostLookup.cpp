#include "Primitives/Socket/HostLookup.h"

#include <map>
#include <system_error>
#include <thread>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/MultiWait.h"
#include "Primitives/Thread/Signals.h"

using NmThread::CmDeadline;
using Lock = NmThread::CmScopedCriticalSectionLock;

namespace NmSocket {
namespace {

// The system's lookup can wait forever for a name server that has accepted a TCP connection. After this time, a new
// lookup of the same name begins.
constexpr auto LongestLookup = NmTimeStamp::CmTimeSpan::FromMinutes(10);

struct SmLookup {
    const std::string host;
    SmAddressList addresses = {};
    int result = 0;
    NmThread::CmCondition isDone{/*initiallySet=*/false, /*autoReset=*/false};
    const CmDeadline end = CmDeadline::After(LongestLookup);

    void Run(int flags) {
        addrinfo hints{};
        hints.ai_flags = flags;
        hints.ai_socktype = SOCK_STREAM;
        result = GetAddressInfo(host.c_str(), /*service=*/nullptr, hints, addresses);
    }
};
using LookupPtr = std::shared_ptr<SmLookup>;

struct SmRunningLookups {
    NmThread::CmCriticalSection lock{"HostLookup"};
    std::map<std::string, LookupPtr> byHost NM_GUARDED_BY(lock);
};

SmRunningLookups& GetRunningLookups() {
    static auto* const running = new SmRunningLookups;  // Never freed, because a lookup can outlast static objects.
    return *running;
}

void RunToTheEnd(const LookupPtr& lookup) {
    lookup->Run(0);
    {
        SmRunningLookups& running = GetRunningLookups();
        const Lock lock(running.lock);
        std::erase_if(running.byHost, [&](const auto& each) { return each.second == lookup; });
    }
    lookup->isDone.Set();
}

// Returns the running lookup of the same host. If there is none, it starts this one.
LookupPtr JoinOrStart(const LookupPtr& lookup) {
    SmRunningLookups& running = GetRunningLookups();
    const Lock lock(running.lock);
    const auto found = running.byHost.find(lookup->host);
    if (found != running.byHost.end() && !found->second->end.IsOver()) return found->second;
    try {
        const NmThread::CmBlockedSignals blocked;
        std::thread(RunToTheEnd, lookup).detach();
    } catch (const std::system_error&) {
        NM_THROW(NmError::CmError, "Error starting the thread of a name lookup!");
    }
    return running.byHost[lookup->host] = lookup;
}

// Returns false if the deadline passes or the call is cancelled.
bool AwaitLookup(SmLookup& lookup, const CmDeadline& deadline, CmSocketCancelObject& cancel) {
    for (;;) {
        const auto ready = NmThread::CmMultiWaitOS::WaitAny({cancel.GetCancelEvent(), lookup.isDone}, deadline);
        if (!ready) return false;
        if (*ready == 1) return true;
        if (cancel.HandleCancelSignal()) return false;
        // Another connect that shares the cancel object has consumed the signal. Go on.
    }
}

}  // namespace

std::shared_ptr<const addrinfo> LookUpHost(const std::string& host, const CmDeadline& deadline,
                                           CmSocketCancelObject& cancel) {
    LookupPtr lookup(new SmLookup{RemoveAddressBrackets(host)});
    lookup->Run(AI_NUMERICHOST);  // An address needs no name server.
    if (lookup->result != 0) {
        lookup = JoinOrStart(lookup);
        if (!AwaitLookup(*lookup, deadline, cancel)) return nullptr;
    }
    CheckLookup(lookup->result);
    return {lookup, lookup->addresses.get()};
}

}  // namespace NmSocket
