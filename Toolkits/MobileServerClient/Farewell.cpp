/*
 * Queues last commands, each with the link it goes over, and sends them one after another from a
 * single background thread. SendFarewell passes a link to the one CmFarewells object. Post starts
 * the thread if none is working, and the thread takes entries from mDue until Take finds none.
 * mLock guards the queue and both flags but is free while a command is being sent, so adding a
 * farewell does not wait for a slow server. At exit, Stop turns new entries away and waits until
 * the queue is empty.
 */
#include "Toolkits/MobileServerClient/Farewell.h"

#include <unistd.h>

#include <list>

#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Thread.h"

namespace NmMobileServerCommunication {
namespace {

struct SmFarewell {
    std::unique_ptr<CmServerLink> link;
    CmCommandRequest request;
};

class CmFarewells final : private NmThread::CmThread {
public:
    static CmFarewells& Get() {
        static const struct SmStopAtExit {
            ~SmStopAtExit() {
                if (getpid() == process) instance->Stop();  // A forked child has no such thread.
            }
            const pid_t process = getpid();
            CmFarewells* const instance = new CmFarewells;  // Toolkits may be deleted even later.
        } holder;
        return *holder.instance;
    }

    void Add(std::unique_ptr<CmServerLink> link, const CmCommandRequest& request) {
        std::list<SmFarewell> farewell;
        // A list of one lets Post splice the node over without a copy. If Post refuses or throws,
        // the link still belongs to this call.
        farewell.push_back({std::move(link), request});
        if (!Post(farewell)) farewell.front().link->SayFarewell(request);
    }

    void Await() { Join(); }

private:
    using Lock = NmThread::CmScopedCriticalSectionLock;

    // Returns false once the process is ending.
    bool Post(std::list<SmFarewell>& farewell) {
        const Lock lock(mLock);
        if (mIsStopped) return false;
        if (!mIsWorking) {
            // Take has cleared mIsWorking, so a previous thread needs mLock no more and can be
            // joined while it is held.
            Join();
            Run(nullptr);
            mIsWorking = true;
        }
        mDue.splice(mDue.end(), farewell);
        return true;
    }

    void Stop() {
        {
            const Lock lock(mLock);
            mIsStopped = true;
        }
        // Joined without the lock, because the thread needs it to take what is still due.
        Join();
    }

    bool ThreadFunction(void*) override {
        SetThreadName("mobile farewell");
        for (std::list<SmFarewell> next; Take(next); next.clear()) {
            CmServerLink& link = *next.front().link;
            // False means a timeout. Five farewells to one silent server thus cost one timeout,
            // not five.
            if (!link.SayFarewell(next.front().request)) DropAllTo(link.GetSocket().GetRemoteAddress());
        }
        return true;
    }

    bool Take(std::list<SmFarewell>& next) {
        const Lock lock(mLock);
        // The decision to end and the flag change under one lock: a farewell added before is still
        // taken, one added later starts a new thread.
        mIsWorking = !mDue.empty();
        if (mIsWorking) next.splice(next.begin(), mDue, mDue.begin());
        return mIsWorking;
    }

    void DropAllTo(const std::string& server) {
        const Lock lock(mLock);
        mDue.remove_if([&](const SmFarewell& each) { return each.link->GetSocket().GetRemoteAddress() == server; });
    }

    NmThread::CmCriticalSection mLock{"CmFarewells"};
    std::list<SmFarewell> mDue NM_GUARDED_BY(mLock);
    bool mIsWorking NM_GUARDED_BY(mLock) = false;  // If not, the thread has ended, or will end without the lock.
    bool mIsStopped NM_GUARDED_BY(mLock) = false;
};

}  // namespace

void SendFarewell(std::unique_ptr<CmServerLink> link, const CmCommandRequest& request) noexcept {
    try {
        CmFarewells::Get().Add(std::move(link), request);
    } catch (const std::exception&) {
        // The server's own timeout will end the stream or the session.
    }
}

void AwaitFarewells() { CmFarewells::Get().Await(); }

}  // namespace NmMobileServerCommunication
