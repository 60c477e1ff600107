#include "Primitives/Socket/HostLookup.h"

#include <memory>
#include <system_error>
#include <thread>
#include <utility>

#include "Primitives/Thread/MultiWait.h"
#include "Primitives/Thread/Signals.h"

namespace NmSocket {
namespace {

struct SmLookup {
    const std::string host, port;
    SmAddressList addresses = {};
    int result = 0;
    NmThread::CmCondition isDone{/*initiallySet=*/false, /*autoReset=*/false};

    void Run(int flags) {
        addrinfo hints{};
        hints.ai_flags = flags;
        hints.ai_socktype = SOCK_STREAM;
        result = GetAddressInfo(host.c_str(), port.c_str(), hints, addresses);
    }
};

std::thread StartThread(const std::shared_ptr<SmLookup>& lookup) {
    try {
        const NmThread::CmBlockedSignals blocked;
        return std::thread([lookup] {
            lookup->Run(0);
            lookup->isDone.Set();
        });
    } catch (const std::system_error&) {
        NM_THROW(NmError::CmError, "Error starting the thread of a name lookup!");
    }
}

// Returns false if the deadline passes or the call is cancelled.
bool AwaitLookup(SmLookup& lookup, const NmThread::CmDeadline& deadline, CmSocketCancelObject& cancel) {
    for (;;) {
        const auto ready = NmThread::CmMultiWaitOS::WaitAny({cancel.GetCancelEvent(), lookup.isDone}, deadline);
        if (!ready) return false;
        if (*ready == 1) return true;
        if (cancel.HandleCancelSignal()) return false;
        // Another connect that shares the cancel object has consumed the signal. Go on.
    }
}

}  // namespace

SmAddressList LookUpHost(const std::string& host, std::uint16_t port, const NmThread::CmDeadline& deadline,
                         CmSocketCancelObject& cancel) {
    const std::shared_ptr<SmLookup> lookup(new SmLookup{RemoveAddressBrackets(host), std::to_string(port)});
    lookup->Run(AI_NUMERICHOST);  // An address needs no name server.
    if (lookup->result != 0) {
        std::thread thread = StartThread(lookup);
        try {
            if (!AwaitLookup(*lookup, deadline, cancel)) {
                thread.detach();
                return nullptr;
            }
        } catch (...) {
            thread.detach();
            throw;
        }
        thread.join();
    }
    CheckLookup(lookup->result);
    return std::move(lookup->addresses);
}

}  // namespace NmSocket
